// A narrow column beside the text, as newsletters have it: what stands there isn't read between the text's own lines.
#pragma once

#include <vector>

#include "corvan2/doc/items/pageitems.h"
#include "global/quad.h"

struct VNKContent;
struct VNKPage;
struct VNKPageItems;

/// Adds that of the page to VNKPageItems::sides; false when there is none.
bool vnkItemsFindSideColumn(VNKPageItems& items, const VNKPage& page);
/// Each becomes a cell, and the text beside it another one.
void vnkContentPlaceSideColumns(const std::vector<VNKSideColumn>& sides, VNKContent& content);
