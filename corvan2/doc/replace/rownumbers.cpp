#include "corvan2/doc/replace/rownumbers.h"

#include <algorithm>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkpagetext.h"

namespace {

Point middleOf(const VNKLine& line) {
  return vnkWordGetMiddle({.left = line.left, .right = line.right, .base = line.base, .size = line.size});
}

std::vector<std::uint32_t> linesIn(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& cell) {
  std::vector<std::uint32_t> lines;
  for (std::uint32_t i = 0; i < page.lines.size(); ++i)
    if (page.lines[i].turn == grid.turn && rectHasPoint(cell.box, middleOf(page.lines[i]))) lines.push_back(i);
  return lines;
}

// The first text of its column is the name of that, or the first number.
VNKRowNumber::Kind findKind(const VNKPage& page, const std::vector<DKPageText>& texts, const VNKGrid& grid,
                            const VNKGridCell& own) {
  int first = own.row;
  for (const VNKGridCell& cell : grid.cells) {
    if (cell.row >= own.row) break;
    if (cell.column != own.column || cell.columnSpan > own.columnSpan) continue;
    istr text;
    for (const std::uint32_t line : linesIn(page, grid, cell)) text += texts[line].text;
    if (text.empty()) continue;
    if (text.find_first_not_of(u"0123456789. ") != istr::npos)
      return vnkNamesRowNumbers(text) ? VNKRowNumber::CountsRows : VNKRowNumber::Names;
    first = cell.row;
    break;
  }
  const auto isName = [&](const VNKGridCell& cell) {
    return cell.row < first && cell.columnSpan == 1 && !linesIn(page, grid, cell).empty();
  };
  return std::ranges::any_of(grid.cells, isName) ? VNKRowNumber::CountsRows : VNKRowNumber::Unnamed;
}

}  // namespace

VNKRowNumber vnkFindRowNumber(const VNKPage& page, const std::vector<DKPageText>& texts, const VNKLine& line) {
  VNKRowNumber number;
  const Point point = middleOf(line);
  for (const VNKGrid& grid : page.grids) {
    const int found = grid.turn == line.turn ? vnkGridFindCell(grid, point) : -1;
    if (found < 0) continue;
    const VNKGridCell& own = grid.cells[static_cast<std::size_t>(found)];
    number.kind = findKind(page, texts, grid, own);
    for (const VNKGridCell& cell : grid.cells) {
      if (&cell == &own || cell.row < own.row || cell.row >= own.row + own.rowSpan) continue;
      const std::vector<std::uint32_t> lines = linesIn(page, grid, cell);
      number.cells += !lines.empty();
      number.row.insert(number.row.end(), lines.begin(), lines.end());
    }
    break;
  }
  return number;
}
