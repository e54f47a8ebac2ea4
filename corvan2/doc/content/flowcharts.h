// Boxes with words in them, and lines or arrows from one to the other. As texts they would say nothing, so they are
// pictures.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

/// Where those of a page stand. `shown`: to its shown page.
std::vector<Rect> vnkPageFindFlowCharts(const VNKPage& page, const DKMatrix& shown);
