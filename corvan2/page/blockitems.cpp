/*
 * Changes the range from `first` to `last`, both included, that lines and rules take up: a larger
 * line gets the range of the text it heads, and a line that runs into another one gives up places
 * at its end.
 */
#include "corvan2/page/blockitems.h"

#include <algorithm>

#include "corvan2/page/rules.h"

void vnkJoinTitles(std::span<VNKBlockItem> items, const std::vector<std::size_t>& order) {
  constexpr double kLarger = 1.1;   // times the text below
  std::vector<double> lowest{1e9};  // of all that stands before each place in the order
  for (const std::size_t i : order) lowest.push_back(std::min(lowest.back(), items[i].box.bottom));
  // Backwards, so that a title that has just got a wide range can hand it on to a title above it.
  for (std::size_t i = order.size(); i-- > 1;) {
    const VNKBlockItem& below = items[order[i]];
    VNKBlockItem& title = items[order[i - 1]];
    if (below.line < 0 || title.line < 0 || below.first == below.last || title.first < title.last ||
        title.size < kLarger * below.size)
      continue;
    // With 18 points of white above and 10 below it joins; with equal white it doesn't. Nothing
    // stands above the first in the order, so 1e9 lets it pass.
    if (lowest[i - 1] - title.box.top <= title.box.bottom - below.box.top) continue;
    title.first = below.first;
    title.last = below.last;
  }
}

void vnkFindTooWide(std::span<VNKBlockItem> items, const std::vector<std::size_t>& order) {
  constexpr double kDeep = 1;       // points that letters reach over each other
  constexpr double kNearBar = 0.4;  // ems
  std::vector<const VNKBlockItem*> found;
  for (const std::size_t i : order) {
    VNKBlockItem& item = items[i];
    if (item.line < 0) continue;
    const auto isUnder = [&](std::size_t at) {
      const VNKBlockItem& other = items[at];
      return other.line >= 0 && other.first == item.last && other.last == item.last &&
             std::min(item.box.right, other.box.right) - std::max(item.box.left, other.box.left) > kVNKCrosses &&
             std::min(item.box.top, other.box.top) - std::max(item.box.bottom, other.box.bottom) > kDeep;
    };
    // A range 0 to 2 over a line in 2 alone becomes 0 to 1, then is tested against 1; it ends at
    // `first` at the latest.
    for (; item.last > item.first && std::ranges::any_of(order, isUnder); --item.last) item.tooWide = true;
    if (item.tooWide) found.push_back(&item);
  }
  // Needs a pass of its own: bars take over `last` from formulas, which must be final by then.
  for (const std::size_t i : order) {
    VNKBlockItem& bar = items[i];
    if (bar.line >= 0 || bar.first == bar.last || !vnkIsRule(bar.box)) continue;
    for (const VNKBlockItem* formula : found) {
      Rect near = formula->box;
      rectGrow(near, kVNKCrosses, kNearBar * formula->size);
      if (rectInside(bar.box, near)) bar.last = formula->last, bar.tooWide = true;
    }
  }
}
