/*
 * Sorts the items read from a table's area into the cells of a page's grid, and joins tables that
 * go on over following pages. vnkPageReadTable handles one grid and stores the column widths.
 * vnkContentJoinTables later goes once through the whole list of items, in page order, and
 * compares those widths. Both move the items on, so what they were given is used up.
 */
#include "corvan2/doc/readtable.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkpage.h"

namespace {

// The tab before each cell keeps rows apart whose text is only parted differently: "ab", "c" is
// not "a", "bc". What is not a paragraph adds nothing.
istr textOf(const std::vector<VNKTableCell>& row) {
  istr text;
  for (const VNKTableCell& cell : row) {
    text += u'\t';
    for (const DItem& item : cell.items)
      if (const auto* para = std::get_if<ParaInfo>(&item.what))
        for (const TextRun& run : para->runs) text += run.text;
  }
  return text;
}

bool haveSameColumns(const DItem& above, const DItem& below) {
  constexpr double kSame = 1.5;  // points
  const std::vector<double>&a = std::get<VNKTable>(above.what).columns, &b = std::get<VNKTable>(below.what).columns;
  const auto same = [](double one, double other) { return std::fabs(one - other) < kSame; };
  return same(above.box.left, below.box.left) && std::ranges::equal(a, b, same);
}

}  // namespace

VNKTable vnkPageReadTable(const VNKPage& page, const VNKTableArea& area, std::vector<DItem> items) {
  VNKTable table;
  const VNKGrid& grid = page.grids[static_cast<std::size_t>(area.grid)];
  table.ruled = true;
  // The grid holds edges, not widths: edges at 0, 50 and 120 give columns of 50 and 70. Rows are
  // one fewer than their edges too.
  for (std::size_t i = 1; i < grid.columns.size(); ++i) table.columns.push_back(grid.columns[i] - grid.columns[i - 1]);
  table.rows.resize(grid.rows.size() - 1);
  // Leads from a cell's index in the grid to its row and its position there, which is not its
  // column where spans leave gaps.
  std::vector<std::pair<std::size_t, std::size_t>> places;
  for (const VNKGridCell& cell : grid.cells) {
    std::vector<VNKTableCell>& row = table.rows[static_cast<std::size_t>(cell.row)];
    places.emplace_back(static_cast<std::size_t>(cell.row), row.size());
    row.push_back({cell.rowSpan, cell.columnSpan, {}});
  }
  DKMatrix toGrid;
  if (!calcInverseMatrix(toGrid, dkMatrixConcat(page.turns[grid.turn], dkPageGetMatrix(page.page)))) toGrid = {};
  // Items before the first hit go to the first cell of the first row, so that row needs one.
  std::pair<std::size_t, std::size_t> last{0, 0};
  for (DItem& item : items) {
    const int cell = vnkGridFindCell(grid, dkPointTransform(rectCentre(item.box), toGrid));
    if (cell >= 0) last = places[static_cast<std::size_t>(cell)];  // else on a line: it goes with the one before
    table.rows[last.first][last.second].items.push_back(std::move(item));
  }
  for (auto& row : table.rows)
    for (VNKTableCell& cell : row)
      if (!cell.items.empty())
        if (auto* para = std::get_if<ParaInfo>(&cell.items.back().what)) para->props.spaceAfter = 0;
  return table;
}

void vnkContentJoinTables(VNKContent& content) {
  std::vector<DItem> joined;
  int end = -1;  // the page on which the last one ends
  for (DItem& item : content.items) {
    auto* table = std::get_if<VNKTable>(&item.what);
    auto* above = joined.empty() ? nullptr : std::get_if<VNKTable>(&joined.back().what);
    // Only neighbours in the list join, so anything between two tables keeps them apart. `end`
    // moves on with each part: a table on page 3 takes in page 4, then page 5, though its item
    // still says 3.
    if (!table || !above || item.page != end + 1 || !haveSameColumns(joined.back(), item)) {
      if (table) end = item.page;
      joined.push_back(std::move(item));
      continue;
    }
    end = item.page;
    // A table of one row keeps it even if it equals the heading, or its only content would be
    // lost.
    const bool repeated = table->rows.size() > 1 && textOf(table->rows[0]) == textOf(above->rows[0]);
    std::move(table->rows.begin() + repeated, table->rows.end(), std::back_inserter(above->rows));
    joined.back().targets.insert(joined.back().targets.end(), item.targets.begin(), item.targets.end());
  }
  content.items = std::move(joined);
}
