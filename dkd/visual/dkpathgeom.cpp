/*
 * Turns paths into polygons, answers hit and extent questions on them, recognises simple figures,
 * and finds where a path can be stretched. A path keeps operators and points in two arrays, so a
 * walk over the operators has to step the points along: three for a curve, none for a close, one
 * for a move or a line. The polygon queries work on what dkPathFlatten makes; to ask about an
 * inside, flatten with `close` set, or edges are missing. New points are allocated from the pool.
 */
#include "dkd/visual/dkpathgeom.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "global/vnkchain.h"

namespace {

constexpr double kFlatness = 0.25;
constexpr double kMostPieces = 256;  // of one curve

// Equal steps: a cubic curve leaves its chords by at most 3/4 of its largest second difference over their number
// squared.
void addCurve(std::vector<Point>& points, Point a, const Point* p) {
  // With a bend of 12 the root of 0.75 * 12 / 0.25 is 6, so six pieces. Evenly spaced points on a
  // line have no bend and give one piece.
  const double bend = std::max(std::hypot(a.x - 2 * p[0].x + p[1].x, a.y - 2 * p[0].y + p[1].y),
                               std::hypot(p[0].x - 2 * p[1].x + p[2].x, p[0].y - 2 * p[1].y + p[2].y));
  const double wanted = std::ceil(std::sqrt(0.75 * bend / kFlatness));
  // Capped before the cast, so that huge coordinates can't overflow the int; at the cap the
  // flatness may no longer be kept.
  const int pieces = wanted > 1 ? static_cast<int>(std::min(wanted, kMostPieces)) : 1;
  for (int i = 1; i < pieces; ++i) {
    const double t = static_cast<double>(i) / pieces, s = 1 - t;
    const double w0 = s * s * s, w1 = 3 * s * s * t, w2 = 3 * s * t * t, w3 = t * t * t;
    points.push_back(
        {w0 * a.x + w1 * p[0].x + w2 * p[1].x + w3 * p[2].x, w0 * a.y + w1 * p[0].y + w2 * p[1].y + w3 * p[2].y});
  }
  points.push_back(p[2]);
}

// Calls `edge(from, to)` until it returns true.
template <class Edge>
bool anyEdge(const DKPolygon& polygon, const Edge& edge) {
  std::size_t at = 0;
  for (const std::size_t end : polygon.ends) {
    // Stops one short of the end: the last point of a subpath is not joined to the first of the
    // next, and a single point has no edge.
    for (; at + 1 < end; ++at) {
      if (edge(polygon.points[at], polygon.points[at + 1])) return true;
    }
    at = end;
  }
  return false;
}

double distanceToEdge(Point p, Point a, Point b) {
  const double dx = b.x - a.x, dy = b.y - a.y, length = dx * dx + dy * dy;
  // `length` is squared, and `t` is the nearest place as a share of the edge, held between its
  // ends. An edge without length is measured from its start.
  const double t = length > 0 ? std::clamp(((p.x - a.x) * dx + (p.y - a.y) * dy) / length, 0.0, 1.0) : 0;
  return std::hypot(a.x + t * dx - p.x, a.y + t * dy - p.y);
}

// Cuts the edge at the four sides in turn; what is left of it lies in the rectangle.
bool edgeTouchesRect(Point a, Point b, const Rect& r) {
  double from = 0, to = 1;
  // An edge from x 0 to 20 against sides at 10 and 15 keeps the shares 0.5 to 0.75. One that is
  // parallel to the sides would divide by zero, so it is tested by its start.
  const auto cut = [&](double start, double way, double low, double high) {
    if (way == 0) return start >= low && start <= high;
    const double one = (low - start) / way, two = (high - start) / way;
    from = std::max(from, std::min(one, two));
    to = std::min(to, std::max(one, two));
    return from <= to;
  };
  return cut(a.x, b.x - a.x, r.left, r.right) && cut(a.y, b.y - a.y, r.bottom, r.top);
}

}  // namespace

DKPolygon dkPathFlatten(const DKPath& path, bool close) {
  DKPolygon polygon;
  std::vector<Point>& points = polygon.points;
  std::size_t start = 0;
  // Ends a subpath if it has points, so a Move right after a Close adds no empty one.
  const auto finish = [&](bool closed) {
    if (closed && points.size() > start + 1) points.push_back(Point(points[start]));
    if (points.size() > start) polygon.ends.push_back(start = points.size());
  };
  const Point* p = path.points;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    switch (path.ops[i]) {
      case DKPath::Move:
        finish(close);
        points.push_back(*p++);
        break;
      case DKPath::Line:
        points.push_back(*p++);
        break;
      case DKPath::Curve:
        addCurve(points, points.size() > start ? points.back() : p[0], p);
        p += 3;
        break;
      default:
        finish(true);
        break;
    }
  }
  finish(close);
  return polygon;
}

bool dkPolygonNearPoint(const DKPolygon& polygon, Point p, double tolerance) {
  return anyEdge(polygon, [&](Point a, Point b) { return distanceToEdge(p, a, b) <= tolerance; });
}

// Edges inside the rectangle count, but a rectangle wholly within the polygon touches none;
// dkPolygonContainsPoint answers that.
bool dkPolygonTouchesRect(const DKPolygon& polygon, const Rect& rect) {
  return anyEdge(polygon, [&](Point a, Point b) { return edgeTouchesRect(a, b, rect); });
}

bool dkPolygonContainsPoint(const DKPolygon& polygon, Point p, bool evenOdd) {
  int winding = 0, crossings = 0;
  anyEdge(polygon, [&](Point a, Point b) {
    // One end is included and the other isn't, so a corner between two rising edges counts once.
    // Level edges are neither, which also keeps the division below from a zero.
    const bool up = a.y <= p.y && b.y > p.y, down = b.y <= p.y && a.y > p.y;
    if ((up || down) && p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x)) {
      winding += up ? 1 : -1;
      ++crossings;
    }
    return false;
  });
  // Two squares in one another, drawn the same way round, give the middle a winding of 2 and 2
  // crossings: inside by the winding rule, outside by even-odd.
  return evenOdd ? crossings % 2 != 0 : winding != 0;
}

bool dkPolygonGetExtent(const DKPolygon& polygon, double bottom, double top, double& left, double& right) {
  left = std::numeric_limits<double>::max();
  right = std::numeric_limits<double>::lowest();
  std::size_t first = 0;
  for (const std::size_t end : polygon.ends) {
    for (std::size_t i = first + 1; i < end; ++i) {
      Point low = polygon.points[i - 1], high = polygon.points[i];
      if (low.y > high.y) std::swap(low, high);
      if (low.y > top || high.y < bottom) continue;
      // An edge from (0, 0) to (10, 20) between the heights 5 and 10 has the slope 0.5 and reaches
      // from 2.5 to 5.
      const double slope = high.y > low.y ? (high.x - low.x) / (high.y - low.y) : 0;
      const double from = low.y < bottom ? low.x + slope * (bottom - low.y) : low.x;
      const double to = high.y > top ? low.x + slope * (top - low.y) : high.x;
      left = std::min({left, from, to});
      right = std::max({right, from, to});
    }
    first = end;
  }
  return left <= right;
}

bool dkPathHasFourCorners(const DKPath& path) {
  if (path.pointCount != 4 && path.pointCount != 5) return false;
  for (std::uint32_t i = 0; i < path.opCount; ++i) {
    const bool last = i + 1 == path.opCount;
    if (path.ops[i] != (i == 0 ? DKPath::Move : DKPath::Line) && !(last && path.ops[i] == DKPath::Close)) return false;
  }
  return path.pointCount == 4 || pointsEqual(path.points[0], path.points[4]);
}

bool dkPathIsRectangle(const DKPath& path) {
  if (!dkPathHasFourCorners(path)) return false;
  const Point* p = path.points;
  const auto level = [&](int a, int b) { return std::fabs(p[a].y - p[b].y) < kGeometryTolerance; };
  const auto upright = [&](int a, int b) { return std::fabs(p[a].x - p[b].x) < kGeometryTolerance; };
  // A figure without width or height could pass the tests below.
  if (pointsEqual(p[0], p[1]) || pointsEqual(p[1], p[2])) return false;
  return (level(0, 1) && upright(1, 2) && level(2, 3) && upright(3, 0)) ||
         (upright(0, 1) && level(1, 2) && upright(2, 3) && level(3, 0));
}

bool dkPathGetLine(const DKPath& path, Point& from, Point& to) {
  if (path.opCount != 2 || path.ops[0] != DKPath::Move || path.ops[1] != DKPath::Line) return false;
  from = path.points[0];
  to = path.points[1];
  return true;
}

// Calls `use(from, to, curve)` for each line and curve of a path that has these points now.
template <class Use>
static void forEachPiece(const DKPath& path, const Point* points, const Use& use) {
  // `point` is the next unread point, so a piece starts at the one before it. That needs a path
  // that begins with a Move.
  for (std::uint32_t op = 0, point = 0; op < path.opCount; ++op) {
    const bool curve = path.ops[op] == DKPath::Curve;
    if (curve || path.ops[op] == DKPath::Line) use(points[point - 1], points[point + (curve ? 2 : 0)], curve);
    point += curve ? 3 : path.ops[op] == DKPath::Close ? 0 : 1;
  }
}

// Some programs draw all lines of a table as one path of thin shapes: one of them goes as a whole.
static double findLineTop(const DKPath& path, const Point* points, double height) {
  constexpr double kThin = 4, kSame = 0.01;  // points
  const auto isBegun = [&path](std::uint32_t op) { return op == path.opCount || path.ops[op] == DKPath::Move; };
  double top = height;
  for (std::uint32_t op = 0, first = 0, point = 0; op < path.opCount; ++op) {
    point += path.ops[op] == DKPath::Curve ? 3 : path.ops[op] == DKPath::Close ? 0 : 1;
    if (!isBegun(op + 1)) continue;
    const auto [low, high] =
        std::minmax_element(points + first, points + point, [](Point a, Point b) { return a.y < b.y; });
    const bool isOnly = first == 0 && point == path.pointCount;
    // A bar from 99 to 101 at height 100 gives 101.01, so that it lies below as a whole. A path
    // that is just one shape isn't raised.
    if (!isOnly && low->y < height && high->y >= height && high->y - low->y < kThin)
      top = std::max(top, high->y + kSame);
    first = point;
  }
  return top;
}

double dkPathGetLengthenHeight(const DKPath& path, const Point* points, double height) {
  constexpr double kLargest = 16, kSame = 0.01;  // points
  const auto findTop = [&](double at, bool curves) {
    double top = at;
    forEachPiece(path, points, [&](Point from, Point to, bool curve) {
      const auto [low, high] = std::minmax(from.y, to.y);
      const bool bends = curves ? curve && low < at - kSame : low < at && std::fabs(from.x - to.x) > kSame;
      if (bends && high > at) top = std::max(top, high + kSame);
    });
    return top;
  };
  height = findLineTop(path, points, height);
  // Some programs draw a small corner in several pieces, or as many short lines.
  for (double at = height; at < height + kLargest;) {
    const double top = findTop(at, false);
    if (top == at) return at;
    at = top;
  }
  // Larger corners are tried as curves only and in one step. If another curve crosses the new
  // height, the answer stays at `height`, which findLineTop may have raised.
  const double top = findTop(height, true);
  return findTop(top, true) > top ? height : top;  // the next curve begins there
}

bool dkPathBendsAt(const DKPath& path, const Point* points, double height) {
  constexpr double kUpright = 0.1;  // points; charts have a line for each day
  bool bends = false;
  forEachPiece(path, points, [&](Point from, Point to, bool) {
    const auto [low, high] = std::minmax(from.y, to.y);
    // Pieces that only touch the height don't count, and a curve is judged by its ends alone.
    bends |= low < height && high > height && std::fabs(from.x - to.x) > kUpright;
  });
  return bends;
}

DKPath dkPathCreate(VNKChain& pool, const std::vector<std::uint8_t>& ops, const std::vector<Point>& points) {
  if (ops.empty()) return {};
  auto* ownOps = static_cast<std::uint8_t*>(pool.Alloc(ops.size()));
  Point* ownPoints = pool.NewArray<Point>(points.size());
  std::copy(ops.begin(), ops.end(), ownOps);
  std::copy(points.begin(), points.end(), ownPoints);
  return {ownOps, ownPoints, static_cast<std::uint32_t>(ops.size()), static_cast<std::uint32_t>(points.size())};
}

DKPath dkPathFromRect(VNKChain& pool, const Rect& rect) {
  // Static, because the path keeps pointing at these operators after the return; they are shared
  // and not to be written.
  static constexpr std::uint8_t kOps[] = {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line, DKPath::Close};
  Point* points = pool.NewArray<Point>(4);
  const Quad corners = quadFromRect(rect);
  std::copy(corners.p, corners.p + 4, points);
  return {kOps, points, 5, 4};
}

DKPath dkPathTransform(VNKChain& pool, const DKPath& path, const DKMatrix& matrix) {
  // The operators are shared with the old path and have to live as long as the new one.
  DKPath moved = path;
  Point* points = pool.NewArray<Point>(path.pointCount);
  for (std::uint32_t i = 0; i < path.pointCount; ++i) points[i] = dkPointTransform(path.points[i], matrix);
  moved.points = points;
  return moved;
}
