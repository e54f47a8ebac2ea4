// What belongs to a table of lines, but stands outside them: the names of its rows, and its head in a frame of its own.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Adds them, and takes rows out that are but white between others. `others`: the boxes of other tables, in the same
/// space. False when nothing changed.
bool vnkGridTakeOutside(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid);
