// Text that gets shorter leaves white at the foot of its column. There stands again what the author's program would
// have put there: the first lines of the next column, or what else begins it.
#pragma once

#include "corvan2/flow/state/flowrows.h"

/// A column and what stands in it now.
struct VNKFlowFilled {
  const VNKFlowColumn& column;
  const std::vector<VNKFlowRow>& rows;
};

/// What comes back to the foot of a column from the head of the next one.
struct VNKFlowBack {
  std::size_t bands = 0;  ///< so many of its first ones
  double up = 0;          ///< by so much, to stand below the text
};

/// How much white the file has at the foot of a column. What would have had room in it was kept away from there.
inline double vnkFlowGetWhite(const VNKFlowColumn& column) {
  return column.filled ? 0 : column.reached - column.bottom;
}

/// `head`: what stood first in a column that is empty now. `known`: where it is seen how far things stand apart.
/// `spare`: so much below the foot of the column there is room, too.
VNKFlowBack vnkFlowFindBack(const DKTLStory& story, const VNKFlowFilled& column, const VNKFlowBand* head,
                            const VNKFlowFilled& next, const std::vector<VNKFlowFilled>& known, double spare);

/// How far a band goes up to stand where another one stood, at the head of its column.
double vnkFlowGetWay(const VNKFlowBand& band, const VNKFlowBand& head);
