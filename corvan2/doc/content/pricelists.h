// Names with their prices at the right edge, as receipts and menus have them: nothing but white parts the two, and a
// price alone says nothing.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them where no other table is, with their headings.
void vnkPageFindPriceLists(const VNKPage& page, std::vector<VNKTableArea>& tables);
