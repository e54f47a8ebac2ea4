// What stands on a page while its columns are looked for, and across how many of them each thing stands.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "global/quad.h"

struct DKVisual;
struct VNKPage;

/// From where to where a column reaches.
struct VNKColumnRange {
  double left, right;
  bool Overlaps(double from, double to, double by) const { return std::min(right, to) - std::max(left, from) > by; }
};

/// A line of text, or something that isn't read.
struct VNKBlockItem {
  Rect box;
  double size = 0;
  std::int64_t line = -1;  ///< -2 when something else has taken it
  DKVisual* visual = nullptr;
  std::size_t first = 0, last = 0;  ///< columns that it stands in
  bool tooWide = false;             ///< for its column: it lies on the text beside that
};

/// Points that something reaches into a column which it isn't of.
constexpr double kVNKCrosses = 3;

/// Programs that draw charts lay a white sheet under them, often much larger than these. Nobody sees it: it reaches as
/// far as what is drawn on it.
void vnkFitWhiteGrounds(std::span<VNKBlockItem> items);
/// `order`: numbers of items, from top to bottom. A title may be as short as a column. It goes with what stands across
/// below it when all columns have ended above it, farther away.
void vnkJoinTitles(std::span<VNKBlockItem> items, const std::vector<std::size_t>& order);
/// A formula may be too wide for its column, and so may a line of program text. It lies on the text beside it then,
/// with the bars of its fractions; what stands across columns has its room for itself.
void vnkFindTooWide(std::span<VNKBlockItem> items, const std::vector<std::size_t>& order);
/// Finds the columns that a thing stands in, or the nearest one.
void vnkPlaceInColumns(VNKBlockItem& item, std::span<const VNKColumnRange> columns);
