// Plane geometry of the whole engine: points, rectangles, quads, matrices and the frame of a turned page.
//
// Units are those of PDF user space (1/72 inch), y grows upward. Matrices are [a b c d e f] as in PDF: a point (x, y)
// goes to (a x + c y + e, b x + d y + f), and `A then B` is dkMatrixConcat(A, B).
#pragma once

#include <cstddef>
#include <string>
#include <vector>

struct Point {
  double x = 0, y = 0;
};

/// Mind the order: top, left, bottom, right. PDF arrays hold left, bottom, right, top.
struct Rect {
  double top = 0, left = 0, bottom = 0, right = 0;
  double width() const { return right - left; }
  double height() const { return top - bottom; }
};

/// p[0] left bottom, p[1] left top, p[2] right top, p[3] right bottom, when it stands upright.
struct Quad {
  Point p[4];
};

struct DKMatrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;
  bool operator==(const DKMatrix&) const = default;
};

/// Coordinates, slopes and angles that differ by less than this are equal.
constexpr double kGeometryTolerance = 0.0005;

// ---- Points, angles and lines

double pointAngle(Point a, Point b);     ///< radians of the way from a to b
double pointAngleDeg(Point a, Point b);  ///< degrees; offsets under 0.01 upward count as 0; below -179 raised by 360
double pointsDistance(Point a, Point b);
bool pointsEqual(Point a, Point b);
bool pointsNear(Point a, Point b, double tolerance);
constexpr double radToDeg(double angle) {
  return angle * 57.29577951308232;
}
constexpr double degToRad(double angle) {
  return angle * 0.017453292519943295;
}

// ---- Rectangles

bool rectIsEmpty(const Rect& r);  ///< no height or no width
void rectNormalise(Rect& r);
double rectArea(const Rect& r);
Point rectCentre(const Rect& r);
bool rectEqual(const Rect& a, const Rect& b);
void rectGrow(Rect& r, double dx, double dy);
void rectScale(Rect& r, double factor);  ///< about the centre
void rectAddPoint(Rect& r, Point p);
Rect rectUnion(const Rect& a, const Rect& b);
Rect rectAddRect(const Rect& a, const Rect& b);  ///< as rectUnion, but a rectangle without width and height is absent
bool rectIntersect(Rect& out, const Rect& a, const Rect& b);  ///< false and a cleared `out` without a common area
bool rectOverlap(const Rect& a, const Rect& b);               ///< a common area; touching edges do not count
bool rectOverlapX(const Rect& a, const Rect& b);              ///< horizontal ranges meet; touching counts
bool rectOverlapY(const Rect& a, const Rect& b);
bool rectInsideTol(const Rect& a, const Rect& b, double tolerance);  ///< a sticks out of b by at most the tolerance
inline bool rectInside(const Rect& a, const Rect& b) {
  return rectInsideTol(a, b, 0.1);
}
bool rectHasPoint(const Rect& r, Point p);                                ///< edges included
bool rectHasPointTol(const Rect& r, Point p, double tolerance);
/// Drops empty rectangles and those that lie inside an earlier one.
void rectListSimplify(std::vector<Rect>& rects);

// ---- Quads

Quad quadFromRect(const Rect& r);
Rect rectFromQuad(const Quad& q);
void quadNormalise(Quad& q);
bool quadIsEmpty(const Quad& q);
double quadGetAngle(const Quad& q);  ///< degrees of the bottom edge, or of the left edge where there is none
void quadGetSize(const Quad& q, double& width, double& height);
Point quadCentre(const Quad& q);
Quad quadFromLine(Point p, Point q, double width);  ///< the outline of a line with square ends
/// One quad around both, turned like them when both are turned alike (true), else upright (false).
bool quadUnion(Quad& out, const Quad& a, const Quad& b);
bool quadContainsPoint(const Quad& q, Point p);
bool quadHasPointTol(const Quad& q, Point p, double tolerance);

// ---- Matrices

DKMatrix dkMatrixConcat(const DKMatrix& first, const DKMatrix& then);
DKMatrix dkMatrixTranslation(double x, double y);
DKMatrix dkMatrixRotateAbout(double radians, Point centre);
bool dkMatrixIsIdentity(const DKMatrix& m);
/// False, with `out` untouched, for a matrix that flattens the plane.
bool calcInverseMatrix(DKMatrix& out, const DKMatrix& m);
void dkMatrixGetScale(const DKMatrix& m, double& sx, double& sy);  ///< lengths of the images of the unit vectors
double dkMatrixGetAngle(const DKMatrix& m);                        ///< radians

inline Point dkPointTransform(Point p, const DKMatrix& m) {
  return {m.a * p.x + m.c * p.y + m.e, m.b * p.x + m.d * p.y + m.f};
}
inline Point dkVectorTransform(Point v, const DKMatrix& m) {
  return {m.a * v.x + m.c * v.y, m.b * v.x + m.d * v.y};
}
Quad dkQuadTransform(const Quad& q, const DKMatrix& m);
/// The bounds of the transformed rectangle.
Rect dkRectTransform(const Rect& r, const DKMatrix& m);

void dkPointRotateAbout(Point& p, double degrees, Point centre);
void dkQuadRotateAbout(Quad& q, double degrees, Point centre);
