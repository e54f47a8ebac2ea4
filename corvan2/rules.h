// What stands between texts: ruled lines part columns, cells and footnotes, and neither text nor pictures flow through
// each other.
#pragma once

#include <vector>

#include "corvan2/vnkpage.h"

struct VNKObstacles {
  std::vector<Rect> across;    ///< horizontal rules
  std::vector<Rect> upright;   ///< vertical rules
  std::vector<Rect> pictures;  ///< images and drawings
};

/// Those of a page, in one of its upright spaces.
VNKObstacles vnkPageFindObstacles(const VNKPage& page, std::uint16_t turn);
