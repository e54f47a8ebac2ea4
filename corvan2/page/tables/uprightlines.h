// Tables whose columns stand between upright lines, with none between their rows.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Adds those that lie in none of the boxes of `taken`.
void vnkPageFindBetweenUprights(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls,
                                const std::vector<Rect>& taken, std::vector<VNKGrid>& grids);
