// Labels below each other, each of which names what is drawn beside it: a tick or bar of a chart, an arrow.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "global/quad.h"

struct VNKLabelPlace {
  double left, right, base, size;
};

/// The numbers of what each of them names, in their order; nothing unless all do, and that begins at one place.
/// `behind`: at their right, else at their left.
std::vector<std::size_t> vnkFindNamedMarks(std::span<const VNKLabelPlace> labels, std::span<const Rect> drawn,
                                           bool behind);
