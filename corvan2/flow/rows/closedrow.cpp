/*
 * Keeps the smallest distance to a baseline above and below the row; the smaller one is its
 * height, so GetHeight comes after each Add.
 */
#include "corvan2/flow/rows/closedrow.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"

bool VNKClosingRow::Add(double base) {
  if (base > first_ + kVNKInRow * size_)
    above_ = std::min(above_, base - first_);
  else if (base < last_ - kVNKInRow * size_)
    below_ = std::min(below_, last_ - base);
  else
    return false;
  return true;
}

double VNKClosingRow::GetHeight() const {
  const double height = std::min(above_, below_);
  return height < kFar * size_ ? height : 0;
}
