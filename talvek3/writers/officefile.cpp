/*
 * Writes the zip package of an office document. Each Add stores a part and notes its content type,
 * Relate notes links between parts, and Finish turns both notes into the files that describe the
 * package. Open has to succeed first, as it makes the zip writer, and Finish comes last. The first
 * error of an Add is kept, later parts are skipped, and Finish returns it.
 */
#include "talvek3/writers/officefile.h"

#include "corvan2/doc/items/ditem.h"
#include "talvek3/writers/xmltext.h"

namespace {

constexpr std::string_view kRelationships = "http://schemas.openxmlformats.org/officeDocument/2006/relationships/";
constexpr std::string_view kCoreProperties =
    "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties";

void appendElement(std::string& xml, const char* name, istrview text) {
  // An empty property is left out rather than written as an empty element.
  if (text.empty()) return;
  xml += std::string("<") + name + ">";
  xmlAppendText(xml, text);
  xml += std::string("</") + name + ">";
}

std::string coreProperties(const VNKContent& content) {
  std::string xml =
      std::string(kXMLStart) +
      "<cp:coreProperties xmlns:cp=\"http://schemas.openxmlformats.org/package/2006/metadata/core-properties\" "
      "xmlns:dc=\"http://purl.org/dc/elements/1.1/\">";
  appendElement(xml, "dc:title", content.title);
  appendElement(xml, "dc:subject", content.subject);
  appendElement(xml, "dc:creator", content.author);
  appendElement(xml, "cp:keywords", content.keywords);
  return xml + "</cp:coreProperties>";
}

}  // namespace

int OfficeFile::Open(const std::string& path) {
  vnkRemoveLeftovers(path);  // of an export that was killed
  if (const int error = file_.Open(path)) return error;
  // The zip writer works on file_, so it is made only once that is open.
  zip_ = std::make_unique<VNKZipWriter>(file_);
  return 0;
}

void OfficeFile::add(const std::string& name, std::string_view content, bool packed) {
  if (!error_) error_ = zip_->Add(name, content, packed);
}

void OfficeFile::Add(const std::string& part, const std::string& type, std::string_view content) {
  types_.emplace_back(part, type);
  // Pictures are stored unpacked: formats such as PNG and JPEG are compressed already.
  add(part, content, !type.starts_with("image/"));
}

void OfficeFile::Add(const std::string& part, const std::string& type, VNKZipPieces& pieces) {
  types_.emplace_back(part, type);
  if (!error_) error_ = zip_->Add(part, pieces);
}

std::string OfficeFile::Relate(const std::string& from, std::string_view kind, const std::string& target,
                               bool outside) {
  std::vector<Relation>& relations = relations_[from];
  // A short kind such as "image" gets the usual prefix; one that starts with "http" is taken
  // whole, as the core properties need.
  relations.push_back(
      {std::string(kind.starts_with("http") ? "" : kRelationships) + std::string(kind), target, outside});
  // The id is the place in the list, counted from 1 for each source. Finish numbers them the same
  // way, so relations must not be removed or reordered.
  return "rId" + std::to_string(relations.size());
}

int OfficeFile::Finish(const VNKContent& content) {
  // Comes before the loops, which have to list this part and its relation too.
  Add("docProps/core.xml", "application/vnd.openxmlformats-package.core-properties+xml", coreProperties(content));
  Relate("", kCoreProperties, "docProps/core.xml");
  for (const auto& [from, relations] : relations_) {
    std::string folder, name;
    splitPath(from, folder, name);
    std::string xml = std::string(kXMLStart) +
                      "<Relationships xmlns=\"http://schemas.openxmlformats.org/package/2006/relationships\">";
    for (std::size_t i = 0; i < relations.size(); ++i)
      xml += "<Relationship Id=\"rId" + std::to_string(i + 1) + "\" Type=\"" + relations[i].kind + "\" Target=\"" +
             xmlText(relations[i].target) + (relations[i].outside ? "\" TargetMode=\"External\"/>" : "\"/>");
    // Relations of "word/document.xml" go to "word/_rels/document.xml.rels", those of the package
    // itself, with an empty source, to "_rels/.rels". They need no type of their own, as the
    // Default for "rels" covers them.
    add((folder.empty() ? "" : folder + "/") + "_rels/" + name + ".rels", xml + "</Relationships>");
  }
  std::string xml = std::string(kXMLStart) +
                    "<Types xmlns=\"http://schemas.openxmlformats.org/package/2006/content-types\"><Default "
                    "Extension=\"rels\" ContentType=\"application/vnd.openxmlformats-package.relationships+xml\"/>";
  for (const auto& [part, type] : types_) xml += "<Override PartName=\"/" + part + "\" ContentType=\"" + type + "\"/>";
  add("[Content_Types].xml", xml + "</Types>");
  // After an error the file is not committed.
  if (error_) return error_;
  if (const int error = zip_->Finish()) return error;
  return file_.Commit();
}
