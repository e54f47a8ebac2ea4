// Upright lines between columns, as newspapers and newsletters have them.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKColumnRange;
struct VNKPage;
struct VNKUpright;

/// Which of the things that are drawn on a page part its columns. These are known from left to right; one is added that
/// has little text, or none, but a line before it. `size`: of the text.
std::vector<VNKUpright> vnkPageFindSeparators(const VNKPage& page, const std::vector<Rect>& drawn, double size,
                                              std::vector<VNKColumnRange>& columns);
