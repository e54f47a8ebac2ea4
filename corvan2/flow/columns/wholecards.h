// Cards, boxes and photos beside or below an edited text keep their shape: what stands on them goes as far as they do,
// and cards in a row go together.
#pragma once

#include <unordered_map>

#include "corvan2/flow/columns/rooms.h"

/// `text`: the edited one at first. `moves`: how far the edit wants each thing of the column to go, but for borders
/// that get longer.
void vnkFlowKeepCardsWhole(const VNKFlowSheet& sheet, const VNKFlowColumn& column, const VNKRooms& rooms,
                           const Rect& text, std::unordered_map<const VNKFlowItem*, double>& moves);
