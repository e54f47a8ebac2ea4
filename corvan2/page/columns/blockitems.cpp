#include "corvan2/page/columns/blockitems.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkcolourlike.h"

void vnkFitWhiteGrounds(std::span<VNKBlockItem> items) {
  constexpr double kTouches = 1;  // points
  for (std::size_t i = 0; i < items.size(); ++i) {
    VNKBlockItem& ground = items[i];
    const auto* path = ground.visual && ground.visual->kind == DKVisualKind::Path
                           ? static_cast<const DKPathObject*>(ground.visual)
                           : nullptr;
    if (!path || !path->fill || path->stroke || ground.box.height() < kVNKRuleThin ||
        !dkColourIsWhite(path->gstate->fill))
      continue;
    std::optional<Rect> drawn;
    for (std::size_t on = i + 1; on < items.size() && rectInsideTol(items[on].box, ground.box, kTouches); ++on)
      drawn = drawn ? rectUnion(*drawn, items[on].box) : items[on].box;
    if (drawn) ground.box = *drawn;
  }
}

void vnkJoinTitles(std::span<VNKBlockItem> items, const std::vector<std::size_t>& order) {
  constexpr double kLarger = 1.1;   // times the text below
  std::vector<double> lowest{1e9};  // of all that stands before each place in the order
  for (const std::size_t i : order) lowest.push_back(std::min(lowest.back(), items[i].box.bottom));
  for (std::size_t i = order.size(); i-- > 1;) {
    const VNKBlockItem& below = items[order[i]];
    VNKBlockItem& title = items[order[i - 1]];
    if (below.line < 0 || title.line < 0 || below.first == below.last || title.first < title.last ||
        title.size < kLarger * below.size)
      continue;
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
    for (; item.last > item.first && std::ranges::any_of(order, isUnder); --item.last) item.tooWide = true;
    if (item.tooWide) found.push_back(&item);
  }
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

void vnkPlaceInColumns(VNKBlockItem& item, std::span<const VNKColumnRange> columns) {
  const double middle = rectCentre(item.box).x;
  double nearest = HUGE_VAL;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const double off = std::max({columns[i].left - middle, middle - columns[i].right, 0.0});
    if (off < nearest) nearest = off, item.first = item.last = i;
  }
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (!columns[i].Overlaps(item.box.left, item.box.right, kVNKCrosses)) continue;
    item.first = std::min(item.first, i);
    item.last = std::max(item.last, i);
  }
}
