#include "corvan2/flow/columns/headedcards.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"

namespace {

constexpr double kThick = 12;  // points that a bar is high at most
constexpr double kWide = 60;   // and wide at least
constexpr double kAsWide = 3;  // points; round ends are drawn in parts
constexpr double kBeyond = 5;  // points that the frame of centred text may reach beyond its card

bool isBar(const VNKFlowItem& item) {
  return !item.text && !item.objects.empty() && item.box.height() < kThick && item.box.width() > kWide;
}

bool isBesideAlike(const Rect& bar, const Rect& other) {
  return vnkIsNear(bar.top, other.top) && vnkIsNear(bar.bottom, other.bottom) &&
         std::fabs(bar.width() - other.width()) < kAsWide &&
         (other.left > bar.right + kVNKNear || other.right < bar.left - kVNKNear);
}

bool isOver(const Rect& bar, const Rect& box) {
  return bar.bottom > box.top - kVNKNear && bar.left < box.left + kVNKNear && bar.right > box.right - kVNKNear;
}

bool overlaps(const Rect& bar, const Rect& box) {
  return box.left < bar.right - kVNKNear && box.right > bar.left + kVNKNear;
}

}  // namespace

std::optional<VNKHeadedCards> vnkFlowFindHeadedCards(const VNKFlowColumn& column, Rect text) {
  rectGrow(text, -kBeyond, 0);
  const VNKFlowItem* head = nullptr;
  for (const VNKFlowItem& item : column.items)
    if (isBar(item) && isOver(item.box, text) && (!head || item.box.bottom < head->box.bottom)) head = &item;
  if (!head) return {};
  VNKHeadedCards row{head->box, {}};
  for (const VNKFlowItem& item : column.items)
    if (isBar(item) && isBesideAlike(head->box, item.box)) row.others.push_back(item.box);
  if (row.others.empty()) return {};

  // The row ends above the next bar, or what is as wide as several cards.
  double next = -HUGE_VAL;
  for (const VNKFlowItem& item : column.items) {
    if (item.box.top > head->box.bottom - kVNKNear) continue;
    const auto under = std::ranges::count_if(row.others, [&](const Rect& bar) { return overlaps(bar, item.box); }) +
                       overlaps(head->box, item.box);
    if (isBar(item) || under > 1) next = std::max(next, item.box.top);
  }
  if (next > text.bottom) return {};
  const auto findEnd = [&](const Rect& bar) {
    double end = HUGE_VAL;
    for (const VNKFlowItem& item : column.items)
      if (item.text && isOver(bar, item.box) && item.box.top > next + kVNKNear) end = std::min(end, item.box.bottom);
    return end;
  };
  const double own = std::min(findEnd(head->box), text.bottom);
  double fullest = HUGE_VAL;
  for (Rect& card : row.others) {
    const double end = findEnd(card);
    if (end == HUGE_VAL) return {};  // lines to write on, or of a table
    fullest = std::min(fullest, end);
  }
  row.white = own - fullest;
  row.own.bottom = std::min(own, fullest);
  for (Rect& card : row.others) card.bottom = row.own.bottom;
  return row;
}
