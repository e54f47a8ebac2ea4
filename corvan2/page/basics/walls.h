// The drawn lines of a page as walls between cells.
#pragma once

#include <cstdint>
#include <vector>

struct VNKPage;

/// Horizontal and upright lines of a page, in one of its upright spaces.
struct VNKWall {
  double at, from, to;  ///< along the other axis
};
struct VNKWalls {
  std::vector<VNKWall> across, upright;
};
/// None where there are too many. `withSeams`: gets the same with the seams where grounds of one colour touch, if there
/// are any. Nobody sees these, but they may part cells where nothing else does.
VNKWalls vnkPageFindWalls(const VNKPage& page, std::uint16_t turn, VNKWalls* withSeams = nullptr);
