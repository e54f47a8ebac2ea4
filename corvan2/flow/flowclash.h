// Text must never come to stand on other text, whatever is known of its page.
#pragma once

#include <cstddef>

#include "corvan2/flow/flowrows.h"

struct VNKFlowClashes {
  std::size_t count = 0, first = 0;  ///< the second: the first sheet that has any
};
/// Texts that would lie on others, at the places that were found, with which they haven't moved there together.
VNKFlowClashes vnkFlowFindClashes(const DKTLStory& story, const VNKFlowRoom& room);
