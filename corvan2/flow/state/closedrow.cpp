/*
 * Tells how much height a row leaves when its last text is deleted: the distance to the nearest
 * other line above or below, or 0 if text remains beside it or that line is too far.
 */
#include "corvan2/flow/state/closedrow.h"

#include <algorithm>

#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "dkd/layout/dktlplace.h"

bool VNKClosingRow::Add(double base) {
  if (base > first_ + kVNKInRow * size_)
    above_ = std::min(above_, base - first_);
  else if (base < last_ - kVNKInRow * size_)
    below_ = std::min(below_, last_ - base);
  else
    return false;
  return true;
}

double VNKClosingRow::GetHeight() const {
  const double height = std::min(above_, below_);
  return height < kFar * size_ ? height : 0;
}

double vnkFlowFindClosed(const DKTLStory& story, const VNKFlowColumn& column) {
  const VNKColumnFlow& flow = *story.flow;
  if (!flow.cells || dkTLStoryEnd(story) > 0 || flow.before.empty()) return 0;
  if (flow.before.front().length <= 1) return flow.closed;  // it was empty before
  VNKClosingRow row(flow.before.front().y, flow.before.back().y, flow.size);
  // `base` is where it stood at first, so `down` is taken off to get where it is now.
  const auto isElsewhere = [&row](const VNKFlowItem& item) { return !item.text || row.Add(item.base - item.down); };
  return std::ranges::all_of(column.items, isElsewhere) ? row.GetHeight() : 0;
}
