#include "corvan2/flow/flowclash.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

namespace {

constexpr double kAside = 3;       // points that letters may reach over each other
constexpr double kSign = 0.8;      // of a line's height: the white of a Chinese comma, which others reach into
constexpr double kDeep = 0.35;     // of a line's height: more than lines that stand close
constexpr double kTogether = 0.5;  // points; such texts were moved alike, and stand to each other as they did

struct Standing {
  Rect box;
  const DKPage* home;  ///< where it belongs; nullptr for a line that was broken anew
  Point by;            ///< from there
};

bool clash(const Standing& a, const Standing& b) {
  if (a.home == b.home && pointsNear(a.by, b.by, kTogether)) return false;
  const double across = std::min(a.box.right, b.box.right) - std::max(a.box.left, b.box.left);
  const double deep = std::min(a.box.top, b.box.top) - std::max(a.box.bottom, b.box.bottom);
  const double height = std::min(a.box.height(), b.box.height()), width = std::min(a.box.width(), b.box.width());
  return across > std::max(kAside, std::min(kSign * height, width / 2)) && deep > kDeep * height;
}

bool haveClash(std::vector<Standing>& texts) {
  std::ranges::sort(texts, std::greater<>(), [](const Standing& each) { return each.box.top; });
  for (auto upper = texts.begin(); upper != texts.end(); ++upper)
    for (auto lower = upper + 1; lower != texts.end() && lower->box.top > upper->box.bottom; ++lower)
      if (clash(*upper, *lower)) return true;
  return false;
}

// What text passes stays, but for what is placed at the foot of a column.
Standing standing(const VNKFlowColumn& column, const VNKFlowItem& item) {
  const Point by = item.followed                        ? item.followed->by
                   : item.placed == VNKFlowPlaced::Foot ? Point{0, column.lift - item.down}
                                                        : Point{};
  const Rect& box = item.box;
  return {{box.top + by.y, box.left + by.x, box.bottom + by.y, box.right + by.x}, item.from, by};
}

}  // namespace

bool vnkFlowHasClash(const DKTLStory& story, const VNKFlowRoom& room) {
  std::unordered_map<const DKPage*, std::vector<Standing>> texts;
  std::unordered_set<const VNKFlowItem*> moving;
  for (const auto& [spot, rows] : room.rows) {
    std::vector<Standing>& there = texts[story.flow->sheets[spot.sheet].page];
    for (const VNKFlowRow& row : rows) {
      if (row.item) moving.insert(row.item);
      const DKPage* home = row.item ? row.item->from : story.galleys[story.lines[row.line].galley].page;
      if (row.text) there.push_back({row.box, row.anew ? nullptr : home, row.by});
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
        if (item.text && (item.followed || item.page == sheet.page) && !moving.contains(&item))
          texts[item.followed ? item.followed->page : sheet.page].push_back(standing(column, item));
  return std::ranges::any_of(texts, [](auto& page) { return haveClash(page.second); });
}
