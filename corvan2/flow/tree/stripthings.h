// What stands on the pages of a strip: lines as high as their program makes them, pictures, grounds and rules.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// Each stands as far below the origin of its own page as there. False where nothing does.
bool vnkStripFindThings(VNKReadStrip& strip);
