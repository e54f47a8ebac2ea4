/*
 * Measures paths by subpath or by line: what they consist of, their boxes, whether they are
 * straight, and how far they reach at a height. forEachSubpath hands out views into the arrays of
 * the path, not copies; the counts, the boxes and dkPathJoinLines are built on it.
 * dkPathForEachRule walks the straight lines instead, and dkPathExtentAtHeight works on a
 * flattened polygon.
 */
#include "dkd/visual/dkpathshape.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "dkd/visual/dkpathgeom.h"

namespace {

constexpr double kShortLine = 10;  // lines that are shorter in both directions don't count as slanted
constexpr double kSlant = 0.1;     // of the longer side

// Each subpath as a path of its own; a last move that draws nothing is left out.
template <class Visit>
void forEachSubpath(const DKPath& path, const Visit& visit) {
  DKPath part{path.ops, path.points, 0, 0};
  const auto finish = [&] {
    if (part.opCount > 1) visit(part);
    // Moves on even when the part was not visited, or the views would fall behind the operators
    // and points.
    part = {part.ops + part.opCount, part.points + part.pointCount, 0, 0};
  };
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const std::uint8_t op = path.ops[i];
    if (op == DKPath::Move) finish();
    ++part.opCount;
    part.pointCount += op == DKPath::Curve ? 3 : op == DKPath::Close ? 0 : 1;
  }
  finish();
}

double pointsSlant(Point a, Point b) {
  const double dx = std::fabs(a.x - b.x), dy = std::fabs(a.y - b.y);
  if ((dx < kShortLine && dy < kShortLine) || dx * dy < 0.1) return 0;
  // 50 across and 6 up give 0.12, which is more than kSlant.
  return std::min(dx, dy) / std::max(dx, dy);
}

// What an edge covers of the horizontal through y.
struct Span {
  double left, right;
};
std::optional<Span> edgeSpan(Point a, Point b, double y) {
  // Both ends count here, so a path that just touches the height with a corner still reaches it.
  if (std::max(a.y, b.y) < y || std::min(a.y, b.y) > y) return std::nullopt;
  if (a.y == b.y) return Span{std::min(a.x, b.x), std::max(a.x, b.x)};
  const double x = a.x + (y - a.y) / (b.y - a.y) * (b.x - a.x);
  return Span{x, x};
}

void widen(std::optional<Span>& sum, const std::optional<Span>& span) {
  if (!span) return;
  sum = sum ? Span{std::min(sum->left, span->left), std::max(sum->right, span->right)} : span;
}

}  // namespace

PathStats pathSegmentStats(const DKPath& path) {
  PathStats stats;
  stats.bounds = dkPathGetBounds(path);
  forEachSubpath(path, [&](const DKPath& part) {
    if (dkPathIsRectangle(part)) {
      ++stats.segments;
      ++stats.rectangles;
      return;
    }
    Point at = part.points[0];
    const Point* next = part.points;
    for (std::uint32_t i = 0; i < part.opCount; ++i) {
      const std::uint8_t op = part.ops[i];
      if (op == DKPath::Close) continue;
      ++stats.segments;
      if (op == DKPath::Curve) {
        ++stats.curves;
        // Past the two control points, so that the end of the curve is read below.
        next += 2;
      } else if (op == DKPath::Line) {
        ++stats.lines;
        stats.slanted |= pointsSlant(at, *next) > kSlant;
      }
      at = *next++;
    }
  });
  return stats;
}

std::vector<Rect> dkPathComputeBBoxes(const DKPath& path) {
  std::vector<Rect> boxes;
  forEachSubpath(path, [&](const DKPath& part) { boxes.push_back(dkPathGetBounds(part)); });
  return boxes;
}

const Point* dkPathJoinLines(VNKChain& pool, const DKPath& path) {
  constexpr double kThin = 4, kSame = 0.5;  // points
  std::vector<DKPath> lines;
  forEachSubpath(path, [&lines](const DKPath& part) {
    const Rect box = dkPathGetBounds(part);
    if (box.height() < kThin && box.width() > kThin) lines.push_back(part);
  });
  // Widest first, so that a line is only compared with those at least as wide; of equally wide
  // ones that cover each other the first in the path stays.
  std::ranges::stable_sort(lines, std::greater(), [](const DKPath& line) { return dkPathGetBounds(line).width(); });
  Point* points = nullptr;
  for (std::size_t i = 1; i < lines.size(); ++i) {
    const auto covers = [box = dkPathGetBounds(lines[i])](const DKPath& line) {
      return rectInsideTol(box, dkPathGetBounds(line), kSame);
    };
    if (std::none_of(lines.begin(), lines.begin() + static_cast<std::ptrdiff_t>(i), covers)) continue;
    if (!points) {
      points = pool.NewArray<Point>(path.pointCount);
      std::copy_n(path.points, path.pointCount, points);
    }
    // With all points on the first one the line has no area, but the number of points is kept and
    // the path's operators still fit. The offset works because the parts point into the path's own
    // array.
    std::fill_n(points + (lines[i].points - path.points), lines[i].pointCount, *lines[i].points);
  }
  return points;
}

bool dkPathIsStraight(const DKPath& path) {
  if (std::find(path.ops, path.ops + path.opCount, DKPath::Curve) != path.ops + path.opCount) return false;
  bool straight = true;
  Point direction;
  dkPathForEachRule(path, [&](Point from, Point to) {
    const double length = pointsDistance(from, to);
    if (length < 0.1) return;
    const Point way{(to.x - from.x) / length, (to.y - from.y) / length};
    // Zero means not known yet; a way of length 1 can't be that.
    if (direction.x == 0 && direction.y == 0) direction = way;
    // The cross product of two ways is the sine of the angle between them: 0.01 is a little over
    // half a degree. Opposite ways pass, and so do parallel lines that lie apart.
    straight &= std::fabs(direction.x * way.y - direction.y * way.x) < 0.01;
  });
  return straight;
}

void dkPathForEachRule(const DKPath& path, const std::function<void(Point from, Point to)>& visit) {
  const Point* next = path.points;
  Point at, start;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    switch (path.ops[i]) {
      case DKPath::Move:
        at = start = *next++;
        break;
      case DKPath::Line:
        visit(at, *next);
        at = *next++;
        break;
      case DKPath::Curve:
        // Curves are not visited, but the next line starts at their end.
        at = next[2];
        next += 3;
        break;
      default:
        if (!pointsEqual(at, start)) visit(at, start);
        at = start;
        break;
    }
  }
}

bool dkPathExtentAtHeight(const DKPath& path, Point at, double angle, double halfWidth, Point& left, Point& right) {
  DKPolygon polygon = dkPathFlatten(path, true);
  // Turned back by the angle, the line to measure along becomes the level one through `at`, so
  // edgeSpan needs only a y.
  for (Point& p : polygon.points) dkPointRotateAbout(p, -angle, at);
  std::optional<Span> reach;
  std::size_t i = 0;
  for (const std::size_t end : polygon.ends) {
    for (; i + 1 < end; ++i) {
      const Point a = polygon.points[i], b = polygon.points[i + 1];
      widen(reach, edgeSpan(a, b, at.y));
      // An edge without length has no direction to lay a band along.
      if (halfWidth <= 0 || pointsEqual(a, b)) continue;
      const Quad band = quadFromLine(a, b, 2 * halfWidth);
      for (int side = 0; side < 4; ++side) widen(reach, edgeSpan(band.p[side], band.p[(side + 1) % 4], at.y));
    }
    i = end;
  }
  if (!reach) return false;
  // A single span from the outermost left to the outermost right; gaps in between don't show.
  left = {reach->left, at.y};
  right = {reach->right, at.y};
  dkPointRotateAbout(left, angle, at);
  dkPointRotateAbout(right, angle, at);
  return true;
}
