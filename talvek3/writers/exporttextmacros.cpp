// Macros that tell of letters, paragraphs, frames and bookmarks, and those that change how the rest is written.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>

#include "corvan2/page/basics/annots.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkobjectids.h"
#include "dkd/document/dkpage.h"
#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkutils.h"
#include "talvek3/macros/lookup.h"
#include "talvek3/macros/macrolength.h"
#include "talvek3/macros/outputmap.h"
#include "talvek3/writers/exportscene.h"

namespace {

using Arguments = Srep::Arguments;

// What the scene must hold before a macro may run; isInScope does the asking.
enum class Scope { None, Page, Para, Letters };

// With an offset that the first argument may be.
int appendNumber(int value, const Arguments& arguments, std::string& out, std::size_t digits = 1) {
  // An argument that is no number counts as 0. With two digits, 3 and an offset of "1" give "04";
  // longer numbers stay whole, because the min keeps the unsigned difference from wrapping round.
  std::string number;
  vnkAppendInteger(number, value + (arguments.empty() ? 0 : std::atoi(arguments[0].c_str())));
  out += std::string(digits - std::min(digits, number.size()), '0') + number;
  return 0;
}
// For words of the document, which have to suit the markup being written. Numbers and fixed
// keywords go to `out` directly.
void appendText(const ExportScene& scene, istrview text, std::string& out) {
  markupAppendText(out, text, scene.form);
}

istr textOf(const ParaInfo& para) {
  istr text;
  for (const TextRun& run : para.runs) text += run.text;
  return text;
}

// ---- What the texts of a style do from here on

template <bool ExportSwitches::*Switch>
int turn(ExportScene& scene, const Arguments& arguments, std::string&) {
  // Only these two spellings count, in lower case. Anything else is an error and leaves the switch
  // as it was.
  if (arguments[0] != "on" && arguments[0] != "off")
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "%s macro requires 'on' or 'off'",
                       Switch == &ExportScene::writesMarkup ? "MARKUP" : "SECTION");
  scene.*Switch = arguments[0] == "on";
  return 0;
}

int changeCase(ExportScene& scene, const Arguments& arguments, std::string&) {
  // The order matters: the position of a word is the number that SetCase gets, from 0 for "off" to
  // 3 for "title".
  constexpr std::string_view kModes[] = {"off", "upper", "lower", "title"};
  const auto mode = std::ranges::find(kModes, arguments[0]);
  if (mode == std::end(kModes)) return vnkErrorSet(VNK_INVALID_ARGUMENT, "CHCASE requires upper, lower, title or off");
  if (!scene.map) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "No active output map for CHCASE");
  return scene.map->SetCase(static_cast<int>(mode - std::begin(kModes)));
}

// So many letters from here on stand within the markup "HIGHLIGHT".
int highlight(ExportScene& scene, const Arguments& arguments, std::string&) {
  constexpr int kUsual = 4;
  const int count = arguments.empty() ? 0 : std::atoi(arguments[0].c_str());
  // A count that is missing, zero, negative or no number becomes 4, so this macro can't switch
  // highlighting off.
  scene.highlighted = count > 0 ? count : kUsual;
  return 0;
}

// ---- Fonts

// "Times New Roman,Bold" is "Times", and so is "TimesNewRoman".
int writeFamily(const CharStyle& letters, const Arguments& arguments, std::string& out) {
  // Fixed pitch is asked before serifs, so a typewriter face with serifs is "modern" or
  // "monospace". Without an argument the name itself is shortened below.
  const std::string kind = arguments.empty() ? "" : arguments[0];
  if (kind == "rtf") return out += letters.fixed ? "modern" : letters.serif ? "roman" : "swiss", 0;
  if (kind == "html") return out += letters.fixed ? "monospace" : letters.serif ? "serif" : "sans-serif", 0;
  if (!kind.empty()) return vnkErrorSet(VNK_SYNTAX, "Unknown argument for FONTFAMILY");
  const std::string& name = letters.family;
  // Stops at the first character that is no letter a to z, or at a capital after a small letter.
  // Capitals in a row don't part a name, so "ITCGaramond" stays whole, and a name that begins with
  // a digit writes nothing.
  for (std::size_t i = 0; i < name.size(); ++i) {
    const bool letter = vnkToLower(name[i]) >= 'a' && vnkToLower(name[i]) <= 'z';
    if (!letter || (i > 0 && vnkToLower(name[i]) != name[i] && vnkToLower(name[i - 1]) == name[i - 1])) break;
    out += name[i];
  }
  return 0;
}
int writeFontFamily(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return writeFamily(*scene.letters, arguments, out);
}
int writeBaseFamily(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // Takes the first of the usual styles instead of the current letters, so it works where no
  // letters are current; the list must not be empty.
  return writeFamily(scene.usual[0].letters, arguments, out);
}

// Asking for a number also enters the family. With "Times" and "Arial" listed, "Courier" becomes 2
// and "Times" stays 0. Numbers already written hold only as long as the list is neither sorted nor
// shortened. The number is worked out before push_back, which makes `found` invalid.
int numberOf(std::vector<std::string>& fonts, const std::string& family) {
  const auto found = std::ranges::find(fonts, family);
  const auto number = static_cast<int>(found - fonts.begin());
  if (found == fonts.end()) fonts.push_back(family);
  return number;
}
int writeBaseName(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const std::string& family = scene.usual[0].letters.family;
  // The name is text and goes through the markup; the index shares its list with writeFontIndex,
  // so both give a family the same number.
  if (arguments.empty()) return appendText(scene, utf8toistr(family), out), 0;
  if (arguments[0] == "index") return vnkAppendInteger(out, numberOf(scene.fonts, family)), 0;
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "[FONTNAME '%s'] - invalid argument", arguments[0].c_str());
}
int writeFontIndex(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return appendNumber(numberOf(scene.fonts, scene.letters->family), arguments, out);
}

int writeInfoRow(ExportScene& scene, const Arguments& arguments, std::string& out) {
  return appendNumber(scene.infoRow, arguments, out);
}

template <int Script>
int hasScript(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // Choice 0 stands for yes and 1 for no, as in isSingleLine.
  return exportChoose(arguments, scene.letters->script == Script ? 0 : 1, out);
}

// ---- Places on the page

// Which one of its kind an item is on its page, from 0 on; -1 when it is none.
template <class IsLike>
int placeOf(const ExportScene& scene, const IsLike& isLike) {
  // Items are told apart by address, not by content. The current one must therefore be an element
  // of the content's own list: a copy, or one inside a table cell, is never met and gives -1. The
  // third picture of a page gives 2, however many are on the pages before.
  int place = 0;
  for (const DItem& item : scene.content->items) {
    if (&item == scene.item) return isLike(item) ? place : -1;
    place += item.page == scene.item->page && isLike(item);
  }
  return -1;
}
bool isPara(const DItem& item) {
  return std::holds_alternative<ParaInfo>(item.what);
}
// Which one of its page the frame is that an item stands in, from 0 on; -1 when it is no part of the text.
int frameOf(const ExportScene& scene) {
  // Each frame is represented by its first item. An item with a frame number looks for the same
  // number. One without looks for the nearest such beginning at or before itself, which is why the
  // search runs backwards.
  const std::vector<const DItem*> frames = exportFindFrames(*scene.content, scene.item->page);
  const std::vector<DItem>& items = scene.content->items;
  // Only addresses within one array have a meaningful order, so an item from elsewhere, such as a
  // table cell, must not be compared by place.
  const bool listed = !items.empty() && scene.item >= &items.front() && scene.item <= &items.back();
  const auto found = std::find_if(frames.rbegin(), frames.rend(), [&](const DItem* first) {
    return first->frame == scene.item->frame && (first->frame >= 0 || (listed && first <= scene.item));
  });
  // Turns the backward position into a forward one: of three frames, a hit on the last gives 2,
  // and no hit gives -1.
  return static_cast<int>(frames.rend() - found) - 1;
}

// One that the page doesn't have is the first.
int writeFrameIndex(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double offset = 0;
  if (!arguments.empty() && vnkReadReal(arguments[0], offset) == 0)
    return vnkErrorSet(VNK_SYNTAX, "Invalid offset for GALLEYINDEX macro");
  const int frame = frameOf(scene);
  if (frame < 0) return vnkErrorSet(VNK_DOES_NOT_EXIST, "GALLEYINDEX currently referenced object not a galley");
  // The offset loses its fraction towards zero, so 1.9 adds 1 and -0.5 nothing. The sum stays a
  // double until it is known to be in range, because casting a huge one to int would be undefined.
  const double index = frame + std::trunc(offset);
  const auto count = static_cast<double>(exportFindFrames(*scene.content, scene.item->page).size());
  return vnkAppendInteger(out, index < 0 || index > count ? 0 : static_cast<int>(index)), 0;
}
int writePictureIndex(ExportScene& scene, const Arguments&, std::string& out) {
  const int place = placeOf(scene, [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); });
  if (place < 0)
    return vnkErrorSet(VNK_DOES_NOT_EXIST,
                       "IMAGEINDEX of currently referenced object is not a Picture, can't find the image.");
  return vnkAppendInteger(out, place), 0;
}
// The first paragraph of its page that looks like it.
int writeParaIndex(ExportScene& scene, const Arguments&, std::string& out) {
  // Counts paragraphs until one is the current one or equals it in style, paragraph settings and
  // indent. For body, heading and body again, the third gives 0, the place of its lookalike, where
  // writeParaCount gives 2.
  int place = 0;
  for (const DItem& item : scene.content->items) {
    if (item.page != scene.item->page || !isPara(item)) continue;
    const auto& para = std::get<ParaInfo>(item.what);
    if (&para == scene.para ||
        (docxStyleOf(para) == docxStyleOf(*scene.para) && docxParaOf(para) == docxParaOf(*scene.para) &&
         para.props.start == scene.para->props.start))
      break;
    ++place;
  }
  return vnkAppendInteger(out, place), 0;
}
int writeParaCount(ExportScene& scene, const Arguments&, std::string& out) {
  // A paragraph that isn't in the content's own list, such as one in a table cell, counts as 0.
  return vnkAppendInteger(out, std::max(placeOf(scene, isPara), 0)), 0;
}
int writeStory(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // Counts from 1 with two digits. What stands in no frame is given to the first story, "01".
  return appendNumber(std::max(frameOf(scene), 0) + 1, arguments, out, 2);
}
int isSingleLine(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr double kLine = 1.6;  // ems
  // Being in a paragraph doesn't promise current letters, hence the usual ones as a fallback. At
  // 12 points, a box lower than 19.2 is one line.
  const double size = scene.letters ? scene.letters->size : scene.usual[0].letters.size;
  return exportChoose(arguments, scene.item->box.height() < kLine * size ? 0 : 1, out);
}
int writeIndentSize(ExportScene& scene, const Arguments& arguments, std::string& out) {
  double factor = 1;
  if (!arguments.empty() && vnkReadReal(arguments[0], factor) == 0)
    return vnkErrorSet(VNK_SYNTAX, "Invalid multiplier for INDENTSIZE macro");
  // Rounds to whole points before it multiplies: an indent of 17.6 with a factor of 20 gives 360,
  // not 352.
  vnkAppendFixed(out, std::round(scene.para->props.start) * factor, 0);
  return 0;
}
int writeAngle(ExportScene& scene, const Arguments&, std::string& out) {
  return vnkAppendFixed(out, scene.item->turn, 2), 0;
}
int writeNesting(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // May be used outside paragraphs, where the level is 0 and "00" is written.
  return appendNumber(scene.para ? scene.para->props.level : 0, arguments, out, 2);
}

// Null when the scene has no document, so those who call it have to check: places become 0, while
// identifiers and labels write nothing.
const DKPage* pageOf(const ExportScene& scene) {
  return scene.doc ? dkDocGetPage(scene.doc, scene.item->page) : nullptr;
}
template <double Rect::*Side>
int writePagePlace(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const DKPage* page = pageOf(scene);
  return macroAppendLength(page ? page->cropBox.*Side : 0, arguments, out);
}
int writePageID(ExportScene& scene, const Arguments&, std::string& out) {
  if (const DKPage* page = pageOf(scene)) out += dkPageGetOID(page);
  return 0;
}

// What people have called the area that marks a table or a picture.
int writeLabel(ExportScene& scene, const Arguments&, std::string& out) {
  // A paragraph has a label only as part of a table; other items may ask at any time.
  if (isPara(*scene.item) && !scene.table)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "LABEL macro out of scope, no active table");
  const DKPage* page = pageOf(scene);
  if (!page) return 0;
  // The first area that fits wins, even if its label is empty. If none fits, nothing is written
  // and that is no error.
  for (const VNKAnnot& each : vnkDocReadAnnots(scene.doc)) {
    const auto kind = vnkAnnotGetKind(each.annot);
    if (kind != VNKAnnotKind::Table && kind != VNKAnnotKind::Image) continue;
    if (scene.item->page < each.first || scene.item->page > each.last) continue;
    // The area is brought into the coordinates of the items by the matrix of the page. Asking for
    // the centre of the item lets an area match that was drawn a little too small or too large.
    if (!rectHasPoint(dkRectTransform(each.rect, dkPageGetMatrix(page)), rectCentre(scene.item->box))) continue;
    return appendText(scene, utf8toistr(vnkAnnotGetSetup(each.annot).label), out), 0;
  }
  return 0;
}

// ---- Bookmarks and links

int writeBookmarkTitle(ExportScene& scene, const Arguments&, std::string& out) {
  // The scope only ensures that there is a paragraph; whether it is a bookmark shows in its
  // entity.
  if (scene.para->entity != "Bookmark") return vnkErrorSet(VNK_NOT_IN_SCOPE, "%s macro out of scope", "BOOKMARK_TITLE");
  return appendText(scene, textOf(*scene.para), out), 0;
}
// The page to which the current link leads.
int writePageReference(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // The first item that carries the target decides. Pages count from 0 inside and from 1 in the
  // output, so page 4 gives "05"; a target that no item carries leads to "01".
  const auto leads = [&](const DItem& item) { return std::ranges::count(item.targets, scene.target) > 0; };
  const auto found = std::ranges::find_if(scene.content->items, leads);
  return appendNumber(found == scene.content->items.end() ? 1 : found->page + 1, arguments, out, 2);
}
int ifTarget(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // There is no second choice: without a target nothing is written.
  return scene.target >= 0 ? exportChoose(arguments, 0, out) : 0;
}
// Where a backslash is read twice.
int writeRichAddress(ExportScene& scene, const Arguments&, std::string& out) {
  // One backslash becomes four, since each reading halves them: four, two, one.
  for (const char c : scene.address) out += c == '\\' ? std::string("\\\\\\\\") : std::string(1, c);
  return 0;
}

// ---- Words and values

// Who wrote it: a word of the user's list, in a line with the author's name, else in a headline.
int writeByline(ExportScene& scene, const Arguments&, std::string& out) {
  if (!scene.bylines || scene.bylines->empty())
    return vnkErrorSet(VNK_NO_SUCH_OBJECT, "BYLINE macro requires look up table");
  // The whole document is searched for bylines before any headline is looked at, so a byline on
  // the last page wins over a headline on the first.
  for (const std::vector<std::string_view>& entities :
       {std::vector<std::string_view>{"Byline"}, std::vector<std::string_view>{"Headline", "SubHead"}}) {
    for (const DItem& item : scene.content->items) {
      const auto* para = std::get_if<ParaInfo>(&item.what);
      // A heading counts as "Headline" whatever its entity says, so one that is marked as a byline
      // is left for the second round.
      if (!para || std::ranges::find(entities, para->heading ? "Headline" : para->entity) == entities.end()) continue;
      if (const std::optional<istr> found = scene.bylines->Find(textOf(*para), true))
        return appendText(scene, *found, out), 0;
    }
  }
  return 0;
}

// A style gives values names in its section "VALUES".
int writeValue(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // The first entry of that name is used. Its value is expanded rather than copied, so it may hold
  // macros itself, and an error in them becomes the error of this one.
  const auto found = std::ranges::find(scene.values, arguments[0], &std::pair<std::string, std::string>::first);
  if (found == scene.values.end()) return vnkErrorSet(VNK_MISSING_KEY, "VALUE macro - '%s'", arguments[0].c_str());
  return scene.macros->Expand(found->second, out);
}

int writeShortPath(ExportScene&, const Arguments& arguments, std::string& out) {
  constexpr std::size_t kLongest = 255;  // bytes, that file systems take
  // Only the name after the last slash is measured, not the folders. Without a slash find_last_of
  // gives npos, and adding 1 wraps to 0: all of it is the name.
  const std::size_t name = arguments[0].find_last_of('/') + 1;
  // If 254 plain bytes are followed by a letter of two bytes, the cut at 255 would fall inside
  // that letter and moves back to 254.
  std::size_t end = std::min(arguments[0].size(), name + kLongest);
  while (end > name && end < arguments[0].size() && (arguments[0][end] & 0xC0) == 0x80) --end;  // within a letter
  out += arguments[0].substr(0, end);
  return 0;
}

// Texts that were written for forms stay valid.
int writeNothing(ExportScene&, const Arguments&, std::string&) {
  return 0;
}

using Macro = ExportMacro<Scope>;
constexpr std::size_t kAny = 9;
// Each row has a name, its function, the fewest and the most arguments, and the scope. The
// functions rely on their row: those that read arguments[0] unasked need a fewest of 1, and those
// that follow scene.item, scene.para or scene.letters unasked need the scope that covers it.
// Loosening a row therefore means adding checks to its function.
constexpr Macro kMacros[] = {
    {"MARKUP", turn<&ExportScene::writesMarkup>, 1, 1},
    {"SECTION", turn<&ExportScene::writesSections>, 1, 1},
    {"CHCASE", changeCase, 1, 1},
    {"HIGHLIGHT", highlight, 0, 1},
    {"FONTFAMILY", writeFontFamily, 0, 1, Scope::Letters},
    {"FONTBASEFAMILY", writeBaseFamily, 0, 1},
    {"FONTBASENAME", writeBaseName, 0, 1},
    {"FONTINDEX", writeFontIndex, 0, 1, Scope::Letters},
    {"FONTBASEINDEX", writeFontIndex, 0, 1, Scope::Letters},
    {"IGISSUPSCR", hasScript<1>, 1, 2, Scope::Letters},
    {"IGISSUBSCR", hasScript<-1>, 1, 2, Scope::Letters},
    {"IINDEX", writeInfoRow, 0, 1},
    {"GALLEYINDEX", writeFrameIndex, 0, 1, Scope::Page},
    {"IMAGEINDEX", writePictureIndex, 0, 0, Scope::Page},
    {"PARAINDEX", writeParaIndex, 0, 0, Scope::Para},
    {"PARACOUNT", writeParaCount, 0, 0, Scope::Para},
    {"STORY_NUM", writeStory, 0, 1, Scope::Page},
    {"ISSNGLLINEPARA", isSingleLine, 1, 2, Scope::Para},
    {"INDENTSIZE", writeIndentSize, 0, 1, Scope::Para},
    {"ANGLE", writeAngle, 0, 0, Scope::Page},
    {"NESTING", writeNesting, 0, 1},
    {"PAGEPOSX", writePagePlace<&Rect::left>, 0, 2, Scope::Page},
    {"PAGEPOSY", writePagePlace<&Rect::bottom>, 0, 2, Scope::Page},
    {"PAGEOID", writePageID, 0, 0, Scope::Page},
    {"LABEL", writeLabel, 0, 0, Scope::Page},
    {"BOOKMARK_TITLE", writeBookmarkTitle, 0, 0, Scope::Para},
    {"PAGEREF", writePageReference, 0, 1},
    {"IFHYPERDEST", ifTarget, 1, 1},
    {"RTF_URL", writeRichAddress},
    {"BYLINE", writeByline},
    {"VALUE", writeValue, 1, 1},
    {"FTRUNC", writeShortPath, 1, 1},
    {"WIDGETEXPORTVALUE", writeNothing},
    {"WIDGETINDEX", writeNothing},
    {"WIDGETOPTION", writeNothing},
    {"WIDGETKEY", writeNothing, 1, kAny},
};

// Para asks for the item too, because functions of that scope also read its page and its box.
bool isInScope(const ExportScene& scene, Scope scope) {
  return scope == Scope::None || (scope == Scope::Page && scene.item) ||
         (scope == Scope::Para && scene.para && scene.item) || (scope == Scope::Letters && scene.letters);
}

}  // namespace

// Hands over the whole table, whatever the scene holds at the moment; the scope is judged from the
// scene that the callback is given.
void exportAddTextMacros(Srep& macros, ExportScene& scene) {
  exportPushMacros(macros, scene, kMacros,
                   [](const ExportScene& now, const Macro& macro) { return isInScope(now, macro.scope); });
}
