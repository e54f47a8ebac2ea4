// The signs on a picture of a page: letters, and drawings of their size. Whether another picture of it, with more drawn
// on it, still has them as they were.
#pragma once

#include <vector>

#include "rip/ripsurface.h"

class VNKProgress;

/// A letter that is known from the page's text, in pixels.
struct RipLetter {
  RipBox cell;
  bool figure = false;    ///< or nobody knows what it is
  bool vertical = false;  ///< its line runs up or down
  bool awaits = false;    ///< something is to be written behind it: a colon
  bool open = false;      ///< or upon it: the strokes between the parts of a date
};

/// What was drawn on it later, in pixels.
struct RipLater {
  /// Who signs or fills in paints what he likes. There signs have to keep their shape, and numbers may not go on.
  std::vector<RipBox> signatures;
  /// Boxes that were ticked. Only the figures of a text have to keep their shape there, for boxes are drawn as well.
  std::vector<RipBox> boxes;
  /// Here anything may be drawn, and nothing can be read.
  std::vector<RipBox> unknown;
  /// Signatures in places that the page had not offered. Nothing there may read on with its words.
  std::vector<RipBox> placed;
  /// What others had signed with before: further signatures stand beside it, but not in it.
  std::vector<RipBox> earlier;
  /// Asked while thousands of signs are compared. Once it is cancelled nothing more is found.
  VNKProgress* progress = nullptr;
};

/// The first sign within `area` that reads otherwise in the second picture; an empty box when all are as they were.
/// Long lines and boxes are no signs: they are there to write on. `scale` tells the pixels a point.
RipBox ripFindOtherSign(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                        const std::vector<RipLetter>& letters, const RipLater& later);

/// A part of a drawing that was seen in `place`, and is no longer: broader than lines to write on, and no mere ground.
RipBox ripFindCovered(RipSurface& before, RipSurface& after, const RipBox& place, double scale);

/// The first word of the page that reads on in what was placed beside it, in its line or as the next one; or a box that
/// was ticked. An empty box when there is none. Names and dates on a line to write on don't count, nor does what stands
/// in a frame of its own.
RipBox ripFindContinued(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                        const std::vector<RipLetter>& letters, const RipLater& later);
