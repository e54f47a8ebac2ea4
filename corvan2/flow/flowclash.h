// Text must never come to stand on other text, whatever is known of its page.
#pragma once

#include "corvan2/flow/flowrows.h"

/// Whether places that were found would lay texts on each other that didn't move there together.
bool vnkFlowHasClash(const DKTLStory& story, const VNKFlowRoom& room);
