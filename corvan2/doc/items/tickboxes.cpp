#include "corvan2/doc/items/tickboxes.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkpagepaths.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkvisflags.h"
#include "global/quad.h"

namespace {

constexpr istrview kEmpty = u"\u2610", kCrossed = u"\u2612", kDark = u"\u25A0";
constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB | DKTL_LINE_BREAK | DKTL_PARA_END;
constexpr double kSame = 0.5;  // points

// A square on a page, painted by one path or by several.
struct Square {
  Rect box;
  bool edge = false, dark = false, marked = false;
  std::vector<const DKVisual*> drawn = {};
};

bool isDark(const DKColour& colour) {
  constexpr double kDarkest = 0.5, kGrey = 0.15;  // what has a colour belongs to a diagram
  if (colour.isPattern()) return false;
  const DKRGB rgb = colour.rgb();
  const auto [least, most] = std::minmax({rgb.r, rgb.g, rgb.b});
  return most < kDarkest && most - least < kGrey;
}

bool isSquare(const DKPathObject& path, const Rect& box) {
  constexpr double kSmallest = 4.5, kLargest = 20, kEven = 0.85;  // points; its shorter side, of the other one
  const auto [less, more] = std::minmax({box.width(), box.height()});
  if (less < kSmallest || more > kLargest || less < kEven * more) return false;
  const std::uint8_t* end = path.path.ops + path.path.opCount;
  const bool round = std::find(path.path.ops, end, DKPath::Curve) != end;
  const bool sides = std::find(path.path.ops, end, DKPath::Line) != end;  // between round corners
  return round ? sides && path.stroke : dkPathIsRectangle(path.path);
}

bool isSame(const Rect& one, const Rect& other) {
  return std::fabs(one.left - other.left) < kSame && std::fabs(one.right - other.right) < kSame &&
         std::fabs(one.top - other.top) < kSame && std::fabs(one.bottom - other.bottom) < kSame;
}

// Cells for single letters, and those of tables.
bool touches(const Rect& one, const Rect& other) {
  constexpr double kApart = 1;  // points
  Rect wider = one;
  rectGrow(wider, kApart, kApart);
  return rectOverlap(wider, other);
}

void paint(const DKPathObject& path, const Rect& box, std::vector<Square>& squares) {
  auto square = std::ranges::find_if(squares, [&box](const Square& each) { return isSame(each.box, box); });
  if (square == squares.end()) {
    // A shadow, and the square over it.
    if (path.fill && !path.gstate->fill.isPattern())
      std::erase_if(squares, [&box](const Square& each) { return rectHasPoint(box, rectCentre(each.box)); });
    square = squares.insert(squares.end(), Square{box});
  }
  if (path.fill) square->dark = isDark(path.gstate->fill);
  if (path.stroke) square->edge |= isDark(path.gstate->stroke);
  square->drawn.push_back(&path);
}

std::vector<Square> findSquares(DKPage* page) {
  constexpr std::size_t kMost = 500;  // more are a drawing
  constexpr double kLeastMark = 0.4;  // of a square
  std::vector<Square> squares;
  std::vector<Rect> marks;
  for (const DKPathObject* path : dkPageGetPaths(page)) {
    if ((!path->fill && !path->stroke) || dkVisIsHidden(page, path)) continue;
    const Rect box = dkPathGetBounds(path->path);
    const bool square = isSquare(*path, box);
    const auto isAround = [&](const Square& each) {
      Rect wider = each.box;
      rectGrow(wider, 1, 1);
      return !(square && isSame(each.box, box)) && wider.left <= box.left && wider.right >= box.right &&
             wider.bottom <= box.bottom && wider.top >= box.top &&
             std::max(box.width(), box.height()) > kLeastMark * each.box.width();
    };
    const bool dark = path->fill ? isDark(path->gstate->fill) : isDark(path->gstate->stroke);
    const auto around = std::ranges::find_if(squares, isAround);
    if (around != squares.end()) {
      if (dark) around->marked = true;
    } else if (square) {
      paint(*path, box, squares);
      if (squares.size() > kMost) return {};
    }
  }
  std::vector<Square> found;
  for (const Square& each : squares) {
    const auto isEmptyLike = [&each](const Square& other) {
      return other.edge && !other.dark && std::fabs(other.box.width() - each.box.width()) < kSame;
    };
    const auto isBeside = [&each](const Square& other) { return &each != &other && touches(each.box, other.box); };
    // A dark square by itself may mark anything. One that others are like, but empty, is a ticked one.
    if ((each.dark ? std::ranges::any_of(squares, isEmptyLike) : each.edge) && std::ranges::none_of(squares, isBeside))
      found.push_back(each);
  }
  return found;
}

// Where a box stands in a line.
struct InLine {
  std::uint32_t at = 0;
  bool behind = false;
  double distance = 0;  ///< from the letter; negative where letters stand in the box, which tell what it is
  bool within = false;  ///< there are words on both sides
};

std::optional<InLine> findInLine(const DKTLStory& story, const DKTLLine& line, const Rect& box) {
  constexpr double kBefore = 2.5, kBehind = 1;  // sizes from the words
  constexpr double kNearer = 0.3;               // of the way to the words behind it
  const std::vector<DKTLCell> cells = dkTLLineGetCells(story, line);
  const double middle = rectCentre(box).x, size = line.size;
  double x = line.x, left = -HUGE_VAL, right = HUGE_VAL;
  std::uint32_t before = line.end, behind = line.end;
  for (std::uint32_t at = line.first; at < line.end; ++at) {
    const double width = dkTLCharGetWidth(story, line, at);
    const DKTLCell cell = cells.empty() ? DKTLCell{x, x + width, false} : cells[at - line.first];
    x += width;
    if (story.chars[at].flags & kWhite || story.chars[at].unit == u'.') continue;  // dots lead up to it
    const double centre = (cell.left + cell.right) / 2;
    if (centre > box.left && centre < box.right) return InLine{at, false, -1, true};
    if (centre < middle && cell.right > left) left = cell.right, before = at;
    if (centre > middle && cell.left < right) right = cell.left, behind = at;
  }
  const double after = std::max(box.left - left, 0.0), ahead = std::max(right - box.right, 0.0);
  const bool within = before < line.end && behind < line.end;
  if (behind < line.end && !(within && after < kNearer * ahead)) {
    if (!within && ahead > kBefore * size) return {};
    while (behind > line.first && !(story.chars[behind - 1].flags & kWhite)) --behind;
    return InLine{behind, false, ahead, within};
  }
  if (before == line.end || after > kBehind * size) return {};
  return InLine{before, true, after, within};
}

}  // namespace

istrview vnkFieldGetTick(DKPage* page, const DKDict* widget) {
  return dkAcroFormIsOn(page->doc, widget) ? kCrossed : kEmpty;
}

std::string_view vnkFieldGetTickKind(const DKDict* widget) {
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  return kind == DKFieldKind::CheckBox ? "CHECKBOX" : kind == DKFieldKind::Radio ? "RADIO" : "";
}

void VNKTickBoxes::Begin(DKPage* page, int index, const std::vector<DKTLStory*>& stories) {
  page_ = index;
  boxes_.clear();
  places_.clear();
  std::vector<Rect> fields;
  const std::vector<DKDict*> widgets = dkPageGetWidgets(page);
  for (std::size_t i = 0; i < widgets.size(); ++i) {
    Rect box;
    if (!dkAnnotGetRect(widgets[i], box)) continue;
    fields.push_back(box);
    const std::string_view kind = vnkFieldGetTickKind(widgets[i]);
    if (!kind.empty() && !(dkDictGetInt(widgets[i], DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW)))
      boxes_.push_back({box, vnkFieldGetTick(page, widgets[i]), {}, static_cast<int>(i), kind});
  }
  for (Square& each : findSquares(page)) {
    const auto isThere = [&each](const Rect& field) { return rectOverlap(field, each.box); };
    if (std::ranges::any_of(fields, isThere)) continue;
    boxes_.push_back({each.box, each.dark ? kDark : each.marked ? kCrossed : kEmpty, std::move(each.drawn), -1, {}});
  }
  for (std::size_t i = 0; i < boxes_.size(); ++i) place(page, i, stories);
  for (auto& [story, places] : places_) std::ranges::stable_sort(places, {}, &Place::x);
}

void VNKTickBoxes::place(DKPage* page, std::size_t box, const std::vector<DKTLStory*>& stories) {
  constexpr double kMiddle = 0.35, kOff = 0.45;      // sizes from the baseline to the middle of letters; from there
  constexpr double kSmallest = 0.5, kLargest = 1.8;  // sizes
  constexpr double kRather = 5;                      // so much nearer are words before a box, when it is theirs
  const DKTLStory* best = nullptr;
  InLine found;
  double least = HUGE_VAL, x = 0;
  for (const DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      DKMatrix upright;
      if (galley.page != page || line.flags & DKTL_LINE_OVERSET || !calcInverseMatrix(upright, galley.turn)) continue;
      const Rect there = dkRectTransform(boxes_[box].box, upright);
      const double size = line.size;
      if (std::fabs(rectCentre(there).y - line.y - kMiddle * size) > kOff * size || there.width() < kSmallest * size ||
          there.width() > kLargest * size)
        continue;
      const std::optional<InLine> in = findInLine(*story, line, there);
      if (!in) continue;
      if (in->distance < 0 && in->within) return;
      const istr last = dkTLCharGetStr(*story, in->at);
      const bool leads =
          in->behind && !last.empty() && istrview(u"\u25BA\u25B6\u25B8\u2192").find(last[0]) != istrview::npos;
      const double distance = in->within || leads ? 0 : in->behind ? kRather * in->distance : in->distance;
      if (distance < least) least = distance, best = story, found = *in, x = there.left;
    }
  }
  // Fields before a text are put there when it is whole, for it may have several.
  if (best && (boxes_[box].field < 0 || found.within || found.behind))
    places_[best].push_back({found.at, found.behind, box, x});
}

std::vector<const VNKTickBox*> VNKTickBoxes::Find(const DKTLStory& story, std::uint32_t at, bool behind) const {
  std::vector<const VNKTickBox*> found;
  if (const auto places = places_.find(&story); places != places_.end())
    for (const Place& each : places->second)
      if (each.at == at && each.behind == behind) found.push_back(&boxes_[each.box]);
  return found;
}

void VNKTickBoxes::Drop(const DKVisual* drawn) {
  for (auto& [story, places] : places_)
    std::erase_if(places, [&](const Place& each) {
      return std::ranges::find(boxes_[each.box].drawn, drawn) != boxes_[each.box].drawn.end();
    });
}

bool VNKTickBoxes::IsTicked(const DKVisual* drawn) const {
  return std::ranges::any_of(boxes_, [drawn](const VNKTickBox& each) {
    return each.sign != kEmpty && std::ranges::find(each.drawn, drawn) != each.drawn.end();
  });
}
