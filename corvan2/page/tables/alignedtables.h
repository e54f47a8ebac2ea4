// Tables without a grid: lines stand between some rows at most.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

/// Adds them. What is in `taken` is known already, in the same space.
void vnkPageFindAligned(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                        std::vector<VNKGrid>& grids);
