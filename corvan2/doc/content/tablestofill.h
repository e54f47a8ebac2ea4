// Tables of forms that nobody has filled in yet: names above columns, and empty rows between drawn lines. Whoever types
// on the page has its labels and fields; whoever takes it elsewhere wants the cells.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them where no other table is.
void vnkPageFindTablesToFillIn(const VNKPage& page, std::vector<VNKTableArea>& tables);
