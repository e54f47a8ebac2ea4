// The cells of tables that are known: where they are, and which of them a point lies in.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "global/quad.h"

struct DKDict;

struct VNKGridCell {
  int row = 0, column = 0, rowSpan = 1, columnSpan = 1;
  Rect box;
};
/// A table that lines part, in one of the page's upright spaces.
struct VNKGrid {
  std::uint16_t turn = 0;          ///< into VNKPage::turns
  Rect box;                        ///< of all cells
  std::vector<double> columns;     ///< their edges from left to right, one more than there are columns
  std::vector<double> rows;        ///< likewise, from top to bottom
  std::vector<VNKGridCell> cells;  ///< row by row
  std::vector<int> slots;          ///< of each place, row by row, which cell has it
  bool ruled = false;              ///< lines stand between its cells
  /// White parts it, and its texts are to say so as soon as they are edited: a page that had it, and its number there.
  std::optional<std::pair<std::int64_t, std::int64_t>> stored = {};
};
/// Places in ascending order, with one for all that are close to each other.
std::vector<double> vnkGridFindEdges(std::vector<double> places);
/// Fills the boxes of its cells and its slots.
void vnkGridFinish(VNKGrid& grid);
/// Adds the cells that the columns behind that of `cell`, up to `end`, make of it: one goes on over the edges on which
/// texts stand, as `crosses(column)` tells.
template <typename Crosses>
void vnkGridCutCell(VNKGridCell cell, int end, const Crosses& crosses, std::vector<VNKGridCell>& cells) {
  cell.columnSpan = 1;
  for (int column = cell.column + 1; column < end; ++column) {
    if (crosses(column)) {
      ++cell.columnSpan;
      continue;
    }
    cells.push_back(cell);
    cell.column = column;
    cell.columnSpan = 1;
  }
  cells.push_back(cell);
}
/// The cell at a point, into VNKGrid::cells; -1 outside.
int vnkGridFindCell(const VNKGrid& grid, Point point);

/// A cell of a page: of which grid, and which one there. None of both is -1 within a table. Without a grid it is a zone
/// that people have drawn, see VNKPage::zones.
struct VNKCellPlace {
  int grid = -1, cell = -1;
  bool isZone() const { return grid < 0 && cell >= 0; }
  bool operator==(const VNKCellPlace&) const = default;
};

/// Cells below each other that are as wide as each other.
struct VNKCellColumn {
  int grid, first, span;
  auto operator<=>(const VNKCellColumn&) const = default;
};

struct VNKTableArea {
  Rect box;  ///< of the shown page
  enum Reason : std::uint8_t {
    Marked,
    Tagged,
    Ruled,
    Aligned,
    Placed
  } why = Ruled;                  ///< the first ones overrule the others
  const DKDict* annot = nullptr;  ///< that marks it
  VNKGrid grid;
};
