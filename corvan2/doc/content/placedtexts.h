// Texts that stand beside each other and are neither a table nor columns of running text: addresses, and labels with
// what is filled in behind them. Where text flows only a table without lines keeps them so.
#pragma once

#include <vector>

#include "corvan2/page/basics/grids.h"

struct VNKPage;

/// Adds them to the tables of a page, whose blocks are known.
void vnkPageFindPlaced(const VNKPage& page, std::vector<VNKTableArea>& tables);
