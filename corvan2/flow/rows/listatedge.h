// A list of labels and values whose longest value ends at the right edge of its page, as in the heads of bills.
// Browsers make it as wide as its texts need and push it there: it begins farther left when one of them gets longer.
#pragma once

#include <memory>

#include "corvan2/flow/rows/sharedtable.h"

/// As a table of two columns; nullptr where a text stands in no such list.
std::shared_ptr<VNKSharedTable> vnkStoryFindListAtEdge(const DKTLStory& story);
