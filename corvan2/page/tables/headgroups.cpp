/*
 * Rebuilds the head rows of a grid in two ways, the second being tried when the first changed
 * nothing. The first cuts a row in two along lines drawn inside it, with names of groups above and
 * those of their columns below. The second collects what stands in each row and column, takes the
 * rows above the first row of figures as the head, joins rows that hold further lines of the same
 * names, and then widens names over the columns of their group. Heights grow upwards, so the edges
 * of rows fall from the first to the last.
 */
#include "corvan2/page/tables/headgroups.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/figurelines.h"

namespace {

// What a row has in one column.
struct Text {
  // Inside out while empty, so min and max take over the first word as it is, and joining an empty
  // text changes nothing. An empty text counts as a number for the same reason, so IsEmpty() must
  // be asked first.
  double left = HUGE_VAL, right = -HUGE_VAL, top = -HUGE_VAL, bottom = HUGE_VAL, size = 0;
  bool number = true;

  bool IsEmpty() const { return left > right; }
  double middle() const { return (left + right) / 2; }
};

class HeadGrouper {
 public:
  HeadGrouper(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) : walls_(walls), grid_(grid) {
    const std::size_t columns = grid.columns.size() - 1;
    rows_.assign(grid.rows.size() - 1, std::vector<Text>(columns));
    for (const VNKWord& word : page.words) {
      const Point middle = vnkWordGetMiddle(word);
      // Words outside the cells must go here, as the searches below would put them into the
      // nearest outer row or column.
      if (word.turn != grid.turn || word.blank || !(word.size > 0) || vnkGridFindCell(grid, middle) < 0) continue;
      const auto row = std::lower_bound(grid.rows.begin() + 1, grid.rows.end() - 1, middle.y, std::greater());
      // The outer edges are left out, so the result is a column that exists. With edges at 0, 50,
      // 100 and 150, a middle at 70 finds the edge 100 at index 2, which gives column 1.
      const auto column = std::lower_bound(grid.columns.begin() + 1, grid.columns.end() - 1, middle.x);
      Text& text = rows_[static_cast<std::size_t>(row - grid.rows.begin() - 1)]
                        [static_cast<std::size_t>(column - grid.columns.begin() - 1)];
      text.left = std::min(text.left, word.left);
      text.right = std::max(text.right, word.right);
      text.top = std::max(text.top, word.base + word.size);
      text.bottom = std::min(text.bottom, word.base);
      text.size = std::max(text.size, static_cast<double>(word.size));
      // A single word that is no number, or is a year, makes a name of the whole text. A row of
      // years thus stays in the head.
      text.number &= vnkIsNumber(vnkWordText(page, word)) && !vnkIsYear(vnkWordText(page, word));
    }
  }

  bool Run() {
    const auto hasFigures = [](const std::vector<Text>& row) {
      return std::count_if(row.begin() + 1, row.end(),
                           [](const Text& text) { return !text.IsEmpty() && text.number; }) > 1;
    };
    const auto first = std::ranges::find_if(rows_, hasFigures);
    if (first == rows_.end()) return false;
    auto head = static_cast<std::size_t>(first - rows_.begin());
    bool any = false;
    // Goes upwards because join() moves only the rows below the joined ones, so the smaller
    // numbers still hold. With three rows in the head it tries to join row 2 to row 1, then row 1
    // to row 0. The head shrinks with each join, so it still ends at the first row of figures.
    for (std::size_t row = head; row-- > 1;) {
      if (!isOneRow(row)) continue;
      join(row);
      --head;
      any = true;
    }
    // widen() reads the row below, which exists for each row of the head because the row of
    // figures follows.
    for (std::size_t row = 0; row < head; ++row) any |= widen(row);
    return any;
  }

 private:
  // Whether a line runs between two texts above each other.
  const VNKWall* findLine(const Text& above, const Text& below) const {
    const auto isBetween = [&](const VNKWall& wall) {
      // The line has to reach across the whole upper text, give or take a point; how wide the
      // lower one is does not matter.
      return wall.at < above.bottom + 1 && wall.at > below.bottom && wall.from < above.left + 1 &&
             wall.to > above.right - 1;
    };
    const auto line = std::ranges::find_if(walls_.across, isBetween);
    return line == walls_.across.end() ? nullptr : &*line;
  }
  // Whether a text may be the next line of the one above it.
  bool goesOn(const Text& above, const Text& below) const {
    constexpr double kMostStep = 1.4;  // ems from line to line
    // Subtracting the size from the top gives the base of the upper line of the lower text, even
    // after join() has added lines to it. At size 10, bases at 500 and 488 are 12 apart, less than
    // 14, so the text goes on; at 485 they are 15 apart and it does not.
    return !below.IsEmpty() && above.bottom - (below.top - below.size) < kMostStep * below.size &&
           !findLine(above, below);
  }
  // Whether a cell of several rows covers this one. join() puts cells of a single row in place of
  // the old ones and would break such a cell.
  bool isHigh(std::size_t row) const {
    return std::ranges::any_of(grid_.cells, [at = static_cast<int>(row)](const VNKGridCell& cell) {
      return cell.rowSpan > 1 && cell.row <= at && cell.row + cell.rowSpan > at;
    });
  }

  // Whether a row of the head has the next lines of the names above it. Texts that run together over several columns
  // are names of these only where each stands right above or below another one.
  bool isOneRow(std::size_t row) const {
    const std::vector<Text>&above = rows_[row - 1], &below = rows_[row];
    if (isHigh(row - 1) || isHigh(row) || !above[0].IsEmpty()) return false;
    std::size_t names = 0;
    for (std::size_t column = 0; column < above.size(); ++column) {
      const Text &name = above[column], &next = below[column];
      if (name.IsEmpty()) continue;
      // Each name above needs a next line. A text below with nothing above it is allowed.
      if (!goesOn(name, next)) return false;
      ++names;
    }
    const auto isApart = [&](const VNKGridCell& cell) {
      const auto at = static_cast<std::size_t>(cell.row);
      // Only wide cells in one of the two rows matter here. Where such a cell has texts in both
      // rows of a column, their middles must agree, or its words are one running text that must
      // not be cut into columns.
      if (cell.columnSpan == 1 || (at != row && at + 1 != row)) return true;
      for (int i = 0; i < cell.columnSpan; ++i) {
        const auto column = static_cast<std::size_t>(cell.column + i);
        const Text &name = above[column], &next = below[column];
        if (!name.IsEmpty() && !next.IsEmpty() && !vnkIsSameWall(name.middle(), next.middle())) return false;
      }
      return true;
    };
    return names > 1 && std::ranges::all_of(grid_.cells, isApart);
  }
  void join(std::size_t row) {
    const int number = static_cast<int>(row);
    for (std::size_t column = 0; column < rows_[row].size(); ++column) {
      Text &above = rows_[row - 1][column], &below = rows_[row][column];
      above = {std::min(above.left, below.left),     std::max(above.right, below.right), std::max(above.top, below.top),
               std::min(above.bottom, below.bottom), std::max(above.size, below.size),   above.number && below.number};
    }
    rows_.erase(rows_.begin() + number);
    // This edge lies between the two rows. It has to go together with the entry in rows_, as both
    // are looked up by the same row number.
    grid_.rows.erase(grid_.rows.begin() + number);
    // For number 2 the cells of rows 1 and 2 go, those of row 3 move up to row 2, and row 1 gets a
    // new cell for each column.
    std::erase_if(grid_.cells, [=](const VNKGridCell& cell) { return cell.row == number || cell.row == number - 1; });
    for (VNKGridCell& cell : grid_.cells) cell.row -= cell.row > number;
    for (int column = 0; column + 1 < static_cast<int>(grid_.columns.size()); ++column)
      grid_.cells.push_back({number - 1, column, 1, 1, {}});
    finish();
  }

  // Names of groups have a line below them that is as wide as the group, or stand in its middle.
  bool widen(std::size_t row) {
    if (isHigh(row)) return false;
    std::vector<VNKGridCell> groups;
    for (const VNKGridCell& cell : grid_.cells) {
      // A name in the first column is left as it is, since it stands over the names of rows and
      // not over a group.
      if (cell.row != static_cast<int>(row) || (cell.column == 0 && !rows_[row][0].IsEmpty())) continue;
      const VNKGridCell group = findGroup(cell);
      if ((group.columnSpan != cell.columnSpan || group.column != cell.column) && !isParted(group))
        groups.push_back(group);
    }
    if (groups.empty()) return false;
    // Groups are placed only after the loop above, because place() changes the cells that it goes
    // through. Where two groups overlap, the later one takes the columns.
    for (const VNKGridCell& group : groups) place(group);
    joinBeside(static_cast<int>(row));
    finish();
    return true;
  }
  // Whether an upright line runs through a name or beside it.
  bool isParted(const VNKGridCell& group) const {
    constexpr double kEdge = 3;  // points from a line to where its columns part
    const auto column = static_cast<std::size_t>(group.column), row = static_cast<std::size_t>(group.row);
    // Lines near the outer edges of the group are its borders and do not part it. Only those
    // further inside that cross the middle of the row do.
    const double left = grid_.columns[column] + kEdge,
                 right = grid_.columns[column + static_cast<std::size_t>(group.columnSpan)] - kEdge,
                 middle = (grid_.rows[row] + grid_.rows[row + 1]) / 2;
    return std::ranges::any_of(walls_.upright, [=](const VNKWall& wall) {
      return wall.at > left && wall.at < right && wall.from < middle && wall.to > middle;
    });
  }
  // What a group leaves of the cells that it takes has no name.
  void place(const VNKGridCell& group) {
    const int end = group.column + group.columnSpan;
    std::vector<VNKGridCell> left;
    std::erase_if(grid_.cells, [&](const VNKGridCell& cell) {
      const int cellEnd = cell.column + cell.columnSpan;
      if (cell.row != group.row || cell.column >= end || cellEnd <= group.column) return false;
      // If a cell over columns 1 and 2 meets a group that starts at column 2, column 1 is left
      // over and gets a cell of its own, so that the row has no gap.
      for (int column = cell.column; column < cellEnd; ++column)
        if (column < group.column || column >= end) left.push_back({cell.row, column, 1, 1, {}});
      return true;
    });
    grid_.cells.insert(grid_.cells.end(), left.begin(), left.end());
    grid_.cells.push_back(group);
  }
  // Names of single columns beside those of groups may have their next line as high as the names within these.
  void joinBeside(int row) {
    std::vector<int> joined;
    for (VNKGridCell& cell : grid_.cells) {
      const auto column = static_cast<std::size_t>(cell.column), at = static_cast<std::size_t>(row);
      if (cell.row != row || cell.columnSpan > 1 || rows_[at][column].IsEmpty()) continue;
      const auto isBelow = [&cell](const VNKGridCell& other) {
        return other.row == cell.row + 1 && other.column == cell.column && other.columnSpan == 1 && other.rowSpan == 1;
      };
      // There must be a single cell right below to take in; otherwise a span of two rows would
      // overlap a wider or higher one.
      if (!goesOn(rows_[at][column], rows_[at + 1][column]) || std::ranges::none_of(grid_.cells, isBelow)) continue;
      // From here on isHigh() is true for the next row, so widen() leaves that row alone.
      cell.rowSpan = 2;
      joined.push_back(cell.column);
    }
    // Done after the loop, which holds references into the cells.
    std::erase_if(grid_.cells, [&](const VNKGridCell& cell) {
      return cell.row == row + 1 && std::ranges::find(joined, cell.column) != joined.end();
    });
  }
  VNKGridCell findGroup(const VNKGridCell& cell) const {
    const std::vector<Text>&names = rows_[static_cast<std::size_t>(cell.row)],
          &below = rows_[static_cast<std::size_t>(cell.row) + 1];
    const auto from = static_cast<std::size_t>(cell.column), to = from + static_cast<std::size_t>(cell.columnSpan);
    // Gets only its sides and its bottom, which are what goesOn() and findLine() read of an upper
    // text.
    Text name;
    for (std::size_t i = from; i < to; ++i) {
      if (names[i].IsEmpty()) continue;
      name.left = std::min(name.left, names[i].left);
      name.right = std::max(name.right, names[i].right);
      name.bottom = std::min(name.bottom, names[i].bottom);
    }
    if (name.IsEmpty()) return cell;
    const auto groupOf = [&cell](std::size_t begin, std::size_t behind) {
      VNKGridCell group = cell;
      group.column = static_cast<int>(begin);
      group.columnSpan = static_cast<int>(behind - begin);
      return group;
    };
    // A line below the name decides before any white does; an empty range means that no line fits.
    if (const auto [begin, behind] = findColumnsOfLine(names, below, name); begin < behind)
      return groupOf(begin, behind);
    // As far as nothing else stands beside it, and names stand below.
    std::size_t first = from, end = to;
    while (first > 1 && names[first - 1].IsEmpty() && !below[first - 1].IsEmpty()) --first;
    while (end < names.size() && names[end].IsEmpty() && !below[end].IsEmpty()) ++end;
    // A name with nothing below one of its own columns cannot be widened by its middle.
    for (std::size_t i = from; i < to; ++i)
      if (below[i].IsEmpty()) return cell;
    // A text close below is the next line of the name and not the name of a column in its group.
    if (goesOn(name, below[(from + to) / 2])) return cell;
    // Tries the widest reach first for each start. With names below in the middle of 100, 150 and
    // 200 and this one at 150 over the second, the outer two give (100 + 200) / 2 = 150, so it
    // takes all three. A reach no wider than the cell is not tried.
    for (std::size_t begin = first; begin <= from; ++begin)
      for (std::size_t behind = end; behind >= to; --behind)
        if (behind - begin > to - from &&
            vnkIsSameWall((below[begin].middle() + below[behind - 1].middle()) / 2, name.middle()))
          return groupOf(begin, behind);
    return cell;
  }

  // The columns above which the line below a name runs, if it belongs to this name alone: from one to behind the last.
  std::pair<std::size_t, std::size_t> findColumnsOfLine(const std::vector<Text>& names, const std::vector<Text>& below,
                                                        const Text& name) const {
    constexpr std::pair<std::size_t, std::size_t> kNone{0, 0};
    Text next;  // the names below
    // The highest text of the row below, so that the line must lie above the whole row.
    for (const Text& text : below)
      if (!text.IsEmpty() && (next.IsEmpty() || text.bottom > next.bottom)) next = text;
    const VNKWall* line = next.IsEmpty() ? nullptr : findLine(name, next);
    if (!line) return kNone;
    const std::vector<double>& edges = grid_.columns;
    // A column belongs to the line if its middle is above it. With edges at 100, 150, 200 and 250,
    // a line from 105 to 195 takes the first two columns and not the third.
    const auto isAbove = [&](std::size_t column) {
      const double middle = (edges[column] + edges[column + 1]) / 2;
      return middle > line->from && middle < line->to;
    };
    std::size_t begin = 1;
    while (begin < names.size() && !isAbove(begin)) ++begin;
    std::size_t behind = begin;
    bool named = false;
    for (; behind < names.size() && isAbove(behind); ++behind) {
      const Text& other = names[behind];
      // Another name that sticks out of this one by more than a point shares the line, which then
      // tells nothing about a single group.
      if (!other.IsEmpty() && (other.left < name.left - 1 || other.right > name.right + 1)) return kNone;
      named |= !below[behind].IsEmpty();
    }
    // Looks in all rows below the line, not just the next one, for a text of this column that the
    // line runs over.
    const auto touches = [&](std::size_t column) {
      return std::ranges::any_of(rows_, [&](const std::vector<Text>& row) {
        const Text& text = row[column];
        return !text.IsEmpty() && text.bottom < line->at && text.left < line->to && text.right > line->from;
      });
    };
    // If the line also runs over texts in the column before or behind, it is wider than the group,
    // as a rule across the table would be. At least one column needs a name below it. That test
    // comes first and also stops the search where no column was found.
    const bool whole = named && !touches(begin - 1) && (behind == names.size() || !touches(behind));
    return whole ? std::pair(begin, behind) : kNone;
  }

  // Puts the cells back in the order of rows and columns, since joining and placing add new ones
  // at the end.
  void finish() {
    std::ranges::stable_sort(grid_.cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
    vnkGridFinish(grid_);
  }

  const VNKWalls& walls_;
  VNKGrid& grid_;
  std::vector<std::vector<Text>> rows_;
};

// A name of two lines may keep the names of groups and those of their columns in one row. Lines below the names of the
// groups part it.
class GroupParter {
 public:
  GroupParter(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) : page_(page), walls_(walls), grid_(grid) {}

  bool Run() {
    constexpr int kMostHead = 4;  // rows
    // The last row is left out, and the first row that can be parted ends the search, as its new
    // edge moves the rows below.
    for (int row = 0; row < kMostHead && row + 2 < std::ssize(grid_.rows); ++row)
      if (const std::vector<VNKGridCell> groups = findGroups(row); !groups.empty() && part(row, groups)) return true;
    return false;
  }

 private:
  bool hasText(const Rect& box) const { return !vnkPageFindWordsIn(page_, grid_.turn, box).empty(); }

  std::vector<VNKGridCell> findGroups(int row) {
    constexpr double kInside = 4;  // points
    const double top = grid_.rows[static_cast<std::size_t>(row)],
                 bottom = grid_.rows[static_cast<std::size_t>(row) + 1];
    std::vector<VNKGridCell> groups;
    for (const VNKWall& wall : walls_.across) {
      // The line must lie well inside the row with text on both sides. The first one that gives a
      // group sets the height, and others count only at that height, because the row gets a single
      // new edge.
      if (wall.at > top - kInside || wall.at < bottom + kInside || (!groups.empty() && !vnkIsSameWall(wall.at, at_)) ||
          !hasText({top, wall.from, wall.at, wall.to}) || !hasText({wall.at, wall.from, bottom, wall.to}))
        continue;
      VNKGridCell group{row, 0, 1, 0, {}};
      for (std::size_t column = 0; column + 1 < grid_.columns.size(); ++column) {
        // White beside a name belongs to its column, but not to the group.
        const auto names =
            vnkPageFindWordsIn(page_, grid_.turn, {wall.at, grid_.columns[column], bottom, grid_.columns[column + 1]});
        const auto isBelow = [&wall](const VNKWord* word) {
          return vnkWordGetMiddle(*word).x > wall.from && vnkWordGetMiddle(*word).x < wall.to;
        };
        if (std::ranges::none_of(names, isBelow)) continue;
        if (group.columnSpan++ == 0) group.column = static_cast<int>(column);
      }
      // A line below one column names no group, and one below all columns parts the head from the
      // rest rather than making groups.
      if (group.columnSpan < 2 || group.columnSpan + 1 >= std::ssize(grid_.columns)) continue;
      at_ = wall.at;
      addGroups(group, {top, wall.from, wall.at, wall.to}, groups);
    }
    return groups;
  }

  // One line may run below several names, each of which stands in the middle of its group.
  void addGroups(VNKGridCell group, const Rect& names, std::vector<VNKGridCell>& groups) const {
    constexpr double kApart = 1;  // ems
    // There is at least one band, because findGroups() has already found text in the same box.
    std::vector<VNKBand> bands = vnkFindBands(page_, vnkPageFindWordsIn(page_, grid_.turn, names), kApart);
    std::vector<VNKPiece>& texts = bands.front().pieces;
    std::ranges::sort(texts, {}, &VNKPiece::left);
    const int end = group.column + group.columnSpan;
    // With texts in more than one band, the names cannot be told apart by their order from left to
    // right, and the line keeps one group.
    for (std::size_t i = 1; i < texts.size() && bands.size() == 1; ++i) {
      // Halfway between the middles of two neighbours is about where their groups meet. Names from
      // 100 to 140 and from 200 to 260 give 700 / 4 = 175, and the nearest edge of a column
      // becomes the border.
      const double middle = (texts[i - 1].left + texts[i - 1].right + texts[i].left + texts[i].right) / 4;
      const auto edge = std::ranges::min_element(grid_.columns, {}, [=](double x) { return std::fabs(x - middle); });
      const auto next = static_cast<int>(edge - grid_.columns.begin());
      // A border at or outside the ends would leave a group without columns.
      if (next <= group.column || next >= end) continue;
      group.columnSpan = next - group.column;
      groups.push_back(group);
      group.column = next;
    }
    group.columnSpan = end - group.column;
    groups.push_back(group);
  }

  // Works on copies, so the grid is unchanged when it returns false.
  bool part(int row, const std::vector<VNKGridCell>& groups) {
    std::vector<VNKGridCell> cells = groups;
    for (VNKGridCell cell : grid_.cells) {
      const int end = cell.column + cell.columnSpan;
      const auto overlaps = [&](const VNKGridCell& group) {
        return cell.column < group.column + group.columnSpan && end > group.column;
      };
      const auto isIn = [&](const VNKGridCell& group) {
        return cell.column >= group.column && end <= group.column + group.columnSpan;
      };
      if (cell.row > row) {
        ++cell.row;
      } else if (cell.row + cell.rowSpan > row) {
        const bool grouped = std::ranges::any_of(groups, overlaps);
        // A cell under a group must be one row high and lie wholly within that group; otherwise
        // the new edge would cut through it.
        if (grouped && (cell.rowSpan > 1 || std::ranges::none_of(groups, isIn))) return false;
        // Cells under a group move down below its name, and those beside it now reach over both
        // rows.
        grouped ? ++cell.row : ++cell.rowSpan;
      }
      cells.push_back(cell);
    }
    std::ranges::stable_sort(cells, {}, [](const VNKGridCell& cell) { return std::pair(cell.row, cell.column); });
    grid_.cells = std::move(cells);
    // Edges at 700, 660 and 640 with a line at 682 in row 0 become 700, 682, 660 and 640.
    grid_.rows.insert(grid_.rows.begin() + row + 1, at_);
    vnkGridFinish(grid_);
    return true;
  }

  const VNKPage& page_;
  const VNKWalls& walls_;
  VNKGrid& grid_;
  // Set by findGroups() together with its first group, and read by part() only when there is one.
  double at_ = 0;  // where the lines are
};

}  // namespace

bool vnkGridGroupHead(const VNKPage& page, const VNKWalls& walls, VNKGrid& grid) {
  // Parting needs two rows and three columns, grouping one row more, as there is always one edge
  // more than rows or columns. After a successful parting the grouper is not run.
  if (grid.rows.size() > 2 && grid.columns.size() > 3 && GroupParter(page, walls, grid).Run()) return true;
  return grid.rows.size() > 3 && grid.columns.size() > 3 && HeadGrouper(page, walls, grid).Run();
}
