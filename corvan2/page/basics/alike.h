// When two measures of a page count as one.
//
// Files round what they say, and programs place texts by widths that they have rounded themselves. What their author
// meant to be the same is near each other, then, and no more. How near depends on what is compared, not on who asks. A
// module has a limit of its own only for something that none of these is for, and says there what that is.
#pragma once

#include <cmath>

/// Points between places, heights or widths of text that are meant to be the same.
constexpr double kVNKSamePlace = 0.5;
inline bool vnkIsSamePlace(double a, double b) {
  return std::fabs(a - b) < kVNKSamePlace;
}

/// Points that come of calculating only: nothing has moved.
constexpr double kVNKRounding = 0.01;

/// Points between what was placed by one number: words of running text hardly ever begin so near below each other.
constexpr double kVNKExactly = 0.1;
inline bool vnkIsExactly(double a, double b) {
  return std::fabs(a - b) < kVNKExactly;
}

/// Points between places that programs round to whole points or pixels, as edges of what is drawn and of cells, and
/// between those of one thing on several pages.
constexpr double kVNKNear = 1;
inline bool vnkIsNear(double a, double b) {
  return std::fabs(a - b) < kVNKNear;
}

/// Points between walls or edges of cells that are one: lines are drawn on either side of the edge.
constexpr double kVNKSameWall = 3;
inline bool vnkIsSameWall(double a, double b) {
  return std::fabs(a - b) < kVNKSameWall;
}

/// Points between letters that are as large as each other.
constexpr double kVNKSameSize = 0.1;
inline bool vnkIsSameSize(double a, double b) {
  return std::fabs(a - b) < kVNKSameSize;
}

/// Ems between baselines of texts that people see in one row, though these are set in letters of other sizes, or
/// raised. Rows of a table are farther apart.
constexpr double kVNKInRow = 0.35;
inline bool vnkIsInRow(double a, double b, double size) {
  return std::fabs(a - b) < kVNKInRow * size;
}

/// Ems between edges of lines that are set to one edge, for letters have white beside them that isn't the same, and
/// between baselines of texts beside each other.
constexpr double kVNKAligned = 0.15;
inline bool vnkIsAligned(double a, double b, double size) {
  return std::fabs(a - b) < kVNKAligned * size;
}
