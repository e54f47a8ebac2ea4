// Programmes: what happens at which time, with the place or the speaker below its name. Each event is a row, and what
// stands beside the list, such as that of another day, belongs to none of them.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKGrid;
struct VNKPage;

/// Adds them. What is in `taken` is known already, in the same space.
void vnkPageFindProgrammes(const VNKPage& page, std::uint16_t turn, const std::vector<Rect>& taken,
                           std::vector<VNKGrid>& grids);
