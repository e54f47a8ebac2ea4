#include "corvan2/page/sheet/watermarks.h"

#include <algorithm>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/storedgalleys.h"

std::vector<std::uint32_t> vnkPageFindWatermarks(const VNKPage& page, double size) {
  constexpr double kLarge = 3;              // times the size of the text
  constexpr int kCovers = 3;                // lines
  constexpr double kUp = 0.7, kDown = 0.2;  // of their size, that letters take from the baseline
  std::vector<std::uint32_t> large;
  for (std::uint32_t i = 0; i < page.lines.size(); ++i)
    if (page.lines[i].size > kLarge * size && !vnkLineIsOverset(page, page.lines[i])) large.push_back(i);
  if (large.empty()) return large;
  const auto boxOf = [&](const VNKLine& line) {
    return dkRectTransform({line.base + kUp * line.size, line.left, line.base - kDown * line.size, line.right},
                           page.turns[line.turn]);
  };
  std::vector<Point> middles;
  for (const VNKLine& line : page.lines)
    if (!vnkLineIsOverset(page, line)) middles.push_back(rectCentre(boxOf(line)));
  std::ranges::sort(middles, {}, &Point::y);
  std::erase_if(large, [&](std::uint32_t i) {
    const Rect box = boxOf(page.lines[i]);
    int covered = -1;  // its own middle is one of them
    for (auto at = std::ranges::lower_bound(middles, box.bottom, {}, &Point::y);
         at != middles.end() && at->y <= box.top && covered < kCovers; ++at)
      covered += rectHasPoint(box, *at);
    return covered < kCovers;
  });
  return large;
}
