// The cells of what stands in a box: white runs down between its columns, and lines or white part its rows.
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

/// False when nothing stands there. `walls` may be empty: then white alone parts it. `blank`: in ems; where
/// nobody says that there is a table, more white than kCellBlank has to part it.
bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, double blank,
                     VNKGrid& grid);
