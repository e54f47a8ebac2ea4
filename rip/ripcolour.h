// Colours of a page as the bytes of a surface.
#pragma once

#include "dkd/content/dkcolour.h"
#include "rip/ripsurface.h"

RipColour ripPrepareColour(RipPixel pixel, const DKColourSpace* space, const double* values, double alpha = 1);
RipColour ripPrepareColour(RipPixel pixel, const DKColour& colour, double alpha = 1);

/// A share from 0 to 1 as a byte; what lies beyond is pulled in.
std::uint8_t ripByte(double share);
