// Forms draw lines between the boxes of their lines, but not between the texts of these: a high cell has several.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Parts cells beside several rows, so that each numbered line stands in the row of its boxes.
void vnkPagePartNumberedCells(const VNKPage& page, std::vector<VNKTableArea>& tables);
