// Tables as exports write them: rows, columns and spans, with what stands in each cell.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "corvan2/page/basics/grids.h"

class VNKGrounds;
struct VNKPage;

/// `items` lie in the area, in the order in which they are read. The first cell of a row is that which people read
/// first.
VNKTable vnkPageReadTable(const VNKPage& page, const VNKTableArea& area, const VNKGrounds& grounds,
                          std::vector<DItem> items);

/// A table that goes on at the top of the next page becomes one. A heading row that is repeated there stands once.
/// `all`: they are known to belong together, so that equally many columns are enough.
void vnkContentJoinTables(VNKContent& content, bool all = false);
