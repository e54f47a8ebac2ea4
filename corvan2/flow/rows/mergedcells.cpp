/*
 * Finds the cells that span several rows and cross the last row of a given cell, and tells how
 * their texts move when that row changes its height. The constructor turns cells and lines into
 * page space and keeps the cells that have text, each with its share from findShare. Find then
 * looks up the cell of a thing, and HasNoRoomFor tests whether it still fits.
 */
#include "corvan2/flow/rows/mergedcells.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"

// By the white above and below a text. Empty lines around a name in the middle need not be as many.
static double findShare(const Rect& cell, const Rect& text, double size) {
  // With letters of 10 points, white of 10 above and 14 below counts as the middle, for 4 is less
  // than 6; 3 and 30 means the head of the cell.
  constexpr double kUneven = 0.25, kLeast = 0.5;  // of all that white; ems
  const double above = cell.top - text.top, below = text.bottom - cell.bottom;
  if (std::fabs(above - below) < std::max(kUneven * (above + below), kLeast * size)) return 0.5;
  return above < below ? 0 : 1;
}

VNKMergedCells::VNKMergedCells(const VNKPage& page, const VNKGrid& grid, const VNKGridCell& row) {
  const int last = row.row + row.rowSpan - 1;
  for (const VNKGridCell& cell : grid.cells) {
    // The row must be an element of the grid, as its address tells it apart. For last = 2, a cell
    // of rows 0 to 2 stays and one of rows 0 to 1 goes.
    if (&cell == &row || cell.rowSpan < 2 || cell.row > last || cell.row + cell.rowSpan <= last) continue;
    const Rect box = dkRectTransform(cell.box, page.turns[grid.turn]);
    // Set for cells without text, too, though these aren't kept.
    begins_ |= cell.row == last;
    std::optional<Rect> text;
    double size = 0;
    for (const VNKLine& line : page.lines) {  // such names are often turned
      const Rect own = dkRectTransform({line.top, line.left, line.bottom, line.right}, page.turns[line.turn]);
      if (!rectHasPoint(box, rectCentre(own))) continue;
      text = text ? rectUnion(*text, own) : own;
      size = std::max(size, line.size);
    }
    if (text) cells_.push_back({box, *text, findShare(box, *text, size)});
  }
}

const VNKMergedCell* VNKMergedCells::Find(const Rect& thing) const {
  constexpr double kInset = 1, kAround = 2;  // points
  const bool line = std::min(thing.width(), thing.height()) < kVNKRuleThin;
  for (const VNKMergedCell& cell : cells_) {
    const Rect& box = cell.box;
    if (!rectHasPoint(box, rectCentre(thing))) continue;
    // A ground that fills the cell is not inset. Thin rules count only close to the text, as an
    // underline does.
    const bool inset = thing.left > box.left + kInset && thing.right < box.right - kInset &&
                       (thing.top < box.top - kInset || thing.bottom > box.bottom + kInset);
    if ((inset && !line) || rectInsideTol(thing, cell.text, kAround)) return &cell;
  }
  return nullptr;
}

bool VNKMergedCell::HasNoRoomFor(const Rect& thing, double lower) const {
  constexpr double kSpare = 0.5;  // points
  // The thing goes up by its share while the lower edge goes up by all of it. In a cell from 100
  // to 40 with a share of 0.5, a thing from 75 to 65 fits when 40 are lost, but at 52 its top gets
  // to 101 and sticks out.
  return thing.top + share * lower > box.top + kSpare || thing.bottom + share * lower < box.bottom + lower - kSpare;
}
