// Lists that stand beside each other and were drawn line by line, as the rows of a table are.
#pragma once

#include <vector>

#include "corvan2/page/tree/pagenode.h"

/// What stands between two white bands.
using VNKBand = std::vector<const VNKNode*>;

/// Where white parts such lists, from left to right. `rules` are the thin lines of the page.
std::vector<double> vnkBandsFindLists(const std::vector<VNKBand>& bands, const std::vector<Rect>& rules);
