/*
 * Turns each page's text frames and pictures into boxes with their items, and the boxes into cells
 * of one table per page. exportMakeGrid gathers the boxes and hands them to tableOf, which first
 * parts those that overlap, then takes the sides of all boxes as grid lines and marks which box
 * holds which square. Runs of squares with the same box become one cell with spans. Boxes measure
 * y upwards from the page's bottom, rows downwards from its top, so each y is taken from
 * page.height on the way.
 */
#include "talvek3/writers/exportgrid.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "corvan2/page/tables/tables.h"
#include "talvek3/writers/exportframes.h"

namespace {

struct Part {
  Rect box;
  std::vector<DItem> items;
};

// Neighbours that overlap meet in the middle, on the side where they overlap least.
void partOverlaps(std::vector<Part>& parts) {
  // Boxes are cut in place, so a later pair is judged by what earlier pairs have left of them.
  for (std::size_t i = 0; i < parts.size(); ++i) {
    for (std::size_t j = i + 1; j < parts.size(); ++j) {
      Rect &a = parts[i].box, &b = parts[j].box, common;
      if (!rectIntersect(common, a, b) || common.width() <= 0 || common.height() <= 0) continue;
      // A common part 10 wide and 50 high means side by side: if it runs from x 100 to 110, both
      // boxes end at 105. One wider than high, or square, parts them by height.
      const bool beside = common.width() < common.height();
      const double x = (common.left + common.right) / 2, y = (common.top + common.bottom) / 2;
      if (beside && rectCentre(a).x < rectCentre(b).x)
        a.right = b.left = x;
      else if (beside)
        b.right = a.left = x;
      else if (rectCentre(a).y > rectCentre(b).y)
        a.bottom = b.top = y;
      else
        b.bottom = a.top = y;
    }
  }
}

// The nearest edge, not an equal one, as the edges need not hold the very value of a box's side.
std::size_t placeOf(const std::vector<double>& edges, double value) {
  const auto near = std::ranges::min_element(edges, {}, [value](double edge) { return std::fabs(edge - value); });
  return static_cast<std::size_t>(near - edges.begin());
}

VNKTable tableOf(const VNKPageLook& page, std::vector<Part> parts) {
  partOverlaps(parts);
  // With 0 and the page's width the columns span the whole page even where text keeps to the
  // middle. No such edge is added for the page's bottom.
  std::vector<double> xs{0, page.width}, ys{0};  // ys from the page's top
  for (const Part& part : parts) {
    xs.insert(xs.end(), {part.box.left, part.box.right});
    ys.insert(ys.end(), {page.height - part.box.top, page.height - part.box.bottom});
  }
  xs = vnkGridFindEdges(std::move(xs));
  ys = vnkGridFindEdges(std::move(ys));
  const std::size_t columns = xs.size() - 1, rows = ys.size() - 1;
  VNKTable table;
  for (std::size_t i = 0; i < columns; ++i) table.columns.push_back(xs[i + 1] - xs[i]);
  // Cells that reach over several columns don't tell how wide each of them is, so a row of empty ones does.
  table.rows.emplace_back(columns);
  table.heights.push_back(1);
  for (std::size_t i = 0; i < rows; ++i) table.heights.push_back(ys[i + 1] - ys[i]);
  // The squares point into `parts`, which must not grow or shrink from here on.
  std::vector<std::vector<const Part*>> grid(rows, std::vector<const Part*>(columns));
  std::vector<Part> squeezed;  // they have no cell of their own any more
  for (const Part& part : parts) {
    const std::size_t left = placeOf(xs, part.box.left), right = placeOf(xs, part.box.right);
    const std::size_t top = placeOf(ys, page.height - part.box.top),
                      bottom = placeOf(ys, page.height - part.box.bottom);
    // Both sides may have come to the same edge, which leaves no square. Otherwise whoever comes
    // first keeps the squares, and frames come before pictures.
    bool free = left < right && top < bottom;
    for (std::size_t y = top; y < bottom; ++y)
      for (std::size_t x = left; x < right; ++x) free = free && !grid[y][x];
    if (!free) {
      squeezed.push_back(part);
      continue;
    }
    for (std::size_t y = top; y < bottom; ++y)
      for (std::size_t x = left; x < right; ++x) grid[y][x] = &part;
  }
  // Empty squares join only sideways, those of a box also downwards.
  const auto spanOf = [&](std::size_t y, std::size_t x) {
    VNKTableCell cell;
    const Part* part = grid[y][x];
    while (x + static_cast<std::size_t>(cell.columnSpan) < columns &&
           grid[y][x + static_cast<std::size_t>(cell.columnSpan)] == part)
      ++cell.columnSpan;
    while (part && y + static_cast<std::size_t>(cell.rowSpan) < rows &&
           grid[y + static_cast<std::size_t>(cell.rowSpan)][x] == part)
      ++cell.rowSpan;
    if (part) cell.items = part->items;
    return cell;
  };
  for (std::size_t y = 0; y < rows; ++y) {
    std::vector<VNKTableCell> row;
    for (std::size_t x = 0; x < columns;) {
      // A box two rows high gets its cell in the upper row. In the lower one x still moves past
      // it, but no cell is added, as the row span already covers the place.
      const bool begins = !grid[y][x] || y == 0 || grid[y - 1][x] != grid[y][x];
      VNKTableCell cell = spanOf(y, x);
      x += static_cast<std::size_t>(cell.columnSpan);
      if (begins) row.push_back(std::move(cell));
    }
    table.rows.push_back(std::move(row));
  }
  // Their content goes into a last row over all columns, so that nothing is lost. Each row needs
  // its entry in heights.
  if (!squeezed.empty()) {
    VNKTableCell rest{1, static_cast<int>(columns), {}};
    for (Part& part : squeezed)
      rest.items.insert(rest.items.end(), std::make_move_iterator(part.items.begin()),
                        std::make_move_iterator(part.items.end()));
    table.rows.push_back({std::move(rest)});
    table.heights.push_back(0);
  }
  return table;
}

}  // namespace

void exportMakeGrid(VNKContent& content) {
  std::vector<DItem> pages;
  exportForEachPage(content, [&](const VNKPageLook& page, std::span<const DItem> items) {
    std::vector<Part> parts;
    for (const std::span<const DItem> frame : exportGroupFrames(items)) {
      // Frames that begin with something else are passed over; pictures are added below, once
      // each.
      if (!std::holds_alternative<ParaInfo>(frame.front().what)) continue;
      Part part{{}, {frame.begin(), frame.end()}};
      for (const DItem& item : frame) part.box = rectAddRect(part.box, item.box);
      parts.push_back(std::move(part));
    }
    for (const DItem& item : items)
      if (std::holds_alternative<PictureInfo>(item.what)) parts.push_back({item.box, {item}});
    if (parts.empty()) return 0;
    DItem whole;
    whole.page = page.page;
    whole.box = {page.height, 0, 0, page.width};
    whole.what = tableOf(page, std::move(parts));
    pages.push_back(std::move(whole));
    return 0;
  });
  // Only now, since the spans in the loop look into content.items. Pages without frames or
  // pictures leave no table.
  content.items = std::move(pages);
}
