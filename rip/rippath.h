// Paths and lines to coverage.
#pragma once

#include <functional>

#include "dkd/visual/dkvisual.h"
#include "rip/ripsurface.h"

/// Called for each run of covered pixels, from the top down. `covers` is nullptr for full coverage.
using RipSpanFunction = std::function<void(int x, int y, int count, const std::uint8_t* covers)>;

/// `matrix` leads to device space, whose rows count downward. Only what lies in `box` is worked out.
void ripFillPath(const DKPath& path, const DKMatrix& matrix, bool evenOdd, const RipBox& box,
                 const RipSpanFunction& span);

struct RipStroke {
  double width = 1;  ///< in the space of `pen`
  DKMatrix pen;      ///< from the space of the line width to that of the path
  int cap = 0, join = 0;
  double miterLimit = 10;
  DKDash dash;
  double thinnest = 0.4;  ///< pixels; a thinner line would fade away
  /// Lines along the grid of pixels that are thinner than one fill a whole row or column each, so that all of a table
  /// look alike. For screens.
  bool wholeRows = false;
};
void ripStrokePath(const DKPath& path, const DKMatrix& matrix, const RipStroke& stroke, const RipBox& box,
                   const RipSpanFunction& span);

/// Whether all of the path lies on one line. Its area has nothing to fill, but some programs draw rules so.
bool ripIsLine(const DKPath& path, const DKMatrix& matrix);

/// Whether the path is an upright rectangle in device space; its edges come out unrounded.
bool ripIsRectangle(const DKPath& path, const DKMatrix& matrix, Rect& rect);
/// The whole pixels that stand for such a rectangle: neighbours share their edge, and none vanishes.
RipBox ripSnapRectangle(const Rect& rect, const RipBox& limit);
/// The pixels that such a rectangle touches. A clip leaves them whole, for lines are often drawn along its very edge.
RipBox ripTouchedByRectangle(const Rect& rect, const RipBox& limit);
