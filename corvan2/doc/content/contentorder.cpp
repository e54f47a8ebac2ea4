#include "corvan2/doc/content/contentorder.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"

void VNKItemOrder::sortBy(Places order) {
  std::ranges::sort(order);
  if (std::ranges::is_sorted(order, {}, [](const auto& each) { return each.second; })) return;
  std::vector<DItem> items;
  std::vector<Point> starts;
  for (const auto& [at, item] : order) {
    items.push_back(std::move(items_[item]));
    starts.push_back(starts_[item]);
  }
  std::ranges::move(items, items_.begin() + static_cast<std::ptrdiff_t>(before_));
  std::ranges::copy(starts, starts_.begin() + static_cast<std::ptrdiff_t>(before_));
}

void VNKItemOrder::ByAreas(const std::vector<Rect>& areas) {
  Places order;
  std::size_t area = 0;
  for (std::size_t i = before_; i < items_.size(); ++i) {
    const Point start = startOf(i);
    const auto found = std::ranges::find_if(areas, [&](const Rect& box) { return rectHasPoint(box, start); });
    if (found != areas.end()) area = static_cast<std::size_t>(found - areas.begin());
    order.emplace_back(area, i);
  }
  sortBy(std::move(order));
}

void VNKItemOrder::ByNumbers(const std::vector<std::pair<int, Rect>>& areas) {
  Places order, numbered;
  std::vector<std::size_t> places;
  for (std::size_t i = before_; i < items_.size(); ++i) {
    const Point start = startOf(i);
    const auto area = std::ranges::find_if(areas, [&](const auto& each) { return rectHasPoint(each.second, start); });
    if (area != areas.end()) {
      places.push_back(order.size());
      numbered.emplace_back(static_cast<std::size_t>(area->first), i);
    }
    order.emplace_back(order.size(), i);
  }
  std::ranges::sort(numbered);
  for (std::size_t i = 0; i < places.size(); ++i) order[places[i]].second = numbered[i].second;
  sortBy(std::move(order));
}

void VNKItemOrder::ByHeight() {
  Places order;
  for (std::size_t i = before_; i < items_.size(); ++i) order.emplace_back(0, i);
  const auto placeOf = [this](const auto& each) { return startOf(each.second); };
  std::ranges::stable_sort(order, std::greater(), [&](const auto& each) { return placeOf(each).y; });
  for (auto line = order.begin(); line != order.end();) {
    const double base = placeOf(*line).y;
    const auto end =
        std::find_if(line, order.end(), [&](const auto& each) { return placeOf(each).y < base - kVNKNear; });
    std::stable_sort(line, end, [&](const auto& a, const auto& b) { return placeOf(a).x < placeOf(b).x; });
    line = end;
  }
  for (std::size_t i = 0; i < order.size(); ++i) order[i].first = i;
  sortBy(std::move(order));
}

void VNKItemOrder::ByColumns() {
  const auto isBelow = [](const Rect& a, const Rect& b) {
    const double x = rectCentre(a).x, other = rectCentre(b).x;
    return x > b.left && x < b.right && other > a.left && other < a.right;
  };
  std::vector<Rect> columns;
  std::vector<std::size_t> columnOf;
  for (std::size_t i = before_; i < items_.size(); ++i) {
    const Rect& box = items_[i].box;
    const auto found = std::ranges::find_if(columns, [&](const Rect& each) { return isBelow(each, box); });
    columnOf.push_back(static_cast<std::size_t>(found - columns.begin()));
    if (found == columns.end()) columns.push_back(box);
  }
  Places order;
  for (std::size_t i = before_; i < items_.size(); ++i) {
    const double left = columns[columnOf[i - before_]].left;
    order.emplace_back(std::ranges::count_if(columns, [&](const Rect& each) { return each.left < left; }), i);
  }
  sortBy(std::move(order));
}

void VNKItemOrder::ByArticles(const std::vector<std::vector<Rect>>& articles) {
  std::vector<std::vector<std::size_t>> texts;
  std::vector<bool> taken(items_.size());
  for (const std::vector<Rect>& areas : articles) {
    std::vector<std::size_t>& own = texts.emplace_back();
    for (const Rect& area : areas) {
      for (std::size_t i = before_; i < items_.size(); ++i) {
        if (taken[i] || !rectHasPoint(area, rectCentre(items_[i].box))) continue;
        taken[i] = true;
        own.push_back(i);
      }
    }
  }
  Places order;
  for (std::size_t i = before_; i < items_.size(); ++i) {
    if (!taken[i]) order.emplace_back(order.size(), i);
    for (const std::vector<std::size_t>& own : texts) {
      if (own.empty() || own.front() != i) continue;
      for (const std::size_t text : own) order.emplace_back(order.size(), text);
    }
  }
  sortBy(std::move(order));
}

void VNKItemOrder::ByDrawing(DKPage* page) {
  constexpr std::size_t kNever = ~std::size_t{0};
  Places order;
  for (std::size_t i = before_; i < items_.size(); ++i) order.emplace_back(kNever, i);
  const DKGroup* root = dkPageGetContent(page)->root;
  std::size_t number = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark || each->hidden) continue;
    const Point middle = rectCentre(dkRectTransform(each->bbox, shown_));
    ++number;
    for (auto& [place, item] : order)
      if (place == kNever && rectHasPoint(items_[item].box, middle)) place = number;
  }
  sortBy(std::move(order));
}
