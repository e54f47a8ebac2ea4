#include <cmath>

#include "global/quad.h"

namespace {
constexpr double kSmallestDeterminant = 1e-14;
bool isZero(double value) {
  return std::fabs(value) < kGeometryTolerance;
}
}  // namespace

DKMatrix dkMatrixConcat(const DKMatrix& m, const DKMatrix& n) {
  return {m.a * n.a + m.b * n.c, m.a * n.b + m.b * n.d,       m.c * n.a + m.d * n.c,
          m.c * n.b + m.d * n.d, m.e * n.a + m.f * n.c + n.e, m.e * n.b + m.f * n.d + n.f};
}

DKMatrix dkMatrixTranslation(double x, double y) {
  return {1, 0, 0, 1, x, y};
}

static DKMatrix about(const DKMatrix& m, Point centre) {
  return dkMatrixConcat(dkMatrixConcat(dkMatrixTranslation(-centre.x, -centre.y), m),
                        dkMatrixTranslation(centre.x, centre.y));
}

DKMatrix dkMatrixRotateAbout(double angle, Point centre) {
  const double c = std::cos(angle), s = std::sin(angle);
  return about({c, s, -s, c, 0, 0}, centre);
}

bool dkMatrixIsIdentity(const DKMatrix& m) {
  return isZero(m.a - 1) && isZero(m.b) && isZero(m.c) && isZero(m.d - 1) && isZero(m.e) && isZero(m.f);
}

bool calcInverseMatrix(DKMatrix& out, const DKMatrix& m) {
  const double determinant = m.a * m.d - m.b * m.c;
  if (!(std::fabs(determinant) > kSmallestDeterminant)) return false;
  out = {m.d / determinant,
         -m.b / determinant,
         -m.c / determinant,
         m.a / determinant,
         (m.c * m.f - m.d * m.e) / determinant,
         (m.b * m.e - m.a * m.f) / determinant};
  return true;
}

void dkMatrixGetScale(const DKMatrix& m, double& sx, double& sy) {
  sx = std::hypot(m.a, m.b);
  sy = std::hypot(m.c, m.d);
}

double dkMatrixGetAngle(const DKMatrix& m) {
  return std::atan2(m.b, m.a);
}

Quad dkQuadTransform(const Quad& q, const DKMatrix& m) {
  return {{dkPointTransform(q.p[0], m), dkPointTransform(q.p[1], m), dkPointTransform(q.p[2], m),
           dkPointTransform(q.p[3], m)}};
}

Rect dkRectTransform(const Rect& r, const DKMatrix& m) {
  return rectFromQuad(dkQuadTransform(quadFromRect(r), m));
}

void dkPointRotateAbout(Point& p, double degrees, Point centre) {
  const double c = std::cos(degToRad(degrees)), s = std::sin(degToRad(degrees));
  const Point v{p.x - centre.x, p.y - centre.y};
  p = {centre.x + v.x * c - v.y * s, centre.y + v.x * s + v.y * c};
}

void dkQuadRotateAbout(Quad& q, double degrees, Point centre) {
  if (isZero(degrees)) return;
  for (Point& p : q.p) dkPointRotateAbout(p, degrees, centre);
}
