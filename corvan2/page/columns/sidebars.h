// Coloured bars from the head to the foot of a page, at its left or right edge: a CV has its skills there.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/columns/blockitems.h"
#include "global/quad.h"

struct VNKPage;

/// In the upright space of most text. Some lines stand in it and more beside it, and none run over its edge.
std::optional<Rect> vnkPageFindSideBar(const VNKPage& page);
/// From where to where the lines on a bar reach, and those beside it: the left ones first.
std::vector<VNKColumnRange> vnkPageGetRangesBeside(const VNKPage& page, const Rect& bar);
