// The signs on a picture of a page: letters, and drawings of their size. Whether another picture of it, with more drawn
// on it, still has them as they were.
#pragma once

#include <vector>

#include "rip/ripsurface.h"

/// A letter that is known from the page's text, in pixels.
struct RipLetter {
  RipBox cell;
  bool figure = false;    ///< or nobody knows what it is
  bool vertical = false;  ///< its line runs up or down
};

/// What was drawn on it later, in pixels.
struct RipLater {
  /// Who signs paints where he likes. There signs have to keep their shape, and numbers may not go on.
  std::vector<RipBox> signatures;
  /// Here anything may be drawn, and nothing can be read.
  std::vector<RipBox> unknown;
};

/// The first sign within `area` that reads otherwise in the second picture; an empty box when all are as they were.
/// Long lines and boxes are no signs: they are there to write on. `scale` tells the pixels a point.
RipBox ripFindOtherSign(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                        const std::vector<RipLetter>& letters, const RipLater& later);
