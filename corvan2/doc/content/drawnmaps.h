// Maps and plans with names in them. Their roads and walls look like the lines of a table, but no table has a river.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

/// Where those of a page stand that were taken for tables. `shown`: to its shown page.
std::vector<Rect> vnkPageFindMaps(const VNKPage& page, const DKMatrix& shown);
