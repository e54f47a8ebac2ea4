// Renderings as image files.
#pragma once

#include <string>

#include "global/vnkimageout.h"
#include "rip/rip.h"

/// Renders a page, or an area of it, into an image file that tells its resolution. Large ones are drawn in bands.
/// Returns 0 or an error code.
int ripRenderImage(const RipParams& params, VNKImageFormat format, const std::string& path, double dotsPerInch);
