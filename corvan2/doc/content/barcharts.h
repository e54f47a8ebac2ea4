// Bar charts in a box with their title and notes. The box is text, and its chart a picture: without the bars nobody
// knows what its figures say.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

/// Where they stand on the shown page, with their labels. `shown` leads there from page space; the blocks of the page
/// are known. Drawings that are blocks of their own are pictures anyway.
std::vector<Rect> vnkPageFindBarCharts(const VNKPage& page, const DKMatrix& shown);
