#include "corvan2/page/tables/joinedrows.h"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/ichartype.h"

namespace {

class RowJoiner {
 public:
  RowJoiner(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) : page_(page), walls_(walls), grid_(grid) {
    for (std::size_t row = 0; row + 1 < grid.rows.size(); ++row) rows_.push_back(readRow(row));
  }

  void Run() {
    constexpr double kMostWhite = 1;  // ems, above what can't be a row of its own
    std::size_t head = findHead();
    const bool small = 2 * std::ranges::count_if(rows_, &Row::small) >= std::ssize(rows_);  // all begin so
    for (std::size_t row = rows_.size(); --row > 0;) {
      if ((isItemOfCell(row) || waits(row, small)) && areNear(row, kMostWhite) && haveSameCells(row)) {
        join(row);
        head -= row < head;
        continue;
      }
      if (!areNear(row) || !haveSameCells(row) || !((!small && goesOn(row)) || (row < head && isLineOfHead(row))))
        continue;
      join(row);
      head -= row < head;
    }
  }

 private:
  struct Row {
    std::vector<char> filled;  // by column
    std::size_t figures = 0;   // in how many columns behind the first one
    double top = -HUGE_VAL, bottom = HUGE_VAL, size = 0;
    bool small = false;                              // all do
    bool item = false;                               // its first text begins with a bullet
    std::vector<double> right = {}, firstWord = {};  // of the text in each column, and the width of its first word
    std::vector<Rect> texts = {};                    // likewise

    bool HasName() const { return filled[0]; }
    std::ptrdiff_t CountOthers() const { return std::count(filled.begin() + 1, filled.end(), 1); }
  };
  Row readRow(std::size_t row) const {
    constexpr double kWide = 0.6;  // ems
    Row read;
    read.filled.resize(grid_.columns.size() - 1);
    read.right.resize(read.filled.size(), -HUGE_VAL);
    read.firstWord.resize(read.filled.size());
    read.texts.resize(read.filled.size());
    const std::vector<const VNKWord*> words =
        vnkPageFindWordsIn(page_, grid_.turn, {grid_.rows[row], grid_.box.left, grid_.rows[row + 1], grid_.box.right});
    if (words.empty()) return read;
    read.size = vnkGetUsualSize(words);
    read.small = true;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    read.item = beginsWithBullet(words, *std::ranges::min_element(bands.front().pieces, {}, &VNKPiece::left));
    for (const VNKBand& band : bands) {
      read.top = std::max(read.top, band.top);
      read.bottom = std::min(read.bottom, band.bottom);
      for (const VNKPiece& piece : band.pieces) {
        const auto column = static_cast<std::size_t>(
            std::upper_bound(grid_.columns.begin() + 1, grid_.columns.end() - 1, (piece.left + piece.right) / 2) -
            grid_.columns.begin() - 1);
        read.figures += column > 0 && !read.filled[column] && piece.number;
        read.small &= piece.lower;
        if (!read.filled[column]) read.firstWord[column] = piece.firstWord;
        read.right[column] = std::max(read.right[column], piece.right);
        read.texts[column] = rectAddRect(read.texts[column], {piece.top, piece.left, piece.bottom, piece.right});
        read.filled[column] = 1;
      }
    }
    return read;
  }

  bool beginsWithBullet(std::span<const VNKWord* const> words, const VNKPiece& piece) const {
    const auto isBullet = [&](const VNKWord* word) {
      const istrview text = vnkWordText(page_, *word);
      return word->left == piece.left && word->base == piece.base && text.size() == 1 && vnkIsBullet(char32_t{text[0]});
    };
    return words.size() > 1 && std::ranges::any_of(words, isBullet);
  }

  // Behind the last row above the first one with figures; 0 where few of the others have some.
  std::size_t findHead() const {
    const auto hasFigures = [](const Row& row) { return row.figures > 0; };
    const auto first = std::ranges::find_if(rows_, hasFigures);
    const std::ptrdiff_t rows = std::count_if(first, rows_.end(), hasFigures);
    if (2 * rows <= rows_.end() - first) return 0;
    auto end = static_cast<std::size_t>(first - rows_.begin());
    while (end > 0 && rows_[end - 1].CountOthers() == 0) --end;
    return end;
  }

  // `most`: ems of white.
  bool areNear(std::size_t row, double most = 0.7) const {
    const Row &above = rows_[row - 1], &below = rows_[row];
    const auto isBetween = [&](const VNKWall& wall) {
      return wall.at < above.bottom + 1 && wall.at > below.top - 1 && wall.to > grid_.box.left &&
             wall.from < grid_.box.right;
    };
    return above.bottom - below.top < most * below.size && std::ranges::none_of(walls_.across, isBetween);
  }
  bool haveSameCells(std::size_t row) const {
    std::vector<std::pair<int, int>> cells[2];
    for (const VNKGridCell& cell : grid_.cells) {
      const int at = cell.row - static_cast<int>(row) + 1;
      if (cell.rowSpan > 1 && at < 2 && at + cell.rowSpan > 0) return false;
      if (at == 0 || at == 1) cells[at].emplace_back(cell.column, cell.columnSpan);
    }
    return cells[0] == cells[1];
  }
  // Whether a row is nothing but one more item of the list in the last cell above it.
  bool isItemOfCell(std::size_t row) const {
    const Row &above = rows_[row - 1], &below = rows_[row];
    return below.item && !below.HasName() && below.CountOthers() == 1 && below.filled.back() && above.filled.back();
  }
  // Whether all texts of a row go on from those above them, one of which had no room for the next word.
  bool goesOn(std::size_t row) const {
    const Row &above = rows_[row - 1], &below = rows_[row];
    bool full = true;
    for (std::size_t column = 0; column < below.filled.size(); ++column) {
      if (!below.filled[column]) continue;
      if (!above.filled[column]) return false;
      full &= isFull(above, column, below.size, below.firstWord[column]);
    }
    return full && below.small && below.HasName() && below.CountOthers() > 0;
  }
  // The same where a date or a name is parted, as those on tickets are. Other texts of the row may begin anyhow.
  // Small letters go on, too, where nothing else is in their row; `small`: they begin most rows.
  bool waits(std::size_t row, bool small) const {
    const Row &above = rows_[row - 1], &below = rows_[row];
    if (!vnkIsSameSize(above.size, below.size)) return false;
    const bool alone = !small && std::ranges::count(below.filled, 1) == 1 && std::ranges::count(above.filled, 1) > 2;
    bool waits = false;
    for (std::size_t column = 0; column < below.filled.size(); ++column) {
      if (!below.filled[column]) continue;
      if (!above.filled[column]) return false;
      const VNKLine *text = findLine(above.texts[column]), *next = findLine(below.texts[column]);
      if (!text || !next || !isFull(above, column, below.size, next->firstWord)) return false;
      waits |= alone && next->lower && vnkIsSamePlace(text->left, next->left);
    }
    return waits;
  }
  const VNKLine* findLine(const Rect& text) const {
    const auto line = std::ranges::find_if(page_.lines, [&](const VNKLine& each) {
      return each.turn == grid_.turn && vnkIsSamePlace(each.left, text.left) && each.base < text.top &&
             each.base > text.bottom - each.size / 2;
    });
    return line == page_.lines.end() ? nullptr : &*line;
  }
  // Whether a word of this width had no room behind a text.
  bool isFull(const Row& row, std::size_t column, double size, double word) const {
    const auto rightOf = [column](const Row& each) { return each.right[column]; };
    return row.right[column] + size / 4 + word > std::ranges::max(rows_ | std::views::transform(rightOf));
  }
  // Two rows that both begin at the left are two, unless only some names begin above the others.
  bool isLineOfHead(std::size_t row) const {
    const Row &above = rows_[row - 1], &below = rows_[row];
    for (std::size_t column = 0; column < above.filled.size(); ++column)
      if (above.filled[column] && !below.filled[column]) return false;
    return !above.HasName() || (above.CountOthers() > 0 && above.CountOthers() < below.CountOthers());
  }

  void join(std::size_t row) {
    Row &above = rows_[row - 1], &below = rows_[row];
    above.bottom = below.bottom;
    above.figures += below.figures;
    above.small &= below.small;
    for (std::size_t column = 0; column < above.filled.size(); ++column) above.filled[column] |= below.filled[column];
    rows_.erase(rows_.begin() + static_cast<std::ptrdiff_t>(row));
    grid_.rows.erase(grid_.rows.begin() + static_cast<std::ptrdiff_t>(row));
    const int number = static_cast<int>(row);
    std::erase_if(grid_.cells, [number](const VNKGridCell& cell) { return cell.row == number; });
    for (VNKGridCell& cell : grid_.cells) cell.row -= cell.row > number;
    vnkGridFinish(grid_);
  }

  const VNKPage& page_;
  const VNKWalls& walls_;
  VNKGrid& grid_;
  std::vector<Row> rows_;
};

}  // namespace

void vnkGridJoinRows(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) {
  if (grid.rows.size() > 2) RowJoiner(page, walls, grid).Run();
}
