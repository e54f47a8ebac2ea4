/*
 * Gives export styles the macros that put facts of a document into the output. A macro reads the
 * scene, appends its text and returns 0 or an error code. The scene is shared and changes as the
 * writer moves on, so its item, paragraph, letters and cell must be set before a macro that needs
 * them is expanded. Fonts and colours get their numbers at first use and are kept in the scene;
 * the tables of them are therefore only whole once the text has been written. exportAddMacros
 * registers the macros.
 */
#include "talvek3/writers/exportscene.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/file/dkstream.h"
#include "dkd/layout/dklists.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"
#include "talvek3/macros/macrolength.h"
#include "talvek3/macros/outputmap.h"
#include "talvek3/writers/docxtables.h"

// Each macro is a function that appends to the output. Those that tell of a paragraph, letters, a cell or a page are
// out of scope elsewhere; the table at the end says which, and how many arguments they take.
namespace {

using Arguments = Srep::Arguments;

// What the scene must hold before a macro may run. Page asks for an item, not for scene.page, so
// it also holds where text flows.
enum class Scope { None, Page, Para, Letters, Cell };

void append(std::string& out, double value, int decimals = 0) {
  vnkAppendFixed(out, value, decimals);
}

int invalid(const char* macro, const std::string& argument) {
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "[%s '%s'] - invalid argument", macro, argument.c_str());
}

// True as soon as one character could be read; text behind the number isn't refused here.
// calculate, writeMargin and others use the result to tell a number from a word.
bool readNumber(const std::string& text, double& value) {
  const std::size_t read = vnkReadReal(text, value);
  return read > 0;
}

void appendText(const ExportScene& scene, istrview text, std::string& out) {
  markupAppendText(out, text, scene.form);
}
void appendText(const ExportScene& scene, std::string_view utf8, std::string& out) {
  appendText(scene, utf8toistr(utf8), out);
}

// Looks a value up and adds it if it is new, so numbers follow first use: Times, Arial, Times give
// 0, 1, 0. Values already there don't move, for numbers written earlier must stay true.
template <class Value>
std::size_t numberOf(std::vector<Value>& values, const Value& value) {
  const auto found = std::ranges::find(values, value);
  if (found != values.end()) return static_cast<std::size_t>(found - values.begin());
  values.push_back(value);
  return values.size() - 1;
}

// ---- The document and its files

std::string stemOf(const std::string& path) {
  const std::string name = vnkPathGetName(path);
  // A name without a dot stays whole, because find_last_of then gives npos, which substr takes as
  // the end.
  return name.substr(0, name.find_last_of('.'));
}

int writeTitle(ExportScene& scene, const Arguments&, std::string& out) {
  const istr& title = scene.content->title;
  exportAppendMapped(scene, title.empty() ? utf8toistr(stemOf(scene.path)) : title, out);
  return 0;
}

template <istr VNKContent::*Fact>
int writeFact(ExportScene& scene, const Arguments&, std::string& out) {
  exportAppendMapped(scene, scene.content->*Fact, out);
  return 0;
}

int writeLanguage(ExportScene& scene, const Arguments&, std::string& out) {
  appendText(scene, scene.content->language, out);
  return 0;
}

// Or the folder around it, the one around that, and so on.
int writeFileName(ExportScene& scene, const Arguments& arguments, std::string& out) {
  std::string path = scene.path;
  // Each level cuts the last part of the path: from a/b/c.pdf, 1 leaves a/b and writes b, 2 writes
  // a. Where no slash is left all of it goes, and the loop ends with an empty name.
  for (int level = arguments.empty() ? 0 : std::atoi(arguments[0].c_str()); level > 0 && !path.empty(); --level)
    path.erase(path.find('/') == std::string::npos ? 0 : path.find_last_of('/'));
  appendText(scene, stemOf(path), out);
  return 0;
}

int writeCleanFileName(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // Not escaped, since exportCleanName has already put an underscore for signs such as < and &.
  out += exportCleanName(stemOf(arguments.empty() ? scene.path : arguments[0]));
  return 0;
}

int writePageCount(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.doc ? dkDocGetPageCount(scene.doc) : static_cast<double>(scene.content->pages.size()));
  return 0;
}

int writePageNumber(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double offset = 0, width = 4;
  if (!arguments.empty()) readNumber(arguments[0], offset);
  if (arguments.size() > 1) readNumber(arguments[1], width);
  // Without a document the page itself is the last one known, so an offset can't lead past it.
  const double count = scene.doc ? dkDocGetPageCount(scene.doc) : static_cast<double>(scene.item->page + 1);
  std::string number;
  // Pages count from 0 inside and from 1 outside. The sum is held between the first page and the
  // last: on the ninth page of 10, an offset of 5 gives 10.
  append(number, std::clamp(scene.item->page + 1 + offset, 1.0, std::max(count, 1.0)));
  // Filled with zeros to four digits unless told otherwise, so page 12 becomes 0012; longer
  // numbers stay whole.
  const auto digits = static_cast<std::size_t>(std::clamp(width, 1.0, 20.0));
  if (number.size() < digits) number.insert(0, digits - number.size(), '0');
  out += number;
  return 0;
}

int writePageLabel(ExportScene& scene, const Arguments&, std::string& out) {
  if (scene.doc) appendText(scene, dkDocGetPageLabel(scene.doc, scene.item->page), out);
  return 0;
}

// ---- Text and numbers

int repeat(ExportScene&, const Arguments& arguments, std::string& out) {
  constexpr double kMost = 10'000, kLongest = 1 << 24;  // times; bytes, for repetitions can stand within each other
  double count = 0;
  readNumber(arguments[0], count);
  // Checked before anything is written. 10,000 times 1,677 bytes still pass, 1,678 don't; a count
  // above 10,000 is cut to it, and one below 1 writes nothing.
  if (std::min(count, kMost) * static_cast<double>(arguments[1].size()) > kLongest)
    return vnkErrorSet(VNK_LIMIT, "A style repeats too much text");
  for (int i = 0; i < static_cast<int>(std::min(count, kMost)); ++i) out += arguments[1];
  return 0;
}

int isEqual(ExportScene&, const Arguments& arguments, std::string& out) {
  // Arguments 2 and 3 are the texts for yes and no. Without the last one, a no writes nothing.
  return exportChoose(arguments, istrEqualNoCase(utf8toistr(arguments[0]), utf8toistr(arguments[1])) ? 2 : 3, out);
}

template <char Operation>
int calculate(ExportScene&, const Arguments& arguments, std::string& out) {
  double x = 0, y = 0;
  // Two minus signs cancel out, so --5 is read as 5, as when a minus is put before a negative
  // number.
  const bool negated = arguments[1].starts_with("--");
  if (!readNumber(arguments[0], x) || !readNumber(negated ? arguments[1].substr(2) : arguments[1], y))
    return vnkErrorSet(VNK_SYNTAX, "Invalid parameter for MATH OP macro");
  constexpr double kNothing = 0.0005;
  // Division by less than 0.0005 either way gives 0, so that no infinity gets into the output.
  const double value = Operation == '+'   ? x + y
                       : Operation == '-' ? x - y
                       : Operation == '*' ? x * y
                                          : (std::fabs(y) < kNothing ? 0 : x / y);
  append(out, value, 3);
  return 0;
}

int copyText(ExportScene&, const Arguments& arguments, std::string& out) {
  out += arguments[0];
  return 0;
}

// ---- Places, in points or other units

using Length = double (*)(const ExportScene& scene);
template <Length Measure>
int writeLength(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return macroAppendLength(Measure(scene), arguments, out);
}

const ExportSection& sectionOf(const ExportScene& scene) {
  // scene.section must be the number of a section that exists; PAGEWIDTH and PAGEHEIGHT ask here
  // too where no page is set.
  return scene.sections[scene.section];
}
int writePageNumbers(ExportScene& scene, const Arguments&, std::string& out) {
  const ExportSection& section = sectionOf(scene);
  // D, Arabic numbers, is what Rich Text uses by itself and needs no word; r is small Roman, and
  // other values become large Roman.
  if (section.numbers != 'D') out += section.numbers == 'r' ? "\\pgnlcrm" : "\\pgnucrm";
  if (section.countsAnew) out += "\\pgnrestart\\pgnstarts" + std::to_string(section.number);
  return 0;
}

// A page set in the scene has its own size; otherwise that of the section holds.
double pageWidth(const ExportScene& scene) {
  return scene.page ? scene.page->width : sectionOf(scene).width;
}
double pageHeight(const ExportScene& scene) {
  return scene.page ? scene.page->height : sectionOf(scene).height;
}
double left(const ExportScene& scene) {
  return scene.item->box.left;
}
double fromTop(const ExportScene& scene) {
  // Boxes are measured from the bottom edge, while POSY counts from the top: on a page 842 high, a
  // top at 800 gives 42.
  return pageHeight(scene) - scene.item->box.top;
}
double fromBottom(const ExportScene& scene) {
  return scene.item->box.bottom;
}
double width(const ExportScene& scene) {
  // A cell's own size is used where its height is above 0; otherwise, and outside tables, the box
  // of the item counts.
  return scene.cell && scene.cell->height > 0 ? scene.cell->width : scene.item->box.width();
}
double height(const ExportScene& scene) {
  return scene.cell && scene.cell->height > 0 ? scene.cell->height : scene.item->box.height();
}
// "clip": as much of a picture as is seen, which is all that exports write. "adjust": larger letters of other fonts
// need more room.
int writeWidth(ExportScene& scene, const Arguments& given, std::string& out) {
  // A copy, because the words handled here are taken out before macroAppendLength sees the rest.
  Arguments arguments = given;
  constexpr double kMost = 0.25, kPerPoint = 1.0 / 75;
  double value = width(scene);
  // One seventy-fifth more for each point above the usual size, up to a quarter: letters of 25
  // where 10 are usual get 20 percent more room. Smaller letters aren't narrowed.
  if (std::erase(arguments, "adjust") > 0 && scene.letters)
    value *= 1 + std::clamp((scene.letters->size - scene.usual[0].letters.size) * kPerPoint, 0.0, kMost);
  std::erase(arguments, "clip");
  return macroAppendLength(value, arguments, out);
}
int writeTurn(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.item->turn, 1);
  return 0;
}

// In points, from the line up to a word that doesn't stand on it.
int writeRise(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.up, 1);
  return 0;
}

// The margins of the page; PAGEMARGIN left tw.
int writePageMargin(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const ExportSection& section = sectionOf(scene);
  const std::string& side = arguments[0];
  if (side != "left" && side != "right" && side != "top" && side != "bottom") return invalid("PAGEMARGIN", side);
  return macroAppendLength(side == "left"    ? section.left
                           : side == "right" ? section.right
                           : side == "top"   ? section.top
                                             : section.bottom,
                           arguments, out, 1);
}

// ---- Paragraphs

int writeMargin(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const DKTLParaProps& props = scene.para->props;
  // Where text flows, the indents of centred lines say only how wide they were.
  const bool centred = props.align == DKTLAlign::Centre && !scene.page;
  double value = 0, scale = 1;
  if (arguments[0] == "first")
    value = props.first - props.start;
  else if (arguments[0] == "left")
    value = props.start;
  else if (arguments[0] == "right")
    value = props.end;
  else
    return invalid("MARGINSIZE", arguments[0]);
  if (arguments.size() > 1 && !readNumber(arguments[1], scale))
    return vnkErrorSet(VNK_SYNTAX, "Invalid multiplier for MARGINSIZE macro");
  // Rounded to whole points before scaling, so 17.6 with a factor of 20 gives 360, not 352. The
  // first line is taken relative to the start, so a hanging one comes out negative.
  append(out, centred ? 0 : std::round(value) * scale);
  return 0;
}

int writeAlign(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const PictureInfo* picture = std::get_if<PictureInfo>(&scene.item->what);
  // The table only asks for an item here, so this macro checks for itself that there is something
  // with an alignment.
  if (!picture && !scene.para) return vnkErrorSet(VNK_NOT_IN_SCOPE, "%s macro out of scope", "ALIGN");
  // The number of the alignment picks the argument, so a style must give its texts in the order of
  // these numbers.
  return exportChoose(arguments, static_cast<std::size_t>(picture ? picture->align : scene.para->props.align), out);
}

int writeTabs(ExportScene& scene, const Arguments&, std::string& out) {
  constexpr const char* kKinds[] = {"", "\\tqr", "\\tqc", "\\tqdec"};
  for (const DKTLTab& tab : scene.para->props.tabs.value_or(std::vector<DKTLTab>())) {
    // Rich Text wants the kind and the leader of a tab before its \tx; a left tab has no word for
    // its kind.
    out += kKinds[static_cast<int>(tab.kind)];
    if (tab.leader) out += tab.leader == U'-' ? "\\tlhyph" : tab.leader == U'_' ? "\\tlul" : "\\tldot";
    out += "\\tx" + std::to_string(twips(tab.at));
  }
  return 0;
}

int isFromRight(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.para->fromRight ? 0 : 1, out);
}

int isVertical(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // The scope is Page, so this can be asked before a paragraph is set; then the item's own
  // paragraph answers, and an item that is none counts as not vertical.
  const ParaInfo* para = scene.para ? scene.para : std::get_if<ParaInfo>(&scene.item->what);
  return exportChoose(arguments, para && para->vertical ? 0 : 1, out);
}

int isNewPage(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.para->newPage ? 0 : 1, out);
}

int isIndented(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr double kLeast = 6;
  const DKTLParaProps& props = scene.para->props;
  // An indent under 6 points doesn't count, nor does one of centred lines.
  return exportChoose(arguments, props.align != DKTLAlign::Centre && props.start >= kLeast ? 0 : 1, out);
}

int writeIndent(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // The kind is an index into scene.usual, which must have an entry for it. At least 1 point,
  // since the size divides the indent below.
  const double size = std::max(scene.usual[static_cast<std::size_t>(scene.kind)].letters.size, 1.0);
  const double indent = scene.para->props.first - scene.para->props.start;
  constexpr double kLetter = 0.7, kMost = 100;
  // A letter is reckoned as 0.7 of the size: 20 points at size 12 make 2.38, so the text is
  // written twice. A hanging first line gives a negative number and writes nothing.
  for (long i = std::lround(std::min(indent / (kLetter * size), kMost)); i > 0; --i) out += arguments[0];
  return 0;
}

// That most of its letters have.
double sizeOf(const ExportScene& scene, const ParaInfo& para) {
  // Runs of one size add up, even when their styles differ. The map goes from small to large, and
  // max_element keeps the first of equals, so the smaller size wins a tie.
  std::map<double, std::size_t> letters;
  for (const TextRun& run : para.runs)
    if (static_cast<std::size_t>(run.style) < scene.content->styles.size())
      letters[scene.content->styles[static_cast<std::size_t>(run.style)].size] += run.text.size();
  const auto most = std::ranges::max_element(letters, {}, [](const auto& each) { return each.second; });
  // A paragraph without letters takes the usual size. At least 1, since writeLeading divides by
  // it.
  return std::max(most == letters.end() ? scene.usual[0].letters.size : most->first, 1.0);
}

int writeLeading(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr double kPercent = 100, kTwips = 20, kLine = 1.6;  // the last one in ems: no box of two lines is as low
  const double leading = scene.para->props.leading, size = sizeOf(scene, *scene.para);
  const std::string unit = arguments.empty() ? "" : arguments[0];
  // A leading of 18 points for letters of 12 gives 150 here, and 1.5 in ems where there are
  // several lines.
  if (unit == "per") return append(out, leading * kPercent / size), 0;
  if (unit == "em") {
    // A box lower than 1.6 times the letters holds one line, which gets 1 whatever its leading.
    // The item is asked for first, as the scope of this macro only promises a paragraph.
    const bool single = leading <= 0 || (scene.item && scene.item->box.height() < kLine * size);
    return append(out, single ? 1 : leading / size, 2), 0;
  }
  if (unit == "rtf") return append(out, leading * kTwips), 0;  // at least, so that larger letters aren't cut
  return macroAppendLength(leading, arguments, out);
}

int writeSpaceAfter(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr double kTwips = 20;
  // scene.after is in twentieths of a point, the length handed on in points: 240 become 12.
  return macroAppendLength(scene.after / kTwips, arguments, out);
}

int writeHeadingLevel(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double offset = 0;
  if (!arguments.empty()) readNumber(arguments[0], offset);
  // Held to 1 to 6 before the offset is added, so kind 0 counts as 1, and with an offset of 1 as
  // 2.
  append(out, std::clamp(scene.kind, 1, 6) + offset);
  return 0;
}

int writeKind(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.kind);
  return 0;
}

// ---- Items of lists

int writeListID(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.list);
  return 0;
}

int writeListLevel(ExportScene& scene, const Arguments&, std::string& out) {
  constexpr int kMost = 9;
  // Levels count from 1 in the paragraph and from 0 in the output; Rich Text knows nine, so 12
  // becomes 8, and 0 stays 0.
  append(out, std::clamp<int>(scene.para->props.level, 1, kMost) - 1);
  return 0;
}

int writeListLabel(ExportScene& scene, const Arguments&, std::string& out) {
  appendText(scene, scene.para->label, out);
  return 0;
}

int isNumbered(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.para->props.list == DKTLList::Numbers ? 0 : 1, out);
}

int writeListStart(ExportScene& scene, const Arguments&, std::string& out) {
  // The number is read back from the label itself, so an item labelled 5. gives 5.
  append(out, dkTLLabelParse(scene.para->label, {}).value);
  return 0;
}

// How HTML calls the form of a number: 1, a, A, i or I.
int writeListType(ExportScene& scene, const Arguments&, std::string& out) {
  const DKTLLabel label = dkTLLabelParse(scene.para->label, {});
  // Capital letters come before a in the character set, so the first digit tells large from small:
  // IV gives I, iv gives i.
  const bool large = !label.digits.empty() && label.digits[0] < u'a';
  out += label.kind == DKTLLabel::Letter  ? (large ? 'A' : 'a')
         : label.kind == DKTLLabel::Roman ? (large ? 'I' : 'i')
                                          : '1';
  return 0;
}

// ---- Letters

int writeFontName(ExportScene& scene, const Arguments& arguments, std::string& out) {
  if (arguments.empty()) return appendText(scene, scene.letters->family, out), 0;
  if (arguments[0] != "index") return invalid("FONTNAME", arguments[0]);
  // Asking for the number also enters the font, so RTFFONTTABLE must be expanded after the text
  // that uses it.
  append(out, static_cast<double>(numberOf(scene.fonts, scene.letters->family)));
  return 0;
}

int writeFullFontName(ExportScene& scene, const Arguments&, std::string& out) {
  appendText(scene, scene.letters->font, out);
  return 0;
}

// In percent: laid-out pages want the letters of other fonts as wide as those that stood there.
int writeLetterWidth(ExportScene& scene, const Arguments&, std::string& out) {
  constexpr double kPercent = 100;
  // Without known widths, or for letters without a look, only scene.fit counts; a stretch of 0.95
  // and a fit of 1 give 95.
  const bool known = scene.widths && scene.look >= 0;
  const double stretch = known ? (*scene.widths)[static_cast<std::size_t>(scene.look)].stretch : 1;
  append(out, std::round(stretch * scene.fit * kPercent));
  return 0;
}

const char* webFamilyOf(const CharStyle& letters) {
  // Fixed width is asked first, for such letters may have serifs too.
  return letters.fixed ? "monospace" : letters.serif ? "serif" : "sans-serif";
}

int writeWebFamily(ExportScene& scene, const Arguments&, std::string& out) {
  out += webFamilyOf(*scene.letters);
  return 0;
}

double baseSize(const ExportScene& scene) {
  // Never below 1, as appendSize divides by it.
  return std::max(scene.usual[0].letters.size, 1.0);
}

// "adjust" may stand before or behind the form that is wanted.
int appendSize(const ExportScene& scene, double size, const Arguments& arguments, std::string& out) {
  constexpr double kLarge = 16, kNarrow = 0.7;  // points; of a condensed font, whose letters seem smaller
  const auto isAdjust = [](const std::string& argument) { return argument == "adjust"; };
  const bool adjusts = std::ranges::any_of(arguments, isAdjust);
  const auto form = std::ranges::find_if_not(arguments, isAdjust);
  if (adjusts && size > kLarge && scene.letters) {
    const std::string name = vnkStrLower(scene.letters->font + scene.letters->family);
    // A condensed font of 20 points thus comes out as 14. Up to 16 points nothing changes.
    if (name.find("cond") != std::string::npos || name.find("compres") != std::string::npos) size *= kNarrow;
  }
  double scale = 0;
  if (form == arguments.end()) {
    append(out, size, adjusts ? 2 : 1);
  } else if (*form == "rtf") {
    // Rich Text counts in half points: 10.5 becomes 21, and the least is 2.
    append(out, std::max(std::round(size * 2), 2.0));
  } else if (*form == "html") {
    constexpr double kSteps[] = {0.7, 0.9, 1.1, 1.35, 1.75, 2.5};  // times the usual size, which is the third of seven
    // Counts the steps that the size reaches. With 10 as usual, 12 passes 7, 9 and 11 and gives 4,
    // while 10 itself gives 3.
    append(out, 1 + static_cast<double>(
                        std::ranges::count_if(kSteps, [&](double step) { return size >= step * baseSize(scene); })));
  } else if (*form == "%") {
    constexpr double kPercent = 100;
    append(out, size * kPercent / baseSize(scene));
  } else if (readNumber(*form, scale)) {
    append(out, size * scale, 2);
  } else {
    return vnkErrorSet(VNK_SYNTAX, "Bad parameter '%s' for FONTSIZE", form->c_str());
  }
  return 0;
}

int writeFontSize(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return appendSize(scene, scene.letters->size, arguments, out);
}

int writeFontBaseSize(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return appendSize(scene, baseSize(scene), arguments, out);
}

int partOf(float value) {
  constexpr float kMost = 255;
  // Clamped first, so that a value outside 0 to 1 can't leave the range of a byte; 0.5 becomes
  // 128.
  return static_cast<int>(std::lround(std::clamp(value, 0.0F, 1.0F) * kMost));
}

// The whole colour, or a part of it, in one of three forms.
int writeColour(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const DKRGB colour = scene.letters->colour;
  const std::uint8_t rgb[] = {static_cast<std::uint8_t>(partOf(colour.r)), static_cast<std::uint8_t>(partOf(colour.g)),
                              static_cast<std::uint8_t>(partOf(colour.b))};
  // Plain inks, as people reckon them: a colour profile would make black of all four.
  constexpr int kMost = 255;
  const int most = std::max({rgb[0], rgb[1], rgb[2]});
  // The brightest part sets the black, and each ink is what its part lacks to that. Red 200, green
  // 100 and blue 50 give cyan 0, magenta 100, yellow 150 and black 55.
  const auto ink = [most](std::uint8_t light) { return static_cast<std::uint8_t>(most - light); };
  const unsigned whole = static_cast<unsigned>(rgb[0]) << 16 | static_cast<unsigned>(rgb[1]) << 8 | rgb[2];
  char text[8];
  std::snprintf(text, sizeof text, "%06x", whole);
  if (arguments.empty()) return out += text, 0;
  const std::pair<std::string_view, std::uint8_t> parts[] = {{"red", rgb[0]},
                                                             {"grn", rgb[1]},
                                                             {"blu", rgb[2]},
                                                             {"cyan", ink(rgb[0])},
                                                             {"magenta", ink(rgb[1])},
                                                             {"yellow", ink(rgb[2])},
                                                             {"black", static_cast<std::uint8_t>(kMost - most)}};
  // Optional rather than 0 for none, because 0 is a real value of a part. The order of the words
  // is free, but a second part is an error.
  std::optional<unsigned> part;
  std::string form = "hex";
  for (const std::string& argument : arguments) {
    const auto* found = std::ranges::find(parts, argument, &std::pair<std::string_view, std::uint8_t>::first);
    if (found != std::end(parts)) {
      if (part)
        return vnkErrorSet(VNK_SYNTAX, "COLOR: 1 modifier only: red | green | blue | cyan | magenta | yellow | black");
      part = found->second;
    } else if (argument == "hex" || argument == "dec" || argument == "%") {
      form = argument;
    } else {
      return vnkErrorSet(VNK_INVALID_ARGUMENT, "COLOR: '%s'", argument.c_str());
    }
  }
  if (form == "%" && !part) return vnkErrorSet(VNK_SYNTAX, "COLOR: %% requires red, green or blue");
  constexpr double kPercent = 100.0 / 255;
  if (form == "dec") return append(out, part.value_or(whole)), 0;
  if (form == "%") return append(out, *part * kPercent), 0;
  std::snprintf(text, sizeof text, "%x", part.value_or(whole));
  out += text;
  return 0;
}

// The table of colours begins with black.
int writeColourIndex(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double offset = 0;
  if (!arguments.empty()) readNumber(arguments[0], offset);
  // writeColourTable opens with an entry for the automatic colour, so the first colour of the
  // scene is number 1 in Rich Text, and a style has to add an offset of 1.
  append(out, static_cast<double>(numberOf(scene.colours, scene.letters->colour)) + offset);
  return 0;
}

template <bool CharStyle::*Property>
int hasProperty(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.letters->*Property ? 0 : 1, out);
}

int isBaseColour(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.letters->colour == scene.usual[0].letters.colour ? 0 : 1, out);
}

int writeLook(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.look);
  return 0;
}

// ---- Tables

int writeColumnSpan(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.cell->columns);
  return 0;
}

int writeRowSpan(ExportScene& scene, const Arguments&, std::string& out) {
  // A place in the grid without a cell of its own spans one row.
  append(out, scene.cell->cell ? scene.cell->cell->rowSpan : 1);
  return 0;
}

// Rich Text names the first of the cells that are one, and the others.
int isRowSpan(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // A cell of a single row writes neither argument, so a style needs no test of its own before the
  // words for joined cells.
  if (!scene.cell->cell || scene.cell->cell->rowSpan < 2) return 0;
  return exportChoose(arguments, scene.cell->first ? 0 : 1, out);
}

int isEmptyCell(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, !scene.cell->cell || scene.cell->cell->items.empty() ? 0 : 1, out);
}

// The colour behind a cell, for the web or by its number in the table of colours.
int writeGround(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const std::optional<DKRGB> ground = scene.cell->cell ? scene.cell->cell->ground : std::nullopt;
  if (!ground) return 0;
  if (arguments.empty()) return out += docxGetColour(*ground), 0;
  if (arguments[0] != "index") return invalid("GROUND", arguments[0]);
  double offset = 0;
  if (arguments.size() > 1) readNumber(arguments[1], offset);
  // Grounds share the list with the colours of letters, so equal ones have one number. They are
  // entered here, which must happen before RTFCOLORTABLE is expanded.
  append(out, static_cast<double>(numberOf(scene.colours, *ground)) + offset);
  return 0;
}

int hasGround(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.cell->cell && scene.cell->cell->ground ? 0 : 1, out);
}

// In twentieths of a point, or times a number, or in a unit.
int writeColumnRight(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr double kTwips = 20;
  double factor = kTwips;
  // A single argument may be a factor or a unit; only what can't be read as a number goes to
  // macroAppendLength. Nothing given means twentieths.
  if (arguments.size() == 1 && !readNumber(arguments[0], factor))
    return macroAppendLength(scene.cell->right, arguments, out);
  if (arguments.size() > 1) return macroAppendLength(scene.cell->right, arguments, out);
  // Whole points first, then the factor: 100.4 becomes 2000, not 2008.
  return append(out, std::trunc(std::round(scene.cell->right) * factor)), 0;
}

int writeCellMargin(ExportScene& scene, const Arguments&, std::string& out) {
  if (scene.table) append(out, docxFindCellMargin(*scene.table));
  return 0;
}

int hasBorder(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.table && scene.table->ruled ? 0 : 1, out);
}

// Of tables with lines: whether these stand between columns, too.
int hasWalls(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // Writes nothing for a table without lines, neither yes nor no.
  return scene.table && scene.table->ruled ? exportChoose(arguments, scene.table->onlyAcross ? 1 : 0, out) : 0;
}

int isInTable(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return exportChoose(arguments, scene.table ? 0 : 1, out);
}

// ---- Pictures, links and notes

int writePictureFile(ExportScene& scene, const Arguments&, std::string& out) {
  out += scene.pictureFile;
  return 0;
}

int writePictureData(ExportScene& scene, const Arguments&, std::string& out) {
  out += scene.pictureData;
  return 0;
}

int writeAddress(ExportScene& scene, const Arguments&, std::string& out) {
  appendText(scene, scene.address, out);
  return 0;
}

int writeTarget(ExportScene& scene, const Arguments&, std::string& out) {
  // TARGET and HYPERDEST both end here, so the name at a place and in a link to it agree: target
  // 12 is Place12 in both.
  out += "Place";
  append(out, scene.target);
  return 0;
}

int writeNoteNumber(ExportScene& scene, const Arguments&, std::string& out) {
  append(out, scene.note + 1);
  return 0;
}

// ---- Tables of what was used

int writeFontTable(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double set = 0;  // of characters
  if (!arguments.empty() && !readNumber(arguments[0], set))
    return vnkErrorSet(VNK_SYNTAX, "Invalid character encoding for RTFFONTTABLE macro");
  out += "{\\fonttbl\n";
  for (std::size_t i = 0; i < scene.fonts.size(); ++i) {
    // The family is all that the scene keeps of a font, so the first style that has it tells its
    // kind. One that no style has becomes \fnil.
    const auto style = std::ranges::find(scene.content->styles, scene.fonts[i], &CharStyle::family);
    const bool known = style != scene.content->styles.end();
    const char* family = !known ? "nil" : style->fixed ? "modern" : style->serif ? "roman" : "swiss";
    // This gives {\f0\froman\fcharset0 Times;} for example. The name is escaped for Rich Text
    // whatever form the scene has.
    out += "{\\f" + std::to_string(i) + "\\f" + family + "\\fcharset" + std::to_string(static_cast<int>(set)) + " " +
           markupText(utf8toistr(scene.fonts[i]), MarkupForm::RTF) + ";}\n";
  }
  out += "}\n";
  return 0;
}

int writeColourTable(ExportScene& scene, const Arguments&, std::string& out) {
  out += "{\\colortbl;";
  for (const DKRGB& colour : scene.colours)
    out += "\\red" + std::to_string(partOf(colour.r)) + "\\green" + std::to_string(partOf(colour.g)) + "\\blue" +
           std::to_string(partOf(colour.b)) + ";";
  out += "}\n";
  return 0;
}

int writeListTable(ExportScene& scene, const Arguments&, std::string& out) {
  out += scene.numbering.WriteRichText();
  return 0;
}

using Macro = ExportMacro<Scope>;

// A row holds a name, a function, the least and the most arguments, and what must be set. The
// functions use the arguments up to the least, and the paragraph, letters or cell of their scope,
// without asking again, so a new row must state both to match what its function reads.
constexpr Macro kMacros[] = {
    {"TITLE", writeTitle},
    {"SUBJECT", writeFact<&VNKContent::subject>},
    {"AUTHOR", writeFact<&VNKContent::author>},
    {"KEYWORDS", writeFact<&VNKContent::keywords>},
    {"LANGUAGE", writeLanguage},
    {"FILENAME", writeFileName, 0, 1},
    {"CLEAN_FILENAME", writeCleanFileName, 0, 1},
    {"PAGECOUNT", writePageCount},
    {"PAGENUM", writePageNumber, 0, 2, Scope::Page},
    {"PAGELABEL", writePageLabel, 0, 0, Scope::Page},
    {"REPEAT", repeat, 2, 2},
    {"ISEQUAL", isEqual, 3, 4},
    {"ADD", calculate<'+'>, 2, 2},
    {"PLUS", calculate<'+'>, 2, 2},
    {"SUB", calculate<'-'>, 2, 2},
    {"MULT", calculate<'*'>, 2, 2},
    {"DIV", calculate<'/'>, 2, 2},
    {"HTTP_SAFE", copyText, 1, 1},
    {"PAGEWIDTH", writeLength<pageWidth>, 0, 2},
    {"PAGEHEIGHT", writeLength<pageHeight>, 0, 2},
    {"PAGEMARGIN", writePageMargin, 1, 3},
    {"POSX", writeLength<left>, 0, 2, Scope::Page},
    {"POSY", writeLength<fromTop>, 0, 2, Scope::Page},
    {"POSYR", writeLength<fromBottom>, 0, 2, Scope::Page},
    {"WIDTH", writeWidth, 0, 4, Scope::Page},
    {"HEIGHT", writeLength<height>, 0, 2, Scope::Page},
    {"TURN", writeTurn, 0, 0, Scope::Page},
    {"RISE", writeRise, 0, 0, Scope::Page},
    {"MARGINSIZE", writeMargin, 1, 2, Scope::Para},
    {"ALIGN", writeAlign, 1, 4, Scope::Page},
    {"INDENT", writeIndent, 1, 2, Scope::Para},
    {"LEADING", writeLeading, 0, 1, Scope::Para},
    {"SPACEAFTER", writeSpaceAfter, 0, 2, Scope::Para},
    {"ISRIGHT2LEFT", isFromRight, 1, 2, Scope::Para},
    {"ISVERTICAL", isVertical, 1, 2, Scope::Page},
    {"ISNEWPAGE", isNewPage, 1, 2, Scope::Para},
    {"ISINDENTED", isIndented, 1, 2, Scope::Para},
    {"HEADLEVEL", writeHeadingLevel, 0, 1},
    {"STYLENUM", writeKind},
    {"LISTID", writeListID, 0, 0, Scope::Para},
    {"LISTLEVEL", writeListLevel, 0, 0, Scope::Para},
    {"LISTLABEL", writeListLabel, 0, 0, Scope::Para},
    {"LISTSTART", writeListStart, 0, 0, Scope::Para},
    {"LISTTYPE", writeListType, 0, 0, Scope::Para},
    {"ISNUMBERED", isNumbered, 1, 2, Scope::Para},
    {"FONTNAME", writeFontName, 0, 1, Scope::Letters},
    {"FULLFONTNAME", writeFullFontName, 0, 0, Scope::Letters},
    {"HTMLFONTFAMILY", writeWebFamily, 0, 0, Scope::Letters},
    {"FONTSIZE", writeFontSize, 0, 2, Scope::Letters},
    {"FONTBASESIZE", writeFontBaseSize, 0, 2},
    {"LETTERWIDTH", writeLetterWidth, 0, 0, Scope::Letters},
    {"COLOR", writeColour, 0, 3, Scope::Letters},
    {"COLOUR", writeColour, 0, 3, Scope::Letters},
    {"COLORINDEX", writeColourIndex, 0, 1, Scope::Letters},
    {"COLOURINDEX", writeColourIndex, 0, 1, Scope::Letters},
    {"IGISBOLD", hasProperty<&CharStyle::bold>, 1, 2, Scope::Letters},
    {"IGISITALIC", hasProperty<&CharStyle::italic>, 1, 2, Scope::Letters},
    {"ISUNSEEN", hasProperty<&CharStyle::unseen>, 1, 2, Scope::Letters},
    {"IGISMONOSPC", hasProperty<&CharStyle::fixed>, 1, 2, Scope::Letters},
    {"IGISBASECOL", isBaseColour, 1, 2, Scope::Letters},
    {"GENSETINDEX", writeLook, 0, 0, Scope::Letters},
    {"COLSPAN", writeColumnSpan, 0, 0, Scope::Cell},
    {"ROWSPAN", writeRowSpan, 0, 0, Scope::Cell},
    {"ISROWSPAN", isRowSpan, 1, 2, Scope::Cell},
    {"ISEMPTYCELL", isEmptyCell, 1, 2, Scope::Cell},
    {"GROUND", writeGround, 0, 2, Scope::Cell},
    {"HASGROUND", hasGround, 1, 2, Scope::Cell},
    {"COLRIGHT", writeColumnRight, 0, 2, Scope::Cell},
    {"CELLMARGIN", writeCellMargin},
    {"ISTABBORDER", hasBorder, 1, 2},
    {"ISINTABLE", isInTable, 1, 2},
    {"HASWALLS", hasWalls, 1, 2},
    {"PIC_FILE", writePictureFile},
    {"PIC_DATA", writePictureData},
    {"URL", writeAddress},
    {"TARGET", writeTarget},
    {"HYPERDEST", writeTarget},
    {"FOOTID", writeNoteNumber},
    {"RTFTABS", writeTabs, 0, 0, Scope::Para},
    {"RTFPAGENUMBERS", writePageNumbers},
    {"RTFFONTTABLE", writeFontTable, 0, 1},
    {"RTFCOLORTABLE", writeColourTable},
    {"RTFLISTTABLE", writeListTable},
};

bool isInScope(const ExportScene& scene, Scope scope) {
  return scope == Scope::None || (scope == Scope::Page && scene.item) || (scope == Scope::Para && scene.para) ||
         (scope == Scope::Letters && scene.letters) || (scope == Scope::Cell && scene.cell);
}

}  // namespace

// Both a star and a missing argument mean that nothing is to be written, so callers may give a
// number beyond the last one. Questions such as ISINTABLE pass 0 for yes and 1 for no.
int exportChoose(const Arguments& arguments, std::size_t which, std::string& out) {
  if (which < arguments.size() && arguments[which] != "*") out += arguments[which];
  return 0;
}

std::string exportCleanName(std::string_view name) {
  constexpr std::string_view kKept = "() +-.=";
  std::string clean;
  for (const char c : name) {
    // Bytes from 0x80 up stay, since they are parts of UTF-8 letters. a[1]/b.c becomes a(1)_b.c.
    const bool kept = vnkIsDigit(c) || (vnkToLower(c) >= 'a' && vnkToLower(c) <= 'z') ||
                      static_cast<unsigned char>(c) >= 0x80 || kKept.find(c) != std::string_view::npos;
    clean += kept ? c : c == '[' ? '(' : c == ']' ? ')' : '_';
  }
  return clean;
}

void exportAppendMapped(const ExportScene& scene, istrview text, std::string& out) {
  if (scene.map)
    scene.map->Append(out, text, scene.form);
  else
    markupAppendText(out, text, scene.form);
}

// The pointers lead into content.items, so they hold only as long as that isn't changed. Items of
// other pages are passed over and don't end a stretch.
std::vector<const DItem*> exportFindFrames(const VNKContent& content, int page) {
  std::vector<const DItem*> frames;
  std::set<int> known;
  const DItem* above = nullptr;
  for (const DItem& item : content.items) {
    if (item.page != page) continue;
    // A frame counts once, at its first item; items without one count where such a stretch begins.
    // Frames 0, 0, -1, -1, 1, 0 give the first, third and fifth item.
    if (item.frame >= 0 ? known.insert(item.frame).second : !above || above->frame >= 0) frames.push_back(&item);
    above = &item;
  }
  return frames;
}

// The scene is held by reference, so it must outlive the macros.
void exportAddMacros(Srep& macros, ExportScene& scene) {
  srepAddDates(macros, [&scene](const std::string& date, std::string& out) {
    exportAppendMapped(scene, utf8toistr(date), out);
  });
  exportAddOtherMacros(macros, scene);
  exportAddObjectMacros(macros, scene);
  exportAddTextMacros(macros, scene);
  exportPushMacros(macros, scene, kMacros,
                   [](const ExportScene& now, const Macro& macro) { return isInScope(now, macro.scope); });
}
