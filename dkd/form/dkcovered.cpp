// Marks on whole words, and the icons of notes, cover nothing when their look is as plain as they are; words that were
// struck out are gone. All else counts with its rectangle and all points that it names, and with a margin: a figure
// beside a sum is read with it.
#include "dkd/form/dkcovered.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <numeric>
#include <tuple>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkletterforms.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotdraw.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkonelook.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkplaincolour.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/icharexpand.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kBeside = 8, kBelow = 0.5;  // heights of a line: where people read on
constexpr double kNext = 1;                  // the same for the signs of notes, which could be figures
constexpr double kTallestLine = 36;          // points: frames and titles have no larger margin
constexpr double kIcon = 32;                 // points: no icon of a note is larger
constexpr double kBroadest = 10;             // widths of a line: its arrow heads and corners
constexpr std::size_t kMostLetters = 100;    // that are quoted

// A word as the page shows it, with its line's height. Without a text it is a picture or a drawing.
struct Thing {
  istr text;
  Rect box;
  double base = 0;       ///< of its letters
  bool upright = false;  ///< its line runs up or down
  bool unseen = false;
  double line = 0;  ///< the height of one, where it has several
  double height() const { return line > 0 ? line : upright ? box.width() : box.height(); }
};

bool isToWriteOn(istrview letter) {
  return letter == u"_" || letter == u"." || letter == u"\u2026";
}

void addWords(const DKText* text, std::vector<Thing>& things) {
  constexpr double kGap = 0.15;  // of the height
  Thing word;
  const auto end = [&] {
    if (!word.text.empty()) things.push_back(std::move(word));
    word = {};
  };
  dkTextForEachChar(text, [&](const DKPlacedChar& c) {
    const istr letter = dkTextOfCode(text->font, c.code, c.length);
    const Quad cell = dkTextCell(text, c);
    const Rect box = rectFromQuad(cell);
    const bool upright = std::fabs(cell.p[3].y - cell.p[0].y) > std::fabs(cell.p[3].x - cell.p[0].x);
    Rect near = word.box;
    const double gap = kGap * word.height();
    rectGrow(near, gap, gap);
    if (letter == u" " || (!word.text.empty() && !rectOverlap(near, box))) end();
    if (letter == u" ") return;
    word.box = word.text.empty() ? box : rectUnion(word.box, box);
    word.text += letter.empty() || !dkFontDrawsWhatItSays(*text->font, c.code, c.length) ? istr(u"?") : letter;
    word.base = c.matrix.f;
    word.upright = upright;
  });
  end();
}

// Grounds, frames and lines are there to write on. Short strokes can be letters of a plotter.
bool isDrawing(const DKPathObject* path) {
  constexpr std::uint32_t kBox = 5;
  constexpr double kLargestLetter = 30;  // points
  return path->path.opCount > kBox || std::max(path->bbox.width(), path->bbox.height()) < kLargestLetter;
}

void addThings(const DKPage* page, const DKGroup* root, std::vector<Thing>& things) {
  for (const DKVisual* each = root; each; each = dkVisGetNextInTree(each, root)) {
    Rect seen;
    if (each->kind == DKVisualKind::Text)
      addWords(static_cast<const DKText*>(each), things);
    else if ((each->kind == DKVisualKind::Image || each->kind == DKVisualKind::Shading ||
              (each->kind == DKVisualKind::Path && isDrawing(static_cast<const DKPathObject*>(each)))) &&
             dkVisGetVisibleRect(page, each, seen) &&
             (each->kind == DKVisualKind::Shading || rectIntersect(seen, seen, each->bbox)))
      things.push_back({{}, seen});
  }
}

// All within the frame of a signature is said by its signer.
void addSignature(const DKDict* field, const std::vector<Thing>& look, std::vector<Thing>& things) {
  Thing whole;
  if (look.empty() || !dkAnnotGetRect(field, whole.box)) return;
  for (const Thing& each : look) {
    whole.text += (whole.text.empty() || each.text.empty() ? istr() : istr(u" ")) + each.text;
    if (!each.text.empty()) whole.line = std::max(whole.line, each.height());
  }
  things.push_back(std::move(whole));
}

std::vector<Thing> thingsOf(DKPage* page, const std::set<DKRef>& added) {
  std::vector<Thing> things;
  addThings(page, dkPageGetContent(page)->root, things);
  std::set<const DKDict*> seen;  // a small file can name one thousands of times
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    if (!annot || added.contains(annot->ref) || !seen.insert(annot).second) continue;
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, annot);
    std::vector<Thing> parts;
    if (look) addThings(page, look->root, parts);
    if (dkAcroFormGetKind(annot) == DKFieldKind::Signature)
      addSignature(annot, parts, things);
    else
      things.insert(things.end(), parts.begin(), parts.end());
  }
  std::erase_if(things, [](const Thing& each) {
    return !each.text.empty() && std::ranges::all_of(each.text, [](ichar c) { return isToWriteOn({&c, 1}); });
  });
  return things;
}

// ---- Marks on words

bool isMarked(const Rect& line, const Thing& thing) {
  constexpr double kLeast = 0.2;  // of its height
  const double common = std::min(line.right, thing.box.right) - std::max(line.left, thing.box.left),
               middle = rectCentre(thing.box).y;
  return !thing.text.empty() && !thing.upright && common > kLeast * thing.height() && middle > line.bottom &&
         middle < line.top;
}

// Two corners above, and then two below. Otherwise some programs draw a line upright, as a figure, or through a word.
bool areLevel(const DKDict* annot) {
  constexpr double kSlope = 0.1;
  const DKArray* numbers = dkDictGetArray(annot, DKN.QuadPoints);
  const auto at = [numbers](std::uint32_t i) { return dkArrayGet(numbers, i).asReal(); };
  for (std::uint32_t i = 0; i + 4 <= dkArrayGetCount(numbers); i += 4)
    if (std::fabs(at(i + 1) - at(i + 3)) > kSlope * std::fabs(at(i) - at(i + 2)) ||
        (i % 8 == 4 && at(i + 1) > at(i - 3)))
      return false;
  return true;
}

bool isMarkOf(const DKDict* annot, std::string_view kind) {
  return dkDictGet(annot, DKN.Subtype).isName(dkNameCreate(kind)) &&
         dkArrayGetCount(dkDictGetArray(annot, DKN.QuadPoints)) % 8 == 0;
}

// Programs that draw a mark by themselves take its colour, and black without one.
bool hasLightGround(const DKDict* annot) {
  constexpr double kLight = 0.5;
  const VNKErrorGuard guard;
  return dkRGBGetLight(dkAnnotGetColour(annot).value_or(DKRGB())) >= kLight;
}

// Lines that programs draw by themselves lie a seventh above the lower corners.
bool readMark(const DKDict* annot, const std::vector<Thing>& things, DKWordMark& mark) {
  constexpr std::size_t kMostQuads = 1000;        // nobody marks as many lines at once
  constexpr double kFoot = 1.0 / 7, kSame = 0.1;  // of its height
  const bool marker = isMarkOf(annot, "Highlight") && hasLightGround(annot), strikes = isMarkOf(annot, "StrikeOut"),
             madeUp = !marker && dkDictGet(annot, DKN.AP).isNull();
  const std::vector<Quad> quads = dkAnnotGetMarkedQuads(annot);
  if (!(marker || strikes || isMarkOf(annot, "Underline") || isMarkOf(annot, "Squiggly")) || !annot->ref ||
      (dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_VIEW) || quads.empty() || quads.size() > kMostQuads ||
      (madeUp && !areLevel(annot)))
    return false;
  mark = {annot, dkAnnotGetReach(annot), {}};
  for (const Quad& quad : quads) {
    // Some programs mark each letter by itself.
    const Rect place = rectFromQuad(quad);
    Rect* last = mark.lines.empty() ? nullptr : &mark.lines.back().place;
    if (last && std::fabs(place.bottom - last->bottom) + std::fabs(place.top - last->top) < kSame * place.height() &&
        place.left > last->left && place.left < last->right + kSame * place.height())
      *last = rectUnion(*last, place);
    else
      mark.lines.push_back({place, {}});
  }
  for (DKMarkedLine& line : mark.lines) {
    for (const Thing& each : things) {
      if (!isMarked(line.place, each)) continue;
      const Rect letters{each.box.top, each.box.left, each.base, each.box.right};
      line.letters = rectIsEmpty(line.letters) ? letters : rectUnion(line.letters, letters);
    }
    const double foot = line.place.bottom + kFoot * line.place.height();
    if (rectIsEmpty(line.letters) || (madeUp && !strikes && foot > line.letters.bottom)) return false;
  }
  return true;
}

// ---- Places

// The sign of a note. It can be a figure or two, but no sentence.
bool isIcon(const DKDict* annot) {
  Rect place;
  return dkDictGet(annot, DKN.Subtype).isName(DKN.Text) && dkAnnotGetRect(annot, place) &&
         std::max(place.width(), place.height()) <= kIcon;
}

struct Placed {
  explicit Placed(const DKDict* comment) : icon(isIcon(comment)), answer(icon && dkAnnotIsAnswer(comment)) {
    dkAnnotGetRect(comment, place);
  }
  Rect place = {};
  bool icon, answer;  // that lies under the comment which it belongs to
};

// Icons next to each other, and lines that meet, can be letters together.
bool standsAlone(const Placed& comment, const std::vector<Placed>& comments) {
  constexpr double kNear = 0.3, kLeast = 3;  // of its size; points
  const double size = std::max(comment.place.width(), comment.place.height());
  const double near = comment.icon ? size : std::max(kNear * size, kLeast);
  Rect around = comment.place;
  rectGrow(around, near, near);
  return comment.answer || std::ranges::count_if(comments, [&](const Placed& each) {
                             return each.icon == comment.icon && !each.answer && rectOverlap(around, each.place);
                           }) <= (comment.icon ? 1 : 2);  // itself, too
}

// All that any program may draw on.
Rect placeOf(const DKPage* page, const DKDict* annot) {
  const bool note = dkDictGet(annot, DKN.Subtype).isName(DKN.Text);
  Rect place = {}, reach = dkAnnotGetReach(annot);
  dkAnnotGetRect(annot, place);
  const Point corner{place.left, place.top};
  // The icon hangs from the upper corner. Where it has no room, some let it stand there.
  constexpr double kRoom = 16;
  const double above = place.height() < kRoom ? kIcon : 0;
  if (note) reach = rectUnion(reach, {corner.y + above, corner.x, corner.y - kIcon, corner.x + kIcon});
  // Some turn what is to stand upright about its corner, and others have notes upright that needn't be.
  if (page->rotation != 0 && (note || (dkDictGetInt(annot, DKN.F) & DK_ANNOT_NO_ROTATE))) {
    const double size = std::max(place.width(), place.height());
    reach = rectUnion(reach, {corner.y + size, corner.x - size, corner.y - size, corner.x + size});
  }
  if (!dkAnnotGetAppearance(annot) && !note) {
    double more = kBroadest * dkAnnotGetLineWidth(annot);
    for (const char* key : {"LL", "LLE", "LLO"}) more += std::fabs(dkDictGetReal(annot, dkNameCreate(key)));
    const DKArray* margins = dkDictGetArray(annot, dkNameCreate("RD"));
    for (std::uint32_t i = 0; i < dkArrayGetCount(margins); ++i) {
      const double margin = dkArrayGet(margins, i).asReal();
      if (margin < 0 || margin > std::min(place.width(), place.height()) / 2) more += std::fabs(margin);
    }
    if (dkDictGet(annot, DKN.Subtype).isName(DKN.FreeText)) {
      const double size = dkTextStyleRead(dkDictGet(annot, DKN.DA).asString()).size;
      if (size > place.height()) more += size;
      reach = rectUnion(reach, dkAnnotGetRectForText(annot, place));  // some don't end the text where its box ends
    }
    rectGrow(reach, more, more);
  }
  return reach;
}

// Nothing of a letter is at the edge of its line.
bool isUnder(const Rect& place, const Thing& thing) {
  constexpr double kEdge = 0.15;
  Rect box = thing.box;
  const double edge = thing.text.empty() ? 0 : std::min(thing.height(), kTallestLine) * kEdge;
  thing.upright ? rectGrow(box, -edge, 0) : rectGrow(box, 0, -edge);
  return rectOverlap(place, box);
}

// In each line the words next to a place, before it and behind it, and no more heights away than that.
void addNeighbours(const Rect& place, double beside, const std::vector<Thing>& things, std::vector<bool>& found) {
  struct Near {
    std::size_t thing;
    double gap;
  };
  std::map<std::tuple<bool, bool, std::int64_t>, Near> nearest;
  for (std::size_t i = 0; i < things.size(); ++i) {
    const Thing& each = things[i];
    const double height = std::min(each.height(), kTallestLine);
    Rect box = each.box;
    // A frame with several lines belongs together, and is signed above and below it as well.
    const double whole = std::min(each.upright ? box.width() : box.height(), kTallestLine),
                 below = std::min(kBelow * whole, beside * height);
    each.upright ? rectGrow(box, below, beside * height) : rectGrow(box, beside * height, below);
    if (each.text.empty() || !(height > 0) || !rectOverlap(place, box) || isUnder(place, each)) continue;
    const double before = each.upright ? place.bottom - each.box.top : place.left - each.box.right,
                 behind = each.upright ? each.box.bottom - place.top : each.box.left - place.right,
                 line = each.upright ? each.box.left : each.box.bottom;
    const Near near{i, std::max({before, behind, 0.0})};
    const auto [known, isNew] =
        nearest.try_emplace({each.upright, before > behind, std::llround(line / height * 2)}, near);
    if (!isNew && near.gap < known->second.gap) known->second = near;
  }
  for (const auto& [line, near] : nearest) found[near.thing] = true;
}

bool hasFigure(istrview text) {
  return std::ranges::any_of(text, [](ichar c) { return vnkIsDigit(c); });
}

// Where there are too many, the largest and those with figures, and how many are left out.
std::string quote(const std::vector<const Thing*>& words) {
  std::vector<bool> quoted(words.size());
  std::vector<std::size_t> order(words.size());
  std::iota(order.begin(), order.end(), 0U);
  std::ranges::stable_sort(order, std::greater(), [&](std::size_t i) {
    const double height = words[i]->unseen ? 0 : words[i]->height();
    return std::pair(std::lround(std::log2(std::max(height, 1.0))), hasFigure(words[i]->text));
  });
  std::size_t length = 0, left = words.size();
  for (const std::size_t i : order) {
    const std::size_t size = std::min(words[i]->text.size(), kMostLetters);
    if (length + size > kMostLetters) continue;
    quoted[i] = true;
    length += size + 1;
    --left;
  }
  istr text;
  for (std::size_t i = 0; i < words.size(); ++i)
    if (quoted[i]) text += (text.empty() ? istr() : istr(u" ")) + words[i]->text;
  const std::string result = istrtoUTF8(istrQuoted(text, text.size()));
  return left ? result + " +" + std::to_string(left) : result;
}

std::string nameOf(const DKPage* page) {
  return "page " + std::to_string(dkDocFindPage(page->doc, page->ref) + 1);
}

// Nothing when none is found.
std::string quoteFound(const DKPage* page, const std::vector<Thing>& things, const std::vector<bool>& found) {
  if (std::ranges::find(found, true) == found.end()) return {};
  std::vector<const Thing*> words;
  for (std::size_t i = 0; i < found.size(); ++i)
    if (found[i] && !things[i].text.empty()) words.push_back(&things[i]);
  return words.empty() ? nameOf(page) : nameOf(page) + ", " + quote(words);
}

istr lettersOf(const std::vector<Thing>& things) {
  istr text;
  for (const Thing& each : things) text += each.text;
  return dkTextWithoutBlanks(text);
}

// What other programs write where a comment has no look: the name of a stamp that few know, the words of a line, and
// text with formats.
istr wordsWithoutLook(const DKDict* annot) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  if (dkAnnotGetAppearance(annot)) return {};
  if (dkDictGet(annot, DKN.Subtype).isName(DKN.Stamp))
    return name && !dkStampFind(name->view()) ? utf8toistr(name->view()) : istr();
  if (dkDictGet(annot, DKN.Subtype).isName(DKN.Popup)) return dkAnnotGetContents(dkDictGetDict(annot, DKN.Parent));
  if (dkDictGet(annot, DKN.Subtype).isName(DKN.FreeText)) {
    const istr text = dkMarkupGetText(dkDictGet(annot, dkNameCreate("RC"))), plain = dkAnnotGetContents(annot);
    return text.empty() || plain.empty() || text == plain ? text + (text.empty() ? plain : istr())
                                                          : text + u' ' + plain;
  }
  return dkDictGet(annot, dkNameCreate("Cap")).asBool() ? dkAnnotGetContents(annot) : istr();
}

struct Look {
  std::vector<Thing> words;
  bool drawing = false;
};

Look lookOf(DKPage* page, const DKDict* annot) {
  const std::unique_ptr<DKPageContent> content = dkPageGetAppearance(page, annot);
  Look look;
  if (!content) return look;
  addThings(page, content->root, look.words);
  std::erase_if(look.words, [](const Thing& each) { return each.text.empty(); });
  std::vector<Rect> places;
  for (const Thing& each : look.words) places.push_back(each.box);
  dkVisUpdateBounds(content->root);
  const DKSeenLook seen = dkPageSeeLook(page, *content, places);
  for (std::size_t i = 0; i < places.size(); ++i) look.words[i].unseen = !seen.words[i];
  look.drawing = seen.drawing;
  return look;
}

// What it says of itself need not be what it shows.
std::string quoteLook(DKPage* page, const DKDict* annot, bool icon, bool alone) {
  Look look = lookOf(page, annot);
  const std::string drawing = !alone || (look.drawing && !icon) ? ", a drawing" : "";
  Rect place = {};
  if (const istr words = wordsWithoutLook(annot);
      !words.empty() && dkAnnotGetRect(annot, place) && dkTextWithoutBlanks(words) != lettersOf(look.words))
    look.words.push_back({words, place});
  if (look.words.empty()) return drawing.empty() ? drawing : nameOf(page) + drawing;
  return quoteFound(page, look.words, std::vector<bool>(look.words.size(), true)) + drawing;
}

// Takes out the marks that are no more than that, and finds the words that others hide or strike out.
void takeMarks(DKPage* page, const std::set<DKRef>& added, const std::vector<Thing>& things,
               std::vector<const DKDict*>& comments, std::vector<bool>& found, VNKProgress* progress) {
  std::vector<DKWordMark> marks;
  for (const DKDict* each : comments) {
    if (progress && progress->PollStep()) return;
    if (DKWordMark mark; readMark(each, things, mark)) marks.push_back(std::move(mark));
  }
  const std::vector<DKMarkLook> looks = dkPageSeeMarks(page, added, marks, progress);
  for (std::size_t i = 0; i < marks.size(); ++i) {
    const bool plain = looks[i] == DKMarkLook::Plain;
    if (!plain && (looks[i] == DKMarkLook::Other || !lookOf(page, marks[i].annot).words.empty())) continue;
    std::erase(comments, marks[i].annot);
    for (std::size_t k = 0; !plain && k < things.size(); ++k)
      if (std::ranges::any_of(marks[i].lines, [&](const auto& line) { return isMarked(line.place, things[k]); }))
        found[k] = true;
  }
}

// Some programs draw open windows on the page.
bool isSeen(const DKDict* annot) {
  return !(dkDictGetInt(annot, DKN.F) & DK_ANNOT_HIDDEN) &&
         (!dkDictGet(annot, DKN.Subtype).isName(DKN.Popup) || dkDictGet(annot, dkNameCreate("Open")).asBool());
}

}  // namespace

void dkAddPage(std::string& pages, const std::string& page) {
  if (!page.empty() && !pages.ends_with(page)) pages += (pages.empty() ? "" : "; ") + page;
}

DKAddedToPage dkPageFindAdded(DKPage* before, DKPage* now, const std::set<DKRef>& added, VNKProgress* progress) {
  std::vector<const DKDict*> comments;
  for (int i = 0; i < dkPageGetAnnotCount(now); ++i)
    if (const DKDict* annot = dkPageGetAnnot(now, i); annot && added.contains(annot->ref) && isSeen(annot))
      comments.push_back(annot);
  if (comments.empty()) return {};
  DKAddedToPage found;
  const std::vector<Thing> things = thingsOf(before, added);
  std::vector<bool> covered(things.size());
  takeMarks(now, added, things, comments, covered, progress);
  const std::vector<Placed> placed(comments.begin(), comments.end());
  for (std::size_t i = 0; i < comments.size(); ++i) {
    const DKDict* annot = comments[i];
    if (progress && progress->PollStep()) return {};
    // Signers write beside words that are there for them, and what they write is looked at.
    const bool field = dkDictGet(annot, DKN.Subtype).isName(DKN.Widget), icon = placed[i].icon;
    if (!field) dkAddPage(found.shown, quoteLook(now, annot, icon, standsAlone(placed[i], placed)));
    const Rect place = placeOf(now, annot);
    for (std::size_t k = 0; k < things.size(); ++k)
      if (isUnder(place, things[k])) covered[k] = true;
    Rect drawn = place;
    if (icon) dkAnnotGetRect(annot, drawn);
    if (!field) addNeighbours(drawn, icon ? kNext : kBeside, things, covered);
  }
  found.covered = quoteFound(before, things, covered);
  return found;
}

bool dkAnnotIsPlainMarker(const DKDict* annot) {
  const std::vector<Quad> quads = dkAnnotGetMarkedQuads(annot);
  Rect place;
  return isMarkOf(annot, "Highlight") && hasLightGround(annot) && dkAnnotGetRect(annot, place) &&
         std::ranges::all_of(quads, [&](const Quad& quad) { return rectInsideTol(rectFromQuad(quad), place, 1); });
}

std::string dkPageQuoteComment(DKPage* page, const DKDict* comment) {
  const std::vector<Thing> words = lookOf(page, comment).words;
  std::string said = words.empty() ? nameOf(page) : quoteFound(page, words, std::vector<bool>(words.size(), true));
  const istr text = dkString2ichar(dkDictGet(comment, DKN.Contents).asString()),
             quoted = istrQuoted(text, kMostLetters);
  if (!quoted.empty() && dkTextWithoutBlanks(text) != lettersOf(words)) said += ", " + istrtoUTF8(quoted);
  return said;
}

std::string dkPageFindUnder(DKPage* page, std::vector<const DKDict*> comments, VNKProgress* progress) {
  std::set<DKRef> refs;
  for (const DKDict* each : comments) refs.insert(each->ref);
  std::erase_if(comments, [](const DKDict* each) { return !isSeen(each); });
  const std::vector<Thing> things = thingsOf(page, refs);
  std::vector<bool> found(things.size());
  takeMarks(page, refs, things, comments, found, progress);
  for (const DKDict* each : comments) {
    if (progress && progress->PollStep()) return {};
    const Rect place = placeOf(page, each);
    for (std::size_t i = 0; i < things.size(); ++i)
      if (isUnder(place, things[i])) found[i] = true;
  }
  return quoteFound(page, things, found);
}
