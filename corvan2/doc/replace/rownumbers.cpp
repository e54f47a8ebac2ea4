#include "corvan2/doc/replace/rownumbers.h"

#include <algorithm>

#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkpagetext.h"

namespace {

Point middleOf(const VNKLine& line) {
  return vnkWordGetMiddle({.left = line.left, .right = line.right, .base = line.base, .size = line.size});
}

bool isNumber(istrview text) {
  return text.find_first_not_of(u"0123456789. ") == istr::npos;
}

}  // namespace

VNKRowNumber vnkFindRowNumber(const VNKPage& page, const std::vector<DKPageText>& texts, const VNKLine& line) {
  const Point point = middleOf(line);
  const auto isAround = [&](const VNKGrid& grid) {
    return grid.turn == line.turn && vnkGridFindCell(grid, point) >= 0;
  };
  const auto grid = std::ranges::find_if(page.grids, isAround);
  if (grid == page.grids.end()) return VNKRowNumber::NoTable;
  const VNKGridCell& own = grid->cells[static_cast<std::size_t>(vnkGridFindCell(*grid, point))];
  const auto textOf = [&](const VNKGridCell& cell) {
    istr text;
    for (std::size_t i = 0; i < texts.size(); ++i)
      if (page.lines[i].turn == line.turn && rectHasPoint(cell.box, middleOf(page.lines[i]))) text += texts[i].text;
    return text;
  };
  // The first text of its column is the name of that, or the first number.
  int first = own.row;
  for (const VNKGridCell& cell : grid->cells) {
    if (cell.row >= own.row) break;
    if (cell.column != own.column || cell.columnSpan > own.columnSpan) continue;
    const istr text = textOf(cell);
    if (text.empty()) continue;
    if (!isNumber(text)) return vnkNamesRowNumbers(text) ? VNKRowNumber::CountsRows : VNKRowNumber::Names;
    first = cell.row;
    break;
  }
  const auto isName = [&](const VNKGridCell& cell) {
    return cell.row < first && cell.columnSpan == 1 && !textOf(cell).empty();
  };
  return std::ranges::any_of(grid->cells, isName) ? VNKRowNumber::CountsRows : VNKRowNumber::Unnamed;
}
