/*
 * Builds a list of matching places, either page by page or from compared lines, and turns a height
 * in one column into the fitting height in the other. Both Set methods replace the list and leave
 * it ascending on both sides, which Find needs for its binary search and its interpolation.
 */
#include "editor/compare/pageanchors.h"

#include <algorithm>
#include <tuple>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "sevo/view/pagecolumn.h"

void PageAnchors::Set(const PageColumn& other, const PageColumn& open) {
  anchors_.clear();
  for (int i = 0; i < std::min(other.count(), open.count()); ++i) {
    // Two anchors for a page, its top and its bottom, let pages of unequal height stretch to fit.
    // Extra pages of the longer document get none.
    anchors_.push_back({{i, i}, {0, 0}});
    anchors_.push_back({{i, i}, {other.points(i).height(), open.points(i).height()}});
  }
}

void PageAnchors::Set(std::span<const VNKAnchor> lines, DKDoc* other, DKDoc* open) {
  DKDoc* const docs[2] = {other, open};
  std::vector<Anchor> all;
  for (const VNKAnchor& line : lines) {
    Anchor anchor{};
    bool there = true;
    for (int side = 0; side < 2; ++side) {
      const DKPage* page = dkDocGetPage(docs[side], line.page[side]);
      there = there && page;
      if (!page) break;
      anchor.page[side] = line.page[side];
      anchor.down[side] = dkPageGetShownHeight(page) - dkPointTransform(line.top[side], dkPageGetMatrix(page)).y;
    }
    if (there) all.push_back(anchor);
  }
  const auto place = [](const Anchor& each, int side) { return std::pair(each.page[side], each.down[side]); };
  std::ranges::sort(all, {}, [&](const Anchor& each) { return std::pair(place(each, 1), place(each, 0)); });
  // The longest row that ascends on the other side too: `ends` has the anchor that ends the best one of each length.
  std::vector<std::size_t> ends, before(all.size(), all.size());
  for (std::size_t i = 0; i < all.size(); ++i) {
    // Equal places may follow each other. With places 5, 1, 2 on the other side, 1 replaces 5 and
    // 2 is appended, so the row kept is 1, 2.
    const auto next =
        std::ranges::upper_bound(ends, place(all[i], 0), {}, [&](std::size_t each) { return place(all[each], 0); });
    if (next != ends.begin()) before[i] = *(next - 1);
    if (next == ends.end())
      ends.push_back(i);
    else
      *next = i;
  }
  anchors_.clear();
  // `all.size()` stands for "no predecessor" and ends the walk, which runs from last to first.
  for (std::size_t i = ends.empty() ? all.size() : ends.back(); i < all.size(); i = before[i])
    anchors_.push_back(all[i]);
  std::ranges::reverse(anchors_);
}

double PageAnchors::Find(int from, double height, const PageColumn& other, const PageColumn& open) const {
  const PageColumn* const columns[2] = {&other, &open};
  // Pages may have gone since they were compared, as when another document comes. The last anchor has the highest ones.
  const auto isThere = [&](int side) { return anchors_.back().page[side] < columns[side]->count(); };
  if (anchors_.empty() || !isThere(0) || !isThere(1)) return height;
  const auto heightOf = [&](const Anchor& each, int side) {
    return columns[side]->page(each.page[side]).top() + each.down[side] * columns[side]->zoom();
  };
  const auto next =
      std::ranges::upper_bound(anchors_, height, {}, [&](const Anchor& each) { return heightOf(each, from); });
  const int to = 1 - from;
  if (next == anchors_.begin()) return heightOf(*next, to) + height - heightOf(*next, from);
  const Anchor& last = *(next - 1);
  const double start = heightOf(last, from), there = heightOf(last, to);
  if (next == anchors_.end()) return there + height - start;
  // `next` lies strictly beyond `height` and `last` does not, so the divisor is above zero.
  // Between 100 and 200 here, and 300 and 500 there, 150 becomes 400.
  return there + (height - start) * (heightOf(*next, to) - there) / (heightOf(*next, from) - start);
}
