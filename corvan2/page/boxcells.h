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
/// Points between two of them that are one, as between the edges of cells.
constexpr double kVNKSameWall = 3;
/// None where there are too many. `withSeams`: gets the same with the seams where grounds of one colour touch, if there
/// are any. Nobody sees these, but they may part cells where nothing else does.
VNKWalls vnkPageFindWalls(const VNKPage& page, std::uint16_t turn, VNKWalls* withSeams = nullptr);

/// False when nothing stands there. `walls` may be empty: then white alone parts it. `blank`: in ems; where
/// nobody says that there is a table, more white than kCellBlank has to part it.
bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, double blank,
                     VNKGrid& grid);
