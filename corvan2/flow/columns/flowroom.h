// Finding room for text that has grown, in its column, the next one, and those of the pages behind it.
#pragma once

#include "corvan2/flow/state/flowrows.h"

/// What text may do to find room.
struct VNKFlowWays {
  double gives = 0;                ///< of the white that is more than between lines, so much goes
  int lower = 0;                   ///< so many lines more than columns had
  bool adds = false;               ///< go on behind the last page of the document
  bool even = false;               ///< let white give though the author's program doesn't stretch it
  std::size_t staying = SIZE_MAX;  ///< the sheet from which on nothing comes back
};

/// Finds places for the lines of a story and for what stands around them. False when there is no room.
bool vnkFlowFindRoom(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room);
