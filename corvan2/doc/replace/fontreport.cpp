/*
 * Collects the texts and colour spaces for a font report, writes the report as one HTML page, and
 * carries letters of installed fonts into a document. The finders return lists of the kinds that
 * VNKFontReport holds, and vnkFontReportWrite only formats such lists, through a Writer whose
 * string grows from head to foot. Embedding needs no report, just the font audits: it builds a
 * second document whose page uses the letters, saves that to a temporary file and adds it to the
 * first one as a resource page.
 */
#include "corvan2/doc/replace/fontreport.h"

#include <algorithm>
#include <cstdio>
#include <memory>
#include <set>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkrespages.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkcolourarray.h"
#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/xmltext.h"

namespace {

constexpr double kWidth = 594, kHeight = 828, kSize = 12, kMargin = 20;  // of the page that keeps letters
constexpr double kFrame = 60;                                            // for the text of one font

// `style` is an index from 0 to 3 and is not checked here, so the order of the texts has to stay
// that of DKFontAudit::styles.
const char* styleText(int style) {
  constexpr const char* kTexts[] = {
      "There is a Standard version of this font available", "There is a Bold version of this font available",
      "There is an Italic version of this font available", "There is a Bold Italic version of this font available"};
  return kTexts[style];
}

class Writer {
 public:
  // The text is escaped here, once, so callers pass it as it is, names of documents and fonts
  // included. Raw() escapes nothing and is for markup alone.
  void Tag(const char* tag, std::string_view text) {
    html_ += "<" + std::string(tag) + ">" + escaped(text) + "</" + tag + ">\n";
  }
  void Say(const char* text) { Tag("p", dkGStrLookup(text)); }
  void Raw(std::string_view html) { html_ += html; }

  // Rows are closed by the letter that opens the next one: with 9 letters, the ninth writes
  // "</tr>" and a new "<tr>". The last row is closed behind the loop, which is right only because
  // no letters at all return early.
  void Letters(const char* caption, const istr& letters) {
    if (letters.empty()) return;
    constexpr int kInRow = 8;
    Say(caption);
    html_ += "<table border=\"1\">\n";
    int count = 0;
    for (std::size_t at = 0; at < letters.size();) {
      const char32_t letter = istrNext(letters, at);
      if (count % kInRow == 0) html_ += count ? "</tr>\n<tr>" : "<tr>";
      ++count;
      char cell[96];
      const auto code = static_cast<unsigned>(letter);
      // U+007F has no shape to show, so its cell has a bullet (8226), while the code below it
      // still says U+007F.
      std::snprintf(cell, sizeof cell, "<td align=\"center\">&#%u;<br>U+%04X</td>", letter == 0x7F ? 8226U : code,
                    code);
      html_ += cell;
    }
    html_ += "</tr>\n</table>\n";
  }

  std::string Take() { return std::move(html_); }
  static std::string escaped(std::string_view text) { return xmlText(text); }

 private:
  std::string html_;
};

// The format is looked up first and may be a translation. Replacing "%s" by hand keeps a title
// with "%" in it as it is, and a translation without "%s" is used unchanged.
std::string titled(const char* format, const std::string& title) {
  std::string text = dkGStrLookup(format);
  const std::size_t at = text.find("%s");
  return at == std::string::npos ? text : text.replace(at, 2, title);
}

const char* familyText(DKColourSpace::Family family) {
  using Family = DKColourSpace::Family;
  switch (family) {
    case Family::Gray:
      return "DeviceGray";
    case Family::RGB:
      return "DeviceRGB";
    case Family::CMYK:
      return "DeviceCMYK";
    case Family::Lab:
      return "Lab";
    case Family::ICC:
      return "ICCBased";
    case Family::Separation:
      return "Separation";
    case Family::DeviceN:
      return "DeviceN";
    case Family::Indexed:
      return "Indexed";
    case Family::Pattern:
      return "Pattern";
  }
  return "";
}

// Letters without an owner or a font add nothing. Each name is listed once, in the order in which
// the letters bring them up.
void noteFont(VNKReportedText& text, const DKText* owner) {
  if (!owner || !owner->font) return;
  const std::string& name = owner->font->wish().name;
  if (std::ranges::find(text.fonts, name) == text.fonts.end()) text.fonts.push_back(name);
}

}  // namespace

int vnkDocFindReportedTexts(DKDoc* doc, istrview start, istrview end, VNKProgress* progress,
                            std::vector<VNKReportedText>& texts) {
  // One empty token is enough to get the text fields instead. With both, the pattern is start,
  // "*", end, so each text found has its tokens in it.
  if (!start.empty() && !end.empty()) {
    DKTextSearch search;
    search.text = istr(start) + u"*" + istr(end);
    search.wildcards = true;
    VNKFileMatches matches;
    return vnkDocFindText(doc, search, {}, progress, matches,
                          [&](int, const DKPageText& page, const DKTextRange& range) {
                            VNKReportedText& text = texts.emplace_back();
                            text.text = page.text.substr(range.first, range.length);
                            for (std::size_t i = 0; i < range.length; ++i) noteFont(text, page.owners[range.first + i]);
                          });
  }
  return dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, [&](DKPage* page, int) {
    const DKPageText read = vnkPageGetText(page);
    // Starts at 0 on each page, so a text never runs on from the page before. It is other than 0
    // only after a text was added, which is why texts.back() is there below.
    std::uint32_t field = 0;
    for (std::size_t i = 0; i < read.text.size(); ++i) {
      // Letters that no text object owns belong to the field around them, if there is one.
      if (!read.owners[i]) {
        if (field) texts.back().text += read.text[i];
        continue;
      }
      // A new text begins where the field changes. Letters of the fields 3, 3, 0, 3 make two
      // texts, since the 0 between them resets `field`.
      if (read.owners[i]->field && read.owners[i]->field != field) texts.emplace_back();
      field = read.owners[i]->field;
      if (!field) continue;
      texts.back().text += read.text[i];
      noteFont(texts.back(), read.owners[i]);
    }
    return 0;
  });
}

std::vector<std::string> vnkDocListColourSpaces(DKDoc* doc, VNKProgress* progress) {
  // The set drops repeated names and sorts them, so the list does not depend on the order of the
  // catalogue.
  std::set<std::string> names;
  for (const DKSwatch& each : dkDocGetColourCatalogue(doc, progress)) {
    if (each.colour.space) names.insert(familyText(each.colour.space->family));
  }
  return {names.begin(), names.end()};
}

// Sections without content leave out their headings, too. The fonts are gone through twice: once
// for all that is said of each, then for a list of the unmapped ones.
std::string vnkFontReportWrite(const VNKFontReport& report, const std::string& title) {
  Writer page;
  page.Raw(
      "<!DOCTYPE html>\n<html>\n<head>\n<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\">\n");
  page.Tag("title", titled("Report For %s", title));
  page.Raw("</head>\n<body>\n");
  page.Tag("h2", titled("Font Report for %s", title));
  if (!report.texts.empty()) {
    page.Tag("h3", dkGStrLookup("Found Fielded/Tokenised Text:"));
    for (const VNKReportedText& text : report.texts) {
      std::string fonts;
      for (const std::string& font : text.fonts) fonts += (fonts.empty() ? "" : ", ") + font;
      page.Tag("p", istrtoUTF8(text.text) + " (" + fonts + ")");
    }
  }
  for (const DKFontAudit& font : report.fonts) {
    page.Tag("h3", font.name);
    page.Letters("Missing Chars:", font.missing);
    page.Letters("Missing in the document, but not in the installed font:", font.onlyInstalled);
    if (font.unembedded)
      page.Say(font.unembedded == font.count ? "This font is not embedded in the pdf"
                                             : "This font is partially unembedded in the pdf");
    if (font.withoutTexts) page.Say("Other programs may not be able to read text in this font");
    if (font.ambiguous) page.Say("Several codes of this font stand for one letter");
    if (font.installed) page.Say("This font is available on disk");
    // The style that the font has itself is passed over: for a bold font, index 1 is not offered
    // again.
    for (int style = 0; report.styles && style < 4; ++style) {
      if (font.styles[style] && style != static_cast<int>(font.style)) page.Say(styleText(style));
    }
    if (!font.HasProblem()) page.Say("No problems");
  }
  if (std::ranges::any_of(report.fonts, &DKFontAudit::unmapped)) {
    page.Tag("h3", dkGStrLookup("Unembedded Fonts Missing a To-Unicode map:"));
    for (const DKFontAudit& font : report.fonts)
      if (font.unmapped) page.Tag("p", font.name);
  }
  if (!report.colourSpaces.empty()) {
    page.Tag("h3", dkGStrLookup("Colour Spaces in the Document:"));
    for (const std::string& name : report.colourSpaces) page.Tag("p", name);
  }
  page.Raw("</body>\n</html>\n");
  return page.Take();
}

// A font with 2 of 2 unembedded needs letters if it is installed. With 1 of 2, it does only where
// letters were found in the installed font alone.
bool vnkFontNeedsLetters(const DKFontAudit& font) {
  return !font.onlyInstalled.empty() || (font.installed && font.unembedded == font.count);
}

// A font that is embedded at least in part gets just the letters that it lacks. For others, each
// wanted letter is tried on its own, so one that the installed font does not have is left out and
// the rest still go in. istrNext moves `at` on.
static istr lettersToEmbed(const DKFontAudit& audit, const DKInstalledFont& font, istrview wanted) {
  if (audit.unembedded < audit.count) return audit.onlyInstalled;
  istr letters;
  for (std::size_t at = 0; at < wanted.size();) {
    istr letter;
    istrAppend(letter, istrNext(wanted, at));
    if (dkInstalledFontHasText(font, letter)) letters += letter;
  }
  return letters;
}

// They are the document's only when a page has them, which is hidden, and joins those that it has already.
int vnkDocEmbedMissingLetters(DKDoc* doc, const std::vector<DKFontAudit>& fonts, istrview wanted, int& fixed) {
  std::unique_ptr<DKDoc> keeper;
  std::string path;
  if (const int error = vnkTmpName(path, ".pdf")) return error;
  int index = 0;
  // Resource pages that exist already are taken out into a file of their own, and the new page
  // goes behind them: its index is the count before it was inserted. Otherwise the new document's
  // first page, at 0, is used.
  if (dkDocGetResourcePages(doc).empty()) {
    keeper = dkDocCreate(kWidth, kHeight);
  } else {
    if (const int error = dkDocExtractResourcePage(doc, path)) return error;
    if (const int error = dkDocOpen(path, {}, keeper)) return error;
    index = dkDocGetPageCount(keeper.get());
    if (!dkDocInsertBlankPage(keeper.get(), index, kWidth, kHeight)) return VNK_CREATE_FAILED;
  }
  double top = kHeight - kMargin;
  for (const DKFontAudit& audit : fonts) {
    const auto& installed = dkInstalledFontsByName(dkFontNameKey(audit.name));
    if (!vnkFontNeedsLetters(audit) || installed.empty()) continue;
    const istr letters = lettersToEmbed(audit, *installed.front(), wanted);
    if (letters.empty()) continue;
    DKFont* font = dkLoadFontFileFont(keeper.get(), *installed.front());
    if (!font) return VNK_INVALID_DATA;
    dkFontAddCharacters(font, letters);
    DKTLSelection made;
    // The order is top, left, bottom, right, with y growing upwards: the first box reaches from
    // 808 down to 748, and from 20 to 574 across.
    const Rect box{top, kMargin, top - kFrame, kWidth - kMargin};
    if (const int error = vnkPageNewTextBox(dkDocGetPage(keeper.get(), index), box, font, kSize, letters, made))
      return error;
    // Each font takes 60 points until the box would leave the page. The thirteenth starts at 88,
    // and from the fourteenth on they share the one from 80 to 20, where letters may overlap.
    top = std::max(top - kFrame, kFrame + kMargin);
    ++fixed;
  }
  // `fixed` is only added to, so the caller has to start it at 0. If it still is 0, the document
  // stays without a new page.
  if (!fixed) return 0;
  std::string saved;
  // Another name than `path`, as the keeper may have been opened from that file. The document gets
  // its page only in the last step, after all that can fail in the keeper.
  if (const int error = vnkTmpName(saved, ".pdf")) return error;
  if (const int error = dkDocSave(keeper.get(), saved)) return error;
  return dkDocAddResourcePage(doc, saved);
}
