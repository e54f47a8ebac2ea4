// Tables of invoices and offers: names of columns stand beside each other, and below them each item has one line with
// its figures, and others that describe it.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;
struct VNKWalls;

/// Adds them. What is in `taken` is known already, in the same space.
void vnkPageFindItems(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                      std::vector<VNKGrid>& grids);
