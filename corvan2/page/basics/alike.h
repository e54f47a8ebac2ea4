// When two measures of a page count as one.
//
// Files round what they say, and programs place texts by widths that they have rounded themselves. What their author
// meant to be the same is near each other, then, and no more. How near depends on what is compared, not on who asks.
#pragma once

#include <cmath>

/// Points between places, heights or widths that are meant to be the same.
constexpr double kVNKSamePlace = 0.5;
/// Points between things that were placed by the same number: words of running text hardly ever begin so near below
/// each other.
constexpr double kVNKExactly = 0.1;
/// Points between letters that are as large as each other.
constexpr double kVNKSameSize = 0.1;
/// Ems between edges of texts that are set to the same edge. Letters have white beside them, and it isn't the same.
constexpr double kVNKAligned = 0.15;
/// Ems between baselines of words that stand on one line.
constexpr double kVNKSameBase = 0.1;
/// Points between places of one thing on several pages, such as their running heads.
constexpr double kVNKSameOnPages = 1;
/// Points between walls or edges of cells that are one: lines are drawn on either side of the edge.
constexpr double kVNKSameWall = 3;

inline bool vnkIsSamePlace(double a, double b) {
  return std::fabs(a - b) < kVNKSamePlace;
}
inline bool vnkIsExactly(double a, double b) {
  return std::fabs(a - b) < kVNKExactly;
}
inline bool vnkIsSameSize(double a, double b) {
  return std::fabs(a - b) < kVNKSameSize;
}
inline bool vnkIsAligned(double a, double b, double size) {
  return std::fabs(a - b) < kVNKAligned * size;
}
inline bool vnkIsSameBase(double a, double b, double size) {
  return std::fabs(a - b) < kVNKSameBase * size;
}
inline bool vnkIsSameOnPages(double a, double b) {
  return std::fabs(a - b) < kVNKSameOnPages;
}
