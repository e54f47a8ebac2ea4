#include "corvan2/page/tables/ruledends.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/figurelines.h"
#include "global/ichartype.h"

namespace {

class OutsideFinder {
 public:
  OutsideFinder(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid)
      : page_(page), walls_(walls), others_(others), grid_(grid) {}

  bool Run() {
    const bool rows = dropRows(), names = takeNames(), head = takeHead();
    return rows || names || head;
  }

 private:
  std::vector<const VNKWord*> wordsIn(const Rect& box) const { return vnkPageFindWordsIn(page_, grid_.turn, box); }
  bool isFree(const Rect& box) const {
    return std::ranges::none_of(others_, [&box](const Rect& other) { return rectOverlap(other, box); });
  }
  int countRows() const { return static_cast<int>(grid_.rows.size()) - 1; }

  // ---- Rows that are but white

  // Rows are often parted by lower ones, which have a ground; or a sum stands apart from its table, and its name beside
  // both.
  bool dropRows() {
    const std::vector<const VNKWord*> words = wordsIn(grid_.box);
    if (words.empty()) return false;
    const double size = vnkGetUsualSize(words);
    std::vector<char> filled(grid_.rows.size()), beside(grid_.rows.size());
    for (const VNKWord* word : words) {
      const int at = vnkGridFindCell(grid_, vnkWordGetMiddle(*word));
      if (at < 0) continue;
      const VNKGridCell& cell = grid_.cells[static_cast<std::size_t>(at)];
      if (cell.rowSpan == 1) filled[static_cast<std::size_t>(cell.row)] = 1;
      for (int row = cell.row; row < cell.row + cell.rowSpan; ++row)
        beside[static_cast<std::size_t>(row)] |= cell.rowSpan > 1 && !isAt(*word, row);
    }
    bool any = false;
    for (int row = countRows() - 1; row >= 0 && countRows() > 2; --row) {
      const auto at = static_cast<std::size_t>(row);
      const bool low = grid_.rows[at] - grid_.rows[at + 1] < size;
      const bool between = at > 0 && row + 1 < countRows() && filled[at - 1] && filled[at + 1];
      if (filled[at] || !between || !(low || beside[at])) continue;
      dropRow(row);
      filled.erase(filled.begin() + row);
      any = true;
    }
    if (any) vnkGridFinish(grid_);
    return any;
  }
  bool isAt(const VNKWord& word, int row) const {
    const double middle = vnkWordGetMiddle(word).y;
    return middle < grid_.rows[static_cast<std::size_t>(row)] && middle > grid_.rows[static_cast<std::size_t>(row) + 1];
  }
  // Its white goes to the row below.
  void dropRow(int row) {
    std::erase_if(grid_.cells, [row](const VNKGridCell& cell) { return cell.row == row && cell.rowSpan == 1; });
    for (VNKGridCell& cell : grid_.cells) {
      if (cell.row > row)
        --cell.row;
      else if (cell.row + cell.rowSpan > row)
        --cell.rowSpan;
    }
    grid_.rows.erase(grid_.rows.begin() + row + 1);
  }

  // ---- Names of rows

  // Texts left of the lines, each of them level with a row of figures.
  bool takeNames() {
    constexpr double kMost = 200, kNear = 60;  // points
    constexpr int kMostWords = 6;
    constexpr std::size_t kLeast = 3;
    const std::vector<VNKFigureLine> lines =
        vnkFindFigureLines(page_, wordsIn({grid_.box.top, grid_.box.left - kMost, grid_.box.bottom, grid_.box.left}));
    std::set<int> named;
    double left = grid_.box.left, right = -HUGE_VAL;
    for (const VNKFigureLine& line : lines) {
      const VNKLineText& text = line.texts.front();
      const int row = findRow((line.top + line.bottom) / 2);
      if (line.texts.size() > 1 || text.letters == 0 || text.words > kMostWords || row < 0 || !named.insert(row).second)
        return false;
      left = std::min(left, text.left);
      right = std::max(right, text.right);
    }
    const std::set<int> figures = findRowsOfFigures();
    const auto isNamed = [&named](int row) { return named.contains(row); };
    const auto count = static_cast<std::size_t>(std::ranges::count_if(figures, isNamed));
    if (count < kLeast || 3 * count < 2 * figures.size() || grid_.box.left - right > kNear ||
        !isFree({grid_.box.top, left, grid_.box.bottom, grid_.box.left}))
      return false;
    grid_.columns.insert(grid_.columns.begin(), left - 1);
    grid_.box.left = left - 1;
    for (VNKGridCell& cell : grid_.cells) ++cell.column;
    for (int row = 0; row < countRows(); ++row) grid_.cells.push_back({row, 0, 1, 1, {}});
    finish();
    return true;
  }
  int findRow(double y) const {
    const auto below = std::ranges::lower_bound(grid_.rows, y, std::greater());
    return below == grid_.rows.begin() || below == grid_.rows.end() ? -1
                                                                    : static_cast<int>(below - grid_.rows.begin()) - 1;
  }
  // Those that begin with a figure, so that nothing within the lines names them.
  std::set<int> findRowsOfFigures() const {
    std::set<int> rows;
    for (const VNKGridCell& cell : grid_.cells) {
      if (cell.column > 0) continue;
      const std::vector<const VNKWord*> words = wordsIn(cell.box);
      if (!words.empty() &&
          std::ranges::all_of(words, [this](const VNKWord* word) { return vnkIsNumber(vnkWordText(page_, *word)); }))
        rows.insert(cell.row);
    }
    return rows;
  }

  // ---- The head

  // Names between two lines as wide as the table, most columns having one.
  bool takeHead() {
    constexpr double kFar = 30, kHighest = 70;  // points
    std::vector<double> lines;
    for (const VNKWall& wall : walls_.across)
      if (wall.at > grid_.box.top + kVNKSameWall && wall.at < grid_.box.top + kFar + kHighest &&
          vnkIsSameWall(wall.from, grid_.box.left) && vnkIsSameWall(wall.to, grid_.box.right))
        lines.push_back(wall.at);
    std::ranges::sort(lines);
    if (lines.size() < 2 || lines[0] > grid_.box.top + kFar ||
        !wordsIn({lines[0], grid_.box.left, grid_.box.top, grid_.box.right}).empty())
      return false;
    const Rect strip{lines[1], grid_.box.left, lines[0], grid_.box.right};
    if (!isFree(strip) || !areNames(strip)) return false;
    grid_.rows.insert(grid_.rows.begin(), strip.top);
    grid_.box.top = strip.top;
    for (VNKGridCell& cell : grid_.cells) ++cell.row;
    for (int column = 0; column + 1 < static_cast<int>(grid_.columns.size()); ++column)
      grid_.cells.push_back({0, column, 1, 1, {}});
    finish();
    return true;
  }
  bool areNames(const Rect& strip) const {
    std::set<std::ptrdiff_t> named;
    for (const VNKFigureLine& line : vnkFindFigureLines(page_, wordsIn(strip))) {
      for (const VNKLineText& text : line.texts) {
        const auto crosses = [&text](double edge) { return text.Crosses(edge); };
        if (text.digits > 0 || std::any_of(grid_.columns.begin() + 1, grid_.columns.end() - 1, crosses)) return false;
        named.insert(std::ranges::upper_bound(grid_.columns, (text.left + text.right) / 2) - grid_.columns.begin());
      }
    }
    return named.size() > 2 && 3 * named.size() >= 2 * (grid_.columns.size() - 1);
  }

  void finish() {
    std::ranges::stable_sort(grid_.cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
    vnkGridFinish(grid_);
  }

  const VNKPage& page_;
  const VNKWalls& walls_;
  const std::vector<Rect>& others_;
  VNKGrid& grid_;
};

}  // namespace

bool vnkGridLeaveBeside(const VNKPage& page, VNKGrid& grid) {
  constexpr int kLeastRows = 4;
  constexpr std::ptrdiff_t kLeastFigures = 12;
  const int rows = static_cast<int>(grid.rows.size()) - 1, columns = static_cast<int>(grid.columns.size()) - 1;
  const auto hasFigures = [&](const Rect& box) {
    std::ptrdiff_t figures = 0, others = 0;
    for (const VNKWord& word : page.words) {
      if (word.turn != grid.turn || word.blank || !rectHasPoint(box, vnkWordGetMiddle(word))) continue;
      const istrview text = vnkWordText(page, word);
      const bool mark = text.size() == 1 && vnkHasLetter(text);  // of an axis: months from J to D
      if (!mark) ++(vnkIsNumber(text) ? figures : others);
    }
    return figures > std::max(kLeastFigures, others);
  };
  const auto isBeside = [&](const VNKGridCell& cell) {
    const bool first = cell.column == 0, last = cell.column + cell.columnSpan == columns;
    return rows >= kLeastRows && first != last && 5 * cell.rowSpan > 4 * rows && hasFigures(cell.box);
  };
  const auto beside = std::ranges::find_if(grid.cells, isBeside);
  if (beside == grid.cells.end()) return false;
  const int first = beside->column == 0 ? beside->columnSpan : 0, end = beside->column == 0 ? columns : beside->column;
  std::vector<VNKGridCell> cells;
  for (VNKGridCell cell : grid.cells) {
    const int from = std::max(cell.column, first), to = std::min(cell.column + cell.columnSpan, end);
    if (from >= to) continue;
    cell.column = from - first;
    cell.columnSpan = to - from;
    cells.push_back(cell);
  }
  grid.cells = std::move(cells);
  grid.columns = {grid.columns.begin() + first, grid.columns.begin() + end + 1};
  grid.box.left = grid.columns.front();
  grid.box.right = grid.columns.back();
  vnkGridFinish(grid);
  return true;
}

bool vnkGridTakeOutside(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid) {
  return OutsideFinder(page, walls, others, grid).Run();
}
