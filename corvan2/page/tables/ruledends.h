// What belongs to a table of lines, but stands outside them: the names of its rows, and its head in a frame of its own.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Takes charts off that stand beside all rows within one frame with them. False when there are
/// none.
bool vnkGridLeaveBeside(const VNKPage& page, VNKGrid& grid);

/// Adds them, and takes rows out that are but white between others. `others`: the boxes of other tables, in the same
/// space. False when nothing changed.
bool vnkGridTakeOutside(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid);
