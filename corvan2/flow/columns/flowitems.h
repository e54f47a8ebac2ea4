// Brings what stands around a text to its place, perhaps on another page. There copies stand for its objects, which
// stay where they were, unseen.
#pragma once

#include <unordered_map>
#include <unordered_set>

#include "corvan2/flow/state/flowrows.h"

/// What other stories have to know of it.
struct VNKFlowSteps {
  std::unordered_map<const DKVisual*, Point> moved;  ///< on their pages, by so much
  std::unordered_set<const DKVisual*> gone;          ///< from their pages, or back
  std::unordered_set<DKPage*> reached;               ///< by those
};

/// To where room was found.
VNKFlowSteps vnkFlowMoveItems(DKTLStory& story, const VNKFlowRoom& room);
/// To where all of it was at first.
VNKFlowSteps vnkFlowMoveItemsBack(DKTLStory& story);
