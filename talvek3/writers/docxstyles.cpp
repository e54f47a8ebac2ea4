/*
 * Finds the eight looks that a document's paragraphs mostly have and writes them as Word's styles
 * and settings. docxFindStyles first counts the whole content, cells of tables included, and then
 * takes the most frequent values for each kind of paragraph; normal text comes first, since the
 * others fall back on it. docxWriteStyles turns the result into XML, with headings and lists told
 * as differences from normal text. For single runs docxRunProperties makes the same comparison, so
 * the style passed to it must be the one that the text will really inherit. Lengths are in
 * twentieths of a point once docxParaOf has converted them.
 */
#include "talvek3/writers/docxstyles.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "talvek3/writers/xmltext.h"

namespace {

// Both are places in the arrays of eight: deeper headings share place 6, and items of lists come
// right behind it.
constexpr int kHeadings = 6, kListStyle = 7;
constexpr double kUsualSize = 11;

// Counts values by the letters that have them.
template <class Value>
struct Usual {
  std::map<Value, std::size_t> counts;
  Value Get(Value otherwise) const {
    // The map is sorted and the first of equal counts wins, so a tie goes to the smallest value
    // and the result doesn't depend on the order of the text.
    const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
    return most == counts.end() ? otherwise : most->first;
  }
};

// `letters` has indexes into the content's styles as its keys. It, `leading` and `align` are
// weighed by length of text, while `after` and `before` count paragraphs.
struct Count {
  Usual<int> letters, leading, after, before;
  Usual<std::string> align;
};

bool endsColumn(const std::vector<DItem>& items, std::size_t at) {
  if (at + 1 >= items.size()) return true;
  // Tops grow upwards on a page: after an item with its top at 100, one at 700 can only stand in a
  // new column. Equal tops, as of texts side by side, don't end it.
  return items[at + 1].page != items[at].page || items[at + 1].box.top > items[at].box.top;
}

// The level of the heading that follows; 0 for other text.
int headingBehind(const std::vector<DItem>& items, std::size_t at) {
  const ParaInfo* next = at + 1 < items.size() ? std::get_if<ParaInfo>(&items[at + 1].what) : nullptr;
  return next ? std::min(next->heading, kHeadings) : 0;
}

// Forms have nearly all of their text in cells, where paragraphs stand otherwise than elsewhere.
void count(const std::vector<DItem>& items, std::array<Count, 8>& counts, bool inCell = false) {
  for (std::size_t i = 0; i < items.size(); ++i) {
    // Tables inside cells are reached as well, and `inCell` stays true all the way down.
    if (const auto* table = std::get_if<VNKTable>(&items[i].what))
      for (const auto& row : table->rows)
        for (const VNKTableCell& cell : row) count(cell.items, counts, true);
    const ParaInfo* para = std::get_if<ParaInfo>(&items[i].what);
    if (!para) continue;
    Count& of = counts[static_cast<std::size_t>(docxStyleOf(*para))];
    std::size_t all = 0;
    for (const TextRun& run : para->runs) {
      of.letters.counts[run.style] += run.text.size();
      all += run.text.size();
    }
    const DocxPara look = docxParaOf(*para);
    // A leading of 0 means that none is known; counted, it could win over real ones.
    if (look.leading) of.leading.counts[look.leading] += all;
    // Cells have had their say on letters and leading by now; their alignment and distances would
    // distort those of the running text.
    if (inCell) continue;
    of.align.counts[look.align] += all;
    // Each paragraph has one, however long it is.
    if (endsColumn(items, i)) continue;
    ++of.after.counts[look.after];
    // The white above a heading is known only as the distance after the paragraph before it, so
    // that is counted for the heading's level too, whatever kind the upper paragraph is.
    if (const int heading = headingBehind(items, i))
      ++counts[static_cast<std::size_t>(heading)].before.counts[look.after];
  }
}

// In Word's XML such an element without a value means on; "0" is needed to switch off what a style
// has switched on.
const char* flag(bool on) {
  return on ? "" : " w:val=\"0\"";
}

std::string colourOf(const CharStyle& letters) {
  const DKRGB colour = letters.colour;
  return colour == DKRGB{} ? "auto" : docxGetColour(colour);
}

// All white between paragraphs is given as `after`, hence the 0 before. "exact" holds tight lines
// together, whereas "atLeast" lets a line grow with larger letters in it.
std::string paraProperties(const DocxStyle& style) {
  const DocxPara& para = style.para;
  std::string xml = "<w:spacing w:before=\"0\" w:after=\"" + std::to_string(para.after) + "\"";
  if (para.leading)
    xml +=
        " w:line=\"" + std::to_string(para.leading) + "\" w:lineRule=\"" + (style.tight ? "exact" : "atLeast") + "\"";
  return xml + "/><w:jc w:val=\"" + para.align + "\"/>";
}

}  // namespace

std::string docxWriteRule(const char* side, const std::optional<ParaRule>& rule) {
  // Word wants thickness in eighths of a point and distance in whole points. A rule of 0.5 points
  // becomes 4, one of 0.1 would be 0.8 and is raised to 2, and one of 20 points is cut from 160 to
  // 96.
  constexpr double kEighths = 8, kThinnest = 2, kThickest = 96, kFarthest = 31;
  if (!rule) return {};
  const auto size = std::lround(std::clamp(rule->height * kEighths, kThinnest, kThickest)),
             space = std::lround(std::clamp(rule->distance, 0.0, kFarthest));
  return std::string("<w:") + side + " w:val=\"" + (rule->dashed ? "dashed" : "single") + "\" w:sz=\"" +
         std::to_string(size) + "\" w:space=\"" + std::to_string(space) + "\" w:color=\"" +
         docxGetColour(rule->colour) + "\"/>";
}

const char* docxGetAlign(DKTLAlign align) {
  // The value of the enum is the index here, so both must keep the same order. "both" is Word's
  // name for justified text.
  constexpr const char* kAligns[] = {"left", "center", "right", "both"};
  return kAligns[static_cast<int>(align)];
}

std::string docxGetColour(const DKRGB& colour) {
  // Parts outside 0 to 1 are clamped first, which keeps each at two digits and the whole within
  // `text`: 0.5 gives 127.5, rounded to 128, or "80".
  const auto byte = [](float value) { return static_cast<unsigned>(std::lround(std::clamp(value, 0.0F, 1.0F) * 255)); };
  char text[8];
  std::snprintf(text, sizeof text, "%02X%02X%02X", byte(colour.r), byte(colour.g), byte(colour.b));
  return text;
}

int docxStyleOf(const ParaInfo& para) {
  // A heading that is also an item of a list counts as a heading.
  if (para.heading > 0) return std::min(para.heading, kHeadings);
  return para.props.list != DKTLList::None ? kListStyle : 0;
}

DocxPara docxParaOf(const ParaInfo& para) {
  constexpr double kSteps = 0.1;  // points: files are no more exact
  // Rounding to tenths lets nearly equal values be counted as one: 12.04 points become 240 twips,
  // 12.06 become 242.
  const auto rounded = [](double value) { return twips(std::round(value / kSteps) * kSteps); };
  return {docxGetAlign(para.props.align), rounded(para.props.leading), std::max(rounded(para.props.spaceAfter), 0)};
}

bool docxIsTight(double leading, double size) {
  constexpr double kNatural = 1.15, kLeast = 0.95;  // ems; below the latter letters would be cut off
  // Letters of 10 points are tight with a leading between 9.5 and 11.5, so 11 is and 9 isn't. An
  // unknown leading of 0 never is.
  return leading < kNatural * size && leading > kLeast * size;
}

DocxStyles docxFindStyles(const VNKContent& content) {
  std::array<Count, 8> counts;
  count(content.items, counts);
  DocxStyles styles;
  for (std::size_t i = 0; i < styles.size(); ++i) {
    // Styles are numbered from 0, so -1 tells that no paragraph of this kind had any runs.
    const int letters = counts[i].letters.Get(-1);
    // What nobody has looks like normal text; headings are bold then, and larger by their level.
    styles[i] = styles[0];
    if (letters >= 0) {
      styles[i].letters = content.styles[static_cast<std::size_t>(letters)];
    } else if (i == 0) {
      styles[i].letters.family = "Times New Roman";
      styles[i].letters.size = kUsualSize;
    } else if (i <= kHeadings) {
      styles[i].letters.bold = true;
      // Headings that nobody uses grow by 5, 3 and 1 points for levels 1 to 3, and not at all from
      // 4 on: above normal text of 11 points they get 16, 14, 12 and 11.
      styles[i].letters.size += std::max(0.0, 7.0 - 2.0 * static_cast<double>(i));
    }
    // Raised or unseen letters are a matter of single runs. As part of a style they would pass to
    // all its text, and docxRunProperties has no way to take them back.
    styles[i].letters.script = 0;
    styles[i].letters.unseen = false;
    // A heading level without text gets 0, which leaves the line distance out of its style; an
    // unused list style keeps that of normal text.
    styles[i].para.leading = counts[i].leading.Get(letters < 0 && i != kListStyle ? 0 : styles[i].para.leading);
    styles[i].para.after = counts[i].after.Get(styles[i].para.after);
    styles[i].para.align = counts[i].align.Get(styles[i].para.align);
    // This needs the final leading and size, and 20 twips make a point.
    styles[i].tight = docxIsTight(styles[i].para.leading / 20.0, styles[i].letters.size);
    // Where no heading of this kind followed a text in its column, its own distance after stands
    // in, so `after` has to be settled first.
    styles[i].before = counts[i].before.Get(styles[i].para.after);
  }
  return styles;
}

int docxGetAfter(const DocxStyles& styles, const std::vector<DItem>& items, std::size_t at, bool inPart) {
  const ParaInfo* para = std::get_if<ParaInfo>(&items[at].what);
  if (!para) return 0;
  // At the end of a column the measured distance says nothing about white between paragraphs, so
  // it is used just where something stands below, or where a cell or note ends.
  if ((inPart && at + 1 == items.size()) || !endsColumn(items, at)) return docxParaOf(*para).after;
  const int usual = styles[static_cast<std::size_t>(docxStyleOf(*para))].para.after;
  const int heading = headingBehind(items, at);
  // The heading may stand on the next page here and yet follow directly in Word, whose pages can
  // break elsewhere. With a usual 120 and 240 before the heading, the result is 240.
  return heading ? std::max(usual, styles[static_cast<std::size_t>(heading)].before) : usual;
}

std::set<const DItem*> docxFindTitles(const VNKContent& content) {
  constexpr double kOneLine = 1.6;  // of its leading
  constexpr int kMost = 3;          // lines; more are a list of their own
  const auto isBoldLine = [&content](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    // A leading of 12 allows a height below 19.2, which two lines exceed. Without the check for
    // runs, a paragraph that has none would pass as bold.
    return para && !para->runs.empty() && item.box.height() < kOneLine * para->props.leading &&
           std::ranges::all_of(para->runs, [&content](const TextRun& run) {
             return content.styles[static_cast<std::size_t>(run.style)].bold;
           });
  };
  // These point into `content.items`, so they hold only as long as that vector stays unchanged.
  std::set<const DItem*> titles;
  int lines = 0;  // of the title that is read, from its last one up
  for (std::size_t i = content.items.size(); i-- > 0;) {
    const DItem& item = content.items[i];
    // A bold line with nothing below it in its column has no text to stay with, and starts the
    // count anew.
    lines = isBoldLine(item) && !endsColumn(content.items, i) ? lines + 1 : 0;
    if (lines > 0 && lines <= kMost) titles.insert(&item);
  }
  return titles;
}

std::string docxRunProperties(const CharStyle& letters, const CharStyle& style, bool fromRight, double stretch) {
  std::string xml;
  if (letters.family != style.family) {
    const std::string family = xmlText(letters.family);
    // Word picks one of these four by the script of each letter; naming just one would leave the
    // others with the inherited font.
    xml += "<w:rFonts w:ascii=\"" + family + "\" w:hAnsi=\"" + family + "\" w:eastAsia=\"" + family + "\" w:cs=\"" +
           family + "\"/>";
  }
  const auto add = [&xml](const char* name, const std::string& rest) {
    xml += std::string("<w:") + name + rest + "/>";
  };
  if (letters.bold != style.bold) {
    add("b", flag(letters.bold));
    // Hebrew, Arabic and other complex scripts heed the "Cs" twins of bold, italic and size, not
    // the plain ones.
    add("bCs", flag(letters.bold));
  }
  if (letters.italic != style.italic) {
    add("i", flag(letters.italic));
    add("iCs", flag(letters.italic));
  }
  if (letters.smallCapitals != style.smallCapitals) add("smallCaps", flag(letters.smallCapitals));
  if (letters.strike != style.strike) add("strike", flag(letters.strike));
  // Comparing the written forms ignores differences too small to show in the file.
  if (colourOf(letters) != colourOf(style)) add("color", " w:val=\"" + colourOf(letters) + "\"");
  if (letters.apart != style.apart) add("spacing", " w:val=\"" + std::to_string(twips(letters.apart)) + "\"");
  const auto percent = std::lround(letters.stretch * stretch * 100);
  if (percent != std::lround(style.stretch * 100)) add("w", " w:val=\"" + std::to_string(percent) + "\"");
  // Word counts sizes in half points: 10.5 and 10.6 both give 21 and so don't differ. A size of 0
  // or less is left to the style.
  const auto halves = [](const CharStyle& each) { return std::to_string(std::max(std::lround(each.size * 2), 2L)); };
  if (halves(letters) != halves(style) && letters.size > 0) {
    add("sz", " w:val=\"" + halves(letters) + "\"");
    add("szCs", " w:val=\"" + halves(letters) + "\"");
  }
  if (letters.underline != style.underline) add("u", letters.underline ? " w:val=\"single\"" : " w:val=\"none\"");
  if (letters.ground != style.ground)
    add("shd", " w:val=\"clear\" w:color=\"auto\" w:fill=\"" +
                   (letters.ground ? docxGetColour(*letters.ground) : std::string("auto")) + "\"");
  // This isn't compared with the style, which docxFindStyles keeps at 0.
  if (letters.script) add("vertAlign", letters.script > 0 ? " w:val=\"superscript\"" : " w:val=\"subscript\"");
  if (fromRight) add("rtl", "");
  // The prefix w14 must be declared by the part that this goes into. The one that docxWriteStyles
  // begins doesn't do so, which is fine as long as styles are never unseen.
  if (letters.unseen && !style.unseen)  // some programs take 100 percent for none
    xml +=
        "<w14:textFill><w14:solidFill><w14:srgbClr w14:val=\"000000\"><w14:alpha w14:val=\"99000\"/></w14:srgbClr>"
        "</w14:solidFill></w14:textFill>";
  return xml;
}

std::string docxWriteStyles(const DocxStyles& styles, const std::string& language, bool loneLines) {
  std::string xml =
      "<w:styles xmlns:w=\"http://schemas.openxmlformats.org/wordprocessingml/2006/main\"><w:docDefaults>"
      "<w:rPrDefault><w:rPr>" +
      docxRunProperties(styles[0].letters, {});
  if (!language.empty()) xml += "<w:lang w:val=\"" + xmlText(language) + "\"/>";
  xml += "</w:rPr></w:rPrDefault><w:pPrDefault>" +
         std::string(loneLines ? "<w:pPr><w:widowControl w:val=\"0\"/></w:pPr>" : "") +
         "</w:pPrDefault></w:docDefaults>"
         "<w:style w:type=\"paragraph\" w:default=\"1\" w:styleId=\"Normal\"><w:name w:val=\"Normal\"/><w:qFormat/>"
         "<w:pPr>" +
         paraProperties(styles[0]) + "</w:pPr></w:style>";
  for (int level = 1; level <= kHeadings; ++level) {
    const std::string number = std::to_string(level);
    const DocxStyle& style = styles[static_cast<std::size_t>(level)];
    xml += "<w:style w:type=\"paragraph\" w:styleId=\"Heading" + number + "\"><w:name w:val=\"heading " + number +
           "\"/><w:basedOn w:val=\"Normal\"/><w:next w:val=\"Normal\"/><w:uiPriority w:val=\"9\"/><w:qFormat/>"
           "<w:pPr><w:keepNext/>" +
           paraProperties(style) + "<w:outlineLvl w:val=\"" + std::to_string(level - 1) + "\"/></w:pPr><w:rPr>" +
           docxRunProperties(style.letters, styles[0].letters) + "</w:rPr></w:style>";
  }
  const DocxStyle& list = styles[kListStyle];
  xml +=
      "<w:style w:type=\"paragraph\" w:styleId=\"ListParagraph\"><w:name w:val=\"List Paragraph\"/>"
      "<w:basedOn w:val=\"Normal\"/><w:uiPriority w:val=\"34\"/><w:qFormat/><w:pPr>" +
      paraProperties(list) + "</w:pPr><w:rPr>" + docxRunProperties(list.letters, styles[0].letters) +
      "</w:rPr></w:style>"
      "<w:style w:type=\"character\" w:styleId=\"FootnoteReference\"><w:name w:val=\"footnote reference\"/>"
      "<w:rPr><w:vertAlign w:val=\"superscript\"/></w:rPr></w:style>";
  return xml + "</w:styles>";
}

bool docxIsFromRight(istrview text) {
  // Hebrew, Arabic and their kin, and the forms that old files have for them. Unlike vnkIsRtl, no sign for what can't
  // be read, which has no direction.
  return std::ranges::any_of(text, [](ichar c) {
    // A single such letter is enough. The upper bounds are excluded, which leaves out 0xFEFF, the
    // byte order mark.
    return (c >= 0x590 && c < 0x900) || (c >= 0xFB1D && c < 0xFDFF) || (c >= 0xFE70 && c < 0xFEFF);
  });
}

// `properties` must be finished XML, as nothing is escaped here, and its elements must be ones
// that the standard's order allows between defaultTabStop and compat. Mode 15 keeps newer versions
// of Word from opening the file in compatibility mode.
std::string docxWriteSettings(const std::string& properties) {
  return std::string(kXMLStart) +
         "<w:settings xmlns:w=\"http://schemas.openxmlformats.org/wordprocessingml/2006/main\">"
         "<w:defaultTabStop w:val=\"1440\"/>" +
         properties +
         "<w:compat><w:doNotExpandShiftReturn/><w:compatSetting w:name=\"compatibilityMode\" "
         "w:uri=\"http://schemas.microsoft.com/office/word\" w:val=\"15\"/></w:compat></w:settings>";
}
