// What an edit has done to a frame, for all who ask what goes along with it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <vector>

#include "corvan2/flow/state/flowtext.h"

/// How a frame has grown by the last edit.
struct VNKGrowth {
  std::uint32_t galley;
  std::vector<VNKFlowMark> before;  ///< its lines before that
  double by;
  double edited;  ///< the baseline of the edited line
  double left;    ///< where that begins
  double from;    ///< what stands below this height goes along
};

/// The lines of a frame, as they were at first.
inline std::vector<VNKFlowMark> vnkFlowGetFirst(const VNKColumnFlow& state, std::uint32_t galley) {
  std::vector<VNKFlowMark> lines;
  std::ranges::copy_if(state.first, std::back_inserter(lines),
                       [galley](const VNKFlowMark& line) { return line.galley == galley; });
  return lines;
}
