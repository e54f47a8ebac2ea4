// What dragging a frame by its handles does to what lies in it: a matrix from the old place to the new one.
//
// The edges of a frame are its axes, however it is turned or slanted, so a turned object stretches along its sides.
// Points are in any space whose y grows upward.
#pragma once

#include "global/quad.h"

/// A handle. Corners count as those of a Quad; a side lies between its corner and the next one.
struct QuadHandle {
  enum Kind { Corner, Side } kind = Corner;
  int index = 0;
};

Point quadHandlePlace(const Quad& quad, QuadHandle handle);

/// The directions of the lower and the left edge, as a matrix that leads from lengths along them to points. A frame
/// without width or height has an upright one there.
DKMatrix quadGetAxes(const Quad& quad, Point origin = {});

/// Stretches from the opposite handle, which stays. Past it the frame is mirrored, unless it has to stay on its side. A
/// side stretches one way only; `evenly` keeps the proportions. A frame cannot become flat: that direction then stays
/// as it is.
DKMatrix quadStretch(const Quad& quad, QuadHandle handle, Point by, bool evenly, bool mirrors = true);

/// Scales along the edges of the frame, about a point.
DKMatrix quadScale(const Quad& quad, Point fixed, double across, double up);

/// Moves a side along itself while the opposite one stays. `step` (radians) leads to the nearest multiple of an angle.
DKMatrix quadSlant(const Quad& quad, int side, Point by, double step = 0);

/// How far the left edge leans from standing upright on the lower one, in degrees, positive to the right.
double quadGetSkew(const Quad& quad);
/// Leads to that angle, about the centre. The lower edge keeps its direction, and the height stays.
DKMatrix quadSkewTo(const Quad& quad, double degrees);

/// Turns and scales so that `from` stays and `to` comes to another point.
DKMatrix quadLineDrag(Point from, Point to, Point there);

/// The factor that lines widen by when a matrix stretches their object: of its two factors the one nearer to 1, so that
/// a table pulled sideways keeps its thin rules.
double dkMatrixGetLineScale(const DKMatrix& matrix);
