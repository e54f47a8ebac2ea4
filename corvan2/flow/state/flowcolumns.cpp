/*
 * Finds the column of a page that a place belongs to, keeps how far parts of an item have been
 * stretched down, and tells whether lines begin at scattered places. Both searches use
 * findColumnAt, which takes the nearest column in height and, of equally near ones, the narrower.
 */
#include "corvan2/flow/state/flowcolumns.h"

#include <algorithm>
#include <cmath>

static VNKFlowColumn* findColumnAt(VNKFlowSheet& sheet, const Point& place, bool notes, const VNKFlowColumn* seen) {
  constexpr double kBeside = 3;  // points
  VNKFlowColumn* nearest = nullptr;
  double least = 1e9;
  for (VNKFlowColumn& column : sheet.columns) {
    if ((column.notes && !notes) || (seen && column.box.top < seen->box.bottom + kFlowSpare)) continue;
    if (place.x < column.box.left - kBeside || place.x > column.box.right + kBeside) continue;
    const double off = std::max({column.box.bottom - place.y, place.y - column.box.top, 0.0});
    const bool closer = off < least || (off == least && column.box.width() < nearest->box.width());
    if (closer) least = off, nearest = &column;
  }
  return nearest;
}

void VNKFlowLonger::Add(double at, double by) {
  // Steps go from the top down, and bring `at` back to its height at first: after 20 at 500, a new
  // step at 470 is kept at 490.
  for (const auto& [from, step] : steps_)
    if (at + step <= from) at += step;
  steps_[at] += by;
  all_ += by;
  if (std::fabs(all_) < kFlowSame) Clear();
}

bool VNKFlowColumn::HasLooseNotes() const {
  return !ownNotes && lift == 0 && std::ranges::none_of(items, [](const VNKFlowItem& item) {
    return item.placed == VNKFlowPlaced::Foot && !item.text && item.box.height() > kFlowThin;
  });
}

VNKFlowColumn* vnkFlowColumnAt(VNKFlowSheet& sheet, const Point& place) {
  return findColumnAt(sheet, place, true, nullptr);
}

VNKFlowColumn* vnkFlowHomeAt(VNKFlowSheet& sheet, const Point& place, const VNKFlowColumn* seen) {
  VNKFlowColumn* column = findColumnAt(sheet, place, false, seen);
  return column || !seen ? column : findColumnAt(sheet, place, false, nullptr);
}

bool vnkFlowBeginAnywhere(const std::vector<VNKFlowEdge>& begins) {
  constexpr double kOne = 0.4, kTwo = 0.5;  // of all lines
  constexpr std::size_t kShort = 4;         // lines, each of which is a large part of them
  if (begins.empty()) return false;
  const double first = begins.front().share, second = begins.size() > 1 ? begins[1].share : 0;
  // Shares of 0.3, 0.25, 0.25 and 0.2 pass by the second way: four edges, none of which stands
  // out.
  return first < kOne && (first + second < kTwo || (begins.size() <= kShort && first < 2 * begins.back().share));
}
