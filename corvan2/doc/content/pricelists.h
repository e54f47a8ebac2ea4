// Names with their prices at the right edge, as receipts and menus have them: nothing but white parts the two, and a
// price alone says nothing.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them where no other table is, with their headings. `all`: also those whose dots touch their words, which other
/// formats have as lines with a tab; and where a table has names and prices in the same cells, these are parted.
void vnkPageFindPriceLists(const VNKPage& page, bool all, std::vector<VNKTableArea>& tables);
