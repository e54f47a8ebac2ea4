// The value in the middle of others, which a few odd ones don't change as they do a mean.
#pragma once

#include <algorithm>
#include <iterator>
#include <vector>

/// In whatever order they are; 0 without any. Of an even number it is the larger one of the two.
inline double vnkGetMiddle(std::vector<double> values) {
  if (values.empty()) return 0;
  const auto middle = values.begin() + std::ssize(values) / 2;
  std::ranges::nth_element(values, middle);
  return *middle;
}
