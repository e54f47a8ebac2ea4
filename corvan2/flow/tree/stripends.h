// Where text begins and ends on full pages of a strip.
#pragma once

#include "corvan2/flow/tree/readstrip.h"

/// `known`: where text ends on other pages of one column.
void vnkStripFindEnds(VNKReadStrip& strip, std::optional<double> known = {});
