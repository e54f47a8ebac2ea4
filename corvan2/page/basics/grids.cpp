#include "corvan2/page/basics/grids.h"

#include <algorithm>

#include "corvan2/page/basics/alike.h"

std::vector<double> vnkGridFindEdges(std::vector<double> places) {
  std::ranges::sort(places);
  std::vector<double> edges;
  for (const double place : places)
    if (edges.empty() || place - edges.back() > kVNKSameWall) edges.push_back(place);
  return edges;
}

void vnkGridFinish(VNKGrid& grid) {
  for (VNKGridCell& cell : grid.cells)
    cell.box = {grid.rows[static_cast<std::size_t>(cell.row)], grid.columns[static_cast<std::size_t>(cell.column)],
                grid.rows[static_cast<std::size_t>(cell.row + cell.rowSpan)],
                grid.columns[static_cast<std::size_t>(cell.column + cell.columnSpan)]};
  const std::size_t columns = grid.columns.size() - 1;
  grid.slots.assign((grid.rows.size() - 1) * columns, -1);
  for (std::size_t i = 0; i < grid.cells.size(); ++i) {
    const VNKGridCell& cell = grid.cells[i];
    for (int row = cell.row; row < cell.row + cell.rowSpan; ++row)
      std::fill_n(
          grid.slots.begin() + static_cast<std::ptrdiff_t>(row) * static_cast<std::ptrdiff_t>(columns) + cell.column,
          cell.columnSpan, static_cast<int>(i));
  }
}

int vnkGridFindCell(const VNKGrid& grid, Point point) {
  if (!rectHasPoint(grid.box, point)) return -1;
  // A point on an edge belongs to what is above it or on its left.
  const auto column = std::lower_bound(grid.columns.begin() + 1, grid.columns.end() - 1, point.x);
  const auto row = std::lower_bound(grid.rows.begin() + 1, grid.rows.end() - 1, point.y, std::greater());
  return grid.slots[static_cast<std::size_t>(row - grid.rows.begin() - 1) * (grid.columns.size() - 1) +
                    static_cast<std::size_t>(column - grid.columns.begin() - 1)];
}
