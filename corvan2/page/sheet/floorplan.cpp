#include "corvan2/page/sheet/floorplan.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/lines/linefacts.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kNarrowest = 12;  // points that a door is wide; lines below the heads of columns have gaps, too

// Whether two walls in one line end where none of the others goes across.
bool haveDoor(const std::vector<VNKWall>& walls, const std::vector<VNKWall>& others) {
  const auto isFree = [&](double at, double end) {
    return std::ranges::none_of(others, [&](const VNKWall& other) {
      return vnkIsSameWall(other.at, end) && at > other.from - kVNKSameWall && at < other.to + kVNKSameWall;
    });
  };
  return std::ranges::adjacent_find(walls, [&](const VNKWall& before, const VNKWall& wall) {
           return vnkIsSameWall(wall.at, before.at) && wall.from > before.to + kNarrowest &&
                  isFree(before.at, before.to) && isFree(wall.at, wall.from);
         }) != walls.end();
}

}  // namespace

bool vnkPageIsFloorPlan(const VNKPage& page) {
  constexpr double kLeast = 0.5, kWidest = 0.3;  // of the width and height of the page; of its width
  if (page.mainTurn >= page.turns.size()) return false;
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  if (!haveDoor(walls.across, walls.upright) || !haveDoor(walls.upright, walls.across)) return false;
  const auto isLong = [](double least) { return [least](const VNKWall& wall) { return wall.to - wall.from > least; }; };
  const Rect sheet = vnkPageGetSheet(page, page.mainTurn);
  return std::ranges::any_of(walls.across, isLong(kLeast * sheet.width())) &&
         std::ranges::any_of(walls.upright, isLong(kLeast * sheet.height())) &&
         std::ranges::none_of(page.lines, [most = kWidest * sheet.width()](const VNKLine& line) {
           return !line.running && line.right - line.left > most;
         });
}
