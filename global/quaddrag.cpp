/*
 * Turns drags of a frame into matrices by describing the frame as a basis before and after, and
 * leading from one to the other with between(). quadStretch measures the drag along the frame's
 * own axes and hands two factors to quadScale; quadSlant, quadSkewTo and quadLineDrag build both
 * bases themselves. Frames too flat or too short to span a basis give the identity, so nothing
 * moves.
 */
#include "global/quaddrag.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kSteepest = 85;  // degrees that a frame can lean; at 90 it would be flat

Point minus(Point a, Point b) {
  return {a.x - b.x, a.y - b.y};
}

double dot(Point a, Point b) {
  return a.x * b.x + a.y * b.y;
}

double lengthOf(Point way) {
  return std::hypot(way.x, way.y);
}

Point unit(Point way) {
  const double length = lengthOf(way);
  // Too short a way has no direction and becomes exactly (0, 0), which isNull tests for.
  return length < kGeometryTolerance ? Point() : Point{way.x / length, way.y / length};
}

bool isNull(Point way) {
  return way.x == 0 && way.y == 0;
}

// From coordinates along two axes to points.
DKMatrix basis(Point x, Point y, Point origin) {
  return {x.x, x.y, y.x, y.y, origin.x, origin.y};
}

// Leads what has these coordinates in one basis to the same ones in another.
DKMatrix between(const DKMatrix& from, const DKMatrix& to) {
  DKMatrix back;
  return calcInverseMatrix(back, from) ? dkMatrixConcat(back, to) : DKMatrix();
}

// The part of `way` that stands upright on a unit vector.
Point across(Point way, Point along) {
  // `along` must have length 1, or the part taken away has the wrong size.
  const double part = dot(way, along);
  return {way.x - part * along.x, way.y - part * along.y};
}

double factor(double size, double more, bool mirrors) {
  constexpr double kSmallest = 0.02;
  // `size` is the signed distance from the fixed point to the handle. With 100 and a drag of -150
  // the factor is -0.5, or 0.02 where mirroring is not allowed. A side handle has size 0 in its
  // other direction, which gives 1 and avoids a division by zero.
  const double after = size + more;
  if (!mirrors) return std::abs(size) < kGeometryTolerance ? 1 : std::max(after / size, kSmallest);
  return std::abs(size) < kGeometryTolerance || std::abs(after) < kGeometryTolerance ? 1 : after / size;
}

}  // namespace

Point quadHandlePlace(const Quad& quad, QuadHandle handle) {
  // The remainder lets callers pass index + 2 for the opposite handle.
  const Point a = quad.p[handle.index % 4], b = quad.p[(handle.index + 1) % 4];
  return handle.kind == QuadHandle::Corner ? a : Point{(a.x + b.x) / 2, (a.y + b.y) / 2};
}

DKMatrix quadGetAxes(const Quad& quad, Point origin) {
  Point x = unit(minus(quad.p[3], quad.p[0])), y = unit(minus(quad.p[1], quad.p[0]));
  // A missing edge is replaced by the perpendicular of the other. x comes first because the next
  // line relies on it.
  if (isNull(x)) x = isNull(y) ? Point{1, 0} : Point{y.y, -y.x};
  if (isNull(y)) y = {-x.y, x.x};
  return basis(x, y, origin);
}

DKMatrix quadScale(const Quad& quad, Point fixed, double across, double up) {
  const DKMatrix axes = quadGetAxes(quad, fixed);
  return between(axes, dkMatrixConcat({across, 0, 0, up, 0, 0}, axes));
}

DKMatrix quadStretch(const Quad& quad, QuadHandle handle, Point by, bool evenly, bool mirrors) {
  const Point fixed = quadHandlePlace(quad, {handle.kind, handle.index + 2});
  DKMatrix toAxes;
  if (!calcInverseMatrix(toAxes, quadGetAxes(quad, fixed))) return {};
  // The fixed handle is the origin of the axes, so the coordinates of the dragged one are its
  // distances from it. The drag is a vector and must not be shifted.
  const Point size = dkPointTransform(quadHandlePlace(quad, handle), toAxes), more = dkVectorTransform(by, toAxes);
  double across = factor(size.x, more.x, mirrors), up = factor(size.y, more.y, mirrors);
  if (evenly) {  // as far along the diagonal as the mouse has come, on its side of either axis
    // Projects the new place onto the old diagonal. Size (40, 30) dragged by (20, 0) gives x =
    // 2400, y = 900 and whole = 2500, so both factors become 3300 / 2500 = 1.32. With mirroring,
    // the signs are taken off here and put back by copysign.
    const double x = size.x * (size.x + more.x), y = size.y * (size.y + more.y), whole = dot(size, size);
    const double scale = factor(whole, (mirrors ? std::abs(x) + std::abs(y) : x + y) - whole, mirrors);
    across = std::copysign(scale, across);
    up = std::copysign(scale, up);
  }
  return quadScale(quad, fixed, across, up);
}

DKMatrix quadSlant(const Quad& quad, int side, Point by, double step) {
  const Point fixed = quadHandlePlace(quad, {QuadHandle::Side, side + 2});
  const Point to = minus(quadHandlePlace(quad, {QuadHandle::Side, side}), fixed);
  const Point along = unit(minus(quad.p[(side + 1) % 4], quad.p[side % 4]));
  const double height = lengthOf(across(to, along));
  if (isNull(along) || height < kGeometryTolerance) return {};
  // The lean after the drag, measured from the perpendicular. At height 100, an upright side
  // dragged by 50 leans 26.6 degrees; a step of 15 degrees makes that 30, so the side moves by
  // 57.7.
  double angle = std::atan2(dot(to, along) + dot(by, along), height);
  if (step > 0) angle = std::round(angle / step) * step;
  // Clamped after rounding, since 84 degrees with a step of 15 would round to 90, where the
  // tangent runs away.
  angle = std::clamp(angle, -degToRad(kSteepest), degToRad(kSteepest));
  const double move = height * std::tan(angle) - dot(to, along);
  return between(basis(along, to, fixed), basis(along, {to.x + move * along.x, to.y + move * along.y}, fixed));
}

double quadGetSkew(const Quad& quad) {
  const Point along = unit(minus(quad.p[3], quad.p[0])), up = minus(quad.p[1], quad.p[0]);
  const double height = lengthOf(across(up, along));
  const double angle = isNull(along) || height < kGeometryTolerance ? 0 : radToDeg(std::atan2(dot(up, along), height));
  return std::abs(angle) < 0.001 ? 0 : angle;
}

DKMatrix quadSkewTo(const Quad& quad, double degrees) {
  const Point along = unit(minus(quad.p[3], quad.p[0])), up = minus(quad.p[1], quad.p[0]);
  const Point upright = across(up, along), centre = quadCentre(quad);
  if (isNull(along) || lengthOf(upright) < kGeometryTolerance) return {};
  // Only the part along the lower edge changes: at height 100, 45 degrees put the upper end 100
  // further along.
  const double lean = lengthOf(upright) * std::tan(degToRad(std::clamp(degrees, -kSteepest, kSteepest)));
  return between(basis(along, up, centre),
                 basis(along, {upright.x + lean * along.x, upright.y + lean * along.y}, centre));
}

DKMatrix quadLineDrag(Point from, Point to, Point there) {
  const Point before = minus(to, from), after = minus(there, from);
  if (lengthOf(before) < kGeometryTolerance || lengthOf(after) < kGeometryTolerance) return {};
  // Each way is paired with its perpendicular of equal length, so the result turns and scales
  // evenly without slanting.
  return between(basis(before, {-before.y, before.x}, from), basis(after, {-after.y, after.x}, from));
}

double dkMatrixGetLineScale(const DKMatrix& m) {
  // The lengths of the axes of the ellipse that a circle becomes.
  const double sum = std::hypot(m.a + m.d, m.b - m.c), difference = std::hypot(m.a - m.d, m.b + m.c);
  // A mirroring matrix makes `difference` the larger one, hence the absolute value. Stretching by
  // 3 one way only gives 3 and 1, and 1 is returned.
  const double longer = (sum + difference) / 2, shorter = std::abs(sum - difference) / 2;
  return std::abs(longer - 1) < std::abs(shorter - 1) ? longer : shorter;
}
