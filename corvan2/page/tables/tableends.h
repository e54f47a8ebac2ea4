// Rows that stand right above or below what was read as a table, and in its columns: its head, and its sums. Lines and
// grounds often leave them out.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Adds them. `others`: the boxes of other tables, in the same space. False when there are none.
bool vnkGridTakeEnds(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid);
