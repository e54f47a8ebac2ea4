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
#include "dkd/form/dkstamp.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkplaincolour.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/icharexpand.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

const DKName kStrikeOut = dkNameCreate("StrikeOut");
constexpr double kBeside = 8, kBelow = 0.5;  // heights of a line: where people read on
constexpr double kTouching = 4;              // points: the same for the signs of notes, which could be figures
constexpr double kTallestLine = 36;          // points: frames and titles have no larger margin
constexpr double kIcon = 32;                 // points: no icon of a note is larger
constexpr double kBroadest = 10;             // widths of a line: its arrow heads and corners
constexpr std::size_t kMostLetters = 100;    // that are quoted

// A word as the page shows it, with its line's height. Without a text it is a picture or a drawing.
struct Thing {
  istr text;
  Rect box;
  bool upright = false;  ///< its line runs up or down
  bool faint = false;    ///< on white paper nobody sees it
  double height() const { return upright ? box.width() : box.height(); }
};

bool isToWriteOn(istrview letter) {
  return letter == u"_" || letter == u"." || letter == u"\u2026";
}

bool isSeenOnPaper(const DKColour& colour) {
  constexpr float kWhite = 0.8F;
  const DKRGB seen = colour.rgb();
  return std::min({seen.r, seen.g, seen.b}) <= kWhite;
}

void addWords(const DKText* text, std::vector<Thing>& things) {
  constexpr double kGap = 0.3;  // of the height
  constexpr int kInvisible = 3;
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
    word.upright = upright;
    word.faint = text->mode == kInvisible || !isSeenOnPaper(text->gstate->fill);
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
  for (const Thing& each : look)
    whole.text += (whole.text.empty() || each.text.empty() ? istr() : istr(u" ")) + each.text;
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

// ---- Plain marks

constexpr double kLegible = 0.5, kPale = 0.6;  // the ground of black letters, and what may pass for paper

// Where a mark may be drawn, from the lower edge of its quad to the upper one. Lines keep off the base of the letters,
// where points and commas are.
struct MarkKind {
  std::string_view name;
  double low, high;
  bool marker = false;
};
constexpr MarkKind kMarks[] = {
    {"Highlight", -0.25, 1.25, true}, {"Underline", -0.25, 0.15}, {"Squiggly", -0.25, 0.3}, {"StrikeOut", 0.35, 0.65}};

// Programs that draw a mark by themselves take its colour, and black without one.
bool hasColourOf(const DKDict* annot, bool marker) {
  const VNKErrorGuard guard;
  const double light = dkRGBGetLight(dkAnnotGetColour(annot).value_or(DKRGB()));
  return marker ? light >= kLegible : light <= kPale;
}

bool isInBand(const Rect& box, const Quad& quad, const MarkKind& kind) {
  constexpr double kLongEnough = 0.8, kHighEnough = 0.6, kBeyond = 0.25;  // of its width and height
  const Rect place = rectFromQuad(quad);
  const double height = place.height(), beyond = kBeyond * height;
  return box.width() >= kLongEnough * place.width() && box.height() >= (kind.marker ? kHighEnough * height : 0) &&
         box.left >= place.left - beyond && box.right <= place.right + beyond &&
         box.bottom >= place.bottom + kind.low * height && box.top <= place.bottom + kind.high * height;
}

// A shape in one piece that fills its box, but for round corners.
bool isArea(const DKPath& path, double least) {
  if (std::count(path.ops, path.ops + path.opCount, DKPath::Move) != 1) return false;
  const DKPolygon polygon = dkPathFlatten(path, true);
  const Rect box = dkPathGetBounds(path);
  double twice = 0;
  for (std::size_t i = 0; i + 1 < polygon.points.size(); ++i) {
    const Point &a = polygon.points[i], &b = polygon.points[i + 1];
    twice += (a.x - box.left) * (b.y - box.bottom) - (b.x - box.left) * (a.y - box.bottom);
  }
  return std::fabs(twice) / 2 >= least * box.width() * box.height();
}

// What is left of an area can be a line through a word, or a figure.
bool isCut(const DKVisual* visual, const Rect& box) {
  for (const DKGroup* clip = dkVisGetClipPath(visual); clip; clip = dkVisGetClipPath(clip))
    if (clip->clipTexts || !dkPathIsRectangle(clip->path) || !rectInsideTol(box, clip->bbox, 1)) return true;
  return false;
}

// One light ground for each quad, or one thin line along it.
bool isPlainLook(DKPage* page, const DKDict* annot, const std::vector<Quad>& quads, const MarkKind& kind) {
  DKStream* stream = dkAnnotGetAppearance(annot);
  Rect place;
  DKMatrix matrix;
  if (!stream || !dkAnnotGetRect(annot, place) || !dkLookFit(stream, place, matrix)) return false;
  const auto look = dkContentFromForm(page->doc, stream, nullptr, matrix, {});
  std::size_t drawn = 0;
  for (const DKVisual* each = look->root; each; each = dkVisGetNextInTree(each, look->root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    if (!path || path->fill == path->stroke || ++drawn > quads.size()) return false;
    const DKColour& colour = path->fill ? path->gstate->fill : path->gstate->stroke;
    if (!colour.space || colour.isPattern() || path->gstate->softMask) return false;
    const double light = dkRGBGetLight(colour.space->ToRGB(colour.values));
    if (kind.marker ? light < kLegible || !dkVisualMultiplies(path) : light > kPale) return false;
    constexpr double kFilled = 0.8;
    Rect box = dkPathGetBounds(path->path);
    Point from, to;
    const bool line = path->stroke && dkPathGetLine(path->path, from, to);  // as broad as the text is high
    if (kind.marker && !line && !(path->fill && isArea(path->path, kFilled))) return false;
    const double pen = dkVisGetLineWidth(path) / 2;
    rectGrow(box, pen, pen);
    if (kind.marker && isCut(path, box)) return false;
    if (std::ranges::none_of(quads, [&](const Quad& quad) { return isInBand(box, quad, kind); })) return false;
  }
  return drawn > 0;
}

bool isMarked(const Rect& quad, const Thing& thing) {
  return !thing.text.empty() && !thing.upright && rectHasPoint(quad, rectCentre(thing.box));
}

void addMarked(const std::vector<Quad>& quads, const std::vector<Thing>& things, std::vector<bool>& found) {
  for (const Quad& quad : quads)
    for (std::size_t i = 0; i < things.size(); ++i)
      if (isMarked(rectFromQuad(quad), things[i])) found[i] = true;
}

// Each quad begins and ends with a word, and is as high as the line and at its height.
bool liesOnWords(const Quad& quad, const std::vector<Thing>& things) {
  constexpr double kOff = 0.25, kLeast = 0.6, kMost = 1.5;
  const Rect place = rectFromQuad(quad);
  Rect words;
  double height = 0;
  for (const Thing& each : things) {
    if (!isMarked(place, each)) continue;

    words = height > 0 ? rectUnion(words, each.box) : each.box;
    height = std::max(height, each.height());
  }
  const auto isNear = [&](double a, double b) { return std::fabs(a - b) <= kOff * height; };
  return height > 0 && place.height() >= kLeast * height && place.height() <= kMost * height &&
         isNear(place.left, words.left) && isNear(place.right, words.right) &&
         isNear((place.bottom + place.top) / 2, (words.bottom + words.top) / 2);
}

// Its kind, when it is one and has a sound place and colour.
const MarkKind* markOf(const DKDict* annot, std::vector<Quad>& quads) {
  constexpr std::size_t kMostQuads = 1000;  // nobody marks as many lines at once
  const DKName name = dkDictGetName(annot, DKN.Subtype);
  const auto* kind = std::ranges::find(kMarks, name ? name->view() : std::string_view(), &MarkKind::name);
  if (kind == std::end(kMarks)) return nullptr;
  quads = dkAnnotGetMarkedQuads(annot);
  const bool sound = !quads.empty() && quads.size() <= kMostQuads &&
                     quads.size() * 8 == dkArrayGetCount(dkDictGetArray(annot, DKN.QuadPoints));
  return sound && hasColourOf(annot, kind->marker) ? kind : nullptr;
}

// Two corners above, and two below, or the reverse. Otherwise some programs draw a line upright, as a figure.
bool areLevel(const DKDict* annot) {
  constexpr double kSlope = 0.1;
  const DKArray* numbers = dkDictGetArray(annot, DKN.QuadPoints);
  const auto at = [numbers](std::uint32_t i) { return dkArrayGet(numbers, i).asReal(); };
  for (std::uint32_t i = 0; i + 4 <= dkArrayGetCount(numbers); i += 4)
    if (std::fabs(at(i + 1) - at(i + 3)) > kSlope * std::fabs(at(i) - at(i + 2))) return false;
  return true;
}

// Those without a look are drawn alike by all programs that draw them.
bool isPlainMark(DKPage* page, const DKDict* annot, const std::vector<Thing>& things) {
  std::vector<Quad> quads;
  const MarkKind* kind = markOf(annot, quads);
  return kind && std::ranges::all_of(quads, [&](const Quad& quad) { return liesOnWords(quad, things); }) &&
         (dkDictGet(annot, DKN.AP).isNull() ? kind->marker || areLevel(annot) : isPlainLook(page, annot, quads, *kind));
}

// ---- Places

// The sign of a note: a ground that one sees, with something on it, which fills its place.
bool isIcon(DKPage* page, const DKDict* annot) {
  constexpr double kSmallest = 14, kFilled = 0.6, kGround = 0.7;
  Rect place;
  if (!dkDictGet(annot, DKN.Subtype).isName(DKN.Text) || !dkAnnotGetRect(annot, place) ||
      std::max(place.width(), place.height()) > kIcon)
    return false;
  DKStream* stream = dkAnnotGetAppearance(annot);
  if (!stream) return !dkDictFind(annot, DKN.AP);
  DKMatrix matrix;
  if (std::min(place.width(), place.height()) < kSmallest || !dkLookFit(stream, place, matrix)) return false;
  const auto look = dkContentFromForm(page->doc, stream, nullptr, matrix, {});
  Rect drawn;
  bool any = false;
  for (const DKVisual* each = look->root; each; each = dkVisGetNextInTree(each, look->root)) {
    if (each->kind == DKVisualKind::Text || each->kind == DKVisualKind::Image) return false;
    if (each->kind != DKVisualKind::Path) continue;
    const auto* path = static_cast<const DKPathObject*>(each);
    const bool seen =
        path->fill && (isSeenOnPaper(path->gstate->fill) || (path->stroke && isSeenOnPaper(path->gstate->stroke)));
    if (!any && !(seen && isArea(path->path, kGround))) return false;
    drawn = any ? rectUnion(drawn, each->bbox) : each->bbox;
    any = true;
  }
  return any && drawn.width() >= kFilled * place.width() && drawn.height() >= kFilled * place.height();
}

// All that any program may draw on.
Rect placeOf(const DKPage* page, const DKDict* annot) {
  const bool note = dkDictGet(annot, DKN.Subtype).isName(DKN.Text);
  Rect place = {}, reach = dkAnnotGetReach(annot);
  dkAnnotGetRect(annot, place);
  const Point corner{place.left, place.top};
  if (note) reach = rectUnion(reach, {corner.y, corner.x, corner.y - kIcon, corner.x + kIcon});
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

// In each line the words next to a place, before it and behind it, and no farther away than that.
void addNeighbours(const Rect& place, double farthest, const std::vector<Thing>& things, std::vector<bool>& found) {
  struct Near {
    std::size_t thing;
    double gap;
  };
  std::map<std::tuple<bool, bool, std::int64_t>, Near> nearest;
  for (std::size_t i = 0; i < things.size(); ++i) {
    const Thing& each = things[i];
    const double height = std::min(each.height(), kTallestLine);
    Rect box = each.box;
    const double beside = std::min(kBeside * height, farthest), below = std::min(kBelow * height, farthest);
    each.upright ? rectGrow(box, below, beside) : rectGrow(box, beside, below);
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
    const double height = words[i]->faint ? 0 : words[i]->height();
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
  const std::string result = istrtoUTF8(istrQuoted(std::move(text), text.size()));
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

// Whether a comment shows more than words in a frame or on a ground, or one line: any other path can be a part of a
// letter.
bool hasDrawing(const DKGroup* look) {
  constexpr double kMost = 0.7, kFilled = 0.85;
  std::vector<const DKPath*> paths;
  Rect all;
  bool any = false;
  for (const DKVisual* each = look; each; each = dkVisGetNextInTree(each, look)) {
    if (each->kind == DKVisualKind::Image || each->kind == DKVisualKind::Shading) return true;
    if (each->kind != DKVisualKind::Path && each->kind != DKVisualKind::Text) continue;
    const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
    const Rect box = path ? dkPathGetBounds(path->path) : each->bbox;
    if (path && !path->stroke && rectIsEmpty(box)) continue;
    if (path) paths.push_back(&path->path);
    all = any ? rectUnion(all, box) : box;
    any = true;
  }
  return std::ranges::any_of(paths, [&](const DKPath* path) {
    const Rect box = dkPathGetBounds(*path);
    return box.width() < kMost * all.width() || box.height() < kMost * all.height() || !isArea(*path, kFilled);
  });
}

istr withoutBlanks(istr text) {
  std::erase_if(text, [](ichar c) { return vnkIsSpace(c); });
  return text;
}

istr lettersOf(const std::vector<Thing>& things) {
  istr text;
  for (const Thing& each : things) text += each.text;
  return withoutBlanks(std::move(text));
}

// What other programs write where a comment has no look: the name of a stamp that few know, and the words of a line.
istr wordsWithoutLook(const DKDict* annot) {
  const DKName name = dkDictGetName(annot, DKN.Name);
  if (dkAnnotGetAppearance(annot)) return {};
  if (dkDictGet(annot, DKN.Subtype).isName(DKN.Stamp))
    return name && !dkStampFind(name->view()) ? utf8toistr(name->view()) : istr();
  return dkDictGet(annot, dkNameCreate("Cap")).asBool() ? dkAnnotGetContents(annot) : istr();
}

// What it says of itself need not be what it shows.
std::string quoteLook(DKPage* page, const DKDict* annot) {
  const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, annot);
  std::vector<Thing> things;
  if (look) addThings(page, look->root, things);
  std::erase_if(things, [](const Thing& each) { return each.text.empty(); });
  const std::string drawing = look && hasDrawing(look->root) ? ", a drawing" : "";
  Rect place = {};
  if (const istr words = wordsWithoutLook(annot);
      !words.empty() && dkAnnotGetRect(annot, place) && withoutBlanks(words) != lettersOf(things))
    things.push_back({words, place});
  if (things.empty()) return drawing.empty() ? drawing : nameOf(page) + drawing;
  return quoteFound(page, things, std::vector<bool>(things.size(), true)) + drawing;
}

bool isSeen(const DKDict* annot) {
  const std::int64_t flags = dkDictGetInt(annot, DKN.F);
  return !(flags & DK_ANNOT_HIDDEN) && !dkDictGet(annot, DKN.Subtype).isName(DKN.Popup);
}

}  // namespace

void dkAddPage(std::string& pages, const std::string& page) {
  if (!page.empty()) pages += (pages.empty() ? "" : "; ") + page;
}

DKAddedToPage dkPageFindAdded(DKPage* before, DKPage* now, const std::set<DKRef>& added, VNKProgress* progress) {
  DKAddedToPage found;
  std::vector<Thing> things;
  std::vector<bool> covered, marked;
  for (int i = 0; i < dkPageGetAnnotCount(now); ++i) {
    const DKDict* annot = dkPageGetAnnot(now, i);
    if (!annot || !added.contains(annot->ref) || !isSeen(annot)) continue;
    if (progress && progress->PollStep()) return {};
    if (things.empty()) things = thingsOf(before, added);
    covered.resize(things.size());
    if (isPlainMark(now, annot, things)) {
      marked.resize(things.size());
      const bool gone = dkDictGet(annot, DKN.Subtype).isName(kStrikeOut);
      addMarked(dkAnnotGetMarkedQuads(annot), things, gone ? covered : marked);
      continue;
    }

    const Rect place = placeOf(now, annot);
    // Signers write beside words that are there for them, and what they write is looked at.
    const bool field = dkDictGet(annot, DKN.Subtype).isName(DKN.Widget), icon = !field && isIcon(now, annot);
    if (!field && !icon) dkAddPage(found.shown, quoteLook(now, annot));
    for (std::size_t k = 0; k < things.size(); ++k)
      if (isUnder(place, things[k])) covered[k] = true;
    Rect drawn = place;
    if (icon) dkAnnotGetRect(annot, drawn);
    if (!field) addNeighbours(drawn, icon ? kTouching : kBeside * kTallestLine, things, covered);
  }
  // Marks that are legible by themselves can hide a word together.
  std::vector<std::size_t> places;
  std::vector<Rect> words;
  for (std::size_t i = 0; i < marked.size(); ++i)
    if (marked[i] && !covered[i]) {
      places.push_back(i);
      words.push_back(things[i].box);
    }
  const std::vector<bool> hidden = dkPageFindHidden(now, added, words);
  for (std::size_t i = 0; i < places.size(); ++i) covered[places[i]] = hidden[i];
  found.covered = quoteFound(before, things, covered);
  return found;
}

bool dkAnnotIsPlainMarker(const DKDict* annot) {
  std::vector<Quad> quads;
  const MarkKind* kind = markOf(annot, quads);
  Rect place;
  return kind && kind->marker && dkAnnotGetRect(annot, place) &&
         std::ranges::all_of(quads, [&](const Quad& quad) { return rectInsideTol(rectFromQuad(quad), place, 1); });
}

std::string dkPageQuoteComment(DKPage* page, const DKDict* comment) {
  std::vector<Thing> things;
  if (const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, comment))
    addThings(page, look->root, things);
  std::erase_if(things, [](const Thing& each) { return each.text.empty(); });
  std::string said = things.empty() ? nameOf(page) : quoteFound(page, things, std::vector<bool>(things.size(), true));
  const istr text = dkString2ichar(dkDictGet(comment, DKN.Contents).asString()),
             quoted = istrQuoted(text, kMostLetters);
  if (!quoted.empty() && withoutBlanks(text) != lettersOf(things)) said += ", " + istrtoUTF8(quoted);
  return said;
}

std::string dkPageFindUnder(DKPage* page, const std::vector<const DKDict*>& comments, VNKProgress* progress) {
  std::set<DKRef> refs;
  for (const DKDict* each : comments) refs.insert(each->ref);
  const std::vector<Thing> things = thingsOf(page, refs);
  std::vector<bool> found(things.size());
  for (const DKDict* each : comments) {
    if (progress && progress->PollStep()) return {};
    if (!isSeen(each) || isPlainMark(page, each, things)) continue;
    const Rect place = placeOf(page, each);
    for (std::size_t i = 0; i < things.size(); ++i)
      if (isUnder(place, things[i])) found[i] = true;
  }
  return quoteFound(page, things, found);
}
