// Text must never come to stand on other text, whatever is known of its page.
#pragma once

#include <optional>

#include "corvan2/flow/flowrows.h"

/// The first of the sheets on which places that were found would lay texts on each other that didn't move there
/// together.
std::optional<std::size_t> vnkFlowFindClash(const DKTLStory& story, const VNKFlowRoom& room);
