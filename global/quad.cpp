/*
 * Computes with rectangles and turned quads, the latter mostly by turning a quad about the origin
 * until it stands upright, working on its bounds there and turning the result back. Upright holds
 * such a copy with its angle for quadGetSize, quadCentre and quadHasPointTol, while quadUnion
 * turns its two quads itself. The angle comes from quadGetAngle, whose snapping of nearly level
 * edges therefore decides what counts as upright. Rectangle functions expect top not below bottom
 * and left not beyond right, which rectNormalise establishes.
 */
#include "global/quad.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

namespace {

bool near(double a, double b, double tolerance = kGeometryTolerance) {
  return std::fabs(a - b) < tolerance;
}

// A quad turned about the origin so that it stands upright, with the angle that turns it back.
struct Upright {
  explicit Upright(const Quad& q) : angle(quadGetAngle(q)), quad(q) { dkQuadRotateAbout(quad, -angle, {}); }
  Point back(Point p) const {
    dkPointRotateAbout(p, angle, {});
    return p;
  }
  double angle;
  Quad quad;
};

// Grows an axis-aligned quad point by point around another one.
Quad unionOfPoints(const Quad& a, const Quad& b) {
  const auto low = [](double x, double y) { return std::min(x, y); };
  const auto high = [](double x, double y) { return std::max(x, y); };
  // Each corner moves outwards by itself, p[0] to the lower left and p[2] to the upper right, so
  // both quads need their corners in upright order first.
  return {{{low(a.p[0].x, b.p[0].x), low(a.p[0].y, b.p[0].y)},
           {low(a.p[1].x, b.p[1].x), high(a.p[1].y, b.p[1].y)},
           {high(a.p[2].x, b.p[2].x), high(a.p[2].y, b.p[2].y)},
           {high(a.p[3].x, b.p[3].x), low(a.p[3].y, b.p[3].y)}}};
}

}  // namespace

double pointAngle(Point a, Point b) {
  return std::atan2(b.y - a.y, b.x - a.x);
}

double pointAngleDeg(Point a, Point b) {
  // Keeps a nearly level line at exactly 0 or 180. A way of (-10, -0.05) gives -179.7 and is
  // raised to 180.3 below, close to its neighbours on the other side of 180.
  const double dy = std::fabs(b.y - a.y) < 0.01 ? 0 : b.y - a.y;
  const double angle = radToDeg(std::atan2(dy, b.x - a.x));
  return angle < -179 ? angle + 360 : angle;
}

double pointsDistance(Point a, Point b) {
  return std::hypot(b.x - a.x, b.y - a.y);
}
bool pointsEqual(Point a, Point b) {
  return near(a.x, b.x) && near(a.y, b.y);
}
bool pointsNear(Point a, Point b, double tolerance) {
  return near(a.x, b.x, tolerance) && near(a.y, b.y, tolerance);
}

bool rectIsEmpty(const Rect& r) {
  return r.top == r.bottom || r.left == r.right;
}

void rectNormalise(Rect& r) {
  if (r.top < r.bottom) std::swap(r.top, r.bottom);
  if (r.right < r.left) std::swap(r.left, r.right);
}

double rectArea(const Rect& r) {
  return r.width() * r.height();
}
Point rectCentre(const Rect& r) {
  return {(r.left + r.right) / 2, (r.top + r.bottom) / 2};
}

bool rectEqual(const Rect& a, const Rect& b) {
  return near(a.top, b.top) && near(a.left, b.left) && near(a.bottom, b.bottom) && near(a.right, b.right);
}

void rectGrow(Rect& r, double dx, double dy) {
  r.left -= dx;
  r.right += dx;
  r.top += dy;
  r.bottom -= dy;
}

void rectScale(Rect& r, double factor) {
  rectGrow(r, (r.width() * factor - r.width()) / 2, (r.height() * factor - r.height()) / 2);
}

// A default Rect counts as the point (0, 0), so begin with a point of the set, as rectFromQuad
// does.
void rectAddPoint(Rect& r, Point p) {
  r.left = std::min(r.left, p.x);
  r.right = std::max(r.right, p.x);
  r.bottom = std::min(r.bottom, p.y);
  r.top = std::max(r.top, p.y);
}

Rect rectUnion(const Rect& a, const Rect& b) {
  return {std::max(a.top, b.top), std::min(a.left, b.left), std::min(a.bottom, b.bottom), std::max(a.right, b.right)};
}

Rect rectAddRect(const Rect& a, const Rect& b) {
  const auto absent = [](const Rect& r) { return r.top == r.bottom && r.left == r.right; };
  return absent(a) ? b : absent(b) ? a : rectUnion(a, b);
}

bool rectOverlap(const Rect& a, const Rect& b) {
  return a.left < b.right && b.left < a.right && a.bottom < b.top && b.bottom < a.top;
}
bool rectOverlapX(const Rect& a, const Rect& b) {
  return a.left <= b.right && b.left <= a.right;
}
bool rectOverlapY(const Rect& a, const Rect& b) {
  return a.bottom <= b.top && b.bottom <= a.top;
}

bool rectIntersect(Rect& out, const Rect& a, const Rect& b) {
  if (!rectOverlap(a, b)) {
    out = {};
    return false;
  }
  out = {std::min(a.top, b.top), std::max(a.left, b.left), std::max(a.bottom, b.bottom), std::min(a.right, b.right)};
  return true;
}

bool rectInsideTol(const Rect& a, const Rect& b, double tolerance) {
  // Without the overlap test a sliver beside b would pass: where b ends at 10, one from 10.02 to
  // 10.08 sticks out by only 0.08.
  return rectOverlap(a, b) && a.right - b.right <= tolerance && b.left - a.left <= tolerance &&
         a.top - b.top <= tolerance && b.bottom - a.bottom <= tolerance;
}

bool rectHasPoint(const Rect& r, Point p) {
  return rectHasPointTol(r, p, 0);
}
bool rectHasPointTol(const Rect& r, Point p, double t) {
  return p.x >= r.left - t && p.x <= r.right + t && p.y >= r.bottom - t && p.y <= r.top + t;
}

void rectListSimplify(std::vector<Rect>& rects) {
  for (std::size_t i = 0; i < rects.size(); ++i) {
    if (rectIsEmpty(rects[i])) continue;
    for (std::size_t j = i + 1; j < rects.size(); ++j) {
      // Only cleared here and erased after the loops, so that the indexes stay valid. Of two equal
      // rectangles the earlier one stays.
      if (rectInside(rects[j], rects[i])) rects[j] = {};
    }
  }
  std::erase_if(rects, rectIsEmpty);
}

Quad quadFromRect(const Rect& r) {
  return {{{r.left, r.bottom}, {r.left, r.top}, {r.right, r.top}, {r.right, r.bottom}}};
}

Rect rectFromQuad(const Quad& q) {
  Rect r{q.p[0].y, q.p[0].x, q.p[0].y, q.p[0].x};
  for (const Point& p : q.p) rectAddPoint(r, p);
  return r;
}

void quadNormalise(Quad& q) {
  // The top edge alone decides about left and right, the left edge alone about up and down.
  if (q.p[1].x > q.p[2].x) {
    std::swap(q.p[1].x, q.p[2].x);
    std::swap(q.p[0].x, q.p[3].x);
  }
  if (q.p[1].y < q.p[0].y) {
    std::swap(q.p[0].y, q.p[1].y);
    std::swap(q.p[2].y, q.p[3].y);
  }
}

bool quadIsEmpty(const Quad& q) {
  return std::all_of(std::begin(q.p), std::end(q.p), [](Point p) { return p.x == 0 && p.y == 0; });
}

double quadGetAngle(const Quad& q) {
  if (q.p[3].x != q.p[0].x || std::fabs(q.p[3].y - q.p[0].y) >= 0.01) return pointAngleDeg(q.p[0], q.p[3]);
  // From top to bottom an upright left edge points to -90, so adding 90 gives 0.
  return radToDeg(pointAngle(q.p[1], q.p[0])) + 90;
}

void quadGetSize(const Quad& q, double& width, double& height) {
  const Upright u(q);
  width = std::fabs(u.quad.p[3].x - u.quad.p[0].x);
  // Measured at right angles to the bottom edge: a left edge from (0, 0) to (5, 10) on a level
  // bottom gives 10, not its length.
  height = std::fabs(u.quad.p[1].y - u.quad.p[0].y);
}

Point quadCentre(const Quad& q) {
  const Upright u(q);
  return u.back(rectCentre(rectFromQuad(u.quad)));
}

Quad quadFromLine(Point p, Point q, double width) {
  const double angle = pointAngleDeg(p, q), half = width / 2;
  // Lays the line level, so that the outline is a plain box. From (0, 0) to (0, 10) with width 2,
  // q becomes (10, 0), the box spans -1 to 11 by -1 to 1, and turning it back by 90 makes it stand
  // up again.
  dkPointRotateAbout(q, -angle, p);
  Quad outline{
      {{p.x - half, p.y - half}, {p.x - half, p.y + half}, {q.x + half, p.y + half}, {q.x + half, p.y - half}}};
  dkQuadRotateAbout(outline, angle, p);
  return outline;
}

bool quadUnion(Quad& out, const Quad& a, const Quad& b) {
  if (quadIsEmpty(a) || quadIsEmpty(b)) {
    out = quadIsEmpty(a) ? b : a;
    return true;
  }
  const double angleA = quadGetAngle(a), angleB = quadGetAngle(b);
  if (std::fabs(angleA - angleB) >= 1) {
    out = unionOfPoints(quadFromRect(rectFromQuad(a)), quadFromRect(rectFromQuad(b)));
    return false;
  }
  // Working on copies lets `out` be one of the two inputs.
  Quad x = a, y = b;
  const bool upright = near(angleA, 0) && near(angleB, 0);
  dkQuadRotateAbout(x, -angleA, {});
  dkQuadRotateAbout(y, -angleB, {});
  for (Quad* q : {&x, &y}) {
    quadNormalise(*q);
    // An edge that rises by less than 0.01 still has angle 0, so the bottom is levelled here to
    // its lower end.
    if (upright) q->p[0].y = q->p[3].y = std::min(q->p[0].y, q->p[3].y);
  }
  out = unionOfPoints(x, y);
  // Each quad was levelled by its own angle, but the result takes that of a; a difference below 1
  // degree is dropped.
  if (!upright) dkQuadRotateAbout(out, angleA, {});
  return true;
}

bool quadHasPointTol(const Quad& q, Point p, double tolerance) {
  const Upright u(q);
  // The point has to make the same turn about the origin as the quad did.
  dkPointRotateAbout(p, -u.angle, {});
  return rectHasPointTol(rectFromQuad(u.quad), p, tolerance);
}
bool quadContainsPoint(const Quad& q, Point p) {
  return quadHasPointTol(q, p, 0);
}
