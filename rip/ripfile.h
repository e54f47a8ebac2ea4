// Renderings as image files.
#pragma once

#include <string>

#include "global/vnkimageout.h"
#include "rip/ripsurface.h"

/// Writes an image file with its resolution. Returns 0 or an error code.
int ripWriteImage(RipSurface& surface, VNKImageFormat format, const std::string& path, double dotsPerInch);
