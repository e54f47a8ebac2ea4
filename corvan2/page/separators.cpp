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

// Pieces below each other are one line.
std::vector<VNKSeparator> findUpright(const std::vector<Rect>& drawn) {
  std::vector<std::size_t> thin;
  for (std::size_t i = 0; i < drawn.size(); ++i)
    if (drawn[i].width() < kVNKRuleThin && drawn[i].height() > kVNKRuleThin) thin.push_back(i);
  std::ranges::sort(thin, {}, [&drawn](std::size_t i) { return std::pair(std::lround(drawn[i].left), -drawn[i].top); });
  std::vector<VNKSeparator> lines;
  for (const std::size_t i : thin) {
    const Rect& box = drawn[i];
    if (lines.empty() || !isNear(lines.back().box.left, box.left) || !isNear(lines.back().box.bottom, box.top))
      lines.push_back({box, {}});
    lines.back().box = rectUnion(lines.back().box, box);
    lines.back().pieces.push_back(i);
  }
  return lines;
}

// Text stands on both sides of it, or it is the last thing on the page.
bool partsText(const VNKPage& page, const Rect& upright) {
  constexpr int kFewest = 6;  // lines on each side
  int before = 0, behind = 0;
  bool last = true;
  for (const VNKLine& line : page.lines) {
    if (line.running || line.turn != page.mainTurn) continue;
    last &= line.base > upright.bottom - line.size;
    if (line.base > upright.top || line.base < upright.bottom) continue;
    before += line.right < upright.left + kVNKRuleThin;
    behind += line.left > upright.right - kVNKRuleThin;
  }
  return last || std::min(before, behind) >= kFewest;
}

}  // namespace

std::vector<VNKSeparator> vnkPageFindSeparators(const VNKPage& page, const std::vector<Rect>& drawn, double size,
                                                std::vector<VNKColumnRange>& columns) {
  if (columns.size() < 2) return {};
  std::vector<VNKSeparator> lines = findUpright(drawn);
  std::erase_if(lines, [&](const VNKSeparator& line) {
    const Rect& box = line.box;
    const auto isAround = [&box](const VNKGrid& grid) { return rectHasPoint(grid.box, rectCentre(box)); };
    const auto isIn = [&box](const VNKColumnRange& column) {
      return box.left < column.right && box.right > column.left;
    };
    return box.height() < kShortest * size || std::ranges::any_of(columns, isIn) ||
           std::ranges::any_of(page.grids, isAround) || isSideOfBox(box, drawn) || !partsText(page, box);
  });
  std::vector<VNKSeparator> found;
  const VNKColumnRange first = columns.front(), last = columns.back();
  const double apart = last.left - columns[columns.size() - 2].left;
  for (const VNKSeparator& line : lines) {
    const auto parts = [&](const VNKSeparator& other) {
      return other.box.left > first.right && other.box.right < last.left && isNear(other.box.top, line.box.top) &&
             isNear(other.box.bottom, line.box.bottom);
    };
    if (std::ranges::none_of(lines, parts)) continue;
    found.push_back(line);
    if (line.box.left > columns.back().right)
      columns.push_back({columns.back().left + apart, columns.back().right + apart});
  }
  return found;
}
