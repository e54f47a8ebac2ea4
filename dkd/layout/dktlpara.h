// Properties of a paragraph, and how they are found in what is seen.
#pragma once

#include <cstdint>

enum class DKTLAlign : std::uint8_t { Left, Centre, Right, Justify };

/// In points of the frame's space; indents count from its edges.
struct DKTLParaProps {
  DKTLAlign align = DKTLAlign::Left;
  bool keepLines = false;  ///< program text, verse, addresses: lines end where they end and are never joined
  double start = 0;        ///< indent of all lines but the first
  double first = 0;        ///< indent of the first line, from the frame's edge too
  double end = 0;
  double leading = 0;     ///< from baseline to baseline
  double spaceAfter = 0;  ///< beyond the leading, to the next paragraph
  bool hyphenate = true;
  bool operator==(const DKTLParaProps&) const = default;
};
