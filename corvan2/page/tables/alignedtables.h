// Tables without a grid: lines stand between some rows at most.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

/// Where lines part only some columns of a table, as around the figures of one year, or only its head: parts the others
/// by white. False when there is nothing more to part.
bool vnkGridPartByWhite(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);

/// Adds them. What is in `taken` is known already, in the same space.
void vnkPageFindAligned(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                        std::vector<VNKGrid>& grids);
