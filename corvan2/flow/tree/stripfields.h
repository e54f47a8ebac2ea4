// Fields and buttons on the pages of browsers: no page cuts them, and they stand in the lines of a text.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// Each stays whole, with all that is drawn and written in it. One in a paragraph is a line of that. Asked when the
/// lines of each paragraph are known.
void vnkStripFindFields(VNKReadStrip& strip);
