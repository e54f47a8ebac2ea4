// Where a page is read one part after the other: its columns, and what stands above and below them.
//
// The tree of the page tells it. Files that draw all lines from top to bottom, whatever column they stand in, have no
// tree of columns; there running text beside running text does.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "corvan2/page/columns/blockitems.h"

struct VNKPage;
struct VNKSurroundings;

struct VNKColumnPart {
  std::vector<std::size_t> items;  ///< from top to bottom
  int row = 0;                     ///< those beside each other that end it have the same number; 0 for none
  bool between = false;            ///< nothing but a line between columns
};

/// `numbers`: of the items that have no place of their own on the sheet, from top to bottom; `size`: of most text.
std::vector<VNKColumnPart> vnkPageFindColumnParts(const VNKPage& page, std::span<const VNKBlockItem> items,
                                                  const std::vector<std::size_t>& numbers,
                                                  const VNKSurroundings& around, double size);
