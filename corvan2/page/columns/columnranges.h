// Where the columns of a page reach from left to right.
//
// Running text beside running text tells it, else the pages around, or a picture that text leaves room for.
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

struct VNKBlockItem;
struct VNKPage;
struct VNKSurroundings;

/// From where to where a column reaches.
struct VNKColumnRange {
  double left, right;
  bool Overlaps(double from, double to, double by) const { return std::min(right, to) - std::max(left, from) > by; }
};

/// Less lines beside each other are no columns.
constexpr std::size_t kVNKFewLines = 3;

/// Of most letters, on the pages around and on this one: an index has smaller ones.
struct VNKTextSizes {
  double text, own;
};

/// From left to right; a single one without an end where nothing stands beside each other.
std::vector<VNKColumnRange> vnkPageFindColumnRanges(const VNKPage& page, const VNKSurroundings& around,
                                                    std::span<const VNKBlockItem> items, VNKTextSizes sizes);
