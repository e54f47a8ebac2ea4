// A text with its translation beside it: songs in a programme, contracts in two languages. A table without lines keeps
// them so, paragraph by paragraph.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them to the tables of a page, whose blocks are known.
void vnkPageFindParallel(const VNKPage& page, std::vector<VNKTableArea>& tables);
