/*
 * Turns the items of each page into a single table that imitates their places. Paragraphs of one
 * line are first cut at wide gaps into cells, cells are gathered into bands by height, and their
 * left edges become the columns. Empty rows and cells then stand for the white between them. The
 * bands only point to the cells, so the cells must stay unmoved until the table has copied them.
 */
#include "talvek3/writers/exporttabs.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "talvek3/writers/exportframes.h"

namespace {

constexpr double kGap = 2.0 / 3;             // of the size of its letters, that parts a line
constexpr double kSameColumn = 1.0 / 20;     // of the page
constexpr std::size_t kMostEmptyRows = 200;  // between two others

void addParts(const DItem& item, std::vector<DItem>& cells) {
  const ParaInfo* para = std::get_if<ParaInfo>(&item.what);
  if (!para || para->lines.size() != 1 || item.turn != 0) return cells.push_back(item);
  const LinePlace& line = para->lines[0];
  // With an ascent of 9 and a descent of -3 a gap has to exceed 8 points: words that end at 100
  // and go on at 110 are parted, at 106 they aren't. A line without words gives no cell.
  for (std::size_t first = 0, end; first < line.words.size(); first = end) {
    for (end = first + 1; end < line.words.size(); ++end)
      if (line.words[end].left - line.words[end - 1].right > kGap * (line.ascent - line.descent)) break;
    DItem cell = item;
    ParaInfo& part = std::get<ParaInfo>(cell.what);
    part.runs = exportGetRuns(*para, line.words[first].first, line.words[end - 1].end);
    // The stops belonged to the whole line; now the columns put the parts in their places.
    part.props.tabs.reset();
    cell.box.left = line.start.x + line.words[first].left;
    cell.box.right = line.start.x + line.words[end - 1].right;
    // Only the first part keeps the targets, so that a link still finds a single place.
    if (first > 0) cell.targets.clear();
    cells.push_back(std::move(cell));
  }
}

struct Band {
  double top, bottom;
  std::vector<const DItem*> cells;
};

// Rows, by the middles of what stands in them; `unit`: how high one is.
std::vector<Band> bandsOf(const std::vector<DItem>& cells, double unit) {
  std::vector<Band> bands;
  for (const DItem& cell : cells) {
    const double middle = rectCentre(cell.box).y, top = middle + unit / 2, bottom = middle - unit / 2;
    const auto holds = [middle](const Band& band) { return middle <= band.top && middle >= band.bottom; };
    // A band grows with what it takes in. With a unit of 12, a middle at 700 opens 694 to 706; one
    // at 705 joins and lifts the top to 711, so that 710 fits as well.
    auto band = std::ranges::find_if(bands, holds);
    if (band == bands.end()) band = bands.insert(band, {top, bottom, {}});
    band->top = std::max(band->top, top);
    band->bottom = std::min(band->bottom, bottom);
    band->cells.push_back(&cell);
  }
  std::ranges::stable_sort(bands, std::greater(), &Band::top);
  for (Band& band : bands) std::ranges::stable_sort(band.cells, {}, [](const DItem* cell) { return cell->box.left; });
  return bands;
}

// The first paragraph among the cells gives the unit for all rows. Without text it is 0: only
// equal middles share a band, and no empty rows are made.
VNKTable tableOf(const VNKPageLook& page, const std::vector<DItem>& cells) {
  const auto text = std::ranges::find_if(cells, [](auto& cell) { return std::holds_alternative<ParaInfo>(cell.what); });
  const double unit = text == cells.end() ? 0 : text->box.height(), same = kSameColumn * page.width;
  const std::vector<Band> bands = bandsOf(cells, unit);
  std::vector<double> begins;
  for (const Band& band : bands)
    for (const DItem* cell : band.cells)
      if (std::ranges::none_of(begins, [&](double each) { return std::fabs(each - cell->box.left) <= same; }))
        begins.push_back(cell->box.left);
  std::ranges::sort(begins);
  VNKTable table;
  std::size_t columns = begins.size();
  for (const Band& band : bands) {
    const Band* above = &band == bands.data() ? nullptr : &band - 1;
    // White of up to one unit needs no row. With a unit of 12 and 60 points between two bands, 48
    // remain, which gives four empty rows.
    double gap = above && unit > 0 ? above->bottom - band.top - unit : 0;
    for (; gap > 0 && table.rows.size() < kMostEmptyRows * bands.size(); gap -= unit) {
      table.rows.emplace_back();
      table.heights.push_back(unit);
    }
    table.heights.push_back(std::max(band.top - band.bottom, 1.0));
    std::vector<VNKTableCell>& row = table.rows.emplace_back();
    for (const DItem* cell : band.cells) {
      while (row.size() < begins.size() && begins[row.size()] + same < cell->box.left) row.emplace_back();
      // On a page 612 wide, edges within 30.6 count as the same. With columns at 72 and 300, a
      // cell at 310 skips the first and lands in the second. If its column is taken already, it
      // goes into the next, even past the last one known.
      row.push_back({1, 1, {*cell}});
    }
    columns = std::max(columns, row.size());
  }
  // Columns that only such crowded rows need begin at the right edge of the page and get the least
  // width, 1.
  begins.resize(columns, page.width);
  for (std::size_t i = 0; i < columns; ++i)
    table.columns.push_back(std::max((i + 1 < columns ? begins[i + 1] : page.width) - begins[i], 1.0));
  for (std::vector<VNKTableCell>& row : table.rows) row.resize(columns);
  return table;
}

}  // namespace

void exportMakeTabs(VNKContent& content) {
  std::vector<DItem> pages;
  exportForEachPage(content, [&](const VNKPageLook& page, std::span<const DItem> items) {
    std::vector<DItem> cells;
    for (const DItem& item : items)
      if (item.box.width() > 0 && item.box.height() > 0) addParts(item, cells);
    if (cells.empty()) return 0;
    DItem whole;
    whole.page = page.page;
    whole.box = {page.height, 0, 0, page.width};
    whole.what = tableOf(page, cells);
    pages.push_back(std::move(whole));
    return 0;
  });
  // The items are replaced only after the walk, since the walk still reads them. A page without
  // cells leaves no item.
  content.items = std::move(pages);
}
