// Names that share a cell with their amounts: a line that parts two lists beside each other makes a table of two
// columns, and hides that each of them has two.
#pragma once

#include <span>

struct VNKGrid;
struct VNKPage;

/// In an upright space of the page.
struct VNKNamedAmount {
  double left = 0, right = 0;  ///< of the name
  double begin = 0, end = 0;   ///< of the amount
  double top = 0, base = 0, size = 0;
};

/// Gives each of a list a cell of its own, and a row. False, and nothing done, where most of them have that.
bool vnkGridPartAmounts(const VNKPage& page, std::span<const VNKNamedAmount> list, VNKGrid& grid);
