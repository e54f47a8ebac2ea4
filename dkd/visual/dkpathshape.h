// What paths are made of and how far they reach: the questions of page analysis, form filling and text that flows
// around drawings. All in page space.
#pragma once

#include <functional>
#include <vector>

#include "dkd/visual/dkvisual.h"

/// The segments of a path. An upright rectangle counts as one; closing a subpath doesn't count.
struct PathStats {
  Rect bounds;
  int segments = 0, rectangles = 0, curves = 0, lines = 0;
  bool slanted = false;  ///< has a line of some length that leans by more than about 6 degrees
  /// Not made of boxes and rules only.
  bool curved() const { return curves > 0 || (slanted && segments > 1); }
};
PathStats pathSegmentStats(const DKPath& path);

/// The boxes of the subpaths, control points included.
std::vector<Rect> dkPathComputeBBoxes(const DKPath& path);
/// The points of a path whose thin level lines have come to lie on each other: filled by the even-odd rule these cancel
/// out, so only one of them keeps its size. nullptr where none do.
const Point* dkPathJoinLines(VNKChain& pool, const DKPath& path);

/// Lines only, all in one direction.
bool dkPathIsStraight(const DKPath& path);
/// Calls `visit` with the ends of each line; the line that closes a subpath is one too.
void dkPathForEachRule(const DKPath& path, const std::function<void(Point from, Point to)>& visit);

/// How far a path, with lines of twice `halfWidth`, reaches to both sides at the height of a point. The height is
/// measured in a frame that is turned about the point by `angle` degrees. False when the path doesn't come there.
bool dkPathExtentAtHeight(const DKPath& path, Point at, double angle, double halfWidth, Point& left, Point& right);
