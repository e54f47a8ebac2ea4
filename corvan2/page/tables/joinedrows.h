// Lines of a table without lines between its rows that look like rows, but are one.
#pragma once

#include "corvan2/page/basics/grids.h"
#include "corvan2/page/basics/walls.h"

/// Names of columns may take several lines, of which the last one has them all. The name of a row may begin above its
/// figures.
void vnkGridJoinRows(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid);
