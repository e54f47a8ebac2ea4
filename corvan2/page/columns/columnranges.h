// Where the columns of a page reach from left to right.
//
// Running text beside running text tells it, else the pages around, or a picture that text leaves room for.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "corvan2/page/columns/blockitems.h"

struct VNKPage;
struct VNKSurroundings;

/// Less lines beside each other are no columns.
constexpr std::size_t kVNKFewLines = 3;

/// Of most letters, on the pages around and on this one: an index has smaller ones.
struct VNKTextSizes {
  double text, own;
};

/// From left to right; a single one without an end where nothing stands beside each other.
std::vector<VNKColumnRange> vnkPageFindColumnRanges(const VNKPage& page, const VNKSurroundings& around,
                                                    std::span<const VNKBlockItem> items, VNKTextSizes sizes);
