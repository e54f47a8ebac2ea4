/*
 * Turns the table structure in a document's tags into grids for one page. vnkPageFindTagged looks
 * up the cell element of each tagged word and gives the word to a TagReader, one for each pair of
 * table element and text direction, then widens the cells by the pictures in them. Only then does
 * it run the readers: each lists the rows of its table, lays the cells out by their spans, drops
 * rows without text here, and hands the cells and the page's walls to vnkGridFromCells. A grid is
 * kept only if nearly all words fall into the cells their tags name.
 */
#include "corvan2/page/tables/taggedtables.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

#include "corvan2/page/basics/pagetags.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/knowncells.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisquery.h"

namespace {

// Spans come from the document and may be absurd. These bounds keep the vectors small and the
// product of rows and columns well inside an int.
constexpr int kMostColumns = 1000, kMostRows = 10'000;

// The element ties a laid out cell back to the tags, so that fits() can compare. It is null for
// cells that addEmpty() makes up.
struct Cell : VNKKnownCell {
  const DKDict* element;
};

// A span that is missing or no integer counts as 1. Others are clamped before the cast, so 0
// becomes 1 and 5000 becomes 1000: a cell takes at least one place. Row spans have the same limit.
int spanOf(DKDoc* doc, const DKDict* cell, DKName key) {
  static const DKName kOwner = dkNameCreate("Table");
  const DKObj span = dkTagElemGetAttribute(doc, cell, kOwner, key);
  return span.type == DKType::Int ? static_cast<int>(std::clamp<std::int64_t>(span.integer, 1, kMostColumns)) : 1;
}

// Nothing of a page's content.
const DKDict* elementOf(const DKObj& kid) {
  // A kid with a content id of 0 or more is a piece of page content, and one that is no dictionary
  // is no element either: both give null, which callers must skip.
  return dkTagLeafGetMCID(kid) < 0 ? kid.asDict() : nullptr;
}

const DKName kTable = dkNameCreate("Table"), kRow = dkNameCreate("TR");

std::size_t countKids(DKDoc* doc, const DKDict* element) {
  return static_cast<std::size_t>(
      std::ranges::count_if(dkTagGetKids(doc, element), [](const DKObj& kid) { return elementOf(kid) != nullptr; }));
}

// Some programs for forms tag the last row of a table, which can be repeated, as a section: it stands among the rows,
// and has as many parts as the row before it has cells.
bool isUnnamedRow(DKDoc* doc, const DKDict* table, const DKDict* element) {
  static const DKName kSection = dkNameCreate("Sect"), kDivision = dkNameCreate("Div");
  if (!dkTagIs(doc, element, kSection) && !dkTagIs(doc, element, kDivision)) return false;
  // The nearest row before the element, among the table's direct kids only. Without one there is
  // nothing to compare with. After a row of four cells, a section with four parts passes, one with
  // three does not.
  const DKDict* before = nullptr;
  for (const DKObj& kid : dkTagGetKids(doc, table)) {
    const DKDict* each = elementOf(kid);
    if (each == element) break;
    if (each && dkTagIs(doc, each, kRow)) before = each;
  }
  const std::size_t parts = countKids(doc, element);
  return before && parts > 1 && parts == countKids(doc, before);
}

// The cell of such a row in which an element stands.
bool findUnnamed(DKDoc* doc, const DKDict* element, DKTagTable& found) {
  // Climbs by parents, with a limit in case they form a loop. found.cell trails one step behind,
  // so at the table it is the part just below the row. It must be null at the start: still null at
  // the table means that the content hangs on the row itself and has no cell.
  constexpr int kDeepest = 8;
  for (int depth = 0; element && depth < kDeepest; ++depth) {
    const DKDict* above = dkDictGetDict(element, DKN.P);
    if (above && dkTagIs(doc, above, kTable)) {
      if (!found.cell || !isUnnamedRow(doc, above, element)) return false;
      found.row = element;
      found.table = above;
      return true;
    }
    found.cell = element;
    element = above;
  }
  return false;
}

// Collects the texts of one table in one direction, then lays out its cells. Call Run() once,
// after the last Add(): the texts decide which rows belong to this page, and rows_ and cells_ only
// grow.
class TagReader {
 public:
  TagReader(DKDoc* doc, const DKDict* table) : doc_(doc), table_(table) {}

  void Add(const VNKWord& word, const DKDict* cell) {
    Add({word.base + static_cast<double>(word.ascent), word.left, word.base + static_cast<double>(word.descent),
         word.right},
        cell);
    // Keeps a pointer, so the page's words must stay where they are until Run() is done.
    words_.push_back({&word, cell});
  }
  // Grows the cell's box alone. Pictures come in here directly and so have no say in fits().
  void Add(const Rect& box, const DKDict* cell) {
    const auto [known, isNew] = texts_.try_emplace(cell, box);
    if (!isNew) known->second = rectAddRect(known->second, box);
  }

  bool Run(std::uint16_t turn, const VNKWalls& walls, VNKGrid& grid) {
    std::vector<const DKDict*> rows;
    findRows(table_, rows, 0);
    placeCells(rows);
    grid.turn = turn;
    // Copied in the order of cells_, since fits() uses the index of a grid's cell to look into
    // cells_.
    const std::vector<VNKKnownCell> cells(cells_.begin(), cells_.end());
    if (!vnkGridFromCells(cells, rows_, columns_, walls, grid)) return false;
    return fits(grid);
  }

 private:
  void findRows(const DKDict* element, std::vector<const DKDict*>& rows, int depth) const {
    // Groups between table and rows are entered, but not a table inside: its rows would mix with
    // these. The limit also ends the walk if elements form a loop.
    constexpr int kDeepest = 8;
    for (const DKObj& kid : dkTagGetKids(doc_, element)) {
      const DKDict* each = elementOf(kid);
      if (!each || rows.size() > kMostRows) continue;
      if (dkTagIs(doc_, each, kRow) || (element == table_ && (isUnnamedRow(doc_, table_, each) || hasCells(each))))
        rows.push_back(each);
      else if (depth < kDeepest && !dkTagIs(doc_, each, kTable))
        findRows(each, rows, depth + 1);
    }
  }

  // Of a table that has no name itself.
  bool hasCells(const DKDict* row) const {
    return !dkTagIs(doc_, table_, kTable) && std::ranges::any_of(dkTagGetKids(doc_, row), [this](const DKObj& kid) {
      return texts_.contains(elementOf(kid));
    });
  }

  // Rows of other pages are left out: a head or a foot that all pages repeat stands beside those of this one.
  void placeCells(const std::vector<const DKDict*>& rows) {
    static const DKName kHead = dkNameCreate("TH"), kData = dkNameCreate("TD"), kRowSpan = dkNameCreate("RowSpan"),
                        kColSpan = dkNameCreate("ColSpan");
    std::vector<int> under;   // rows that a cell from above still takes, by column
    std::vector<int> before;  // rows of this page above each one
    for (const DKDict* row : rows) {
      std::vector<const DKDict*> cells;
      // In a named row only TH and TD are cells; in others each element is one.
      const bool named = dkTagIs(doc_, row, kRow);
      for (const DKObj& kid : dkTagGetKids(doc_, row))
        if (const DKDict* each = elementOf(kid);
            each && (!named || dkTagIs(doc_, each, kHead) || dkTagIs(doc_, each, kData)))
          cells.push_back(each);
      // A row is on this page if at least one of its cells has text or a picture here.
      const bool here = std::ranges::any_of(cells, [this](const DKDict* cell) { return texts_.contains(cell); });
      int column = 0;
      for (const DKDict* element : cells) {
        while (column < static_cast<int>(under.size()) && under[static_cast<std::size_t>(column)] > 0) ++column;
        const int rowSpan = spanOf(doc_, element, kRowSpan), columnSpan = spanOf(doc_, element, kColSpan);
        if (column + columnSpan > kMostColumns) return cells_.clear();
        const auto found = texts_.find(element);
        // A cell from a row of another page may still reach down into one of this page, so it
        // stays until its span is counted anew below.
        if (here || rowSpan > 1)
          cells_.push_back({{{static_cast<int>(before.size()), column, rowSpan, columnSpan, {}},
                             found == texts_.end() ? Rect{} : found->second,
                             found != texts_.end()},
                            element});
        if (column + columnSpan > static_cast<int>(under.size()))
          under.resize(static_cast<std::size_t>(column + columnSpan));
        // The larger value wins, as a wide cell can run over a column that one from above still
        // takes.
        for (int i = column; i < column + columnSpan; ++i)
          under[static_cast<std::size_t>(i)] = std::max(under[static_cast<std::size_t>(i)], rowSpan);
        column += columnSpan;
      }
      if (here) columns_ = std::max(columns_, static_cast<int>(under.size()));
      // One row is done. A cell with a row span of 2 leaves 1 here, so the next row steps over its
      // columns; the one after finds 0.
      for (int& rest : under) rest = std::max(rest - 1, 0);
      before.push_back(rows_);
      rows_ += here;
    }
    // One more entry than there are rows, so that a span reaching the last row has an end to look
    // up.
    before.push_back(rows_);
    for (Cell& cell : cells_) {
      // Until here the row is an index into all rows; now it counts those of this page. With five
      // rows of which the third and fourth are here, before is 0, 0, 0, 1, 2, 2. A cell in the
      // second row with a span of 3 gets row 0 and span 2.
      const std::size_t first = static_cast<std::size_t>(cell.place.row),
                        end = std::min(first + static_cast<std::size_t>(cell.place.rowSpan), rows.size());
      cell.place.row = before[first];
      cell.place.rowSpan = before[end] - before[first];
    }
    // Cells that touch no row of this page.
    std::erase_if(cells_, [](const Cell& cell) { return cell.place.rowSpan == 0; });
    sortCells();
    // With a cell over several rows, a row that ends early may be complete, so cells are moved
    // only where there is none.
    if (std::ranges::all_of(cells_, [](const Cell& cell) { return cell.place.rowSpan == 1; })) placeByText();
  }
  void sortCells() {
    std::ranges::stable_sort(cells_, {}, [](const Cell& cell) { return std::pair(cell.place.row, cell.place.column); });
  }

  // Some programs leave empty cells out. What is there of such a row stands below or above the texts of whole ones.
  void placeByText() {
    constexpr int kMostCells = 100'000;
    if (rows_ * columns_ > kMostCells) return;
    std::vector<int> ends(static_cast<std::size_t>(rows_));
    // The cells are sorted, so the last one written for a row is its rightmost. Moving cells later
    // does not change which rows count as whole.
    for (const Cell& cell : cells_)
      ends[static_cast<std::size_t>(cell.place.row)] = cell.place.column + cell.place.columnSpan;
    const auto isWhole = [&](const Cell& cell) { return ends[static_cast<std::size_t>(cell.place.row)] == columns_; };
    std::vector<std::optional<Rect>> columns(static_cast<std::size_t>(columns_));
    for (const Cell& cell : cells_) {
      if (!isWhole(cell) || !cell.any || cell.place.columnSpan > 1) continue;
      std::optional<Rect>& column = columns[static_cast<std::size_t>(cell.place.column)];
      column = column ? rectAddRect(*column, cell.text) : cell.text;
    }
    // Each column needs a text from a whole row to measure against; distance() relies on it.
    if (!std::ranges::all_of(columns, [](const auto& column) { return column.has_value(); })) return;
    const auto distance = [&](const Cell& cell, int column) {
      const Rect& texts = *columns[static_cast<std::size_t>(column)];
      // The gap between the two, or below zero the width they share. A text from 100 to 150 is at
      // -10 from a column from 140 to 200, and at 50 from one that starts at 200.
      return std::max(cell.text.left, texts.left) - std::min(cell.text.right, texts.right);
    };
    // From the last cell on: each leaves room for those before it.
    int end = columns_;
    for (std::size_t i = cells_.size(); i-- > 0;) {
      Cell& cell = cells_[i];
      if (i + 1 == cells_.size() || cells_[i + 1].place.row != cell.place.row) end = columns_;
      if (!isWhole(cell) && cell.any && cell.place.columnSpan == 1) {
        int nearest = cell.place.column;
        // Cells move only to the right, and on a tie stay further left. In a row of two cells
        // under four columns, the second may go to column 1, 2 or 3; if it takes 3, the first can
        // choose from 0 to 2.
        for (int column = nearest + 1; column < end; ++column)
          if (distance(cell, column) < distance(cell, nearest)) nearest = column;
        cell.place.column = nearest;
      }
      end = cell.place.column;
    }
    addEmpty();
  }
  void addEmpty() {
    std::set<std::pair<int, int>> taken;
    for (const Cell& cell : cells_)
      for (int i = 0; i < cell.place.columnSpan; ++i) taken.emplace(cell.place.row, cell.place.column + i);
    for (int row = 0; row < rows_; ++row)
      for (int column = 0; column < columns_; ++column)
        if (!taken.contains({row, column})) cells_.push_back({{{row, column, 1, 1, {}}, {}, false}, nullptr});
    // The new cells were put at the end; the order by row and column has to hold again.
    sortCells();
  }

  // Whether nearly all words stand in their cells.
  bool fits(const VNKGrid& grid) const {
    constexpr double kLeast = 0.95;
    std::size_t right = 0;
    for (const auto& [word, element] : words_) {
      const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(*word));
      right += cell >= 0 && cells_[static_cast<std::size_t>(cell)].element == element;
    }
    // Of 20 words one may stand elsewhere, of 19 none.
    return static_cast<double>(right) >= kLeast * static_cast<double>(words_.size());
  }

  DKDoc* doc_;
  const DKDict* table_;
  std::unordered_map<const DKDict*, Rect> texts_;
  std::vector<std::pair<const VNKWord*, const DKDict*>> words_;
  std::vector<Cell> cells_;
  int rows_ = 0, columns_ = 0;
};

}  // namespace

std::vector<VNKGrid> vnkPageFindTagged(const VNKPage& page, bool unnamed) {
  std::vector<VNKGrid> grids;
  const auto tags = vnkPageReadTags(page.page);
  if (tags.empty()) return grids;
  std::unordered_map<const DKDict*, DKTagTable> known;
  // A table with words in two directions has two readers, and can give two grids. A vector keeps
  // them in the order of their first words.
  std::vector<std::pair<std::pair<const DKDict*, std::uint16_t>, TagReader>> tables;
  for (const VNKWord& word : page.words) {
    const auto tag = word.blank ? tags.end() : tags.find(word.text);
    if (tag == tags.end()) continue;
    // Many words share an element, so the search runs once for each, and failures are remembered
    // too, as an entry without a table.
    const auto [place, isNew] = known.try_emplace(tag->second.back());
    const auto find = unnamed ? vnkTagFindCell : dkTagFindTable;
    if (isNew && !find(page.page->doc, tag->second.back(), place->second)) {
      // A failed search may leave something behind, and findUnnamed() needs an empty start.
      place->second = {};
      if (!findUnnamed(page.page->doc, tag->second.back(), place->second)) place->second = {};
    }
    const DKTagTable& found = place->second;
    if (!found.table) continue;
    const std::pair key(found.table, word.turn);
    auto table = std::ranges::find(tables, key, [](const auto& each) { return each.first; });
    if (table == tables.end())
      tables.emplace_back(key, TagReader(page.page->doc, found.table)), table = tables.end() - 1;
    table->second.Add(word, found.cell);
  }
  // Pictures make room in their cells, too.
  for (const auto& [visual, elements] : tags) {
    Rect box;
    DKTagTable found;
    if (visual->kind != DKVisualKind::Image || !dkVisGetVisibleRect(page.page, visual, box)) continue;
    // Only what can be seen of the picture and lies in its own box may widen a cell.
    if (!rectIntersect(box, box, visual->bbox)) continue;
    if (!dkTagFindTable(page.page->doc, elements.back(), found)) continue;
    for (auto& [key, reader] : tables) {
      DKMatrix upright;
      // Pictures join only tables that words have opened. Their boxes are brought into the
      // coordinates of each direction, to be merged with those of its words.
      if (key.first == found.table && calcInverseMatrix(upright, page.turns[key.second]))
        reader.Add(dkRectTransform(box, upright), found.cell);
    }
  }
  // Walls are found once for each direction, and only if a table needs them.
  std::map<std::uint16_t, VNKWalls> walls;
  for (auto& [key, reader] : tables) {
    const std::uint16_t turn = key.second;
    if (!walls.contains(turn)) walls[turn] = vnkPageFindWalls(page, turn);
    if (VNKGrid grid; reader.Run(turn, walls[turn], grid)) grids.push_back(std::move(grid));
  }
  return grids;
}
