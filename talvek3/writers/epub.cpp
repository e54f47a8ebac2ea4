/*
 * Packs a document as an EPUB 2 archive: one XHTML text, its pictures, an NCX table of contents,
 * the OPF package and the container that points to it. The constructor of BookWriter derives the
 * names, the address and the identifier once, and Run does the writing. Pictures go into the
 * archive while the text is being made, so the manifest lines that packageOf needs are complete
 * only when exportMakeStyled has returned. Text and contents have to come from the same outline,
 * because the contents link to places in the text. An error ends Run at once, before Commit puts
 * the file in place.
 */
#include "talvek3/writers/epub.h"

#include <algorithm>
#include <cstdio>
#include <map>

#include "dkd/document/dkdoc.h"
#include "global/icharencode.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "global/vnkzip.h"
#include "talvek3/writers/exportlink.h"
#include "talvek3/writers/exportoutline.h"
#include "talvek3/writers/exportscene.h"
#include "talvek3/writers/styledwriter.h"
#include "talvek3/writers/xmltext.h"

namespace {

// `name` goes into the attribute as it is, so the caller escapes it. The folder "OPS/" has to be
// the same as in the names that Run gives to the parts.
std::string containerOf(const std::string& name) {
  return "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<container version=\"1.0\" "
         "xmlns=\"urn:oasis:names:tc:opendocument:xmlns:container\">\n\t<rootfiles>\n\t\t<rootfile full-path=\"OPS/" +
         name + ".opf\" media-type=\"application/oebps-package+xml\"/>\n\t</rootfiles>\n</container>\n";
}

// As other files of the book call one.
std::string addressOf(const std::string& name) {
  // The result is an address but not yet XML: callers still pass it through xmlText.
  DKLink link;
  link.kind = DKLink::File;
  link.target = name;
  return exportGetAddress(link);
}

std::string utf8(istrview text) {
  return istrtoUTF8(istr(text));
}

// The same for all exports of a document, so that readers find their place in a new one again.
std::string identifierOf(DKDoc* doc) {
  // Random bytes are the fallback: without a document, or with an ID of fewer than 16 bytes, they
  // stay, and each export gets another identifier. Of a longer ID only the first 16 bytes count.
  unsigned char bytes[16];
  vnkRandomBytes(bytes, sizeof bytes);
  if (doc && doc->id[0].size() >= sizeof bytes) std::copy_n(doc->id[0].begin(), sizeof bytes, bytes);
  // These bits mark a UUID of version 4 and its usual variant, whatever the bytes were: 0xAB in
  // byte 6 becomes 0x4B, and 0xFF in byte 8 becomes 0xBF.
  bytes[6] = static_cast<unsigned char>((bytes[6] & 0x0F) | 0x40);
  bytes[8] = static_cast<unsigned char>((bytes[8] & 0x3F) | 0x80);
  std::string text = "urn:uuid:";
  for (std::size_t i = 0; i < sizeof bytes; ++i) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", bytes[i]);
    // Hyphens before bytes 4, 6, 8 and 10 give the groups of 8, 4, 4, 4 and 12 digits that a UUID
    // has.
    text += (i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "") + std::string(digits);
  }
  return text;
}

// An entry without a place of its own leads to the first of those below it that has one.
int placeOf(const std::vector<VNKOutline>& outline, std::size_t index) {
  // The search ends at the first entry that is not deeper. With levels 1, 2, 2, 1 and targets -1,
  // -1, 7, 9, entry 0 gets 7, but entry 1 gets -1, since entry 2 stands beside it and not below.
  for (std::size_t i = index; i < outline.size() && (i == index || outline[i].level > outline[index].level); ++i)
    if (outline[i].target >= 0) return outline[i].target;
  return -1;
}

class BookWriter {
 public:
  BookWriter(std::string_view style, DKDoc* doc, const VNKContent& content, const std::string& path)
      : style_(style), doc_(doc), content_(content), path_(path), identifier_(identifierOf(doc)) {
    std::string folder, name, extension;
    splitPath(path, folder, name);
    splitExtension(name, stem_, extension);
    // `stem_` stays as people typed it, because it may serve as the title; only the name within
    // the archive is cleaned.
    name_ = exportCleanName(stem_);
    address_ = xmlText(addressOf(name_));
  }

  int Run(const ExportSettings& wanted, VNKProgress& progress) {
    // A copy, so that the caller's settings stay as they are. Some choices don't hold for a book:
    // links are on, and there are no page headers, footers or texts at page breaks. An encoding of
    // -1 means that none is chosen.
    ExportSettings settings = wanted;
    settings.imageSubfolder = true;
    settings.hyperlinks = 1;
    settings.pageHeader = settings.pageFooter = 0;
    settings.characterEncoding = -1;
    settings.pageBreakText.clear();

    VNKFileReplacement file;
    vnkRemoveLeftovers(path_);  // of an export that was killed
    if (const int error = file.Open(path_)) return error;
    VNKZipWriter zip(file);
    // EPUB requires this entry to be the first of the archive and uncompressed, so nothing may be
    // added before it.
    if (const int error = zip.Add("mimetype", "application/epub+zip", false)) return error;
    std::string text, pictures;
    int count = 0;
    // Adds a picture and notes its manifest line. The archive gets the plain name, the manifest
    // the escaped address; the counter keeps the ids apart even if names look alike.
    const auto save = [&](const std::string& name, const ExportPicture& picture) {
      pictures += "\t\t<item id=\"picture" + std::to_string(++count) + "\" href=\"" + xmlText(addressOf(name)) +
                  "\" media-type=\"" + picture.type + "\" />\n";
      return zip.Add("OPS/" + name, picture.bytes, false);
    };
    const VNKContent* content = &content_;
    VNKContent headed;
    // Without an outline the headings serve as one. That changes the content, so it is done to a
    // copy, which must live until contentsOf has read it. From here on `content` counts for text
    // and contents, not `content_`.
    if (content_.outline.empty()) {
      headed = content_;
      exportLeadToHeadings(headed);
      content = &headed;
    }
    if (const int error = exportMakeStyled(style_, doc_, *content, settings, path_, progress, save, text)) return error;
    const std::string name = "OPS/" + name_;
    const std::pair<std::string, std::string> parts[] = {{name + ".html", std::move(text)},
                                                         {name + ".ncx", contentsOf(*content)},
                                                         {name + ".opf", packageOf(pictures)},
                                                         {"META-INF/container.xml", containerOf(xmlText(name_))}};
    for (const auto& [part, bytes] : parts)
      if (const int error = zip.Add(part, bytes)) return error;
    if (const int error = zip.Finish()) return error;
    return file.Commit();
  }

 private:
  // Not escaped yet. The name of the file stands in for a missing title.
  std::string title() const { return content_.title.empty() ? stem_ : utf8(content_.title); }

  std::string contentsOf(const VNKContent& content) const {
    std::string points;
    std::vector<int> open;       // levels of entries that are not closed yet
    std::map<int, int> numbers;  // of places: two entries for one place have the same
    std::size_t deepest = 1;
    // Leaves its navPoint open, so that deeper entries can follow inside it; the loops below close
    // it.
    const auto add = [&](istrview text, int place) {
      // The size is taken before the insertion, so numbers begin at 1, and a known place keeps its
      // number: places 5, 5, 8 get 1, 1, 2, while their ids go on counting.
      const int number = numbers.try_emplace(place, static_cast<int>(numbers.size()) + 1).first->second;
      points += "<navPoint id=\"entry" + std::to_string(++entries_) + "\" playOrder=\"" + std::to_string(number) +
                "\"><navLabel><text>" + xmlText(utf8(text)) + "</text></navLabel><content src=\"" + address_ + ".html" +
                (place >= 0 ? "#Place" + std::to_string(place) : "") + "\"/>\n";
    };
    for (std::size_t i = 0; i < content.outline.size(); ++i) {
      const VNKOutline& entry = content.outline[i];
      const int place = placeOf(content.outline, i);
      if (place < 0 || entry.title.find_first_not_of(u" \u00A0") == istr::npos) continue;
      // Closes entries that are as deep or deeper, so that this one lands in its parent. For
      // levels 1, 2, 2, 1 that closes none, none, one and two, and `deepest` ends as 2.
      for (; !open.empty() && open.back() >= entry.level; open.pop_back()) points += "</navPoint>\n";
      add(entry.title, place);
      open.push_back(entry.level);
      deepest = std::max(deepest, open.size());
    }
    for (; !open.empty(); open.pop_back()) points += "</navPoint>\n";
    // A navMap must not be empty, so a book without usable entries gets one that leads to the
    // beginning of its text.
    if (points.empty()) {
      add(utf8toistr(title()), -1);
      points += "</navPoint>\n";
    }
    // "dtb:uid" has to equal the identifier in the package; both come from `identifier_`.
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<ncx xmlns=\"http://www.daisy.org/z3986/2005/ncx/\" "
           "version=\"2005-1\">\n<head><meta name=\"dtb:uid\" content=\"" +
           identifier_ + "\"/><meta name=\"dtb:depth\" content=\"" + std::to_string(deepest) +
           "\"/><meta name=\"dtb:totalPageCount\" content=\"0\"/><meta name=\"dtb:maxPageNumber\" "
           "content=\"0\"/></head>\n<docTitle><text>" +
           xmlText(title()) + "</text></docTitle>\n<navMap>\n" + points + "</navMap>\n</ncx>\n";
  }

  std::string packageOf(const std::string& pictures) const {
    const std::string author = xmlText(utf8(content_.author));
    // Begins with the quote that ends the id, so that both items below share it and differ only in
    // id and ending.
    const std::string book = "\" href=\"" + address_;
    // The ids are tied together: "PrimaryID" names the identifier, "ncx" the contents for the
    // spine, and "content" the text. A language is required, and "und" is the tag for an
    // undetermined one.
    return "<?xml version=\"1.0\" encoding=\"UTF-8\" ?>\n<package xmlns=\"http://www.idpf.org/2007/opf\" "
           "version=\"2.0\" unique-identifier=\"PrimaryID\">\n\t<metadata "
           "xmlns:dc=\"http://purl.org/dc/elements/1.1/\" xmlns:opf=\"http://www.idpf.org/2007/opf\" "
           "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
           "xmlns:dcterms=\"http://purl.org/dc/terms/\">\n\t\t<dc:title>" +
           xmlText(title()) + "</dc:title>\n\t\t<dc:identifier id=\"PrimaryID\" opf:scheme=\"URN\">" + identifier_ +
           "</dc:identifier>\n\t\t<dc:language xsi:type=\"dcterms:RFC4646\">" +
           (content_.language.empty() ? "und" : xmlText(content_.language)) + "</dc:language>\n" +
           (author.empty()
                ? ""
                : "\t\t<dc:creator opf:role=\"aut\" opf:file-as=\"" + author + "\">" + author + "</dc:creator>\n") +
           "\t</metadata>\n\t<manifest>\n\t\t<item id=\"ncx" + book +
           ".ncx\" media-type=\"application/x-dtbncx+xml\"/>\n\t\t<item id=\"content" + book +
           ".html\" media-type=\"application/xhtml+xml\"/>\n" + pictures +
           "\t</manifest>\n\t<spine toc=\"ncx\">\n\t\t<itemref idref=\"content\"/>\n\t</spine>\n</package>\n";
  }

  std::string_view style_;
  DKDoc* doc_;
  const VNKContent& content_;
  std::string path_, identifier_, stem_, name_;
  std::string address_;  ///< of its files, without their endings
  // Mutable because contentsOf is const but numbers its entries.
  mutable int entries_ = 0;
};

}  // namespace

int exportWriteBook(std::string_view style, DKDoc* doc, const VNKContent& content, const ExportSettings& settings,
                    const std::string& path, VNKProgress& progress) {
  return BookWriter(style, doc, content, path).Run(settings, progress);
}
