// Forms that number their lines and say the number once more before the box that is filled in: each line is a row, with
// its boxes behind it. What people see as lines from edge to edge was drawn as boxes at the right only.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them to the tables of a page, in place of those that have but their boxes.
void vnkPageFindFormLines(const VNKPage& page, std::vector<VNKTableArea>& tables);
