// What lines across a glyph meet of it.
#pragma once

#include <vector>

#include "dkd/font/dkfontface.h"

struct DKStroke {
  double begin, end;
  double width() const { return end - begin; }
};
/// Of a level line, from left to right. Parts of a letter may lie over each other.
std::vector<DKStroke> dkOutlineFindStrokes(const DKGlyphOutline& outline, double y);
