// Renderings as image files.
#pragma once

#include <string>

#include "rip/ripsurface.h"

/// Writes a PNG file with its resolution. Returns 0 or an error code.
int ripWritePNG(RipSurface& surface, const std::string& path, double dotsPerInch);
