/*
 * Splits a grid in place where names and their amounts share a cell, first by a new column border,
 * then by new row borders. Run gathers entries whose two ends fall into the same cell, and gives
 * up before any change if these are too few or no upright line fits between names and amounts.
 * Later steps look cells up by position again, as parting shifts their indexes.
 */
#include "corvan2/doc/content/packedcells.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/figurelines.h"

namespace {

using Amounts = std::span<const VNKNamedAmount>;

class AmountParter {
 public:
  AmountParter(const VNKPage& page, Amounts list, VNKGrid& grid) : page_(page), list_(list), grid_(grid) {}

  bool Run() {
    std::vector<VNKNamedAmount> packed;
    std::size_t inside = 0;
    for (const VNKNamedAmount& each : list_) {
      const int name = cellAt(each.left, each), amount = cellAt(each.end, each);
      inside += name >= 0 && amount >= 0;
      if (name >= 0 && name == amount) packed.push_back(each);
    }
    // Three packed of five found in cells suffice, as 6 > 5, but two of four don't, as 4 <= 4.
    // Entries with an end outside the cells count on neither side.
    if (packed.size() < 2 || 2 * packed.size() <= inside) return false;
    const int column = grid_.cells[static_cast<std::size_t>(cellAt(packed.front().left, packed.front()))].column;
    const std::optional<double> edge = findEdge(packed);
    if (!edge) return false;
    partColumn(column, *edge);
    partRows(packed);
    return true;
  }

 private:
  int cellAt(double x, const VNKNamedAmount& each) const {
    constexpr double kMiddle = 0.3;  // of the size above the baseline
    // With base 100 and size 10 the point lies at 103, among the letters and not on their
    // baseline.
    return vnkGridFindCell(grid_, {x, each.base + kMiddle * each.size});
  }

  std::vector<VNKFigureLine> linesIn(const VNKGridCell& cell) const {
    return vnkFindFigureLines(page_, vnkPageFindWordsIn(page_, grid_.turn, cell.box));
  }
  bool crosses(const VNKGridCell& cell, double edge) const {
    return std::ranges::any_of(linesIn(cell), [edge](const VNKFigureLine& line) { return line.Crosses(edge); });
  }

  // Between all names and amounts, where it parts most of what stands above and below them, too.
  std::optional<double> findEdge(const std::vector<VNKNamedAmount>& packed) const {
    constexpr double kBefore = 2;  // points
    const double from = std::ranges::max_element(packed, {}, &VNKNamedAmount::right)->right,
                 to = std::ranges::min_element(packed, {}, &VNKNamedAmount::begin)->begin;
    if (from >= to) return {};
    // A gap from 100 to 110 gives 108, one from 100 to 103 gives 101.5, so the edge stays clear of
    // the names.
    std::vector<double> edges = {to - std::min(kBefore, (to - from) / 2)};
    std::vector<const VNKGridCell*> cells;
    for (const VNKGridCell& cell : grid_.cells) {
      if (cell.box.left > from || cell.box.right < to) continue;
      cells.push_back(&cell);
      for (const VNKFigureLine& line : linesIn(cell))
        for (const VNKLineText& text : line.texts)
          if (text.left - kBefore > from && text.left < to) edges.push_back(text.left - kBefore);
    }
    // The first of equals wins: the edge right before the amounts stays unless another crosses
    // lines in fewer cells.
    return *std::ranges::min_element(edges, {}, [&](double edge) {
      return std::ranges::count_if(cells, [&](const VNKGridCell* cell) { return crosses(*cell, edge); });
    });
  }

  void partColumn(int column, double edge) {
    std::vector<VNKGridCell> cells;
    for (VNKGridCell cell : grid_.cells) {
      // If column 1 is parted, a plain cell there becomes two, at 1 and 2. One that crosses the
      // edge or spans columns already grows by one instead, and a cell at 2 moves to 3.
      const bool isWhole = cell.columnSpan > 1 || crosses(cell, edge);
      if (cell.column > column) {
        ++cell.column;
      } else if (cell.column + cell.columnSpan > column) {
        ++cell.columnSpan;
        if (!isWhole) {
          cell.columnSpan = 1;
          cells.push_back(cell);
          ++cell.column;
        }
      }
      cells.push_back(cell);
    }
    grid_.columns.insert(grid_.columns.begin() + column + 1, edge);
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
  }

  // Entries must run down the page, since the top of the later one becomes the border below the
  // earlier one.
  void partRows(const std::vector<VNKNamedAmount>& packed) {
    for (std::size_t i = 1; i < packed.size(); ++i) {
      const int above = cellAt(packed[i - 1].left, packed[i - 1]), below = cellAt(packed[i].left, packed[i]);
      if (above < 0 || above != below || grid_.cells[static_cast<std::size_t>(above)].rowSpan > 1) continue;
      const int row = grid_.cells[static_cast<std::size_t>(above)].row;
      std::vector<VNKGridCell> cells;
      for (VNKGridCell cell : grid_.cells) {
        if (cell.row > row) {
          ++cell.row;
        } else if (cell.row + cell.rowSpan > row) {
          if (cell.rowSpan > 1)
            ++cell.rowSpan;
          else
            cells.push_back(cell), ++cell.row;
        }
        cells.push_back(cell);
      }
      // Each lower copy was put right behind its upper one, amid the upper row, so the order by
      // row and column has to be restored.
      std::ranges::stable_sort(cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
      grid_.rows.insert(grid_.rows.begin() + row + 1, packed[i].top);
      grid_.cells = std::move(cells);
      vnkGridFinish(grid_);
    }
  }

  const VNKPage& page_;
  const Amounts list_;
  VNKGrid& grid_;
};

}  // namespace

bool vnkGridPartAmounts(const VNKPage& page, std::span<const VNKNamedAmount> list, VNKGrid& grid) {
  return AmountParter(page, list, grid).Run();
}
