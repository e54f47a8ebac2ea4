/*
 * Cuts lists of code ranges until none overlap, and finds the range that holds a code.
 * MakeDisjoint has to run after each change of `all`, because it also refills `near_`, whose
 * numbers point into that list. Find asks this table first and falls back to a binary search,
 * which needs the same sorted order.
 */
#include "dkd/font/dkspans.h"

#include <algorithm>
#include <queue>

namespace {

// A sweep over all places where a span begins or ends keeps the spans that are open there, the preferred one on top.
void makeDisjoint(std::vector<DKSpan>& spans, bool lastWins) {
  // Also true when b lies before a, so a list without such neighbours is both sorted and free of
  // overlaps.
  const auto meet = [](const DKSpan& a, const DKSpan& b) { return b.low <= a.high; };
  if (std::ranges::adjacent_find(spans, meet) == spans.end()) return;  // as in most files
  std::vector<std::size_t> order(spans.size());
  for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t a, std::size_t b) { return spans[a].low < spans[b].low; });
  const bool disjoint = std::ranges::adjacent_find(order, [&](std::size_t a, std::size_t b) {
                          return meet(spans[a], spans[b]);
                        }) == order.end();
  if (disjoint) {  // they only stood in several sorted lists
    std::vector<DKSpan> sorted;
    sorted.reserve(spans.size());
    for (const std::size_t i : order) sorted.push_back(spans[i]);
    spans = std::move(sorted);
    return;
  }
  std::vector<std::uint64_t> borders;
  for (const DKSpan& span : spans) borders.insert(borders.end(), {span.low, span.high + 1});
  std::sort(borders.begin(), borders.end());
  borders.erase(std::unique(borders.begin(), borders.end()), borders.end());

  const auto after = [lastWins](std::size_t a, std::size_t b) { return lastWins ? a < b : a > b; };
  std::priority_queue<std::size_t, std::vector<std::size_t>, decltype(after)> open(after);
  std::vector<DKSpan> result;
  std::size_t last = spans.size();  // whose piece the result ends with
  auto next = order.begin();
  for (std::size_t i = 0; i + 1 < borders.size(); ++i) {
    // With 1..10 and then 4..6, the borders are 1, 4, 7 and 11. If the last wins, this gives 1..3,
    // 4..6 and 7..10; if the first wins, its three pieces join to 1..10 again.
    for (; next != order.end() && spans[*next].low == borders[i]; ++next) open.push(*next);
    while (!open.empty() && spans[open.top()].high < borders[i]) open.pop();
    if (open.empty()) continue;
    // `start` stays that of the whole span, so the values still count right in a piece whose first
    // codes were cut off.
    const DKSpan& span = spans[open.top()];
    if (last == open.top() && result.back().high + 1 == borders[i])
      result.back().high = borders[i + 1] - 1;
    else
      result.push_back({borders[i], borders[i + 1] - 1, span.start, span.value});
    last = open.top();
  }
  spans = std::move(result);
}

}  // namespace

void DKSpans::MakeDisjoint(bool lastWins) {
  constexpr std::size_t kFew = 4, kMost = 0xFFFF;
  makeDisjoint(all, lastWins);
  near_.clear();
  if (all.size() < kFew) return;
  for (std::size_t i = 0; i < std::min(all.size(), kMost); ++i) {
    const std::uint64_t first = all[i].low - all.front().low, last = all[i].high - all.front().low;
    if (last > kMost) return;
    // Codes between spans get 0. A list that begins with 32..34 and 40..41 gives three times 1,
    // five times 0 and twice 2.
    near_.resize(first);
    near_.resize(last + 1, static_cast<std::uint16_t>(i + 1));
  }
}

const DKSpan* DKSpans::Find(std::uint64_t code) const {
  if (const std::uint64_t place = all.empty() ? 0 : code - all.front().low; place < near_.size())
    return near_[place] ? &all[near_[place] - 1U] : nullptr;
  const auto after = std::upper_bound(all.begin(), all.end(), code,
                                      [](std::uint64_t wanted, const DKSpan& span) { return wanted < span.low; });
  return after != all.begin() && code <= (after - 1)->high ? &*(after - 1) : nullptr;
}
