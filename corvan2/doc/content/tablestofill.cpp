/*
 * Finds ruled tables whose cells are still mostly empty. From each line across the page, taken
 * from top to bottom, it follows the rows below for as long as their upright edges agree, and
 * makes a grid of them if there are at least three. The grid is then held against the words of the
 * page: its names must be there, most cells below must be empty, and few rows may have a text
 * before them. Tables already in the list win, except aligned ones that cover no more than the
 * names. All measuring is done in the upright space of the main turn, where y grows upwards; only
 * the finished box is turned to the shown page.
 */
#include "corvan2/doc/content/tablestofill.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kSameEdge = 4;  // points; such forms were often drawn by hand, row after row
constexpr double kWhole = 0.8;   // of a side, that a line covers

// What lies between two lines across the page, and where upright ones part it.
struct Row {
  double top = 0, bottom = 0;
  std::vector<double> edges = {};
};

class RowFinder {
 public:
  explicit RowFinder(const VNKWalls& walls) : walls_(walls) {
    for (const VNKWall& wall : walls.across) lines_.push_back(wall);
    std::ranges::stable_sort(lines_, std::greater(), &VNKWall::at);
  }

  // The row below a line that runs from `left` to `right`; without edges where there is none.
  Row Find(double top, double left, double right) const {
    constexpr double kLowest = 8;  // points
    Row row{top, 0};
    // Lines are sorted from the top, so the first match is the nearest. Below a line at 500 that
    // is 400 points wide, one at 495 is too close, and one at 480 counts if its pieces cover more
    // than 320 points.
    const auto next = std::ranges::find_if(lines_, [&](const VNKWall& wall) {
      return wall.at < top - kLowest && covers(wall.at, left, right) > kWhole * (right - left);
    });
    // Callers see from the missing edges that there is no row; `bottom` means nothing then.
    if (next == lines_.end()) return row;
    row.bottom = next->at;
    std::vector<double> edges = {left, right};
    for (const VNKWall& wall : walls_.upright) {
      // An upright line must pass through most of the row: in one 20 points high, more than 16.
      const double common = std::min(wall.to, row.top) - std::max(wall.from, row.bottom);
      if (wall.at > left && wall.at < right && common > kWhole * (row.top - row.bottom)) edges.push_back(wall.at);
    }
    std::ranges::sort(edges);
    // Edges closer than that to the last one kept count as the same: 100, 103 and 200 leave 100
    // and 200.
    for (const double edge : edges)
      if (row.edges.empty() || edge > row.edges.back() + kSameEdge) row.edges.push_back(edge);
    return row;
  }

  // From top to bottom.
  const std::vector<VNKWall>& lines() const { return lines_; }

 private:
  // It may have been drawn piece by piece.
  double covers(double at, double left, double right) const {
    double covered = 0;
    for (const VNKWall& wall : lines_)
      if (vnkIsSameWall(wall.at, at)) covered += std::max(std::min(wall.to, right) - std::max(wall.from, left), 0.0);
    return covered;
  }

  // Only referred to, so the walls must outlive the finder. The lines across are copied, as they
  // have to be sorted.
  const VNKWalls& walls_;
  std::vector<VNKWall> lines_;
};

bool hasEdge(const std::vector<double>& edges, double at) {
  return std::ranges::any_of(edges, [at](double edge) { return std::fabs(edge - at) < kSameEdge; });
}
bool haveSameEdges(const Row& one, const Row& other) {
  return one.edges.size() == other.edges.size() &&
         std::ranges::all_of(one.edges, [&other](double at) { return hasEdge(other.edges, at); });
}

VNKGrid gridOf(const VNKPage& page, const std::vector<Row>& rows) {
  VNKGrid grid;
  grid.turn = page.mainTurn;
  grid.ruled = true;
  // The last row has all the edges, while the first may lack some where a name spans columns.
  grid.columns = rows.back().edges;
  for (const Row& row : rows) grid.rows.push_back(row.top);
  grid.rows.push_back(rows.back().bottom);
  grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
  for (int row = 0; row < static_cast<int>(rows.size()); ++row) {
    // One name may stand above two columns.
    const auto goesOn = [&](int column) {
      // With columns at 0, 50, 100 and 150 and a first row parted only at 50, the edge at 100 is
      // missing there, so its second cell goes on over two columns.
      return !hasEdge(rows[static_cast<std::size_t>(row)].edges, grid.columns[static_cast<std::size_t>(column)]);
    };
    vnkGridCutCell({row, 0, 1, 1, {}}, static_cast<int>(grid.columns.size()) - 1, goesOn, grid.cells);
  }
  vnkGridFinish(grid);
  return grid;
}

constexpr std::size_t kColumns = 3;

// "Paid by" may stand above the names of several columns.
int countHeads(const VNKGrid& grid) {
  // Fewer than three cells in the first row mean that it spans columns, as a table has at least
  // three of them. The names of the single columns are then in the second row.
  return std::ranges::count(grid.cells, 0, &VNKGridCell::row) < static_cast<std::ptrdiff_t>(kColumns) ? 2 : 1;
}

// Whether each column has a name, and most cells below wait for a text.
bool isToFillIn(const VNKPage& page, const VNKGrid& grid) {
  constexpr std::ptrdiff_t kLetters = 3;
  const auto isHead = [heads = countHeads(grid)](const VNKGridCell& cell) { return cell.row < heads; };
  // Sets of cells, so that several words in one cell count once.
  std::set<int> named, filled;
  for (const VNKWord& word : page.words) {
    const int at = word.turn == grid.turn && !word.blank ? vnkGridFindCell(grid, vnkWordGetMiddle(word)) : -1;
    if (at < 0) continue;
    const istrview text = vnkWordText(page, word);
    // Counted word by word: a cell above a column that holds nothing but "No" has no name by this
    // measure, and the table is refused.
    const bool name = std::ranges::count_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); }) >= kLetters;
    if (!isHead(grid.cells[static_cast<std::size_t>(at)]))
      filled.insert(at);
    else if (name)
      named.insert(at);
  }
  // Once all heads are named, the right side is the number of cells below them. With three
  // columns, one row of names and five empty rows, these are 15, so up to 7 may hold a text.
  return std::ssize(named) == std::ranges::count_if(grid.cells, isHead) &&
         2 * filled.size() < grid.cells.size() - named.size();
}

// Lines of a form have their texts before their boxes.
bool hasTextsBefore(const VNKPage& page, const VNKGrid& grid) {
  constexpr double kNear = 30;  // points
  std::set<std::ptrdiff_t> rows;
  for (const VNKWord& word : page.words) {
    // Looks only at words that end at most 30 points left of the grid or reach into it, with their
    // middle outside, and leaves out those level with the first row.
    const Point middle = vnkWordGetMiddle(word);
    if (word.turn != grid.turn || word.blank || middle.x > grid.box.left || word.right < grid.box.left - kNear ||
        middle.y > grid.rows[1] || middle.y < grid.box.bottom)
      continue;
    rows.insert(std::ranges::find_if(grid.rows, [&middle](double y) { return y < middle.y; }) - grid.rows.begin());
  }
  // There is one line more than rows, so this compares with the rows below the first. Of six rows
  // five are left, and texts before three of them are enough to make it a form.
  return 2 * rows.size() >= grid.rows.size() - 2;
}

}  // namespace

void vnkPageFindTablesToFillIn(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  constexpr std::size_t kRows = 3;  // with the names
  if (page.turns.empty()) return;
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  const RowFinder finder(walls);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  double lowest = HUGE_VAL;  // of the last one
  for (const VNKWall& line : finder.lines()) {
    // Skips the lines inside the table found last and its bottom line, which would otherwise start
    // smaller tables of the same rows.
    if (line.at > lowest - kVNKSameWall) continue;
    std::vector<Row> rows = {finder.Find(line.at, line.from, line.to)};
    // Three edges, so two columns, are enough for the first row, because one of its names may span
    // several. The row after it needs four.
    if (rows.front().edges.size() < kColumns) continue;
    for (;;) {
      Row next = finder.Find(rows.back().bottom, line.from, line.to);
      const bool first = rows.size() == 1;
      const bool goesOn =
          first ? next.edges.size() > kColumns &&
                      std::ranges::all_of(rows.front().edges, [&next](double at) { return hasEdge(next.edges, at); })
                : haveSameEdges(rows.back(), next);
      if (!goesOn) break;
      rows.push_back(std::move(next));
    }
    if (rows.size() < kRows) continue;
    VNKGrid grid = gridOf(page, rows);
    const Rect box = dkRectTransform(grid.box, shown);
    // The names alone may have been taken for a table.
    const double names = grid.rows[static_cast<std::size_t>(countHeads(grid))] - kVNKSameWall;
    const auto isOfNames = [&](const VNKTableArea& table) {
      return table.why == VNKTableArea::Aligned && !table.annot && table.grid.turn == grid.turn &&
             rectOverlap(table.box, box) && table.grid.box.bottom > names;
    };
    const auto isOther = [&](const VNKTableArea& table) { return rectOverlap(table.box, box) && !isOfNames(table); };
    if (std::ranges::any_of(tables, isOther) || !isToFillIn(page, grid) || hasTextsBefore(page, grid)) continue;
    std::erase_if(tables, isOfNames);
    // Set only when a table is added: where a start fails, the next line below is still tried, as
    // a title row may have spoilt the first attempt.
    lowest = rows.back().bottom;
    tables.push_back({box, VNKTableArea::Aligned, nullptr, std::move(grid)});
  }
  // New tables were put at the end, so the list is ordered again from top to bottom; without new
  // ones its order isn't touched.
  if (lowest < HUGE_VAL)
    std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
