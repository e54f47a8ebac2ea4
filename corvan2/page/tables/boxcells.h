// The cells of what stands in a box: white runs down between its columns, and lines or white part its rows.
#pragma once

#include <cstdint>

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

/// False when nothing stands there. `walls` may be empty: then white alone parts it. `blank`: in ems; where
/// nobody says that there is a table, more white than kCellBlank has to part it.
bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, double blank,
                     VNKGrid& grid);

constexpr double kCellBlank = 0.5;  // ems; narrower white parts columns only where line after line begins behind it
