#include "corvan2/flow/columns/flowapart.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "corvan2/flow/state/flowstate.h"

// Below small print the white of a title's lines would be much.
double vnkFlowGetShareOfLine(const VNKColumnFlow& flow, const VNKFlowBand& above) {
  return above.size > 0 ? std::min(above.size / flow.size, 1.0) : 1;
}

// When text gets shorter, what comes up from below it stops under pictures and notes beside the text, as the page had
// it or at the white between lines.
bool vnkFlowHoldBelow(const VNKColumnFlow& flow, std::vector<VNKFlowRow>& rows, const VNKFlowColumn& column) {
  constexpr double kLeast = 0.5;  // ems; the lines of a large title may leave none
  if (flow.row) return false;
  struct Held {
    const VNKFlowItem* item;
    double by;
  };
  std::vector<Held> held;
  std::unordered_set<const VNKFlowItem*> own;  // others have come from another column
  for (const VNKFlowItem& item : column.items) own.insert(&item);
  // Up with the text above it, or back to another column.
  const auto isOnItsWay = [&](const VNKFlowItem& item) {
    if (!column.Moves(item)) return false;
    const auto row = std::ranges::find(rows, &item, &VNKFlowRow::item);
    return std::fabs(item.down) > kFlowSame || row == rows.end() || row->by.y > kFlowSame;
  };
  for (const VNKFlowRow& row : rows) {
    if (!own.contains(row.item) || row.by.y < kFlowSame) continue;
    for (const VNKFlowItem& other : column.items) {
      const double white = other.box.bottom - row.item->box.top;
      if (isOnItsWay(other) || white < -kFlowSpare || !rectOverlapX(other.box, row.box)) continue;
      const double usual = std::max(flow.WhiteBetweenLines(), kLeast * row.size);
      const double over = row.box.top + std::min(white, usual) - other.box.bottom + other.longer.all();
      if (over > kFlowSame) held.push_back({row.item, std::min(over, row.by.y)});
    }
  }
  // Text beside a caption isn't torn where that is held: all of its frame goes up.
  const auto goesOnBeside = [&column](const VNKFlowItem& item, const VNKFlowItem& caption) {
    return item.text && !rectOverlapX(item.box, caption.box) &&
           std::ranges::any_of(column.items, [&](const VNKFlowItem& above) {
             return above.text && above.IsInFrameOf(item) && above.box.bottom > rectCentre(caption.box).y;
           });
  };
  for (VNKFlowRow& row : rows) {
    double down = 0;
    if (own.contains(row.item) && row.by.y > kFlowSame)
      for (const auto& [item, by] : held)
        if (rectCentre(item->box).y > row.item->box.bottom && !goesOnBeside(*row.item, *item))
          down = std::max(down, std::min(by, row.by.y));
    row.Move(0, -down);
    row.up -= down;
  }
  return !held.empty();
}

double vnkFlowFindLowestMoved(const std::vector<VNKFlowRow>& rows, const std::vector<VNKFlowBand>& bands) {
  const auto isHome = [&rows](std::size_t row) { return rows[row].item && std::fabs(rows[row].by.y) < kFlowSame; };
  double lowest = HUGE_VAL;
  for (const VNKFlowBand& band : bands)
    if (!band.drawn || !std::ranges::all_of(band.rows, isHome)) lowest = std::min(lowest, band.lowest);
  return lowest;
}
