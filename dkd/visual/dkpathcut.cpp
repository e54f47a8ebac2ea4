#include "dkd/visual/dkpathcut.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "dkd/visual/dkpathgeom.h"

namespace {

using Points = std::vector<Point>;

// The corners against the clock, whatever way they came. What lies left of all edges is inside.
struct Corners {
  explicit Corners(const Quad& quad) {
    std::copy_n(quad.p, 4, p);
    double area = 0;
    for (int i = 0; i < 4; ++i) area += p[i].x * p[(i + 1) % 4].y - p[(i + 1) % 4].x * p[i].y;
    if (area < 0) std::reverse(p, p + 4);
  }
  /// Above 0 for what lies on the inner side of an edge.
  double Side(int edge, Point at) const {
    const Point a = p[edge], b = p[(edge + 1) % 4];
    return (b.x - a.x) * (at.y - a.y) - (b.y - a.y) * (at.x - a.x);
  }
  Point p[4];
};

Point between(Point a, Point b, double share) {
  return {a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share};
}

void addCurve(Points& points, const Point* control) {
  constexpr double kStep = 0.5;  // points of the page
  const Point from = points.back();
  const double length = pointsDistance(from, control[0]) + pointsDistance(control[0], control[1]) +
                        pointsDistance(control[1], control[2]);
  const int steps = static_cast<int>(std::clamp(length / kStep, 4.0, 100.0));
  for (int i = 1; i <= steps; ++i) {
    const double t = double{1} * i / steps, u = 1 - t;
    const double w[4] = {u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t};
    points.push_back({w[0] * from.x + w[1] * control[0].x + w[2] * control[1].x + w[3] * control[2].x,
                      w[0] * from.y + w[1] * control[0].y + w[2] * control[1].y + w[3] * control[2].y});
  }
}

// A path is put together from subpaths.
class Builder {
 public:
  void Copy(const std::uint8_t* ops, std::size_t opCount, const Point* points, std::size_t pointCount) {
    ops_.insert(ops_.end(), ops, ops + opCount);
    points_.insert(points_.end(), points, points + pointCount);
  }
  void Add(const Points& points, bool close) {
    if (points.size() < 2) return;
    ops_.push_back(DKPath::Move);
    ops_.insert(ops_.end(), points.size() - 1, DKPath::Line);
    if (close) ops_.push_back(DKPath::Close);
    points_.insert(points_.end(), points.begin(), points.end());
  }
  DKPath Take(VNKChain& pool) const { return dkPathCreate(pool, ops_, points_); }

 private:
  std::vector<std::uint8_t> ops_;
  Points points_;
};

// The part of a polygon on one side of an edge.
Points halfOf(const Points& polygon, const Corners& quad, int edge, bool inner) {
  Points half;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point a = polygon[i], b = polygon[(i + 1) % polygon.size()];
    const double sideA = quad.Side(edge, a) * (inner ? 1 : -1), sideB = quad.Side(edge, b) * (inner ? 1 : -1);
    if (sideA >= 0) half.push_back(a);
    if ((sideA > 0 && sideB < 0) || (sideA < 0 && sideB > 0)) half.push_back(between(a, b, sideA / (sideA - sideB)));
  }
  return half;
}

bool hasArea(const Points& polygon) {
  double area = 0, extent = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point a = polygon[i], b = polygon[(i + 1) % polygon.size()], origin = polygon[0];
    area += (a.x - origin.x) * (b.y - origin.y) - (b.x - origin.x) * (a.y - origin.y);
    extent = std::max(extent, pointsDistance(a, origin));
  }
  return std::fabs(area) > 1e-6 * std::max(extent, 1.0);
}

// The plane around a quad falls into four parts without corners that point inward: what lies beyond the first edge,
// beyond the second and within the first, and so on. In these a polygon is cut edge by edge.
void cutArea(Builder& result, const Points& polygon, const Corners& quad) {
  Points rest = polygon;
  for (int edge = 0; edge < 4 && !rest.empty(); ++edge) {
    const Points beyond = halfOf(rest, quad, edge, false);
    if (beyond.size() > 2 && hasArea(beyond)) result.Add(beyond, true);
    rest = halfOf(rest, quad, edge, true);
  }
}

// Where a line is in the quad, as shares of its length. False when it isn't.
bool findInside(Point a, Point b, const Corners& quad, double& from, double& to) {
  from = 0;
  to = 1;
  for (int edge = 0; edge < 4; ++edge) {
    const double sideA = quad.Side(edge, a), sideB = quad.Side(edge, b);
    if (sideA <= 0 && sideB <= 0) return false;
    if (sideA < 0) from = std::max(from, sideA / (sideA - sideB));
    if (sideB < 0) to = std::min(to, sideA / (sideA - sideB));
  }
  return from < to;
}

void cutLines(Builder& result, const Points& line, const Corners& quad) {
  Points part{line.front()};
  for (std::size_t i = 1; i < line.size(); ++i) {
    const Point a = line[i - 1], b = line[i];
    double from, to;
    if (findInside(a, b, quad, from, to)) {
      if (from > 0) part.push_back(between(a, b, from));
      result.Add(part, false);
      part = {between(a, b, to)};
      if (to >= 1) continue;
    }
    part.push_back(b);
  }
  result.Add(part, false);
}

// Calls `cut` for the subpaths that reach into the quad, and copies the others.
template <class Cut>
DKPath cutPath(VNKChain& pool, const DKPath& path, const Quad& quad, const Cut& cut) {
  const Corners corners(quad);
  const Rect box = rectFromQuad(quad);
  Builder result;
  std::uint32_t op = 0;
  const Point* point = path.points;
  while (op < path.opCount) {
    const std::uint32_t firstOp = op;
    const Point* const first = point;
    Points line;
    for (; op < path.opCount && (op == firstOp || path.ops[op] != DKPath::Move); ++op) {
      if (path.ops[op] == DKPath::Close) {
        if (!line.empty()) line.push_back(line.front());
      } else if (path.ops[op] == DKPath::Curve && !line.empty()) {
        addCurve(line, point);
        point += 3;
      } else {
        line.push_back(*point++);
      }
    }
    Rect bounds{-HUGE_VAL, HUGE_VAL, HUGE_VAL, -HUGE_VAL};
    for (const Point& p : line)
      bounds = {std::max(bounds.top, p.y), std::min(bounds.left, p.x), std::min(bounds.bottom, p.y),
                std::max(bounds.right, p.x)};
    const bool apart = line.empty() || bounds.left >= box.right || bounds.right <= box.left ||
                       bounds.bottom >= box.top || bounds.top <= box.bottom;
    if (apart)
      result.Copy(path.ops + firstOp, op - firstOp, first, static_cast<std::size_t>(point - first));
    else
      cut(result, line, corners);
  }
  return result.Take(pool);
}

}  // namespace

DKPath dkPathCutArea(VNKChain& pool, const DKPath& path, const Quad& quad) {
  return cutPath(pool, path, quad, cutArea);
}

DKPath dkPathCutLines(VNKChain& pool, const DKPath& path, const Quad& quad) {
  return cutPath(pool, path, quad, cutLines);
}
