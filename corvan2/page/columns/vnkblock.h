// Finds the columns of a page, and in each of them blocks from top to bottom.
#pragma once

#include "global/quad.h"

struct VNKPage;
struct VNKSurroundings;

/// Fills the page's blocks and columns. Its frames are found and sorted already.
void vnkPageFindBlocks(VNKPage& page, const VNKSurroundings& around);
