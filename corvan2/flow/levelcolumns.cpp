#include "corvan2/flow/levelcolumns.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <unordered_set>

#include "dkd/layout/dktlstory.h"

namespace {

// Where they may end at most: above the notes of the page.
double findLowest(const VNKFlowSheet& sheet, const std::vector<std::size_t>& level) {
  double lowest = sheet.foot;
  for (const VNKFlowColumn& column : sheet.columns)
    if (column.box.top < sheet.columns[level.front()].reached) lowest = std::max(lowest, column.box.top);
  return lowest;
}

// Parallel texts stand beside each other paragraph by paragraph, with white below the shorter ones. None goes on in the
// other's column.
bool hasHole(const VNKFlowColumn& column, const VNKColumnFlow& flow) {
  constexpr double kHole = 2.5, kSame = 0.1;  // lines; points between sizes
  struct Line {
    double base, size;  // the second: 0 for a title or a picture
  };
  std::vector<Line> lines;
  for (const VNKFlowItem& item : column.items)
    if (column.Moves(item)) lines.push_back({item.text ? item.base : item.box.top, item.bold ? 0 : item.size});
  for (const VNKFlowMark& line : flow.before)
    if (std::ranges::find(column.galleys, line.galley) != column.galleys.end()) lines.push_back({line.y, line.size});
  std::ranges::sort(lines, std::greater<>(), &Line::base);
  const auto isHole = [&](const Line& above, const Line& below) {
    return below.size > 0 && std::fabs(above.size - below.size) < kSame &&
           above.base - below.base > kHole * flow.leading;
  };
  return std::ranges::adjacent_find(lines, isHole) != lines.end();
}

// The columns of a page where they end at one height, and not for want of room. The last one has what is left, and may
// lack a line for each of the others. Only what stands across all of them, such as a title, may be above them.
std::vector<std::size_t> findLevel(const VNKFlowSheet& sheet, const VNKColumnFlow& flow) {
  constexpr double kApart = 1.2, kRoom = 3;  // lines: between their ends, and below them
  const auto endsAboveAnother = [&sheet](const VNKFlowColumn& column) {
    return std::ranges::any_of(sheet.columns, [&column](const VNKFlowColumn& other) {
      return other.running && other.box.top < column.reached;
    });
  };
  std::vector<std::size_t> level, above;
  for (std::size_t i = 0; i < sheet.columns.size(); ++i)
    if (sheet.columns[i].running) (endsAboveAnother(sheet.columns[i]) ? above : level).push_back(i);
  if (level.size() < 2 || flow.row) return {};
  const auto standsAcross = [&](std::size_t i) {
    const VNKFlowColumn& column = sheet.columns[i];
    return std::ranges::all_of(level,
                               [&](std::size_t other) { return rectOverlapX(column.box, sheet.columns[other].box); });
  };
  if (!std::ranges::all_of(above, standsAcross)) return {};
  const double lowest = findLowest(sheet, level);
  const auto isBeside = [&](std::size_t i) {
    const VNKFlowColumn &column = sheet.columns[i], &first = sheet.columns[level.front()];
    const double lower = (first.reached - column.reached) / flow.leading;
    const double shorter = i == level.back() ? kApart * static_cast<double>(level.size() - 1) : kApart;
    return std::fabs(column.box.top - first.box.top) < flow.leading / 2 &&
           std::fabs(column.box.width() - first.box.width()) < kFlowSameColumn * first.box.width() && lower < kApart &&
           lower > -shorter && column.reached - lowest > kRoom * flow.leading && column.foot < -1e8 &&
           !column.SpeaksAnother(first) && !hasHole(column, flow);
  };
  if (!std::ranges::all_of(level, isBeside)) level.clear();
  return level;
}

// Lets columns end elsewhere while room is looked for, and text neither leave their page nor come back to it.
class Ends {
 public:
  Ends(VNKFlowSheet& sheet, const std::vector<std::size_t>& level) : sheet_(sheet), level_(level) {
    for (const std::size_t i : level) {
      VNKFlowColumn& column = sheet.columns[i];
      before_.emplace_back(column.bottom, column.filled);
      column.filled = true;
    }
    sheet.closed = true;
  }
  ~Ends() {
    for (std::size_t i = 0; i < level_.size(); ++i)
      std::tie(sheet_.columns[level_[i]].bottom, sheet_.columns[level_[i]].filled) = before_[i];
    sheet_.closed = false;
  }
  Ends(const Ends&) = delete;
  Ends& operator=(const Ends&) = delete;

  void Set(double bottom) {
    for (const std::size_t i : level_) sheet_.columns[i].bottom = bottom;
  }

 private:
  VNKFlowSheet& sheet_;
  const std::vector<std::size_t>& level_;
  std::vector<std::pair<double, bool>> before_;
};

// Whether as many lines stand in them as at first.
bool holdsAsMany(const VNKColumnFlow& flow, std::size_t number, const std::vector<std::size_t>& level,
                 const VNKFlowRoom& room) {
  std::ptrdiff_t before = 0, now = 0;
  std::unordered_set<std::uint32_t> galleys;
  for (const std::size_t i : level) {
    const VNKFlowColumn& column = flow.sheets[number].columns[i];
    const auto rows = room.rows.find({number, i});
    if (rows == room.rows.end()) return true;  // text hasn't come there
    const auto isText = [&column](const VNKFlowItem& item) { return item.text && column.Moves(item); };
    before += std::ranges::count_if(column.items, isText);
    now += std::ranges::count_if(rows->second, &VNKFlowRow::text);
    galleys.insert(column.galleys.begin(), column.galleys.end());
  }
  for (const auto& [galley, lines] : flow.lines)
    if (galleys.contains(galley)) before += lines;
  return now == before;
}

// The shortest columns that have room for all of it.
bool makeLevel(DKTLStory& story, std::size_t number, const std::vector<std::size_t>& columns, VNKFlowRoom& room) {
  constexpr int kMostSteps = 8;  // of half a line, for white between paragraphs and for lines that stay together
  VNKFlowSheet& sheet = story.flow->sheets[number];
  Ends ends(sheet, columns);
  ends.Set(findLowest(sheet, columns));
  if (!vnkFlowFindRoom(story, {}, room)) return false;
  const double top = sheet.columns[columns.front()].box.top;
  double height = 0;
  for (const std::size_t i : columns)
    if (const auto rows = room.rows.find({number, i}); rows != room.rows.end() && !rows->second.empty())
      height += top - vnkFlowFindBands(rows->second).back().lowest;
  for (int i = 0; i < kMostSteps; ++i) {
    ends.Set(top - height / static_cast<double>(columns.size()) - i * story.flow->leading / 2);
    if (vnkFlowFindRoom(story, {}, room)) return true;
  }
  return false;
}

}  // namespace

bool vnkFlowFindLevelRoom(DKTLStory& story, const VNKFlowWays& ways, VNKFlowRoom& room) {
  const bool found = vnkFlowFindRoom(story, ways, room);
  const VNKColumnFlow& flow = *story.flow;
  for (std::size_t i = 0; i < flow.sheets.size(); ++i) {
    const std::vector<std::size_t> columns = findLevel(flow.sheets[i], flow);
    if (columns.empty() || (found && holdsAsMany(flow, i, columns, room))) continue;
    return makeLevel(story, i, columns, room) || vnkFlowFindRoom(story, ways, room);
  }
  return found;
}
