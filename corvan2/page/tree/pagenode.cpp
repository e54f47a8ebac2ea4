/*
 * Finds the place of a node in its parent, and cuts lists of elements to their common beginning.
 */
#include "corvan2/page/tree/pagenode.h"

#include <algorithm>

std::size_t VNKNode::PlaceInUp() const {
  const auto own = [this](const std::unique_ptr<VNKNode>& kid) { return kid.get() == this; };
  return static_cast<std::size_t>(std::ranges::find_if(up->kids, own) - up->kids.begin());
}

void vnkElementsMeet(std::vector<const DKDict*>& elements, const std::vector<const DKDict*>& others) {
  if (elements.empty()) elements = others;
  if (others.empty()) return;
  // The lists a, b, c and a, b, d leave a, b.
  const auto end = std::ranges::mismatch(elements, others).in1;
  elements.erase(end, elements.end());
}
