#include "corvan2/flow/columns/flowclash.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/state/flowtext.h"

namespace {

constexpr double kAside = 3;       // points that letters may reach over each other
constexpr double kSign = 0.8;      // of a line's height: the white of a Chinese comma, which others reach into
constexpr double kDeep = 0.35;     // of a line's height: more than lines that stand close
constexpr double kTogether = 0.5;  // points; such texts were moved alike, and stand to each other as they did

struct Standing {
  Rect box;
  const DKPage* home;                 ///< where it belongs; nullptr for a line that was edited
  Point by;                           ///< from there
  const VNKFlowItem* item = nullptr;  ///< none for a line of the story
};

bool clash(const Standing& a, const Standing& b) {
  if (a.home == b.home && pointsNear(a.by, b.by, kTogether)) return false;
  const double across = std::min(a.box.right, b.box.right) - std::max(a.box.left, b.box.left);
  const double deep = std::min(a.box.top, b.box.top) - std::max(a.box.bottom, b.box.bottom);
  const double height = std::min(a.box.height(), b.box.height()), width = std::min(a.box.width(), b.box.width());
  return across > std::max(kAside, std::min(kSign * height, width / 2)) && deep > kDeep * height;
}

// Whether something was written on a line of the story, as on underscores. It goes where that does.
bool isWrittenOn(const VNKColumnFlow& flow, const VNKFlowItem& item) {
  constexpr double kAbove = 0.7, kBelow = 0.2;  // ems from the baseline of that line
  return std::ranges::any_of(flow.before, [&](const VNKFlowMark& line) {
    const double up = item.base - line.y;
    if (!line.text || up > kAbove * line.size || up < -kBelow * line.size) return false;
    const double left = dkRectTransform(line.text->bbox, flow.upright).left;
    return item.box.left > left && item.box.right < left + line.width;
  });
}

std::size_t countClashes(const VNKColumnFlow& flow, std::vector<Standing>& texts) {
  const auto areTogether = [&flow](const Standing& a, const Standing& b) {
    return !a.item != !b.item && isWrittenOn(flow, a.item ? *a.item : *b.item);
  };
  std::size_t count = 0;
  std::ranges::sort(texts, std::greater<>(), [](const Standing& each) { return each.box.top; });
  for (auto upper = texts.begin(); upper != texts.end(); ++upper)
    for (auto lower = upper + 1; lower != texts.end() && lower->box.top > upper->box.bottom; ++lower)
      if (clash(*upper, *lower) && !areTogether(*upper, *lower)) {
        ++count;
        break;
      }
  return count;
}

// What text passes stays, but for what is placed at the foot of a column.
Standing standing(const VNKFlowColumn& column, const VNKFlowItem& item) {
  const Point by{0, item.placed == VNKFlowPlaced::Foot ? column.lift - item.down : 0};
  const Rect& box = item.box;
  return {{box.top + by.y, box.left + by.x, box.bottom + by.y, box.right - item.over + by.x}, item.from, by};
}

// How far edits have moved the lines of the story within their frames, as far as lines are as they were at first.
std::vector<std::optional<double>> findEdited(const DKTLStory& story) {
  std::vector<std::optional<double>> moved(story.lines.size());
  std::unordered_map<std::uint32_t, std::vector<const VNKFlowMark*>> first;
  std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> now;
  for (const VNKFlowMark& mark : story.flow->first) first[mark.galley].push_back(&mark);
  for (std::uint32_t i = 0; i < story.lines.size(); ++i) now[story.lines[i].galley].push_back(i);
  for (const auto& [galley, lines] : now) {
    const std::vector<const VNKFlowMark*>& marks = first[galley];
    const std::size_t known = std::min(lines.size(), marks.size());
    const auto isSame = [&](std::uint32_t number, const VNKFlowMark& mark) {
      const DKTLLine& line = story.lines[number];
      return line.end - line.first == mark.length && std::fabs(line.size - mark.size) < kFlowSame;
    };
    for (std::size_t i = 0; i < known && isSame(lines[i], *marks[i]); ++i)
      moved[lines[i]] = story.lines[lines[i]].y - marks[i]->y;
    for (std::size_t i = 1; i <= known && isSame(lines[lines.size() - i], *marks[marks.size() - i]); ++i)
      moved[lines[lines.size() - i]] = story.lines[lines[lines.size() - i]].y - marks[marks.size() - i]->y;
  }
  return moved;
}

}  // namespace

VNKFlowClashes vnkFlowFindClashes(const DKTLStory& story, const VNKFlowRoom& room) {
  std::unordered_map<const DKPage*, std::vector<Standing>> texts;
  std::unordered_map<const DKPage*, std::size_t> clashes;
  std::unordered_set<const VNKFlowItem*> moving;
  const std::vector<std::optional<double>> edited = findEdited(story);
  for (const auto& [spot, rows] : room.rows) {
    const DKPage* page = story.flow->sheets[spot.sheet].page;
    std::vector<Standing>& there = texts[page];
    for (const VNKFlowRow& row : rows) {
      if (row.item) {
        moving.insert(row.item);
        Rect box = row.box;
        box.right -= row.item->over;
        if (row.text) there.push_back({box, row.item->from, row.by, row.item});
        continue;
      }
      const std::optional<double> by = edited[row.line];
      const DKPage* home = by ? story.galleys[story.lines[row.line].galley].page : nullptr;
      there.push_back({row.box, home, {row.by.x, row.by.y + by.value_or(0)}});
    }
  }
  for (const auto& [number, base] : room.fixed) {
    const DKTLLine& line = story.lines[number];
    const DKPage* page = story.galleys[line.galley].page;
    const Rect box = vnkFlowGetLineBox(base, line.x, line.x + line.width, static_cast<double>(line.size));
    texts[page].push_back({box, page, {0, base - line.y}});
  }
  for (const VNKFlowSheet& sheet : story.flow->sheets)
    for (const VNKFlowColumn& column : sheet.columns)
      for (const VNKFlowItem& item : column.items)
        if (item.text && item.page == sheet.page && !moving.contains(&item))
          texts[sheet.page].push_back(standing(column, item));
  VNKFlowClashes found;
  for (auto& [page, there] : texts) {
    clashes[page] = countClashes(*story.flow, there);
    found.count += clashes[page];
  }
  const auto first = std::ranges::find_if(story.flow->sheets,
                                          [&clashes](const VNKFlowSheet& sheet) { return clashes[sheet.page] > 0; });
  found.first = static_cast<std::size_t>(first - story.flow->sheets.begin());
  return found;
}
