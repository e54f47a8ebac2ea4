// Tables that the structure of a tagged document tells.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Those of a page with their cells, as far as what is tagged stands where a table has it. `unnamed`: also those that
/// only lay out a page.
std::vector<VNKGrid> vnkPageFindTagged(const VNKPage& page, bool unnamed = false);
