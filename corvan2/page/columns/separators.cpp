/*
 * Picks the upright lines that stand between columns of text. Lines that are short, reach into a
 * column, lie in a grid or belong to a box are dropped first. Of the rest, those count that have a
 * line with the same ends between the first and the last column, and one to the right of all
 * columns adds another to the caller's list.
 */
#include "corvan2/page/columns/separators.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/columnranges.h"

namespace {

constexpr double kShortest = 8;  // ems

bool isNear(double a, double b) {
  return std::abs(a - b) < kVNKRuleThin;
}

// Its other lines begin or end there.
bool isSideOfBox(const Rect& upright, const std::vector<Rect>& drawn) {
  return std::ranges::any_of(drawn, [&upright](const Rect& box) {
    return box.height() < kVNKRuleThin && box.width() > kVNKRuleThin &&
           (isNear(box.left, upright.left) || isNear(box.right, upright.right)) &&
           (isNear(box.top, upright.top) || isNear(box.bottom, upright.bottom));
  });
}

}  // namespace

std::vector<VNKUpright> vnkPageFindSeparators(const VNKPage& page, const std::vector<Rect>& drawn, double size,
                                              std::vector<VNKColumnRange>& columns) {
  if (columns.size() < 2) return {};
  std::vector<VNKUpright> lines = vnkJoinUpright(drawn, kVNKRuleThin);
  std::erase_if(lines, [&](const VNKUpright& line) {
    const Rect& box = line.box;
    const auto isAround = [&box](const VNKGrid& grid) { return rectHasPoint(grid.box, rectCentre(box)); };
    const auto isIn = [&box](const VNKColumnRange& column) {
      return box.left < column.right && box.right > column.left;
    };
    return box.height() < kShortest * size || std::ranges::any_of(columns, isIn) ||
           std::ranges::any_of(page.grids, isAround) || isSideOfBox(box, drawn);
  });
  std::vector<VNKUpright> found;
  // Copies, since `columns` may grow below while lines are still judged by the columns that came
  // in.
  const VNKColumnRange first = columns.front(), last = columns.back();
  const double apart = last.left - columns[columns.size() - 2].left;
  for (const VNKUpright& line : lines) {
    const auto parts = [&](const VNKUpright& other) {
      return other.box.left > first.right && other.box.right < last.left && isNear(other.box.top, line.box.top) &&
             isNear(other.box.bottom, line.box.bottom);
    };
    // A line between the columns is its own partner; one outside needs another there.
    if (std::ranges::none_of(lines, parts)) continue;
    found.push_back(line);
    // With columns from 50 to 200 and from 220 to 370, which are 170 apart, a line at 380 adds one
    // from 390 to 540.
    if (line.box.left > columns.back().right)
      columns.push_back({columns.back().left + apart, columns.back().right + apart});
  }
  return found;
}
