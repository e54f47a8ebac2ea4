/*
 * Sorts what is drawn on a page into areas, thin lines and other coloured shapes, and answers from
 * these lists what is behind or beside a box. The constructor fills them once through addPath,
 * with boxes of the shown page and colours already mixed with white paper; the queries change
 * nothing. Areas stay in drawing order, so At and IsPaper walk them backwards to meet the topmost
 * first. On a page with too many objects the lists stay empty: IsPaper then says no, and the
 * others find nothing.
 */
#include "corvan2/doc/items/grounds.h"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kThin = 3.5;        // points; a bar that is no higher is a line
constexpr double kMost = 0.6;        // of a box that its ground covers, and of an edge that its line runs along
constexpr double kClear = 0.5;       // what is more transparent is no ground
constexpr std::size_t kMany = 5000;  // objects of a map, on which no table stands

// A box with round corners, as browsers draw the heads of tables: all its points, also those that bend it, lie on the
// edges of its box, and the corners take little of that.
bool isRoundBox(const DKPath& path) {
  // A point may be this far inside of the box and still count as on its edge.
  constexpr double kOff = 0.1, kMostLost = 0.1;  // points; of the box
  const std::vector<Rect> boxes = dkPathComputeBBoxes(path);
  if (boxes.size() != 1 || boxes[0].width() <= 0 || boxes[0].height() <= 0) return false;
  double radius = 0;
  const Point* next = path.points;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    if (path.ops[i] == DKPath::Close) continue;
    // `next` runs through the points of all operations, so it has to move by exactly as many as
    // each one has: three for a curve, one for a move or a line, none for a close.
    for (int points = path.ops[i] == DKPath::Curve ? 3 : 1; points > 0; --points, ++next) {
      const double x = std::min(next->x - boxes[0].left, boxes[0].right - next->x),
                   y = std::min(next->y - boxes[0].bottom, boxes[0].top - next->y);
      if (std::min(x, y) > kOff) return false;
      // For a point on an edge the larger distance is how far it is from the nearest corner, so
      // the place where a bend begins gives the radius.
      radius = std::max({radius, x, y});
    }
  }
  // This is 4 - pi, rounded. A box of 100 by 20 with radius 5 loses 21.5 of its 2000 and passes; a
  // circle 20 wide loses 86 of 400 and doesn't.
  constexpr double kOfCorners = 0.86;  // of the square of their radius: what lies outside of all four
  return kOfCorners * radius * radius < kMostLost * rectArea(boxes[0]);
}

// Cards and notes have corners of several curves, which take little of the box.
bool isCard(const DKPath& path) {
  constexpr double kMostLost = 0.1;  // of the box
  const std::vector<Rect> boxes = dkPathComputeBBoxes(path);
  if (boxes.size() != 1 || boxes[0].width() <= 0 || boxes[0].height() <= 0) return false;
  const std::vector<Point> points = dkPathFlatten(path, true).points;
  double twice = 0;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const Point &at = points[i], &next = points[(i + 1) % points.size()];
    // Twice the area with a sign that depends on the direction of the outline, hence the fabs
    // below. The modulo above closes the outline from its last point to its first.
    twice += at.x * next.y - next.x * at.y;
  }
  // A circle covers some 79 percent of its box and is no card.
  return std::fabs(twice) / 2 > (1 - kMostLost) * rectArea(boxes[0]);
}

}  // namespace

bool vnkIsWhite(const DKRGB& colour) {
  // The darkest part decides: with parts up to 255, 252 is still white and 251 is not.
  constexpr float kLeast = 0.985F;
  return std::min({colour.r, colour.g, colour.b}) > kLeast;
}

// Each part moves towards 1 as strength falls: black at 0.25 becomes 0.75, and at 0 everything is
// white.
DKRGB vnkGetOnPaper(const DKRGB& colour, double strength) {
  const auto mix = [strength](float part) {
    return static_cast<float>(1 - strength * (1 - static_cast<double>(part)));
  };
  return {mix(colour.r), mix(colour.g), mix(colour.b)};
}

VNKGrounds::VNKGrounds(const DKPage* page) {
  const DKMatrix shown = dkPageGetMatrix(page);
  // One more than the limit is asked for, so that a full page can be told from one that has too
  // many.
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page, 0, kMany + 1);
  many_ = drawn.size() > kMany;
  if (many_) return;
  for (const auto& [visual, seen, said] : drawn) {
    const Rect box = dkRectTransform(seen, shown);
    if (visual->kind == DKVisualKind::Path)
      addPath(static_cast<const DKPathObject&>(*visual), box, shown);
    else
      areas_.push_back({box, {}});
  }
}

void VNKGrounds::addPath(const DKPathObject& path, const Rect& seen, const DKMatrix& shown) {
  const DKGState& state = *path.gstate;
  // Cuts a box to what can be seen of the path, with some slack on each side, so that thin lines
  // at the border of the visible part are kept.
  const auto clipped = [&seen](Rect box) {
    return Rect{std::min(box.top, seen.top + kThin), std::max(box.left, seen.left - kThin),
                std::max(box.bottom, seen.bottom - kThin), std::min(box.right, seen.right + kThin)};
  };
  if (path.lineUid) return;  // under letters
  const bool shaped =
      path.fill && (state.fill.isPattern() || !vnkIsWhite(state.fill.rgb())) && pathSegmentStats(path.path).curved();
  const bool bar =
      path.stroke && dkVisGetLineWidth(&path) > kThin && (state.stroke.isPattern() || !vnkIsWhite(state.stroke.rgb()));
  // The whole visible box is noted, since these outlines don't fill it in a simple way. IsPaper
  // gives up wherever it touches one.
  if (shaped || bar) shapes_.push_back(seen);
  const bool round = path.fill && pathSegmentStats(path.path).curved(), card = round && !isRoundBox(path.path);
  // Curved shapes that are neither round boxes nor cards, such as circles and letters drawn as
  // paths, make no area.
  if (path.fill && state.fillAlpha > 0 && (!card || isCard(path.path))) {
    const std::optional<DKRGB> colour =
        state.fill.isPattern() ? std::optional<DKRGB>() : vnkGetOnPaper(state.fill.rgb(), state.fillAlpha);
    for (const Rect& each : dkPathComputeBBoxes(path.path)) {
      const Rect box = clipped(dkRectTransform(each, shown));
      // Thin filled boxes are lines, too: one of 200 by 1 becomes a line with height 1. Lines are
      // kept even when they are faint, areas are not.
      if (std::min(box.width(), box.height()) < kThin)
        lines_.push_back({.box = box, .colour = colour, .height = std::min(box.width(), box.height())});
      else if (state.fillAlpha > kClear)
        areas_.push_back({box, colour, round, card});
    }
  }
  if (!path.stroke || state.strokeAlpha <= 0 || state.stroke.isPattern()) return;
  // The root of the determinant is the mean scale of the matrix: a page shown twice as large has 4
  // there, and its lines get twice as thick.
  const double thick = dkVisGetLineWidth(&path) * std::sqrt(std::fabs(shown.a * shown.d - shown.b * shown.c));
  dkPathForEachRule(path.path, [&](Point from, Point to) {
    from = dkPointTransform(from, shown);
    to = dkPointTransform(to, shown);
    const Rect box =
        clipped({std::max(from.y, to.y), std::min(from.x, to.x), std::min(from.y, to.y), std::max(from.x, to.x)});
    // A slanting line has a box that is wide both ways and is left out. The box has no thickness
    // of its own, which is why `height` holds it.
    if (std::min(box.width(), box.height()) < kThin)
      lines_.push_back({.box = box,
                        .colour = vnkGetOnPaper(state.stroke.rgb(), state.strokeAlpha),
                        .dashed = state.dash.count > 0,
                        .height = thick});
  });
}

std::optional<DKRGB> VNKGrounds::At(const Rect& box, bool cards) const {
  Rect common;
  double covered = 0;  // by several that are alike, as cells beside each other are
  std::optional<DKRGB> colour;
  for (const Area& area : std::views::reverse(areas_)) {
    if ((area.card && !cards) || !rectIntersect(common, area.box, box)) continue;
    // Another colour starts the count anew. Two blue cells that cover 0.35 of the box each make
    // 0.7 and are enough; with a white strip drawn between them in time, the first blue one no
    // longer counts.
    if (std::exchange(colour, area.colour) != area.colour) covered = 0;
    covered += rectArea(common);
    // The topmost colour that covers enough ends the search even if it is white or a picture,
    // because what lies deeper can't be seen through it.
    if (covered >= kMost * rectArea(box)) return colour && !vnkIsWhite(*colour) ? colour : std::nullopt;
  }
  return {};
}

bool VNKGrounds::IsPaper(const Rect& box) const {
  const auto touches = [&box](const Rect& other) { return rectOverlap(other, box); };
  if (many_ || std::ranges::any_of(shapes_, touches)) return false;
  for (const Area& area : std::views::reverse(areas_)) {
    // Coloured cards are among `shapes_` already. White ones are not taken to hide what lies
    // below, as their corners leave some of the box free.
    if (area.card || !touches(area.box)) continue;
    if (!area.colour || !vnkIsWhite(*area.colour)) return false;
    // White that covers the whole box, but for a point, hides all that was drawn before it. White
    // that covers a part doesn't, so the search goes on.
    if (rectInsideTol(box, area.box, 1)) return true;
  }
  return true;
}

std::optional<ParaRule> VNKGrounds::AlongLine(Point from, Point to, bool white) const {
  // The direction decides which sides are read as place and which as length, so that one loop
  // serves rows and columns.
  const bool across = std::fabs(from.y - to.y) < std::fabs(from.x - to.x);
  const double at = across ? from.y : from.x, first = across ? std::min(from.x, to.x) : std::min(from.y, to.y),
               end = across ? std::max(from.x, to.x) : std::max(from.y, to.y);
  double covered = 0;
  ParaRule rule;
  for (const Area& line : lines_) {
    const Rect& box = line.box;
    const double place = across ? (box.top + box.bottom) / 2 : (box.left + box.right) / 2;
    if (!vnkIsSameWall(place, at) || !line.colour || (!white && vnkIsWhite(*line.colour))) continue;
    const double common = std::min(across ? box.right : box.top, end) - std::max(across ? box.left : box.bottom, first);
    if (common <= 0) continue;
    // Pieces add up: on an edge of 100 points, those from 0 to 40 and from 50 to 80 make 70, which
    // is more than the 60 needed. The thickest piece gives the height, the last one colour and
    // dashes.
    covered += common;
    rule = {.height = std::max(rule.height, line.height), .colour = *line.colour, .dashed = line.dashed};
  }
  return covered > kMost * (end - first) ? std::optional(rule) : std::nullopt;
}

std::vector<VNKGroundLine> VNKGrounds::GetAcross(double least) const {
  constexpr double kTouches = 0.5;  // points; many programs draw a line for each column
  constexpr double kDash = 12;      // points: browsers draw each dash and each dot
  std::vector<VNKGroundLine> found;
  double last = 0;  // how wide its last piece is
  // A piece is compared with the line found last and no other, so pieces are joined when they
  // follow each other in drawing order.
  for (const Area& area : lines_) {
    const Rect& box = area.box;
    if (box.height() > box.width() + kTouches || !area.colour || vnkIsWhite(*area.colour)) continue;
    const auto isLevel = [&](const VNKGroundLine& line) {
      return std::fabs(line.box.top - box.top) < kTouches / 2 &&
             std::fabs(line.box.bottom - box.bottom) < kTouches / 2 && line.colour == *area.colour;
    };
    const double before = std::exchange(last, box.width());
    // HUGE_VAL stands for "nothing to join with" and fails both tests below.
    const double gap = found.empty() || !isLevel(found.back()) ? HUGE_VAL : box.left - found.back().box.right;
    // Widths are those of single pieces, not of the line joined so far. Dashes 3 wide with gaps of
    // 3 are joined, since 3 is less than 3.5; a gap of 4 begins a new line.
    const bool dash = std::max(before, last) < kDash && gap > 0 && gap < std::max(before, last) + kTouches;
    if (dash) found.back().dashed = true;
    if (dash || std::fabs(gap) < kTouches)
      found.back().box.right = std::max(found.back().box.right, box.right);
    else
      found.push_back({.box = box, .colour = *area.colour, .height = area.height, .dashed = area.dashed});
  }
  // Done after joining, since a single dash or column piece would be too short. The height drops
  // lone dots, which are no wider than high.
  std::erase_if(found,
                [least](const VNKGroundLine& line) { return line.box.width() <= std::max(least, line.box.height()); });
  return found;
}

std::vector<VNKGroundLine> VNKGrounds::GetAreas() const {
  std::vector<VNKGroundLine> found;
  // Cards are among these, marked as round like the simpler round boxes. Their `height` stays 0.
  for (const Area& area : areas_)
    if (area.colour && !vnkIsWhite(*area.colour))
      found.push_back({.box = area.box, .colour = *area.colour, .round = area.round});
  return found;
}
