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
  const double dy = std::fabs(b.y - a.y) < 0.01 ? 0 : b.y - a.y;
  const double angle = radToDeg(std::atan2(dy, b.x - a.x));
  return angle < -179 ? angle + 360 : angle;
}

double pointDistanceSq(Point a, Point b) {
  return (b.x - a.x) * (b.x - a.x) + (b.y - a.y) * (b.y - a.y);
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

bool ratiosEqual(double a, double b, double c, double d) {
  return std::fabs((b == 0 ? a : a / b) - (d == 0 ? c : c / d)) < 0.05;
}

bool segmentsCrossAt(Point a1, Point a2, Point b1, Point b2, Point* at) {
  const bool uprightA = near(a1.x, a2.x), uprightB = near(b1.x, b2.x);
  if (uprightA && uprightB) return false;
  const auto slope = [](Point p, Point q) { return near(p.y, q.y) ? 0 : (q.y - p.y) / (q.x - p.x); };
  const auto onLine = [&](Point p, Point q, double x) { return p.y + slope(p, q) * (x - p.x); };
  Point crossing;
  if (uprightA) {
    crossing = {a1.x, onLine(b1, b2, a1.x)};
  } else if (uprightB) {
    crossing = {b1.x, onLine(a1, a2, b1.x)};
  } else {
    const double sa = slope(a1, a2), sb = slope(b1, b2);
    if (near(sa, sb)) return false;
    crossing.x = (b1.y - sb * b1.x - a1.y + sa * a1.x) / (sa - sb);
    crossing.y = onLine(a1, a2, crossing.x);
  }
  if (at) *at = crossing;
  const auto bounds = [](Point p, Point q) {
    return Rect{std::max(p.y, q.y), std::min(p.x, q.x), std::min(p.y, q.y), std::max(p.x, q.x)};
  };
  return rectHasPointTol(bounds(a1, a2), crossing, 0.1) && rectHasPointTol(bounds(b1, b2), crossing, 0.1);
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

bool rectRoughlyEqual(const Rect& a, const Rect& b) {
  const auto within = [](double x, double y) { return std::fabs(x) - std::fabs(y) <= 5; };
  return within(a.top, b.top) && within(a.left, b.left) && within(a.bottom, b.bottom) && within(a.right, b.right);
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
bool rectOverlapXOrY(const Rect& a, const Rect& b) {
  return (a.left < b.right && b.left < a.right) || (a.bottom < b.top && b.bottom < a.top);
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
  return rectOverlap(a, b) && a.right - b.right <= tolerance && b.left - a.left <= tolerance &&
         a.top - b.top <= tolerance && b.bottom - a.bottom <= tolerance;
}

bool rectInsideY(const Rect& a, const Rect& b) {
  const double above = b.top - a.top, below = a.bottom - b.bottom;
  return (above <= 0 && below < 1) || (below <= 0 && above < 1);
}

bool rectVerticalOverlap(const Rect& a, const Rect& b, double& percent) {
  if (!rectOverlapY(a, b)) return false;
  const double lower = std::min(a.height(), b.height());
  percent =
      near(lower, 0) ? 0 : std::min(100.0, (std::min(a.top, b.top) - std::max(a.bottom, b.bottom)) * (100 / lower));
  return true;
}

bool rectHasPoint(const Rect& r, Point p) {
  return rectHasPointTol(r, p, 0);
}
bool rectHasPointTol(const Rect& r, Point p, double t) {
  return p.x >= r.left - t && p.x <= r.right + t && p.y >= r.bottom - t && p.y <= r.top + t;
}

double rectPointDistance(const Rect& r, Point p) {
  if (p.y >= r.bottom && p.y <= r.top) return p.x < r.left ? r.left - p.x : p.x > r.right ? p.x - r.right : 0;
  if (p.x >= r.left && p.x <= r.right) return p.y < r.bottom ? r.bottom - p.y : p.y - r.top;
  return pointsDistance(rectCentre(r), p);
}

double rectDistance(const Rect& r, const Rect& s, int* direction) {
  // s is mirrored to the lower left of r's centre, so that one case serves all four.
  const Point centre = rectCentre(r), other = rectCentre(s);
  const int horizontal = other.x > centre.x ? 2 : 1, vertical = other.y > centre.y ? 4 : 8;
  Rect m = s;
  if (horizontal == 2) {
    m.left = 2 * centre.x - s.right;
    m.right = 2 * centre.x - s.left;
  }
  if (vertical == 4) {
    m.bottom = 2 * centre.y - s.top;
    m.top = 2 * centre.y - s.bottom;
  }
  const bool meetX = rectOverlapX(r, m), meetY = rectOverlapY(r, m);
  int code = horizontal | vertical;
  double distance;
  if (meetX && meetY) {
    code |= 16;
    distance = std::min(m.right - r.left, m.top - r.bottom);
  } else if (meetY) {
    code = horizontal;
    distance = r.left - m.right;
  } else if (meetX) {
    code = vertical;
    distance = r.bottom - m.top;
  } else {
    distance = std::hypot(r.bottom - m.top, r.left - m.right);
  }
  if (direction) *direction = code;
  return distance;
}

double rectNearestDistance(const Rect& a, const Rect& b) {
  double gap = 0;
  if (rectOverlapY(a, b)) gap = std::min(std::fabs(a.left - b.right), std::fabs(b.left - a.right));
  if (rectOverlapX(a, b)) gap = std::min(std::fabs(a.bottom - b.top), std::fabs(b.bottom - a.top));
  const double corners =
      std::min({std::hypot(a.right - b.left, a.top - b.bottom), std::hypot(a.right - b.left, a.bottom - b.top),
                std::hypot(a.left - b.right, a.bottom - b.top), std::hypot(a.left - b.right, a.top - b.bottom)});
  return gap == 0 ? corners : std::min(gap, corners);
}

void rectListSimplify(std::vector<Rect>& rects) {
  for (std::size_t i = 0; i < rects.size(); ++i) {
    if (rectIsEmpty(rects[i])) continue;
    for (std::size_t j = i + 1; j < rects.size(); ++j) {
      if (rectInside(rects[j], rects[i])) rects[j] = {};
    }
  }
  std::erase_if(rects, rectIsEmpty);
}

std::string rectPrint(const Rect& r) {
  char text[200];
  std::snprintf(text, sizeof text, "l=%.1f t=%.1f r=%.1f b=%.1f w=%.1f h=%.1f", r.left, r.top, r.right, r.bottom,
                r.width(), r.height());
  return text;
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

void quadOffset(Quad& q, double dx, double dy) {
  for (Point& p : q.p) p = {p.x + dx, p.y + dy};
}

double quadGetAngle(const Quad& q) {
  if (q.p[3].x != q.p[0].x || std::fabs(q.p[3].y - q.p[0].y) >= 0.01) return pointAngleDeg(q.p[0], q.p[3]);
  return radToDeg(pointAngle(q.p[1], q.p[0])) + 90;
}

void quadGetSize(const Quad& q, double& width, double& height) {
  const Upright u(q);
  width = std::fabs(u.quad.p[3].x - u.quad.p[0].x);
  height = std::fabs(u.quad.p[1].y - u.quad.p[0].y);
}

void quadEdgeLengths(const Quad& q, double& width, double& height) {
  width = pointsDistance(q.p[1], q.p[2]);
  height = pointsDistance(q.p[1], q.p[0]);
}

Point quadCentre(const Quad& q) {
  const Upright u(q);
  return u.back(rectCentre(rectFromQuad(u.quad)));
}
Point quadTopCentre(const Quad& q) {
  const Upright u(q);
  const Rect r = rectFromQuad(u.quad);
  return u.back({rectCentre(r).x, r.top});
}
Point quadBottomCentre(const Quad& q) {
  const Upright u(q);
  const Rect r = rectFromQuad(u.quad);
  return u.back({rectCentre(r).x, r.bottom});
}
Point quadLeftCentre(const Quad& q) {
  const Upright u(q);
  const Rect r = rectFromQuad(u.quad);
  return u.back({r.left, rectCentre(r).y});
}
Point quadRightCentre(const Quad& q) {
  const Upright u(q);
  const Rect r = rectFromQuad(u.quad);
  return u.back({r.right, rectCentre(r).y});
}

void quadGrow(Quad& q, double dx, double dy) {
  Upright u(q);
  Point* p = u.quad.p;
  if (p[0].x > p[3].x) dx = -dx;
  if (p[0].y > p[1].y) dy = -dy;
  p[0] = {p[0].x - dx, p[0].y - dy};
  p[1] = {p[1].x - dx, p[1].y + dy};
  p[2] = {p[2].x + dx, p[2].y + dy};
  p[3] = {p[3].x + dx, p[3].y - dy};
  dkQuadRotateAbout(u.quad, u.angle, {});
  q = u.quad;
}

void quadScale(Quad& q, double sx, double sy) {
  Upright u(q);
  Point* p = u.quad.p;
  const double t = (p[2].x - p[1].x) * (sx - 1) / 2, v = (p[1].y - p[0].y) * (sy - 1) / 2;
  p[0] = {p[0].x - t, p[0].y - v};
  p[1] = {p[1].x - t, p[1].y + v};
  p[2] = {p[2].x + t, p[2].y + v};
  p[3] = {p[3].x + t, p[3].y - v};
  dkQuadRotateAbout(u.quad, u.angle, {});
  q = u.quad;
}

Quad quadFromLine(Point p, Point q, double width) {
  const double angle = pointAngleDeg(p, q), half = width / 2;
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
  Quad x = a, y = b;
  const bool upright = near(angleA, 0) && near(angleB, 0);
  dkQuadRotateAbout(x, -angleA, {});
  dkQuadRotateAbout(y, -angleB, {});
  for (Quad* q : {&x, &y}) {
    quadNormalise(*q);
    if (upright) q->p[0].y = q->p[3].y = std::min(q->p[0].y, q->p[3].y);
  }
  out = unionOfPoints(x, y);
  if (!upright) dkQuadRotateAbout(out, angleA, {});
  return true;
}

bool quadHasPointTol(const Quad& q, Point p, double tolerance) {
  const Upright u(q);
  dkPointRotateAbout(p, -u.angle, {});
  return rectHasPointTol(rectFromQuad(u.quad), p, tolerance);
}
bool quadContainsPoint(const Quad& q, Point p) {
  return quadHasPointTol(q, p, 0);
}

bool quadContainsQuad(const Quad& inner, const Quad& outer) {
  return std::all_of(std::begin(inner.p), std::end(inner.p), [&](Point p) { return quadContainsPoint(outer, p); });
}

bool quadEdgesIntersect(const Quad& a, const Quad& b) {
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      if (segmentsCross(a.p[i], a.p[(i + 1) & 3], b.p[j], b.p[(j + 1) & 3])) return true;
    }
  }
  return false;
}

double quadDistance(const Quad& a, const Quad& b) {
  const Upright u(a);
  Quad other = b;
  dkQuadRotateAbout(other, -u.angle, {});
  return rectDistance(rectFromQuad(u.quad), rectFromQuad(other));
}

double quadVerticalOverlap(const Quad& a, const Quad& b) {
  const Upright u(a);
  Quad other = b;
  dkQuadRotateAbout(other, -u.angle, {});
  double percent = 0;
  rectVerticalOverlap(rectFromQuad(u.quad), rectFromQuad(other), percent);
  return percent;
}

bool dkQuadEqual(const Quad& a, const Quad& b) {
  return std::equal(std::begin(a.p), std::end(a.p), std::begin(b.p), pointsEqual);
}

bool dkQuadLineCrossing(const Quad& q, double angle, Point p, Point& first, Point& second) {
  Quad turned = q;
  dkQuadRotateAbout(turned, -angle, p);
  Point found[4];
  int count = 0;
  for (int i = 0; i < 4; ++i) {
    const Point a = turned.p[i], b = turned.p[(i + 1) & 3];
    if (near(a.y, b.y) || p.y < std::min(a.y, b.y) || p.y > std::max(a.y, b.y)) continue;
    found[count++] = {a.x + (b.x - a.x) * (p.y - a.y) / (b.y - a.y), p.y};
  }
  if (count < 2) return false;
  first = found[0];
  second = found[1];
  dkPointRotateAbout(first, angle, p);
  dkPointRotateAbout(second, angle, p);
  return true;
}

QuadSpace quadSpaceMake(double boxWidth, double boxHeight, int quadrant) {
  quadrant &= 3;
  return quadrant & 1 ? QuadSpace{boxHeight, boxWidth, quadrant} : QuadSpace{boxWidth, boxHeight, quadrant};
}

void quadSpaceUnrotatePoint(const QuadSpace& s, Point& p) {
  switch (s.quadrant) {
    case 1:
      p = {p.y, s.height - p.x};
      break;
    case 2:
      p = {s.width - p.x, s.height - p.y};
      break;
    case 3:
      p = {s.width - p.y, p.x};
      break;
    default:
      break;
  }
  if (s.mirrored) p.x = s.width - p.x;
}

void quadSpaceRotatePoint(const QuadSpace& s, Point& p) {
  switch (s.quadrant) {
    case 1:
      p = {s.height - p.y, p.x};
      break;
    case 2:
      p = {s.width - p.x, s.height - p.y};
      break;
    case 3:
      p = {p.y, s.width - p.x};
      break;
    default:
      break;
  }
}

void quadSpaceRotateVector(const QuadSpace& s, Point& v) {
  switch (s.quadrant) {
    case 1:
      v = {-v.y, v.x};
      break;
    case 2:
      v = {-v.x, -v.y};
      break;
    case 3:
      v = {v.y, -v.x};
      break;
    default:
      break;
  }
}

template <class Map>
static void mapRect(const QuadSpace& s, Rect& r, Map map) {
  Point a{r.left, r.top}, b{r.right, r.bottom};
  map(s, a);
  map(s, b);
  r = {std::max(a.y, b.y), std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x)};
}
void quadSpaceUnrotateRect(const QuadSpace& s, Rect& r) {
  mapRect(s, r, quadSpaceUnrotatePoint);
}
void quadSpaceRotateRect(const QuadSpace& s, Rect& r) {
  mapRect(s, r, quadSpaceRotatePoint);
}
void quadSpaceUnrotateQuad(const QuadSpace& s, Quad& q) {
  for (Point& p : q.p) quadSpaceUnrotatePoint(s, p);
}
void quadSpaceRotateQuad(const QuadSpace& s, Quad& q) {
  for (Point& p : q.p) quadSpaceRotatePoint(s, p);
}
void quadSpaceMirrorRect(const QuadSpace& s, Rect& r) {
  const double left = s.width - r.right;
  r.right = s.width - r.left;
  r.left = left;
}
