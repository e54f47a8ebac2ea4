/*
 * Finds the stretch of a table's rows that have text in at least the columns where a given row has
 * some. Each line of the page is put into a row and a column by its middle and its baseline, and
 * the sets of columns are then compared.
 */
#include "corvan2/flow/rows/rowslike.h"

#include <algorithm>
#include <set>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"

namespace {

using Columns = std::set<int>;

// By row: the columns that have texts. What runs over several of them stands in the one with its middle.
std::vector<Columns> findFilled(const VNKPage& page, const VNKGrid& grid) {
  std::vector<Columns> rows(grid.rows.size() - 1);
  for (const VNKLine& line : page.lines) {
    const Point middle{(line.left + line.right) / 2, line.base};
    const int found = line.turn == grid.turn ? vnkGridFindCell(grid, middle) : -1;
    if (found < 0) continue;
    const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(found)];
    const auto next = std::ranges::upper_bound(grid.columns, middle.x);
    rows[static_cast<std::size_t>(cell.row)].insert(
        cell.columnSpan == 1 ? cell.column : static_cast<int>(next - grid.columns.begin()) - 1);
  }
  return rows;
}

}  // namespace

VNKRowsLike vnkGridFindRowsLike(const VNKPage& page, const VNKGrid& grid, int row) {
  constexpr std::size_t kLeast = 3;
  const std::vector<Columns> rows = findFilled(page, grid);
  std::vector<int> like;
  // The row includes itself, so kLeast asks for two others. Columns {0, 2} are included in {0, 1,
  // 2}, but not in {0, 1}; a row without texts is included in all.
  for (int each = 0; each < std::ssize(rows); ++each)
    if (std::ranges::includes(rows[static_cast<std::size_t>(each)], rows[static_cast<std::size_t>(row)]))
      like.push_back(each);
  if (like.size() < kLeast) return {0, static_cast<int>(rows.size())};
  return {like.front(), like.back() + 1};
}
