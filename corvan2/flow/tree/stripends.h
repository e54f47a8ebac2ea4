// Where text begins and ends on full pages of a strip.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

void vnkStripFindEnds(VNKReadStrip& strip);
