// How its program cut a strip into pages. That is learnt from the pages as they are, and trusted only when the same cut
// gives these pages again.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// Reads all that stands on its pages. False where the cut isn't known.
bool vnkStripLearn(VNKReadStrip& strip);
