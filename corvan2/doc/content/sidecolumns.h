// What stands on a coloured bar along the side of a page, as in a CV: it keeps its colours beside the text.
#pragma once

#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "global/quad.h"

struct VNKContent;
struct VNKPage;
struct VNKPageItems;

/// Adds that of the page to VNKPageItems::sides.
void vnkItemsFindSideColumn(VNKPageItems& items, const VNKPage& page);
/// Each becomes a cell, and the text beside it another one.
void vnkContentPlaceSideColumns(const std::vector<VNKSideColumn>& sides, VNKContent& content);
