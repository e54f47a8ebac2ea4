// Text must never come to stand on other text, whatever is known of its page.
#pragma once

#include <cstddef>

#include "corvan2/flow/state/flowrows.h"

struct VNKFlowClashes {
  std::size_t count = 0;  ///< texts that would lie on others
  std::size_t first = 0;  ///< sheet that has any
};
/// At the places that were found. Texts that have moved there together stand to each other as they did.
VNKFlowClashes vnkFlowFindClashes(const DKTLStory& story, const VNKFlowRoom& room);
