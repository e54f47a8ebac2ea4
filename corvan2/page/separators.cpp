#include "corvan2/page/separators.h"

#include <cmath>

#include "corvan2/page/rules.h"
#include "corvan2/page/vnkpage.h"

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

// Below a section within the page there is other text.
bool endsPage(const VNKPage& page, const Rect& upright) {
  return std::ranges::none_of(page.lines, [&](const VNKLine& line) {
    return !line.running && line.turn == page.mainTurn && line.base < upright.bottom - line.size;
  });
}

}  // namespace

std::vector<std::size_t> vnkPageFindSeparators(const VNKPage& page, const std::vector<Rect>& drawn, double size,
                                               std::vector<VNKColumnRange>& columns) {
  std::vector<std::size_t> lines, found;
  if (columns.size() < 2) return found;
  std::vector<Rect> parting;
  for (std::size_t i = 0; i < drawn.size(); ++i) {
    const Rect& box = drawn[i];
    const auto isAround = [&box](const VNKGrid& grid) { return rectHasPoint(grid.box, rectCentre(box)); };
    const auto isIn = [&box](const VNKColumnRange& column) {
      return box.left < column.right && box.right > column.left;
    };
    if (box.width() > kVNKRuleThin || box.height() < kShortest * size || std::ranges::any_of(columns, isIn) ||
        std::ranges::any_of(page.grids, isAround) || isSideOfBox(box, drawn) || !endsPage(page, box))
      continue;
    lines.push_back(i);
    if (box.left > columns.front().right && box.right < columns.back().left) parting.push_back(box);
  }
  for (const std::size_t i : lines) {
    const auto isAsLong = [&own = drawn[i]](const Rect& box) {
      return isNear(box.top, own.top) && isNear(box.bottom, own.bottom);
    };
    if (std::ranges::none_of(parting, isAsLong)) continue;
    found.push_back(i);
    const VNKColumnRange last = columns.back();
    const double apart = last.left - columns[columns.size() - 2].left;
    if (drawn[i].left > last.right) columns.push_back({last.left + apart, last.right + apart});
  }
  return found;
}
