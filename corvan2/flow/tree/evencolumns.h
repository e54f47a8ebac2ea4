// Browsers fill the columns of a text to one height: a line more in one of them may send others through all of them.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "corvan2/flow/state/flowtext.h"

struct VNKEvenColumns {
  struct Line {
    std::uint32_t galley;
    double y;
  };
  std::vector<Line> lines;  ///< where each one comes to
  double higher = 0;        ///< so much longer is the longest column
};

/// `before`, `now`: the lines of a text through columns beside each other, a frame for each. Nothing where those before
/// weren't filled that way.
std::optional<VNKEvenColumns> vnkColumnsFill(const std::vector<VNKFlowMark>& before,
                                             const std::vector<VNKFlowMark>& now);
