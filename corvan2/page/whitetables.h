// Tables that no drawn grid parts: white runs down between their columns, and lines stand between rows at most.
#pragma once

#include <cstdint>
#include <vector>

#include "corvan2/page/tables.h"

/// Horizontal and upright lines of a page, in one of its upright spaces.
struct VNKWall {
  double at, from, to;  ///< along the other axis
};
struct VNKWalls {
  std::vector<VNKWall> across, upright;
};

VNKWalls vnkPageFindWalls(const VNKPage& page, std::uint16_t turn);

/// The cells of what stands in a box, which somebody calls a table. False when it has no two columns or rows. `walls`
/// may be empty: then white alone parts it.
bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, VNKGrid& grid);

/// Adds tables whose rows stand below each other without a grid. What is in `taken` is known already, in the same
/// space.
void vnkPageFindAligned(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                        std::vector<VNKGrid>& grids);
