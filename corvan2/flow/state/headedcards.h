// Cards without a frame: texts beside each other, each below a bar of its own, as on pages that present people.
#pragma once

#include <vector>

#include "corvan2/flow/state/flowcolumns.h"

/// Adds those of a column to the rooms of its page. Each reaches from its bar down to what ends the row.
void vnkFlowAddHeadedCards(const VNKFlowColumn& column, std::vector<VNKPageRoom>& rooms);
