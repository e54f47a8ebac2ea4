// How a browser shares out the width of a table among its columns.
//
// A column needs at least its longest word, and at most its longest line. Where there is more room than all need, they
// get it in proportion to the most. Where there is less, each has its least, and the rest goes to those that lack most.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

/// In points, with the white at both sides of the text.
struct VNKColumnNeeds {
  double least = 0, most = 0;

  void Join(const VNKColumnNeeds& other) {
    least = std::max(least, other.least);
    most = std::max(most, other.most);
  }
};

/// The edges of the columns from left to right, one more than there are columns.
std::vector<double> vnkShareOutWidth(double left, double width, std::span<const VNKColumnNeeds> columns);
