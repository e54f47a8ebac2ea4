// Colour blends that programs made of many filled paths.
#pragma once

#include "dkd/visual/dkvisual.h"

/// In black and white the steps of a blend would all come out black. Looks at the filled paths that follow the first
/// one and are like it but for a slightly other colour, and gives the last of them; `blend` tells whether there are
/// enough to be left out.
const DKVisual* ripCollapsePathRun(const DKVisual* first, bool& blend);
