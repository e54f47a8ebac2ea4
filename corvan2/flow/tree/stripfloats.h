// Figures that typesetters put at the head of a page, wherever the text speaks of them.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// Leaves them out of the strip, so that they stay there, and text that comes to their page goes on below them.
void vnkStripLeaveFloats(VNKReadStrip& strip);
