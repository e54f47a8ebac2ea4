// What items say, and where they stand in their column.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

/// Of a paragraph.
istr vnkItemGetText(const DItem& item);
/// All that they say, one behind the other.
istr vnkItemsGetText(const std::vector<DItem>& items);
/// Where something stands in an area that is wider.
DKTLAlign vnkAlignIn(const Rect& area, const Rect& box);
