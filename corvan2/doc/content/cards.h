// Cards: boxes of one width that stand beside each other, each with a text of its own. Their lines stand in rows, too,
// but nobody reads them so.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds a row of cells for each row of cards, in place of what white seemed to part there.
void vnkPageFindCards(const VNKPage& page, std::vector<VNKTableArea>& tables);
