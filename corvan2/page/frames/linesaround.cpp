#include "corvan2/page/frames/linesaround.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/document/dkpage.h"

namespace {

using Extent = VNKSurroundings::Extent;

constexpr double kNarrowest = 12;  // ems of running text; shorter lines are entries of a list

// Lines, and where most of them end.
struct Text {
  explicit Text(std::span<const std::pair<double, double>> lines) {
    std::vector<double> ends;
    for (const auto& [left, right] : lines) ends.push_back(right);
    std::ranges::sort(ends);
    edge = VNKLinesAround::FindSharedEdge(ends);
    for (const auto& [left, right] : lines)
      if (edge && vnkIsSamePlace(right, *edge)) width = std::max(width, right - left);
  }
  std::optional<double> edge;
  double width = 0;  // of the widest line that ends there
};

}  // namespace

VNKLinesAround::VNKLinesAround(const VNKPage& page, const VNKSurroundings& around)
    : byLeft_(around.extents), edge_(findEdge(page, around)) {
  std::erase_if(byLeft_, [sheet = page.page->cropBox.right](const Extent& extent) {
    return static_cast<double>(extent.right) > sheet;  // no line ends there on purpose
  });
  std::ranges::stable_sort(byLeft_, {}, &Extent::left);
  for (const Extent& extent : byLeft_) {
    if (!extent.running) ends_.push_back(static_cast<double>(extent.right));
    first_ = std::min(first_, static_cast<double>(extent.left));
    last_ = std::max(last_, static_cast<double>(extent.right));
  }
  std::ranges::sort(ends_);
  columns_ = findColumns(byLeft_);
}

// Most justified lines begin and end at their edges.
std::vector<VNKLinesAround::Column> VNKLinesAround::findColumns(std::span<const Extent> byLeft) {
  constexpr std::size_t kEnough = 12;  // lines
  std::map<std::pair<long, long>, std::size_t> counts;
  const auto halfPoints = [](float place) { return std::lround(2 * place); };
  for (const Extent& extent : byLeft)
    if (IsRunningText(extent)) ++counts[{halfPoints(extent.left), halfPoints(extent.right)}];
  std::vector<std::pair<std::size_t, Column>> known;
  for (const auto& [edges, count] : counts)
    if (count >= kEnough)
      known.push_back({count, {static_cast<double>(edges.first) / 2, static_cast<double>(edges.second) / 2}});
  std::ranges::stable_sort(known, std::greater<>(), [](const auto& each) { return each.first; });
  std::vector<Column> columns;
  for (const auto& [count, column] : known)
    if (std::ranges::all_of(columns, [&column](const Column& other) { return column.IsBeside(other); }))
      columns.push_back(column);
  return columns;
}

const VNKLinesAround::Column* VNKLinesAround::FindColumn(double left, double right) const {
  const auto found = std::ranges::find_if(
      columns_, [&](const Column& column) { return left > column.left - 1 && right < column.right + 1; });
  return found == columns_.end() ? nullptr : &*found;
}

std::span<const Extent> VNKLinesAround::BeginningAt(double left) const {
  const auto begin = std::ranges::lower_bound(byLeft_, static_cast<float>(left - 2), {}, &Extent::left);
  const auto end = std::ranges::upper_bound(byLeft_, static_cast<float>(left + 2), {}, &Extent::left);
  return {begin, std::max(begin, end)};
}

std::ptrdiff_t VNKLinesAround::CountEndsAt(double right) const {
  const auto isThere = [right](double end) { return vnkIsSamePlace(end, right); };
  const auto begin = std::ranges::lower_bound(ends_, right - 2 * kVNKSamePlace),
             end = std::ranges::upper_bound(ends_, right + 2 * kVNKSamePlace);
  return begin < end ? std::count_if(begin, end, isThere) : 0;
}

std::optional<double> VNKLinesAround::findEdge(const VNKPage& page, const VNKSurroundings& around) {
  std::vector<std::pair<double, double>> lines;
  for (const VNKLine& line : page.lines)
    if (!line.running && vnkPageShowsUpright(page, line.turn) && line.right - line.left > kNarrowest * line.size)
      lines.emplace_back(line.left, line.right - line.hang);
  const Text own(lines);
  lines.clear();
  for (const Extent& extent : around.extents)
    if (IsRunningText(extent)) lines.emplace_back(extent.left, extent.right);
  const Text all(lines);
  // Pages of a book that face each other have the same text at other places.
  return own.edge && all.edge && vnkIsNear(own.width, all.width) ? own.edge : all.edge;
}

bool VNKLinesAround::IsRunningText(const Extent& extent) {
  return extent.right - extent.left > static_cast<float>(kNarrowest) * extent.size;
}

std::optional<double> VNKLinesAround::FindSharedEdge(const std::vector<double>& ends) {
  std::size_t most = std::max<std::size_t>(2, ends.size() / 6);
  std::optional<double> edge;
  for (std::size_t i = 0, end = 0; i < ends.size(); ++i) {
    while (end < ends.size() && vnkIsSamePlace(ends[end], ends[i])) ++end;
    if (end - i <= most) continue;
    most = end - i;
    edge = std::max(ends[i], ends[end - 1]);
  }
  return edge;
}
