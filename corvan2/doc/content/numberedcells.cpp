#include "corvan2/doc/content/numberedcells.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <functional>
#include <iterator>
#include <utility>

#include "corvan2/doc/content/formlabels.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

using Words = std::vector<const VNKWord*>;

// Those that begin the lines of a cell, from top to bottom.
Words findFirsts(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& cell) {
  const Words words = vnkPageFindWordsIn(page, grid.turn, cell.box);
  Words firsts;
  for (const VNKWord* word : words) {
    const auto isBefore = [word](const VNKWord* other) {
      return other->left < word->left && std::fabs(other->base - word->base) < word->size / 2;
    };
    if (std::ranges::none_of(words, isBefore)) firsts.push_back(word);
  }
  std::ranges::stable_sort(firsts, std::greater(), &VNKWord::base);
  return firsts;
}

// Reads the numbers and letters before the lines of a form, as they follow each other: 1, 2a, b, 3.
class LineCounter {
 public:
  enum Found : std::uint8_t { None, Next, Other };

  Found Read(istrview word) {
    if (word.size() == 1 && word[0] == letter_ + 1) return ++letter_, Next;
    const istrview number = vnkGetLineNumber(word);
    if (number.empty() || number == last_) return None;  // or it says its number once more
    const std::size_t digits = std::min(number.find_first_not_of(u"0123456789"), number.size());
    const int counted = vnkReadWhole(number.substr(0, digits));
    if (!last_.empty() && (counted < counted_ || counted > counted_ + 1)) return Other;
    last_ = number;
    counted_ = counted;
    letter_ = digits < number.size() ? number.back() : u'a';
    return Next;
  }

 private:
  istrview last_;
  int counted_ = 0;
  ichar letter_ = 0;
};

// The rows in which numbered lines begin; empty where they aren't several that are counted.
std::vector<int> findBegins(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& cell) {
  std::vector<int> rows;
  LineCounter counter;
  const Words firsts = findFirsts(page, grid, cell);
  for (const VNKWord* word : firsts) {
    const LineCounter::Found found = counter.Read(vnkWordText(page, *word));
    if (found == LineCounter::Other || (found == LineCounter::None && word == firsts.front())) return {};
    if (found == LineCounter::None) continue;
    const double middle = vnkWordGetMiddle(*word).y;
    const auto below = std::ranges::find_if(grid.rows, [middle](double y) { return y < middle; });
    const int row = static_cast<int>(below - grid.rows.begin()) - 1;
    if (rows.empty() || row > rows.back()) rows.push_back(row);
  }
  return rows.size() < 2 ? std::vector<int>() : rows;
}

void partCells(const VNKPage& page, VNKGrid& grid) {
  constexpr int kHigh = 2;  // rows
  std::vector<VNKGridCell> cells;
  for (const VNKGridCell& cell : grid.cells) {
    std::vector<int> begins = cell.rowSpan < kHigh ? std::vector<int>() : findBegins(page, grid, cell);
    if (begins.empty() || begins.front() > cell.row) begins.insert(begins.begin(), cell.row);
    for (std::size_t i = 0; i < begins.size(); ++i) {
      const int end = i + 1 < begins.size() ? begins[i + 1] : cell.row + cell.rowSpan;
      cells.push_back({begins[i], cell.column, end - begins[i], cell.columnSpan, {}});
    }
  }
  if (cells.size() == grid.cells.size()) return;
  std::ranges::stable_sort(cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
  grid.cells = std::move(cells);
  vnkGridFinish(grid);
}

// Where the lines of a form begin whose numbers have a cell of their own beside the one of their texts: the heights
// below the first one. The texts say most numbers once more, before what is filled in.
std::vector<double> findLinesBeside(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& numbers,
                                    const VNKGridCell& texts) {
  constexpr double kAbove = 0.9;  // ems that a line reaches above its baseline
  Words own, others;
  for (const VNKWord& word : page.words) {
    if (word.turn != grid.turn || word.blank) continue;
    if (rectHasPoint(numbers.box, vnkWordGetMiddle(word))) own.push_back(&word);
    if (rectHasPoint(texts.box, vnkWordGetMiddle(word))) others.push_back(&word);
  }
  const auto numberOf = [&page](const VNKWord* word) { return vnkGetLineNumber(vnkWordText(page, *word)); };
  if (own.empty() || std::ranges::any_of(own, [&](const VNKWord* word) { return numberOf(word).empty(); })) return {};
  // A wide number may reach over the line between the cells.
  const VNKGridCell both{numbers.row, numbers.column, 1, 2, rectUnion(numbers.box, texts.box)};
  std::vector<double> lines;
  LineCounter counter;
  std::ptrdiff_t again = 0;
  for (const VNKWord* word : findFirsts(page, grid, both)) {
    const double top = word->base + kAbove * word->size;
    const bool number = word->left < numbers.box.right && !numberOf(word).empty();
    if (!number && !lines.empty()) continue;
    if (number && counter.Read(vnkWordText(page, *word)) != LineCounter::Next) return {};
    again += number && std::ranges::any_of(others, [&](const VNKWord* other) {
               return other != word && numberOf(other) == numberOf(word);
             });
    if (number || lines.empty()) lines.push_back(top);
  }
  if (lines.size() < 2 || 2 * again < std::ssize(lines)) return {};
  lines.erase(lines.begin());
  return lines;
}

// Each numbered line gets a row, and what stands beside them all goes on beside these.
bool partRows(const VNKPage& page, VNKGrid& grid) {
  const std::size_t before = grid.rows.size();
  for (int row = static_cast<int>(grid.rows.size()) - 2; row >= 0; --row) {
    const auto isIn = [row](const VNKGridCell& cell) { return cell.row == row && cell.rowSpan == 1; };
    std::vector<double> lines;
    int column = 0;  // of the numbers
    for (std::size_t i = 0; i + 1 < grid.cells.size() && lines.empty(); ++i) {
      const VNKGridCell &numbers = grid.cells[i], &texts = grid.cells[i + 1];
      if (!isIn(numbers) || !isIn(texts) || texts.column != numbers.column + 1) continue;
      lines = findLinesBeside(page, grid, numbers, texts);
      column = numbers.column;
    }
    if (lines.empty()) continue;
    const int more = static_cast<int>(lines.size());
    std::vector<VNKGridCell> cells;
    for (VNKGridCell cell : grid.cells) {
      const bool parted = isIn(cell) && (cell.column == column || cell.column == column + 1);
      if (cell.row > row)
        cell.row += more;
      else if (!parted && cell.row + cell.rowSpan > row)
        cell.rowSpan += more;
      cells.push_back(cell);
      for (int next = 1; parted && next <= more; ++next)
        cells.push_back({row + next, cell.column, 1, cell.columnSpan, {}});
    }
    grid.rows.insert(grid.rows.begin() + row + 1, lines.begin(), lines.end());
    std::ranges::stable_sort(cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
    grid.cells = std::move(cells);
    vnkGridFinish(grid);
  }
  return grid.rows.size() > before;
}

}  // namespace

void vnkPagePartNumberedCells(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  for (VNKTableArea& table : tables) {
    if (table.annot) continue;
    partCells(page, table.grid);
    if (partRows(page, table.grid)) table.why = VNKTableArea::Aligned;  // no lines part its texts any more
  }
}
