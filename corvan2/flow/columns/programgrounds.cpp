/*
 * Cuts the rectangular ground of a listing into one row for each line of text on it, so that the
 * ground can be spread over columns as its lines are, and later puts the pieces together again.
 * Parting has to come first: it notes in each row which heights of the ground that covers. Joining
 * knows the pieces of one ground by their common item, merges them column by column and then
 * settles across all columns which row isn't a copy.
 */
#include "corvan2/flow/columns/programgrounds.h"

#include <algorithm>
#include <ranges>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpathshape.h"

namespace {

constexpr double kApart = 0.1;  // points between parts, which are bands of their own

/// One line, perhaps with its number beside it.
struct Line {
  double top, bottom;
  std::vector<std::size_t> rows;
};

// A box with round corners stays whole.
bool isGround(const VNKFlowRow& row) {
  if (!row.item || row.text || row.item->whole || row.box.height() < kFlowThin || row.item->objects.size() != 1 ||
      (row.kind != VNKBlockKind::Listing && row.kind != VNKBlockKind::Box))
    return false;
  const DKVisual* visual = row.item->objects.front();
  if (visual->kind != DKVisualKind::Path) return false;
  const PathStats stats = pathSegmentStats(static_cast<const DKPathObject*>(visual)->path);
  return stats.rectangles == 1 && !stats.curved();
}

std::vector<Line> findLines(const std::vector<VNKFlowRow>& rows, const Rect& ground) {
  std::vector<std::size_t> order;
  for (std::size_t i = 0; i < rows.size(); ++i)
    if (rows[i].text && rectHasPoint(ground, rectCentre(rows[i].box))) order.push_back(i);
  std::ranges::stable_sort(order, std::greater<>(), [&rows](std::size_t i) { return rows[i].box.top; });
  std::vector<Line> lines;
  for (const std::size_t i : order) {
    const Rect& box = rows[i].box;
    // A row begins a new line only when it lies wholly below the last one: after 95 to 85, a
    // number at 94 to 86 joins that line, and a text at 75 starts the next.
    if (lines.empty() || box.top < lines.back().bottom) lines.push_back({box.top, box.bottom, {}});
    lines.back().bottom = std::min(lines.back().bottom, box.bottom);
    lines.back().rows.push_back(i);
  }
  return lines;
}

}  // namespace

// One for each line, or the ground itself when nothing is written there.
static std::vector<VNKFlowRow> findParts(std::vector<VNKFlowRow>& rows, const VNKFlowRow& ground) {
  const std::vector<Line> lines = findLines(rows, ground.box);
  if (lines.empty()) return {ground};
  std::vector<VNKFlowRow> parts;
  double top = ground.box.top;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const bool last = i + 1 == lines.size();
    // The cut lies midway between two lines: a ground from 100 to 40 with lines at 95 to 85 and 75
    // to 65 is cut at 80.
    const double bottom = last ? ground.box.bottom : (lines[i].bottom + lines[i + 1].top) / 2;
    VNKFlowRow& part = parts.emplace_back(ground);
    part.part = {top - ground.by.y, bottom - ground.by.y};
    part.box.top = top;
    // Only the box is shortened, here to 80.1; the heights in part meet exactly, so joined pieces
    // show no gap.
    part.box.bottom = last ? bottom : bottom + kApart;
    for (const std::size_t row : lines[i].rows) rows[row].begins = i == 0, rows[row].ends = last;
    top = bottom;
  }
  return parts;
}

void vnkFlowPartGrounds(std::vector<VNKFlowRow>& rows) {
  for (std::size_t i = 0; i < rows.size(); ++i) {
    if (!isGround(rows[i])) continue;
    const std::vector<VNKFlowRow> parts = findParts(rows, rows[i]);
    const auto at = rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(i));
    rows.insert(at, parts.begin(), parts.end());
    // Steps over the new parts, which would pass as grounds themselves.
    i += parts.size() - 1;
  }
}

// Those of a ground that are in one column.
static void joinParts(std::vector<VNKFlowRow>& rows) {
  std::vector<VNKFlowRow> joined;
  for (VNKFlowRow& row : rows) {
    // Rows that were never parted stay as they are, even if they share an item.
    const auto known = row.part.IsAll() ? joined.end() : std::ranges::find(joined, row.item, &VNKFlowRow::item);
    if (known == joined.end()) {
      joined.push_back(row);
      continue;
    }
    known->box = rectUnion(known->box, row.box);
    known->part = {std::max(known->part.top, row.part.top), std::min(known->part.bottom, row.part.bottom)};
  }
  rows = std::move(joined);
}

void vnkFlowJoinGrounds(const VNKColumnFlow& state, VNKFlowRoom& room) {
  std::map<const VNKFlowItem*, std::vector<std::pair<const DKPage*, VNKFlowRow*>>> grounds;
  for (auto& [spot, rows] : room.rows) {
    joinParts(rows);
    for (VNKFlowRow& row : rows)
      if (!row.part.IsAll()) grounds[row.item].emplace_back(state.sheets[spot.sheet].page, &row);
  }
  for (auto& [item, parts] : grounds) {
    // A ground left in a single column counts as whole again.
    if (parts.size() == 1) parts.front().second->part = {};
    // The piece on the item's home page is the original, or else the first one found; the others
    // are copies.
    const auto own = std::ranges::find(parts, item->home, [](const auto& part) { return part.first; });
    const VNKFlowRow* first = own == parts.end() ? parts.front().second : own->second;
    for (const auto& [page, row] : parts) row->copied = row != first;
  }
}
