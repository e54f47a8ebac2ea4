/*
 * Builds grids of rows and columns from texts whose cells are known. A frame carries its cell as
 * six numbers under one key: vnkGalleyNoteCell writes them, and vnkPageAddStoredTables reads them
 * back through the words of the page. It groups the frames into tables, closes up their numbers,
 * fills gaps with empty cells and calls vnkGridFromCells, which finds edges between the texts and
 * then moves those of rows to drawn lines. Typed rows are parted last, as partRows looks texts up
 * in the finished grid. Heights grow upwards, so edges of rows fall from first to last.
 */
#include "corvan2/page/tables/knowncells.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/ruledcells.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlstory.h"

namespace {

constexpr int kMostRows = 10'000, kMostColumns = 1000;
const DKName kCell = dkNameCreate("Cell");

// One cell along one axis, with where its text begins and ends. Rows pass negated heights, so that
// `from` comes before `to` there, too.
struct Extent {
  int first, span;
  double from, to;
};

// Halfway between what ends before an edge and what begins behind it, where the fewest texts reach over it.
double findEdge(std::span<const double> ends, std::span<const double> begins) {
  constexpr double kIn = kVNKSameWall / 2;    // letters reach a little into the next line
  std::vector<std::pair<double, int>> steps;  // by how many more texts reach over what is behind them
  for (const double end : ends) steps.emplace_back(end - kIn, -1);
  for (const double begin : begins) steps.emplace_back(begin + kIn, 1);
  std::ranges::sort(steps);
  // Each end takes one off and each begin adds one, so the sum is lowest where the fewest texts
  // reach over. With ends at 10 and 12 and a begin at 20 it falls to -2 behind 12, and the edge is
  // 16, as kIn cancels out.
  int over = 0, fewest = 0;
  // This stays where nothing ends before the edge: one point before the first step.
  double edge = steps.front().first - 1;
  for (std::size_t i = 0; i < steps.size(); ++i) {
    over += steps[i].second;
    // Equal sums keep the first gap: ends at 10 and 30 with begins at 20 and 40 give 15, not 35.
    if (over >= fewest) continue;
    fewest = over;
    edge = i + 1 < steps.size() ? (steps[i].first + steps[i + 1].first) / 2 : steps[i].first + 1;
  }
  return edge;
}
template <class GetExtent>
std::vector<double> findEdges(std::span<const VNKKnownCell> cells, int count, double from, double to, GetExtent get) {
  const auto size = static_cast<std::size_t>(count) + 1;
  std::vector<std::vector<double>> ends(size), begins(size);
  for (const VNKKnownCell& cell : cells) {
    if (!cell.any) continue;
    // A cell counts only at its two outer edges, so a text that spans several columns may cross
    // those between them.
    const Extent extent = get(cell);
    begins[static_cast<std::size_t>(extent.first)].push_back(extent.from);
    ends[static_cast<std::size_t>(extent.first + extent.span)].push_back(extent.to);
  }
  std::vector<double> edges(size, from);
  edges.back() = to;
  // The outer edges are given. An inner one that no text touches falls onto the edge before it, as
  // does one that would lie before that, so the order holds for all but the last edge.
  for (std::size_t i = 1; i + 1 < size; ++i)
    edges[i] = std::max(edges[i - 1], ends[i].empty() && begins[i].empty() ? from : findEdge(ends[i], begins[i]));
  return edges;
}

// What a frame says of its cell: the table as the page that it was first seen on and its number there, then the row,
// the column and how many of them it spans.
using CellNote = std::array<std::int64_t, 6>;

std::optional<CellNote> readNote(const DKDict* frame) {
  const DKArray* array = frame ? dkDictGetArray(frame, kCell) : nullptr;
  std::array<double, 6> values;
  if (dkArrayGetReals(array, values.data(), values.size()) != values.size()) return {};
  constexpr double kMost = 1e9;
  CellNote note;
  for (std::size_t i = 0; i < note.size(); ++i) {
    // Asked this way round, NaN is refused as well, before the cast, which isn't defined for it.
    if (!(values[i] >= 0 && values[i] < kMost)) return {};
    note[i] = static_cast<std::int64_t>(values[i]);
  }
  // The sums bound where a cell ends, not just where it begins: row 9999 may span one row, but not
  // two.
  const auto [page, table, row, column, rowSpan, columnSpan] = note;
  if (rowSpan < 1 || columnSpan < 1 || row + rowSpan > kMostRows || column + columnSpan > kMostColumns) return {};
  return note;
}

// Rows may have gone to another page, and columns have lost their text: those that are left stand beside each other.
int closeUp(std::vector<VNKKnownCell>& cells, int VNKGridCell::*first, int VNKGridCell::*span) {
  // Each begin and end of a cell gets the next number. Columns 0 to 1 and 3 to 5 have the places
  // 0, 1, 3 and 5, which become 0 to 3: the gap is one column now, and the second cell spans one
  // instead of two.
  std::map<int, int> places;
  for (const VNKKnownCell& cell : cells) places[cell.place.*first] = places[cell.place.*first + cell.place.*span] = 0;
  int count = 0;
  for (auto& [place, number] : places) number = count++;
  for (VNKKnownCell& cell : cells) {
    // Looked up before the begin changes, as it needs the old numbers.
    const int end = places[cell.place.*first + cell.place.*span];
    cell.place.*first = places[cell.place.*first];
    cell.place.*span = end - cell.place.*first;
  }
  return count - 1;
}

// Where several columns have a text below another one in the same row, there are two.
void partRows(std::vector<Rect> texts, VNKGrid& grid) {
  // Two texts in a single column are just paragraphs of one cell.
  constexpr std::ptrdiff_t kLeast = 2;
  struct Text {
    Rect box;
    int column;
  };
  std::map<int, std::vector<Text>, std::greater<>> rows;  // from below: the numbers of those above hold
  std::ranges::sort(texts, std::greater(), &Rect::top);
  for (const Rect& text : texts) {
    const int number = vnkGridFindCell(grid, rectCentre(text));
    if (number < 0) continue;
    const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(number)];
    // A cell over several rows doesn't tell which of them to part.
    if (cell.rowSpan == 1) rows[cell.row].push_back({text, cell.column});
  }
  for (const auto& [row, own] : rows) {
    std::vector<double> edges;
    std::set<int> above;
    double bottom = own.front().box.bottom;
    for (std::size_t first = 0, end; first < own.size(); first = end) {
      // Between the band above and this one. The first band has none above it, but its edge isn't
      // used, as `above` is still empty.
      const double edge = (bottom + own[first].box.top) / 2;
      bottom = own[first].box.bottom;
      std::set<int> columns;
      for (end = first; end < own.size() && own[end].box.top > bottom + kVNKSameWall; ++end) {  // letters touch others
        bottom = std::min(bottom, own[end].box.bottom);
        columns.insert(own[end].column);
      }
      // With texts from 100 to 90 and from 85 to 75 in columns 0 and 1, the second band finds both
      // columns in `above`, and the row is parted at 87.5. `above` then starts again, so a third
      // such band parts it once more.
      if (std::ranges::count_if(columns, [&above](int column) { return above.contains(column); }) >= kLeast) {
        edges.push_back(edge);
        above.clear();
      }
      above.merge(columns);
      // A text no higher than kVNKSameWall doesn't even enter its own band; without this step the
      // loop would stand still.
      end = std::max(end, first + 1);
    }
    if (!edges.empty()) vnkGridPartRow(grid, row, edges);
  }
}

// Frames of a new row don't say anything yet: it counts to the row above it.
VNKGridCell findPlace(std::span<const VNKKnownCell> texts, const Rect& text) {
  // The row is the last one that has a text reaching above the middle of this one. The column is
  // that of the nearest text sideways, which is 0 away if the middle lies within it. Cells over
  // several columns don't say which one is meant.
  const auto [x, y] = rectCentre(text);
  VNKGridCell place;
  double nearest = HUGE_VAL;
  for (const VNKKnownCell& each : texts) {
    if (each.text.top > y) place.row = std::max(place.row, each.place.row);
    const double away = std::max({each.text.left - x, x - each.text.right, 0.0});
    if (each.place.columnSpan == 1 && away < nearest) nearest = away, place.column = each.place.column;
  }
  return place;
}

// Several texts may stand in one cell.
void joinSameCells(std::vector<VNKKnownCell>& texts) {
  std::map<std::pair<int, int>, VNKKnownCell> cells;
  for (const VNKKnownCell& text : texts) {
    // The first text of a cell gives its place and spans, so noted texts must come before those
    // that findPlace has put there. The map also sorts the cells by row and column.
    VNKKnownCell& cell = cells.try_emplace({text.place.row, text.place.column}, text).first->second;
    cell.text = rectUnion(cell.text, text.text);
  }
  texts.clear();
  for (const auto& [place, cell] : cells) texts.push_back(cell);
}

// Files may say anything, such as more cells than anybody has made.
bool haveRoom(const std::vector<VNKKnownCell>& cells, int rows, int columns) {
  constexpr int kMostCells = 100'000;
  // The first check bounds what addEmpty allocates. Then the cells take their places off: in 3
  // rows of 2 columns, cells of 4 and 3 places leave -1, so some lie on each other. An overlap
  // beside a gap may pass here, but addEmpty finds it.
  std::int64_t room = std::int64_t{rows} * columns;
  if (room > kMostCells) return false;
  for (const VNKKnownCell& cell : cells) room -= std::int64_t{cell.place.rowSpan} * cell.place.columnSpan;
  return room >= 0;
}

// What nobody has written in is a cell, too. False where cells lie on each other.
bool addEmpty(std::vector<VNKKnownCell>& cells, int rows, int columns) {
  std::vector<char> taken(static_cast<std::size_t>(rows * columns));
  const auto at = [&](int row, int column) -> char& { return taken[static_cast<std::size_t>(row * columns + column)]; };
  for (const VNKKnownCell& cell : cells)
    for (int row = 0; row < cell.place.rowSpan; ++row)
      for (int column = 0; column < cell.place.columnSpan; ++column)
        if (std::exchange(at(cell.place.row + row, cell.place.column + column), 1)) return false;
  // Their `any` is false, so that they have no say in where edges stand.
  for (int row = 0; row < rows; ++row)
    for (int column = 0; column < columns; ++column)
      if (!at(row, column)) cells.push_back({{row, column, 1, 1, {}}, {}, false});
  std::ranges::stable_sort(cells, {},
                           [](const VNKKnownCell& cell) { return std::pair(cell.place.row, cell.place.column); });
  return true;
}

// Where lines part rows these end, and so does the table.
void takeWalls(const VNKWalls& walls, VNKGrid& grid, std::span<const VNKKnownCell> cells) {
  constexpr double kOver = 6;  // points that lines stand beyond the text
  std::size_t lines = 0;
  for (std::size_t i = 0; i < grid.rows.size(); ++i) {
    // A line may stand for this edge between the texts that meet there. It is the highest bottom
    // above and the lowest top below that count, so a cell with more lines than its neighbours
    // doesn't narrow the room.
    double above = grid.rows[i] + (i == 0 ? kOver : 0), below = grid.rows[i] - (i + 1 == grid.rows.size() ? kOver : 0);
    for (const VNKKnownCell& cell : cells) {
      if (!cell.any) continue;
      if (cell.place.row + cell.place.rowSpan == static_cast<int>(i)) above = std::max(above, cell.text.bottom);
      if (cell.place.row == static_cast<int>(i)) below = std::min(below, cell.text.top);
    }
    // Underlined words may reach over half the table, too.
    const double halfway = grid.rows[i];
    double longest = grid.box.width() / 2;
    for (const VNKWall& wall : walls.across) {
      const double length = std::min(wall.to, grid.box.right) - std::max(wall.from, grid.box.left);
      // A line nearer to the edge between the texts wins even if it is shorter by up to kVNKNear;
      // one that isn't nearer must be longer by that much.
      const bool nearer = std::fabs(wall.at - halfway) < std::fabs(grid.rows[i] - halfway);
      if (wall.at > above + 1 || wall.at < below - 1 || length < longest + (nearer ? -kVNKNear : kVNKNear)) continue;
      // The edge above may have moved to this very line already; taking it twice would leave a row
      // without height.
      if (i > 0 && wall.at >= grid.rows[i - 1]) continue;
      longest = std::max(longest, length);
      grid.rows[i] = wall.at;
    }
    lines += longest > grid.box.width() / 2;
  }
  // More than two thirds of the edges need a line: of the 4 edges of three rows 3 are enough (9 >
  // 8), but 2 aren't (6 < 8).
  grid.ruled = 3 * lines > 2 * grid.rows.size();
  grid.box.top = grid.rows.front();
  grid.box.bottom = grid.rows.back();
}

}  // namespace

// Cells are added to `grid` before its edges are checked, so after false it is half filled and
// must be dropped.
bool vnkGridFromCells(std::span<const VNKKnownCell> cells, int rows, int columns, const VNKWalls& walls,
                      VNKGrid& grid) {
  if (cells.empty() || columns < 2 || rows < 2) return false;
  Rect all;
  for (const VNKKnownCell& cell : cells)
    if (cell.any) all = rectAddRect(all, cell.text);
  rectGrow(all, 1, 1);
  grid.columns = findEdges(cells, columns, all.left, all.right, [](const VNKKnownCell& cell) {
    return Extent{cell.place.column, cell.place.columnSpan, cell.text.left, cell.text.right};
  });
  // Negated heights grow from the top row down, as findEdge needs them; they are turned back
  // below.
  grid.rows = findEdges(cells, rows, -all.top, -all.bottom, [](const VNKKnownCell& cell) {
    return Extent{cell.place.row, cell.place.rowSpan, -cell.text.top, -cell.text.bottom};
  });
  for (double& row : grid.rows) row = -row;
  // takeWalls measures lines against this box, so it must be set first.
  grid.box = all;
  takeWalls(walls, grid, cells);
  for (const VNKKnownCell& cell : cells) grid.cells.push_back(cell.place);
  // The last edge was set without regard to those before it, and lines have moved rows since.
  // Equal edges pass.
  if (!std::ranges::is_sorted(grid.columns) || !std::ranges::is_sorted(grid.rows, std::greater())) return false;
  vnkGridFinish(grid);
  return true;
}

void vnkPageAddStoredTables(VNKPage& page) {
  using Texts = std::map<std::pair<CellNote, const DKTextFrame*>, VNKKnownCell>;
  // Frames with the same note stay apart here until joinSameCells, as partRows needs each text by
  // itself.
  std::map<std::tuple<std::int64_t, std::int64_t, std::uint16_t>, Texts> tables;
  std::map<std::pair<const DKTextFrame*, std::uint16_t>, Rect> others;
  for (const VNKWord& word : page.words) {
    const DKTextFrame* frame = word.text->layout ? word.text->layout->frame : nullptr;
    if (!frame || word.blank) continue;
    const Rect box{word.base + static_cast<double>(word.ascent), word.left,
                   word.base + static_cast<double>(word.descent), word.right};
    const std::optional<CellNote> note = readNote(frame->others);
    if (!note) {
      Rect& text = others[{frame, word.turn}];
      text = rectAddRect(text, box);
      continue;
    }
    const auto [of, table, row, column, rowSpan, columnSpan] = *note;
    VNKKnownCell& text = tables[{of, table, word.turn}][{*note, frame}];
    text.place = {
        static_cast<int>(row), static_cast<int>(column), static_cast<int>(rowSpan), static_cast<int>(columnSpan), {}};
    text.text = rectAddRect(text.text, box);
    text.any = true;
  }
  for (const auto& [key, texts] : tables) {
    DKMatrix upright;
    if (!calcInverseMatrix(upright, page.turns[std::get<2>(key)])) continue;
    std::vector<VNKKnownCell> cells;
    Rect all;
    for (const auto& [note, text] : texts) {
      cells.push_back(text);
      all = rectAddRect(all, text.text);
    }
    // Only noted cells may tell a place, not the texts that the loop below adds to them.
    const std::size_t known = cells.size();
    for (const auto& [frame, text] : others)
      if (frame.second == std::get<2>(key) && rectInside(text, all))
        cells.push_back({findPlace(std::span(cells).first(known), text), text, true});
    std::vector<Rect> boxes;  // a new row counts to the one above it up to here
    // Copied before joinSameCells unites the texts of a cell, which would hide a typed row from
    // partRows.
    for (const VNKKnownCell& text : cells) boxes.push_back(text.text);
    joinSameCells(cells);
    const int rows = closeUp(cells, &VNKGridCell::row, &VNKGridCell::rowSpan),
              columns = closeUp(cells, &VNKGridCell::column, &VNKGridCell::columnSpan);
    if (!haveRoom(cells, rows, columns) || !addEmpty(cells, rows, columns)) continue;
    VNKGrid grid;
    grid.turn = std::get<2>(key);
    grid.stored = {std::get<0>(key), std::get<1>(key)};
    if (!vnkGridFromCells(cells, rows, columns, vnkPageFindWalls(page, grid.turn), grid)) continue;
    partRows(std::move(boxes), grid);
    // The stored table replaces what overlaps it in the same turn, but stays ruled if one of those
    // was.
    std::erase_if(page.grids, [&](const VNKGrid& other) {
      const bool same = other.turn == grid.turn && rectOverlap(other.box, grid.box);
      grid.ruled |= same && other.ruled;
      return same;
    });
    page.grids.push_back(std::move(grid));
  }
}

void vnkGridPartTypedRows(const VNKPage& page, VNKGrid& grid) {
  std::vector<Rect> texts;
  for (const VNKGalley& galley : page.galleys) {
    if (galley.turn != grid.turn || !galley.frame) continue;
    for (const VNKPara& para : galley.paras) {
      // One box around the whole paragraph, so that its own lines can't part a row.
      Rect& text = texts.emplace_back();
      for (std::uint32_t i = para.first; i < para.end; ++i) {
        const VNKLine& line = page.lines[galley.lines[i]];
        text = rectAddRect(text, {line.top, line.left, line.bottom, line.right});
      }
    }
  }
  partRows(std::move(texts), grid);
}

// The order of the numbers is the one that readNote unpacks.
static void storeNote(DKTLGalley& frame, const CellNote& note) {
  DKDoc* doc = frame.page->doc;
  DKDict* dict = dkTLGalleyOwnDict(frame);
  DKArray* array = dkArrayCreate(doc, doc->pool, note.size());
  for (const std::int64_t value : note) dkArrayAppend(array, DKObj(value));
  dkDictPut(dict, kCell, DKObj(array));
}

void vnkGalleyNoteCell(const VNKPage& page, const VNKGalley& galley, DKTLGalley& frame) {
  if (galley.place.grid < 0) return;
  const VNKGrid& grid = page.grids[static_cast<std::size_t>(galley.place.grid)];
  if (!grid.stored) return;
  const VNKGridCell& cell = vnkPageGetCell(page, galley.place);
  const CellNote note{grid.stored->first, grid.stored->second, cell.row, cell.column, cell.rowSpan, cell.columnSpan};
  // Closing up or parting rows may have changed the numbers since the frame was read. A note that
  // still holds isn't written again.
  if (readNote(frame.dict) != note) storeNote(frame, note);
}
