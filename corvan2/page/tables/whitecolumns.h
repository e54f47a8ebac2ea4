// Tables that lines part in part: white shows the other columns and rows.
#pragma once

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

/// Ems of white between columns; the second: where nothing else shows them.
constexpr double kVNKWideWhite = 0.6, kVNKSureWhite = 1;

/// Where lines part only some columns of a table, as around the figures of one year, or only its head: parts the others
/// by white. False when there is nothing more to part.
bool vnkGridPartByWhite(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);
