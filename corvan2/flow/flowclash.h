// Text must never come to stand on other text, whatever is known of its page.
#pragma once

#include <cstddef>

#include "corvan2/flow/flowrows.h"

/// How many texts would lie on others, at the places that were found, with which they haven't moved there together.
std::size_t vnkFlowCountClashes(const DKTLStory& story, const VNKFlowRoom& room);
