// Coloured bars from the head to the foot of a page, at its left or right edge: a CV has its skills there.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/page/columns/blockitems.h"
#include "global/quad.h"

struct VNKPage;

/// In the upright space of most text. Some lines stand in it and more beside it, and none run over its edge.
std::optional<Rect> vnkPageFindSideBar(const VNKPage& page);
/// The years of jobs and the skills on a bar beside them may have been taken for one column: then what stands on the
/// bar is one, and all the rest another. False where the text beside it has columns of its own, and they stay.
bool vnkPagePartAtBar(const VNKPage& page, const Rect& bar, std::vector<VNKColumnRange>& columns);
