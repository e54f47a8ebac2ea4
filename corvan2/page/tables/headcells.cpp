/*
 * Splits a wide cell in the head of a table into one cell for each column where every column that
 * it covers has words standing over its figures. The words of the page are first put into the
 * cells of the grid. The figures then give each column its left and right side and tell how many
 * rows the head has, and cells that lie wholly in the head are tested against these sides. The
 * grid is replaced and finished only when some cell was split.
 */
#include "corvan2/page/tables/headcells.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/vnkmiddle.h"

namespace {

struct Range {
  // Starts inside out, so the first word sets both sides, and a range without words keeps an
  // infinite left, which areNames() tests for.
  double left = HUGE_VAL, right = -HUGE_VAL;
  double middle() const { return (left + right) / 2; }
  void Add(const VNKWord& word) {
    left = std::min(left, word.left);
    right = std::max(right, word.right);
  }
};

class HeadParter {
 public:
  HeadParter(const VNKPage& page, VNKGrid& grid) : page_(page), grid_(grid) {
    // Has the same index as grid.cells, so it fits them only until Run() replaces the cells.
    words_.resize(grid.cells.size());
    for (const VNKWord& word : page.words) {
      if (word.turn != grid.turn || word.blank || !(word.size > 0)) continue;
      const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
      if (cell >= 0) words_[static_cast<std::size_t>(cell)].push_back(&word);
    }
    for (auto& words : words_) std::ranges::stable_sort(words, {}, &VNKWord::left);
  }

  bool Run() {
    findColumns();
    if (head_ == 0) return false;
    std::vector<VNKGridCell> cells;
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (!areNames(cell, words_[i])) {
        cells.push_back(cell);
        continue;
      }
      // The copies keep the rows of the cell: one at column 2 with a span of 3 becomes three, at
      // columns 2, 3 and 4.
      for (int column = 0; column < cell.columnSpan; ++column) {
        cells.push_back(cell);
        cells.back().column += column;
        cells.back().columnSpan = 1;
      }
    }
    // A split adds at least two cells, so an equal count means that there was none.
    if (cells.size() == grid_.cells.size()) return false;
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
    return true;
  }

 private:
  bool isFigure(const std::vector<const VNKWord*>& words) const {
    return !words.empty() &&
           std::ranges::all_of(words, [this](const VNKWord* word) { return vnkIsNumber(vnkWordText(page_, *word)); });
  }
  // Where the figures of each column stand, and how many rows are above the first one of them.
  void findColumns() {
    constexpr std::size_t kLeast = 3;  // figures
    std::vector<std::vector<double>> lefts(grid_.columns.size()), rights(grid_.columns.size());
    std::vector<int> figures(grid_.rows.size());
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (cell.columnSpan > 1 || cell.column == 0 || !isFigure(words_[i])) continue;
      ++figures[static_cast<std::size_t>(cell.row)];
      lefts[static_cast<std::size_t>(cell.column)].push_back(words_[i].front()->left);
      rights[static_cast<std::size_t>(cell.column)].push_back(words_[i].back()->right);
    }
    // With 0, 0 and 3 cells of figures in the first rows, head_ is 2. Without a row that has two
    // of them it is 0, and Run() changes nothing.
    const auto first = std::ranges::find_if(figures, [](int count) { return count > 1; });
    head_ = first == figures.end() ? 0 : static_cast<int>(first - figures.begin());
    // Columns with too few figures stay in the list without a range, so that an index is still the
    // number of a column. areNames() refuses cells above them.
    for (std::size_t i = 0; i + 1 < grid_.columns.size(); ++i)
      columns_.push_back(lefts[i].size() < kLeast
                             ? std::nullopt
                             : std::optional(Range{vnkGetMiddle(lefts[i]), vnkGetMiddle(rights[i])}));
  }

  // Whether each of its columns has words that stand over its figures. Those of one name stand over all of them.
  bool areNames(const VNKGridCell& cell, const std::vector<const VNKWord*>& words) const {
    constexpr int kLeast = 3;  // two words of one name may stand so by chance
    if (cell.row + cell.rowSpan > head_ || cell.columnSpan < kLeast || cell.column == 0 || words.empty()) return false;
    std::vector<Range> names(static_cast<std::size_t>(cell.columnSpan));
    for (const VNKWord* word : words) {
      // The names must stand on one line, so a word more than half its size off the first one's
      // base ends the test.
      if (std::fabs(word->base - words.front()->base) > word->size / 2) return false;
      int nearest = 0;
      for (int i = 0; i < cell.columnSpan; ++i) {
        const std::optional<Range>& column = columns_[static_cast<std::size_t>(cell.column + i)];
        if (!column) return false;
        const double middle = (word->left + word->right) / 2;
        const auto distance = [&](int at) {
          return std::fabs(columns_[static_cast<std::size_t>(cell.column + at)]->middle() - middle);
        };
        // With columns in the middle of 100, 150 and 200, a word from 130 to 160 has its middle at
        // 145 and goes to the second.
        if (distance(i) < distance(nearest)) nearest = i;
      }
      names[static_cast<std::size_t>(nearest)].Add(*word);
    }
    for (int i = 0; i < cell.columnSpan; ++i) {
      const Range &name = names[static_cast<std::size_t>(i)],
                  &column = *columns_[static_cast<std::size_t>(cell.column + i)];
      // Names may be centred over their figures or share their right or left side with them; one
      // of the three is enough.
      if (!std::isfinite(name.left) || (!vnkIsSameWall(name.middle(), column.middle()) &&
                                        !vnkIsNear(name.right, column.right) && !vnkIsNear(name.left, column.left)))
        return false;
    }
    return true;
  }

  const VNKPage& page_;
  VNKGrid& grid_;
  std::vector<std::vector<const VNKWord*>> words_;  ///< of each cell, from left to right
  std::vector<std::optional<Range>> columns_;
  int head_ = 0;  ///< rows
};

}  // namespace

bool vnkGridPartHead(const VNKPage& page, VNKGrid& grid) {
  return HeadParter(page, grid).Run();
}
