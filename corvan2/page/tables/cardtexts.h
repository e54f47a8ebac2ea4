// Boxes beside each other that have a text each, such as the addresses of a delivery note: they are no columns of a
// table, though their lines may stand at one height.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKPage;

/// In the upright space of a turn. Boxes whose lines have columns of their own are left out: they may be tables. So are
/// those beside them, unless a title stands above these columns.
std::vector<Rect> vnkPageFindCardTexts(const VNKPage& page, std::uint16_t turn);
