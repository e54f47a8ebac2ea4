// The shape of paths: as polygons, what they touch, and the simple figures among them. All in page space.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

/// A path with straight edges only. Each subpath is a run of points.
struct DKPolygon {
  std::vector<Point> points;
  std::vector<std::size_t> ends;  ///< of the subpaths: the index behind the last point
};

/// Curves become edges that stay within a quarter of a point of them. `close` leads every subpath back to its start, as
/// filling does.
DKPolygon dkPathFlatten(const DKPath& path, bool close);

bool dkPolygonNearPoint(const DKPolygon& polygon, Point p, double tolerance);  ///< of an edge
bool dkPolygonTouchesRect(const DKPolygon& polygon, const Rect& rect);         ///< with an edge
bool dkPolygonContainsPoint(const DKPolygon& polygon, Point p, bool evenOdd);
/// How far its edges reach to the left and to the right between two heights. False where there are none.
bool dkPolygonGetExtent(const DKPolygon& polygon, double bottom, double top, double& left, double& right);

/// Whether it goes round four corners, by straight lines only.
bool dkPathHasFourCorners(const DKPath& path);
/// An upright rectangle with a width and a height.
bool dkPathIsRectangle(const DKPath& path);
/// A single straight line, and its ends.
bool dkPathGetLine(const DKPath& path, Point& from, Point& to);

/// From where on a path can be made longer downward: `height`, or the top of a round corner that would bend there.
double dkPathGetLengthenHeight(const DKPath& path, const Point* points, double height);
/// Whether it would bend there, as the curves of a chart do: more than upright lines cross that height.
bool dkPathBendsAt(const DKPath& path, const Point* points, double height);

/// A path of these operators and points, in memory of the pool.
DKPath dkPathCreate(VNKChain& pool, const std::vector<std::uint8_t>& ops, const std::vector<Point>& points);
DKPath dkPathFromRect(VNKChain& pool, const Rect& rect);

/// The path with all points moved by a matrix, in new memory.
DKPath dkPathTransform(VNKChain& pool, const DKPath& path, const DKMatrix& matrix);
