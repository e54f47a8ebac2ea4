#include "corvan2/flow/levelcolumns.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/flow/flowroom.h"
#include "dkd/layout/dktlstory.h"

namespace {

using Columns = std::vector<VNKFlowColumn*>;

// Those at the end of the story, where they end at one height and not for want of room.
Columns findLevel(const DKTLStory& story) {
  constexpr double kApart = 1.2, kRoom = 3;  // lines: between their ends, and below them
  VNKColumnFlow& flow = *story.flow;
  Columns level;
  VNKFlowSheet* sheet = flow.FindSheet(story.galleys[flow.galleys - 1].page);
  if (!sheet || flow.row) return level;
  for (VNKFlowColumn& column : sheet->columns)
    if (column.running && !column.galleys.empty()) level.push_back(&column);
  const auto isBeside = [&](const VNKFlowColumn* column) {
    const VNKFlowColumn& first = *level.front();
    const double lower = first.reached - column->reached;
    return std::fabs(column->box.top - first.box.top) < flow.leading / 2 && column->below.empty() &&
           std::fabs(column->box.width() - first.box.width()) < kFlowSameColumn * first.box.width() &&
           lower < kFlowSpare && lower > -kApart * flow.leading &&
           column->reached - column->floor > kRoom * flow.leading && column->foot < -1e8;
  };
  if (level.size() < 2 || !std::ranges::all_of(level, isBeside)) level.clear();
  return level;
}

template <class Line>
std::ptrdiff_t countLines(const Columns& columns, const std::vector<Line>& lines) {
  return std::ranges::count_if(lines, [&](const Line& line) {
    return std::ranges::any_of(
        columns, [&](const VNKFlowColumn* column) { return std::ranges::count(column->galleys, line.galley) > 0; });
  });
}

// By so much lower than the longest did at first.
void endLower(const Columns& columns, double by) {
  const double end = (*std::ranges::min_element(columns, {}, &VNKFlowColumn::reached))->reached - by;
  for (VNKFlowColumn* column : columns) {
    if (!column->room) column->room = column->bottom;
    column->bottom = end;
    column->filled = true;
  }
}
void endAnywhere(const Columns& columns) {
  for (VNKFlowColumn* column : columns) {
    if (column->room) column->bottom = *std::exchange(column->room, {});
    column->filled = false;
  }
}

}  // namespace

bool vnkFlowLevelColumns(DKTLStory& story, VNKFlowRoom& room) {
  constexpr int kMostMore = 2;  // lines, for white between paragraphs and for lines that stay together
  const Columns columns = findLevel(story);
  if (columns.empty()) return false;
  std::ptrdiff_t others = 0;
  for (const VNKFlowColumn* column : columns) others += std::ranges::count_if(column->items, &VNKFlowItem::text);
  const auto heightOf = [&](std::ptrdiff_t lines) {
    const auto count = std::ssize(columns);
    return (lines + others + count - 1) / count;
  };
  const std::ptrdiff_t before = countLines(columns, story.flow->first), now = countLines(columns, story.lines);
  bool found = false;
  const bool keepsPages = std::exchange(story.keepsPages, true);
  for (int i = 0; i <= kMostMore && now != before && !found; ++i) {
    endLower(columns, static_cast<double>(heightOf(now) - heightOf(before) + i) * story.flow->leading);
    found = vnkFlowFindRoom(story, {}, room);
  }
  story.keepsPages = keepsPages;
  if (!found) endAnywhere(columns);
  return found;
}
