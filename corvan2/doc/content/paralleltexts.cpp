/*
 * Gathers neighbouring columns that stand side by side in unlike speech and turns each such group
 * into a table, with a new row where the paragraphs of all its columns begin together. The
 * constructor reduces the page to columns of lines sorted from top to bottom, and the later steps
 * rely on that order. Run then collects the groups, has makeTable build a grid for each and drops
 * a grid that overlaps a table already in the list. A grid stays in the turned coordinates of the
 * text; only the box of the table is transformed for the page.
 */
#include "corvan2/doc/content/paralleltexts.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/columns/columnspeech.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kWhite = 0.6;  // ems above a line that begins a row, in one of the columns at least

struct Line {
  double base, top, bottom, size;
  bool begins;  ///< a paragraph
};

struct Column {
  Rect box;                 ///< of its text
  std::vector<Line> lines;  ///< from top to bottom
  VNKColumnSpeech speech;
};

class ParallelFinder {
 public:
  explicit ParallelFinder(const VNKPage& page) : page_(page) {
    std::vector<char> begins(page.lines.size());
    // A paragraph counts its lines within the galley, so galley.lines is needed to get the number
    // on the page.
    for (const VNKGalley& galley : page.galleys)
      for (const VNKPara& para : galley.paras) begins[galley.lines[para.first]] = true;
    for (const VNKColumn& each : page.columns) {
      Column column{{}, {}, vnkColumnReadSpeech(page, each)};
      for (const std::uint32_t block : each.blocks) {
        for (const std::uint32_t i : page.blocks[block].lines) {
          const VNKLine& line = page.lines[i];
          column.box = rectAddRect(column.box, {line.top, line.left, line.bottom, line.right});
          column.lines.push_back({line.base, line.top, line.bottom, line.size, begins[i] != 0});
        }
      }
      // The greatest base is the highest line. Both front() and the search in beginsRow need this
      // order.
      std::ranges::sort(column.lines, std::greater(), &Line::base);
      // isBeside and makeTable call front() on the lines, which an empty column could not answer.
      // Columns on both sides of a dropped one become neighbours.
      if (!column.lines.empty()) columns_.push_back(std::move(column));
    }
  }

  void Run(std::vector<VNKTableArea>& tables) const {
    for (std::size_t first = 0, end; first < columns_.size(); first = end) {
      for (end = first + 1; end < columns_.size() && isBeside(first, end);) ++end;
      if (end - first < 2) continue;
      VNKTableArea table = makeTable(
          {columns_.begin() + static_cast<std::ptrdiff_t>(first), columns_.begin() + static_cast<std::ptrdiff_t>(end)});
      // Tables that are in the list already win, and those added by this loop count among them.
      if (std::ranges::none_of(tables, [&](const VNKTableArea& each) { return rectOverlap(each.box, table.box); }))
        tables.push_back(std::move(table));
    }
    std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& each) { return each.box.top; });
  }

 private:
  // Behind those from `first` on, which stand beside each other already.
  bool isBeside(std::size_t first, std::size_t next) const {
    const Column& column = columns_[next];
    // Each pair has to differ: of columns in the languages A, B, A the first two make a table, and
    // the third begins the next group.
    return std::all_of(columns_.begin() + static_cast<std::ptrdiff_t>(first),
                       columns_.begin() + static_cast<std::ptrdiff_t>(next), [&](const Column& each) {
                         return column.box.left > each.box.right && column.speech.IsUnlike(each.speech) &&
                                isSameBase(column.lines.front(), each.lines.front());
                       });
  }

  static bool isSameBase(const Line& one, const Line& other) { return vnkIsInRow(one.base, other.base, one.size); }

  // Where all columns begin a paragraph, or have ended.
  static bool beginsRow(const std::vector<Column>& columns, const Line& line) {
    bool white = false;
    return line.begins &&
           std::ranges::all_of(columns,
                               [&](const Column& column) {
                                 // The first line at this height or lower; the tolerance also
                                 // catches one that stands slightly higher than `line`.
                                 const auto own = std::ranges::find_if(column.lines, [&](const Line& each) {
                                   return each.base < line.base + kVNKInRow * line.size;
                                 });
                                 // The row at the top has its edge from makeTable already.
                                 if (own == column.lines.begin()) return false;
                                 // Noted before the return and read only after all columns were
                                 // asked. At a size of 10, one column needs more than 6 points of
                                 // white here.
                                 white |= own != column.lines.end() && own[-1].bottom - own->top > kWhite * line.size;
                                 return own == column.lines.end() || (own->begins && isSameBase(*own, line));
                               }) &&
           white;
  }

  VNKTableArea makeTable(const std::vector<Column>& columns) const {
    constexpr double kBefore = 2;  // points from the edge of a cell to its text
    VNKTableArea area;
    area.why = VNKTableArea::Placed;
    VNKGrid& grid = area.grid;
    grid.turn = page_.mainTurn;
    Rect text;
    for (const Column& column : columns) {
      // These are edges, not widths: two columns give two left edges and, after the loop, one
      // right edge.
      grid.columns.push_back(column.box.left - kBefore);
      text = rectAddRect(text, column.box);
    }
    grid.columns.push_back(text.right + kBefore);
    grid.rows.push_back(text.top + 1);
    // Only lines of the first column can begin a row, so what the others say after its end stays
    // in the last row.
    for (const Line& line : columns.front().lines)
      if (beginsRow(columns, line)) grid.rows.push_back(line.top + 1);
    grid.rows.push_back(text.bottom - 1);
    for (int row = 0; row + 1 < static_cast<int>(grid.rows.size()); ++row)
      for (int i = 0; i < static_cast<int>(columns.size()); ++i) grid.cells.push_back({row, i, 1, 1, {}});
    grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
    vnkGridFinish(grid);
    area.box = dkRectTransform(grid.box, dkMatrixConcat(page_.turns[grid.turn], dkPageGetMatrix(page_.page)));
    return area;
  }

  const VNKPage& page_;
  std::vector<Column> columns_;
};

}  // namespace

void vnkPageFindParallel(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (page.columns.size() > 1) ParallelFinder(page).Run(tables);
}
