/*
 * Finds rows of bars that are alike and adds a room below each bar, all of a row with the same
 * lower end. Each pass takes one row out of the list, and a bar without a partner gives no room.
 * The rooms point to the column and its items, so these must stay where they are.
 */
#include "corvan2/flow/state/headedcards.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"

namespace {

constexpr double kThick = 12;  // points that a bar is high at most
constexpr double kWide = 60;   // and wide at least
constexpr double kAsWide = 3;  // points; round ends are drawn in parts

bool isBar(const VNKFlowItem& item) {
  return !item.text && !item.objects.empty() && item.box.height() < kThick && item.box.width() > kWide;
}

bool isBesideAlike(const Rect& bar, const Rect& other) {
  return vnkIsNear(bar.top, other.top) && vnkIsNear(bar.bottom, other.bottom) &&
         std::fabs(bar.width() - other.width()) < kAsWide &&
         (other.left > bar.right + kVNKNear || other.right < bar.left - kVNKNear);
}

}  // namespace

void vnkFlowAddHeadedCards(const VNKFlowColumn& column, std::vector<VNKPageRoom>& rooms) {
  std::vector<const VNKFlowItem*> bars;
  for (const VNKFlowItem& item : column.items)
    if (isBar(item)) bars.push_back(&item);
  while (!bars.empty()) {
    const Rect first = bars.front()->box;
    // The front bar isn't beside itself, so it is let in by name: each pass removes at least one
    // bar, and the loop ends.
    const auto others = std::stable_partition(bars.begin(), bars.end(), [&](const VNKFlowItem* bar) {
      return bar == bars.front() || isBesideAlike(first, bar->box);
    });
    const std::vector<const VNKFlowItem*> row(bars.begin(), others);
    bars.erase(bars.begin(), others);
    if (row.size() < 2) continue;
    // The row ends above the next bar, or what is as wide as several cards.
    double next = -HUGE_VAL;
    for (const VNKFlowItem& item : column.items) {
      if (item.box.top > first.bottom - kVNKNear || item.box.top <= next) continue;
      const auto isUnder = [&item](const VNKFlowItem* bar) {
        return item.box.left < bar->box.right - kVNKNear && item.box.right > bar->box.left + kVNKNear;
      };
      // With bars from 0 to 100 and 120 to 220, a line from 0 to 220 is under both and ends the
      // row; a text from 0 to 90 is under one.
      if (isBar(item) || std::ranges::count_if(row, isUnder) > 1) next = item.box.top;
    }
    for (const VNKFlowItem* bar : row)
      rooms.push_back({VNKRoomKind::Headed, &column, {bar->box.bottom, bar->box.left, next, bar->box.right}, {bar}});
  }
}
