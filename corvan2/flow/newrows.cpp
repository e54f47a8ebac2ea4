#include "corvan2/flow/newrows.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <ranges>
#include <set>
#include <vector>

#include "corvan2/flow/countedrows.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/rows/rowflow.h"
#include "corvan2/flow/rows/rowlook.h"
#include "corvan2/flow/rows/rowslike.h"
#include "corvan2/flow/rows/stripes.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tables/gridtexts.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstore.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr double kOnLine = 3;      // points; the outermost ones part no columns
constexpr double kNearTable = 12;  // points from its texts to lines above and below them

struct Place {
  std::shared_ptr<const VNKPage> read;
  const VNKGrid* grid = nullptr;
  int cell = -1;

  const VNKGridCell& GetCell() const { return grid->cells[static_cast<std::size_t>(cell)]; }
};

// Where somebody has left a row, or taken it back, no line stands between its columns any more.
bool partsColumns(DKPage* page, const std::vector<double>& columns, double height) {
  return vnkRulesPart(vnkPageFindRules(page), height, columns.front() + kOnLine, columns.back() - kOnLine);
}

// `ruled`: only tables whose columns lines part.
std::optional<Place> findPlace(DKPage* page, Point at, bool ruled) {
  Place place{vnkPageRead(page)};
  for (const VNKGrid& grid : place.read->grids) {
    if (ruled ? !vnkGridHasRows(*place.read, grid) : !dkMatrixIsIdentity(place.read->turns[grid.turn])) continue;
    place.grid = &grid;
    place.cell = vnkGridFindCell(grid, at);
    if (place.cell >= 0 && (!ruled || partsColumns(page, grid.columns, at.y))) return place;
  }
  return {};
}

// What stands between two heights of a table.
std::vector<istr> findTexts(DKPage* page, const Rect& rows) {
  std::vector<istr> texts;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  for (const VNKLine& line : read->lines)
    if (dkMatrixIsIdentity(read->turns[line.turn]) && rectHasPoint(rows, {(line.left + line.right) / 2, line.base}))
      texts.push_back(vnkLineText(*read, line));
  return texts;
}

// Whether level lines part its rows, or at least begin and end it. What only white parts may be running text.
bool hasLevelLines(const VNKPage& read, const VNKGrid& grid) {
  constexpr double kMost = 0.8;  // of its width
  const auto isAcross = [&box = grid.box](const VNKWall& wall) {
    return wall.at < box.top + kNearTable && wall.at > box.bottom - kNearTable &&
           std::min(wall.to, box.right) - std::max(wall.from, box.left) > kMost * box.width();
  };
  return std::ranges::count_if(vnkPageFindWalls(read, grid.turn).across, isAcross) > 1;
}

// Where lines part them.
std::vector<double> findEdgesOfCells(const VNKGrid& grid, int row) {
  std::set<double> edges;
  for (const VNKGridCell& cell : grid.cells)
    if (cell.row <= row && cell.row + cell.rowSpan > row) edges.insert({cell.box.left, cell.box.right});
  return {edges.begin(), edges.end()};
}

// The same for a row between `left` and `right`, by the lines at its height: forms may be read by their texts, as if
// all rows had the same columns.
std::vector<double> findEdgesOfRow(DKPage* page, const VNKGrid& grid, int row, double height, double left,
                                   double right) {
  std::vector<double> edges = findEdgesOfCells(grid, row), lines;
  for (const Rect& rule : vnkPageFindRules(page))
    if (rule.height() > kVNKRuleThin && rule.top > height && rule.bottom < height) lines.push_back(rectCentre(rule).x);
  std::ranges::sort(lines);
  const auto isDrawn = [&lines](double edge) {
    return std::ranges::any_of(lines, [edge](double line) { return std::fabs(line - edge) < kOnLine; });
  };
  if (edges.size() < 3 || std::all_of(edges.begin() + 1, edges.end() - 1, isDrawn)) return edges;
  const auto first = std::ranges::upper_bound(lines, left), last = std::ranges::lower_bound(lines, right);
  if (first == lines.begin() || last == lines.end() || last - first < 1) return edges;
  return {std::prev(first), std::next(last)};
}

// The texts of one row.
class Row {
 public:
  Row(DKPage* page, const VNKGrid& grid, int row)
      : top_(grid.rows[index(row)]), bottom_(grid.rows[index(row) + 1]), ruled_(grid.ruled) {
    if (row + 2 == std::ssize(grid.rows)) bottom_ = vnkTableFindFoot(page, grid.box, top_, bottom_);
    std::vector<DKTLStory*> stories;
    if (vnkPageBeginEdit(page, stories)) vnkErrorClear();
    for (DKTLStory* story : stories) {
      if (story->galleys.size() != 1 || story->galleys.front().page != page || story->lines.empty()) continue;
      const int cell = vnkGridFindCell(grid, rectCentre(dkTLLineGetBox(story->lines.front())));
      if (cell >= 0 && grid.cells[index(cell)].row == row && grid.cells[index(cell)].rowSpan == 1)
        texts_.push_back(story);
    }
  }

  const std::vector<DKTLStory*>& GetTexts() const { return texts_; }
  /// The columns of a table as these texts have them: they may run over an edge, or stand beside each other between
  /// two. These are for the row below.
  void FindColumns(const VNKGrid& grid, const std::set<int>& unused, VNKNewRow& made) const {
    std::vector<VNKLinePart> texts;
    for (const DKTLStory* text : texts_) {
      const std::vector<VNKLinePart> parts = vnkLineFindParts(*text, text->lines.front());
      texts.insert(texts.end(), parts.begin(), parts.end());
    }
    std::ranges::sort(texts, {}, &VNKLinePart::left);
    auto text = texts.begin();
    for (std::size_t i = 0; i < grid.columns.size(); ++i) {
      const double edge = grid.columns[i];
      const auto add = [&made, number = static_cast<int>(i)](double at, int before) {
        made.columns.push_back(at);
        made.numbers.push_back(number - before);
      };
      for (; text != texts.end() && text->right < edge + kOnLine; ++text)
        if (text != texts.begin() && !made.columns.empty() && text[-1].left > made.columns.back() - kOnLine &&
            text->left > text[-1].right)  // else it stands below that one
          add((text[-1].right + text->left) / 2, 1);
      const bool begins = text == texts.end() || text->left > edge - kOnLine;
      if (begins && !unused.contains(static_cast<int>(i))) add(edge, 0);
    }
  }
  /// The same where lines part them.
  std::vector<double> FindEdges(DKPage* page, const VNKGrid& grid, int row) const {
    if (texts_.empty()) return findEdgesOfCells(grid, row);
    Rect all = dkTLLineGetBox(texts_.front()->lines.front());
    for (const DKTLStory* text : texts_) all = rectUnion(all, dkTLLineGetBox(text->lines.front()));
    return findEdgesOfRow(page, grid, row, rectCentre(all).y, all.left, all.right);
  }
  /// The middle of its first text, which sums have in a later column than other rows. Single texts tell nothing.
  std::optional<double> FindBegin() const {
    if (texts_.size() < 2) return {};
    const auto middleOf = [](const DKTLStory* text) { return rectCentre(dkTLLineGetBox(text->lines.front())).x; };
    return std::ranges::min(texts_ | std::views::transform(middleOf));
  }
  /// Whether the next row has fewer texts, which begin farther in.
  bool IsAboveSums(const Row& next) const {
    constexpr double kIn = 3;  // ems
    const std::optional<double> own = findLeft(), its = next.findLeft();
    return next.texts_.size() < texts_.size() &&
           (!own || !its || *its > *own + kIn * static_cast<double>(texts_.front()->lines.front().size));
  }
  double GetTop() const { return top_; }
  /// From there to its first line.
  double GetHead() const { return top_ - findBase(true); }
  double GetHeight() const { return top_ - bottom_; }
  /// From its first line to its last one.
  double GetLines() const { return texts_.empty() ? 0 : findBase(true) - findBase(false); }
  /// Of a row like it whose cells have one line each: as far as it stands below the one above. Between rows that only
  /// white parts, nothing else tells, and the `last` row of a table may end with its text.
  double GetHeightOfLine(const Row& above, bool last) const {
    constexpr double kOther = 0.3;  // ems; then texts don't stand at the head of their cells
    constexpr double kOtherSize = 0.05;
    const double height = GetHeight() - GetLines();
    if (texts_.empty() || above.texts_.empty()) return height;
    const double pitch = above.findBase(false) - findBase(true);
    const auto sizeOf = [](const Row& row) { return static_cast<double>(row.texts_.front()->lines.front().size); };
    const double size = sizeOf(*this);
    if (std::fabs(sizeOf(above) - size) > kOtherSize * size) return height;  // it says more of the item above it
    // White between groups of rows belongs to none.
    const bool isBeforeWhite = !ruled_ && pitch < height && height < 2 * pitch;
    return std::fabs(pitch - height) < kOther * size || isBeforeWhite ||
                   (last && height < pitch && pitch < height + size)
               ? pitch
               : height;
  }

 private:
  static std::size_t index(int number) { return static_cast<std::size_t>(number); }

  std::optional<double> findLeft() const {
    if (texts_.empty()) return {};
    return std::ranges::min(texts_ |
                            std::views::transform([](const DKTLStory* text) { return text->lines.front().x; }));
  }
  double findBase(bool first) const {
    double base = first ? -HUGE_VAL : HUGE_VAL;
    for (const DKTLStory* each : texts_)
      base = first ? std::max(base, each->lines.front().y) : std::min(base, each->lines.back().y);
    return base;
  }

  double top_, bottom_;
  bool ruled_;
  std::vector<DKTLStory*> texts_;
};

// Whether a row names the columns of those below it, which a new one is to look like. The only item of a table has
// nothing but its sum there.
bool hasItemsBelow(DKPage* page, const Place& place, const Row& row) {
  const VNKGrid& grid = *place.grid;
  const int number = place.GetCell().row + place.GetCell().rowSpan - 1;
  const std::ptrdiff_t below = std::ssize(grid.rows) - 2 - number;
  if (below > 0 && grid.ruled &&
      !std::ranges::includes(findEdgesOfCells(grid, number + 1), findEdgesOfCells(grid, number)))
    return false;  // the boxes of a form
  return below > 0 && vnkGridFindRowsLike(*place.read, grid, number).first == number &&
         (below > 1 || VNKGridTexts(*place.read, grid).HasHeading()) && !row.IsAboveSums(Row(page, grid, number + 1));
}

// The first column that ends with a row. Cells before it may name a group of rows, and get higher with a new one; none
// where others go on below.
std::optional<int> findFirstColumn(const VNKGrid& grid, int row) {
  int first = 0, last = 0;
  for (const VNKGridCell& cell : grid.cells) {
    if (cell.row > row || cell.row + cell.rowSpan <= row) continue;
    if (cell.row + cell.rowSpan > row + 1)
      first = std::max(first, cell.column + cell.columnSpan);
    else
      last = last == 0 ? cell.column + 1 : std::min(last, cell.column + 1);
  }
  return first < last ? std::optional(first) : std::nullopt;
}

bool isInEmptyLine(const DKTLSelection& caret) {
  return vnkIsBehindText(caret) && caret.last > 0 && caret.story->chars[caret.last - 1].flags & DKTL_PARA_END;
}

// Prices below each other may be read as one text, each of them a paragraph.
bool isBehindEntry(const DKTLSelection& caret) {
  return caret.empty() && caret.last > 0 && caret.last < dkTLStoryEnd(*caret.story) &&
         caret.story->chars[caret.last].flags & DKTL_PARA_END && caret.story->lines.size() == caret.story->paras.size();
}

// Whether a cell is a box of a paper form, with a label at its head and room below that to be written in. Short texts
// of a table may have as much beside longer ones: labels are smaller than what people read, or all of their row have
// room.
bool isToWriteIn(DKPage* page, const Place& place) {
  constexpr double kSmall = 0.9;  // times the size of the text
  std::map<int, bool> rows;       // whether all of their cells have room
  bool own = false, label = false;
  for (const VNKLine& line : place.read->lines) {
    if (line.place.grid < 0 || &place.read->grids[static_cast<std::size_t>(line.place.grid)] != place.grid) continue;
    const VNKGridCell& cell = vnkPageGetCell(*place.read, line.place);
    const bool room = line.bottom - cell.box.bottom > cell.box.top - line.top + line.size &&
                      !vnkHasDigit(vnkLineText(*place.read, line));
    rows.try_emplace(cell.row, true).first->second &= room;
    if (line.place.cell != place.cell) continue;
    own = room;
    label = line.size < kSmall * vnkPageGetTextSize(page);
  }
  return own && (label || std::ranges::any_of(rows, [](const auto& row) { return row.second; }));
}

// Whether a cell is the last one with text of its row, and has one line, as most of its column have: elsewhere people
// may want another line there. Names and descriptions beside it may have several, and so may the name of the column.
bool endsRowOfLines(DKPage* page, const Place& place) {
  const VNKGridCell& own = place.GetCell();
  if (place.grid->rows.size() <= 2 || isToWriteIn(page, place)) return false;  // boxes beside each other
  std::set<int> row;                                                           // its columns
  std::map<int, int> column;                                                   // lines by cell
  for (const VNKLine& line : place.read->lines) {
    if (line.place.grid < 0 || &place.read->grids[static_cast<std::size_t>(line.place.grid)] != place.grid) continue;
    const VNKGridCell& cell = vnkPageGetCell(*place.read, line.place);
    if (cell.row == own.row) row.insert(cell.column);
    if (cell.column == own.column) ++column[line.place.cell];
  }
  if (own.row == 0)
    column.erase(place.cell);  // the name of the column
  else if (column[place.cell] > 1)
    return false;
  const auto lines = std::ranges::count_if(column, [](const auto& cell) { return cell.second == 1; });
  return row.size() > 1 && *row.rbegin() == own.column && (column.empty() || 2 * lines > std::ssize(column)) &&
         findFirstColumn(*place.grid, own.row + own.rowSpan - 1);
}

// Whether a cell ends an item of a list. Nothing stands behind it then; addresses stand beside each other, too, but end
// with no figures. `single`: those of its column have one line, else people may want another one there.
bool endsItem(const Place& place, bool single) {
  constexpr std::size_t kLeastRows = 3;
  constexpr int kLeastCells = 3;
  const VNKPage& read = *place.read;
  const VNKGridCell& own = place.GetCell();
  std::map<int, int> lines;  // of the cells below each other, by row
  std::size_t figures = 0, letters = 0;
  std::set<int> columns;  // of its row
  std::set<int> longer;   // rows with texts farther to the right
  for (const VNKLine& line : read.lines) {
    if (line.place.grid < 0 || &read.grids[static_cast<std::size_t>(line.place.grid)] != place.grid) continue;
    const VNKGridCell& cell = vnkPageGetCell(read, line.place);
    if (cell.row == own.row) columns.insert(cell.column);
    if (cell.column > own.column) longer.insert(cell.row);
    if (cell.column != own.column) continue;
    if (line.running && cell.row > 0) return false;
    ++lines[cell.row];
    if (line.running) continue;  // the heading comes again on each page
    for (const ichar letter : vnkLineText(read, line)) (vnkIsDigit(letter) ? figures : letters) += vnkIsAlnum(letter);
  }
  if (lines.size() < kLeastRows || columns.empty() || *columns.rbegin() > own.column) return false;
  if (2 * longer.size() > lines.size()) return false;
  const auto oneLine = std::ranges::count_if(lines, [](const auto& row) { return row.second == 1; });
  if (single && 2 * oneLine <= std::ssize(lines)) return false;
  return (std::ssize(columns) >= kLeastCells && figures > letters) || hasLevelLines(read, *place.grid);
}

// The frames of rows that white parts say which ones they are.
void countRow(const VNKNewRow& made) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(made.page, stories)) return vnkErrorClear();
  for (DKTLStory* story : stories) {
    bool any = false;
    for (DKTLGalley& galley : story->galleys) any |= vnkGalleyCountRow(galley, *made.note);
    if (any) dkTLStoreLayout(*story, true);
  }
}

// A text stands below the one above it, and has the room that the texts beside it leave.
void keepTo(const VNKRowPlace& place, VNKEmptyCell& cell) {
  constexpr double kBeside = 2;  // points
  cell.align = place.align;
  cell.room.left = place.align == DKTLAlign::Left ? place.left : place.from + kBeside;
  cell.room.right = place.align == DKTLAlign::Right ? place.right : place.to - kBeside;
  if (place.align != DKTLAlign::Centre) return;
  const double middle = (place.left + place.right) / 2,
               half = std::max(std::min(middle - place.from, place.to - middle), place.right - middle);
  cell.room.left = middle - half, cell.room.right = middle + half;
}

// Whether the next cell is the last one of a table and as wide as that, as its notes are: no row of it stands below.
bool isNoteBelow(const VNKGrid& grid, int next) {
  const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(next)];
  return next > 0 && next + 1 == std::ssize(grid.cells) && cell.columnSpan + 1 == std::ssize(grid.columns) &&
         grid.cells[static_cast<std::size_t>(next) - 1].columnSpan < cell.columnSpan;
}

// In the names of the columns with which a table goes on at the head of the next page; no page where it ends on this
// one.
std::pair<DKPage*, Point> findHeadingBehind(DKPage* page, const VNKPage& read, const VNKGrid& grid) {
  const auto isBelow = [&](const VNKLine& line) {
    return !line.running && dkMatrixIsIdentity(read.turns[line.turn]) && line.top < grid.box.bottom;
  };
  const int next = dkDocFindPage(page->doc, page->ref) + 1;
  if (next >= dkDocGetPageCount(page->doc) || std::ranges::any_of(read.lines, isBelow)) return {};
  DKPage* behind = dkDocGetPage(page->doc, next);
  const std::shared_ptr<const VNKPage> other = behind ? vnkPageRead(behind) : nullptr;
  if (!other || other->grids.empty()) return {};
  const VNKGrid& rest = *std::ranges::max_element(other->grids, {}, [](const VNKGrid& each) { return each.box.top; });
  const auto namesOf = [](DKPage* on, const VNKGrid& table) {
    return findTexts(on, {table.rows[0], table.box.left, table.rows[1], table.box.right});
  };
  const std::vector<istr> names = namesOf(page, grid);
  if (names.size() < 2 || names != namesOf(behind, rest)) return {};
  const Rect& first = rest.cells.front().box;
  return {behind, {(first.left + first.right) / 2, (first.top + first.bottom) / 2}};
}

// A place as people read the page that a row is on.
Point findRead(const VNKNewRow& made, Point onPage) {
  DKMatrix upright;
  calcInverseMatrix(upright, made.turn);
  return dkPointTransform(onPage, upright);
}

// The line of text at a place; it ends before the next column.
const VNKLine* findLineAt(const VNKPage& read, const DKMatrix& turn, Point at) {
  const auto isHere = [&](const VNKLine& line) {
    return vnkIsTurnedAlike(read.turns[line.turn], turn) && at.x > line.left - 1 && at.x < line.right + 1 &&
           at.y > line.bottom && at.y < line.top;
  };
  const auto found = std::ranges::find_if(read.lines, isHere);
  return found == read.lines.end() ? nullptr : &*found;
}

// Where a row ends that may have grown since it was made.
double findBottom(const VNKNewRow& made, Point from) {
  const std::optional<Place> place = dkMatrixIsIdentity(made.turn) ? findPlace(made.page, from, false) : std::nullopt;
  if (place) {
    const bool same = std::fabs(place->GetCell().box.top - made.top) < (made.top - made.bottom) / 2;
    return same ? std::min(made.bottom, place->GetCell().box.bottom) : made.bottom;
  }
  double bottom = made.bottom;  // a long text of its own may have more lines
  const std::shared_ptr<const VNKPage> read = vnkPageRead(made.page);
  for (const VNKGalley& galley : read->galleys)
    for (const VNKPara& para : galley.paras) {
      const VNKLine &first = read->lines[galley.lines[para.first]], &last = read->lines[galley.lines[para.end - 1]];
      if (vnkIsNear(first.base, made.base) && from.x > galley.box.left && from.x < galley.box.right)
        bottom = std::min(bottom, last.bottom);
    }
  return bottom;
}

}  // namespace

VNKCellArea VNKNewRow::GetCell(std::size_t column) const {
  VNKCellArea cell{page, table, {top, columns[column], bottom, columns[column + 1]}, base, note};
  if (column < places.size()) cell.place = places[column];
  if (column < cells.size()) cell.made = cells[column];
  cell.turn = turn;
  if (note) (*cell.note)[3] = numbers.empty() ? static_cast<std::int64_t>(column) : numbers[column];
  return cell;
}

std::ptrdiff_t VNKNewRow::FindColumn(double left, double right) const {
  const auto isOf = [=](const VNKRowPlace& place) {
    return place.align == DKTLAlign::Left    ? vnkIsNear(place.left, left)
           : place.align == DKTLAlign::Right ? vnkIsNear(place.right, right)
                                             : vnkIsNear(place.left + place.right, left + right);
  };
  const auto place = std::ranges::find_if(places, isOf);
  if (place != places.end()) return place - places.begin();
  const auto next = std::ranges::upper_bound(columns, (left + right) / 2);
  return std::max<std::ptrdiff_t>(next - columns.begin() - 1, 0);
}

void VNKNewRow::SkipColumns(double left) {
  const auto count = std::ranges::count_if(columns, [left](double edge) { return edge < left - kOnLine; });
  columns.erase(columns.begin(), columns.begin() + count);
  numbers.erase(numbers.begin(), numbers.begin() + std::min(count, std::ssize(numbers)));
}

void VNKNewRow::KeepTo(const VNKPage& read, const VNKOwnRow& above) {
  places = vnkRowFindColumns(read, above);
  columns = {std::min(above.list.left, places.front().left) - kOnLine};
  // Each reaches from where its empty cell would begin, for there the caret stands.
  for (std::size_t i = 1; i < places.size(); ++i) {
    const VNKRowPlace &before = places[i - 1], &place = places[i];
    const double middle = (place.from + before.to) / 2;
    columns.push_back(place.align == DKTLAlign::Right  ? std::min(place.from + 1, middle)
                      : place.align == DKTLAlign::Left ? std::max(before.to - 1, middle)
                                                       : middle);
  }
  columns.push_back(std::max(above.list.right, places.back().right) + kOnLine);
  table.left = columns.front(), table.right = columns.back();
}

void VNKNewRow::KeepTo(const VNKTreeRow& row) {
  turn = row.turn;
  columns = row.columns;
  places = row.places;
  cells = row.cells;
}

void VNKNewRow::JoinNumber() {
  places[1].left = places[0].left;
  places[1].from = places[0].from;
  places.erase(places.begin());
  columns.erase(columns.begin() + 1);
}

void VNKNewRow::BeginWithColumnOf(double text, const VNKGrid& grid, bool ruled) {
  while (columns.size() > 2 && columns[1] < text) SkipColumns(columns[1]);
  if (ruled) return;  // the name of a sum may have a cell over several columns
  const auto next = std::ranges::upper_bound(grid.columns, text);
  if (next == grid.columns.begin() || next[-1] <= columns.front()) return;
  columns.front() = next[-1];  // the name of a sum may run over the edge before it
  if (!numbers.empty()) numbers.front() = static_cast<int>(next - grid.columns.begin()) - 1;
}

DKTLSelection VNKNewRow::FindNumberAgain(const DKTLSelection& caret) const {
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, caret.last), first = dkTLParaStart(story, para);
  const bool again = !number.empty() && caret.empty() && caret.last + 1 == story.paras[para].end &&
                     dkTLGetStr(story, first, caret.last) == number &&
                     Holds(story.galleys.front().page, vnkGetCaretPlace(caret));
  return {caret.story, again ? first : caret.last, caret.last};
}

bool VNKNewRow::IsOn(DKPage* on) const {
  if (page != on) return false;
  if (below.empty()) return true;
  const std::vector<istr> now = findTexts(page, {top, table.left, bottom, table.right});
  return !std::ranges::all_of(below, [&now](const istr& text) { return std::ranges::find(now, text) != now.end(); });
}

bool VNKNewRow::Holds(DKPage* on, Point at) const {
  const Point read = findRead(*this, at);
  return IsOn(on) && read.y < top && read.y > findBottom(*this, read);
}

bool VNKNewRow::IsEmpty() const {
  return findTexts(page, {top, table.left, bottom, table.right}).empty();
}

bool vnkGridHasRows(const VNKPage& page, const VNKGrid& grid) {
  return grid.ruled && grid.columns.size() > 2 && grid.rows.size() > 2 && dkMatrixIsIdentity(page.turns[grid.turn]);
}

static std::optional<VNKEmptyCell> findEmptyCell(const VNKCellArea& cell, const std::optional<DKTLFormat>& letters) {
  std::optional<VNKEmptyCell> empty = vnkPageGetEmptyCell(cell.page, cell.table, cell.box);
  if (!empty) return empty;
  empty->note = cell.note;
  if (letters) empty->letters = *letters;
  if (cell.base) empty->room.top = *cell.base + empty->letters.size.value_or(0);
  if (cell.place && empty->leaders.empty()) keepTo(*cell.place, *empty);
  return empty;
}

std::optional<VNKEmptyCell> vnkEnterCell(const VNKCellArea& cell, DKTLSelection& end) {
  if (cell.made) {
    end = vnkFindTextInRow(cell.page, cell.box.left, cell.box.right, *cell.base);
    if (end.story) return {};
    VNKEmptyCell made = *cell.made;
    made.room = dkRectTransform(made.room, cell.turn);
    return made;
  }
  const std::optional<DKTLFormat> letters = cell.place ? vnkGetFormatAt(cell.page, *cell.place) : std::nullopt;
  if (cell.place && cell.base) end = vnkFindBegunRow(cell.page, cell.box, *cell.base);
  if (end.story && letters && letters->size != dkTLSelectGetFormat(end).size) end = {};  // it stands below a note
  if (end.story) return {};
  std::optional<VNKEmptyCell> empty = findEmptyCell(cell, letters);
  std::vector<DKTLStory*> stories;
  if (!empty && vnkPageBeginEdit(cell.page, stories) == 0 &&
      vnkPageKeepCell(cell.page, rectCentre(cell.box), stories)) {
    const std::uint32_t last = dkTLStoryEnd(*stories.back());
    end = {stories.back(), last, last};
  }
  vnkErrorClear();
  return empty;
}

bool vnkRowTakesWords(const VNKNewRow& made) {
  constexpr double kOff = 0.5;  // ems from the height where its words are to stand
  const VNKCellArea cell = made.GetCell(made.begin);
  DKTLSelection end;
  if (vnkEnterCell(cell, end)) return true;
  if (!end.story) return cell.place && cell.base && vnkFindLineBelow(cell.page, *cell.place, *cell.base);
  const DKTLLine& line = end.story->lines[dkTLLineOf(*end.story, end.caret())];
  return !cell.base || std::fabs(line.y - *cell.base) < kOff * line.size;
}

// A long text in its first cells may have made their columns wider, and moved the others.
static VNKNewRow findMoved(DKPage* page, const VNKPage& read, const VNKNewRow& made, Point at) {
  VNKNewRow moved = made;
  if (!made.cells.empty()) {
    const VNKRowPlace& first = made.places.front();
    const std::optional<VNKTreeRow> now = vnkFindTreeRow(made.page, {first.left + 1, first.base + 1}, made.base);
    if (now && now->cells.size() == made.cells.size()) moved.KeepTo(*now);
    return moved;
  }
  if (made.places.empty()) {
    const std::optional<Place> place = findPlace(page, at, false);
    if (!place || !place->grid->ruled) return made;
    const std::vector<double> edges = findEdgesOfCells(*place->grid, place->GetCell().row);
    if (edges.size() < made.columns.size()) return made;
    moved.columns.assign(edges.end() - std::ssize(made.columns), edges.end());  // it may begin behind the first ones
    return moved;
  }
  if (made.places.size() < 2 || made.saysMore || !made.number.empty()) return made;
  const VNKRowPlace& first = made.places.front();
  const std::optional<VNKOwnRow> above = vnkPageFindOwnRow(read, {first.left + 1, first.base + 1});
  if (!above || !vnkIsNear(above->base, first.base)) return made;
  moved.KeepTo(read, *above);
  return moved.places.size() == made.places.size() ? moved : made;
}

std::optional<VNKCellArea> vnkFindNewCell(DKPage* page, Point at, const VNKNewRow& made) {
  if (!made.Holds(page, at)) return {};
  const VNKNewRow row = findMoved(page, *vnkPageRead(page), made, at);
  const auto behind = std::ranges::upper_bound(row.columns, findRead(made, at).x);
  if (behind == row.columns.begin() || behind == row.columns.end()) return {};
  return row.GetCell(static_cast<std::size_t>(behind - row.columns.begin() - 1));
}

std::optional<VNKTableWay> vnkFindTableWay(DKPage* page, Point from, bool back, const VNKNewRow& made) {
  if (made.Holds(page, from)) {
    const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
    const Point at = findRead(made, from);
    const VNKLine* line = findLineAt(*read, made.turn, at);
    const VNKNewRow row = findMoved(page, *read, made, from);
    const auto next = row.FindColumn(line ? line->left : at.x, line ? line->right : at.x) + (back ? -1 : 1);
    if (next >= 0 && next + 1 < std::ssize(row.columns)) {
      VNKCellArea cell = row.GetCell(static_cast<std::size_t>(next));
      const VNKLine* first =
          findLineAt(*read, made.turn, {at.x, made.base + 1});  // else `from` is in the last one of several
      for (const VNKLine* each : {line, first}) {
        if (back || !each || each->right >= cell.box.right) continue;  // it may reach farther than those above it
        cell.box.left = std::max(cell.box.left, each->right);
        if (cell.place) cell.place->from = std::max(cell.place->from, each->right);
        if (cell.made) cell.made->room.left = std::max(cell.made->room.left, each->right);
      }
      return VNKTableWay{cell};
    }
    if (made.cells.size() == 1) return {};               // an item
    const bool upright = dkMatrixIsIdentity(made.turn);  // no reading finds turned tables
    if (!back && (made.note || !upright || !partsColumns(page, made.columns, from.y))) return VNKTableWay{};
  }
  std::optional<Place> place = findPlace(page, from, true);
  if (!place) place = findPlace(page, from, false);
  if (!place || (!place->grid->ruled && !hasLevelLines(*place->read, *place->grid))) return {};
  const int next = place->cell + (back ? -1 : 1);
  if (next < 0) return VNKTableWay{};
  if (next >= std::ssize(place->grid->cells) ||
      (!back && isNoteBelow(*place->grid, next)))  // a form has the rows that it has
    return vnkPageKeepsPlaces(page) ? std::nullopt : std::optional(VNKTableWay{});
  return VNKTableWay{VNKCellArea{page, place->grid->box, place->grid->cells[static_cast<std::size_t>(next)].box}};
}

// Whether a text is the last one of a row that ends with a number, as those around it do. Where that is no `table`, its
// first text is to go on with the next row.
static bool endsWithNumber(const DKTLSelection& caret, bool table) {
  DKPage* page = caret.story->galleys.front().page;
  if (vnkPageKeepsPlaces(page)) return false;
  const Point at = vnkGetCaretPlace(caret);
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at);
  return row && !row->ruled && row->rows > 2 && 2 * row->numbers > row->rows && row->places.back().number &&
         row->Find(at.x) + 1 == std::ssize(row->places) && (table || vnkFindEndOfFirst(page, *row).story);
}

// The same for any list that is no table.
static bool endsOwnRow(const DKTLSelection& caret) {
  DKPage* page = caret.story->galleys.front().page;
  const Point at = vnkGetCaretPlace(caret);
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at);
  return row && !row->ruled && row->rows > 1 && row->Find(at.x) + 1 == std::ssize(row->places) &&
         vnkFindEndOfFirst(page, *row).story;
}

// Whether a text is the last one of a row that has no note yet, as others have.
static bool endsRowWithoutNote(const DKTLSelection& caret) {
  DKPage* page = caret.story->galleys.front().page;
  if (vnkPageKeepsPlaces(page) || !vnkIsBehindText(caret) || caret.last == 0) return false;
  const Point at = vnkGetCaretPlace(caret);
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at);
  return row && row->Find(at.x) + 1 == std::ssize(row->places) && vnkLacksNote(page, *row) &&
         vnkFindEndOfFirst(page, *row).story;
}

bool vnkEndsTableRow(const DKTLSelection& caret) {
  DKPage* page = caret.story->galleys.front().page;
  const Point at = vnkGetCaretPlace({caret.story, 0, 0});
  if (vnkEndsTreeRow(caret, vnkGetCaretPlace(caret))) return true;
  const bool emptyLine = isInEmptyLine(caret);
  if (!emptyLine && endsRowWithoutNote(caret)) return true;
  if (!emptyLine && isBehindEntry(caret))
    return !findPlace(page, vnkGetCaretPlace(caret), false) && endsWithNumber(caret, false);
  if (!emptyLine && (!vnkIsBehindText(caret) || dkTLStoryEnd(*caret.story) == 0)) return false;
  const auto ruled = findPlace(page, at, true);
  if (ruled && emptyLine)
    return ruled->GetCell().column + ruled->GetCell().columnSpan + 1 == std::ssize(ruled->grid->columns);
  const std::optional<Place> item = vnkPageKeepsPlaces(page) ? std::nullopt : findPlace(page, at, false);
  if (!emptyLine && (item || !vnkFindNewRow(caret)) && endsWithNumber(caret, item.has_value())) return true;
  if (!item) return !emptyLine && vnkFindNewRow(caret) && endsOwnRow(caret);
  if (!emptyLine && partsColumns(page, item->grid->columns, at.y)) return endsRowOfLines(page, *item);
  const std::optional<VNKListPlace> row = emptyLine ? std::nullopt : vnkFindNewRow(caret);
  if (row && row->entry) return false;  // notes stand between the rows
  return endsItem(*item, !emptyLine) || row;
}

bool vnkPageTakesRow(DKPage* page, const VNKOwnRow& row) {
  const Point at{row.places.front().left + 1, row.base + 1};
  const std::optional<Place> place = vnkPageKeepsPlaces(page) ? std::nullopt : findPlace(page, at, false);
  const auto isInCell = [&](const VNKRowPlace& each) {
    return vnkGridFindCell(*place->grid, {(each.left + each.right) / 2, at.y}) == place->cell;
  };
  if (!place) return !vnkPageKeepsPlaces(page) && !row.ruled && vnkFindEndOfFirst(page, row).story;
  if (row.ruled && std::ranges::all_of(row.places, isInCell)) return false;  // another table in a cell
  return findFirstColumn(*place->grid, place->GetCell().row + place->GetCell().rowSpan - 1).has_value();
}

std::optional<double> vnkFindRoomOfNextRow(DKPage* page, Point at) {
  const std::optional<Place> place = vnkPageKeepsPlaces(page) ? std::nullopt : findPlace(page, at, false);
  if (!place || (!partsColumns(page, place->grid->columns, at.y) && !hasLevelLines(*place->read, *place->grid)))
    return {};
  const VNKGridCell& own = place->GetCell();
  const int row = own.row + own.rowSpan - 1;
  const auto isBehind = [&](const VNKLine& line) {
    return line.place.grid >= 0 && &place->read->grids[static_cast<std::size_t>(line.place.grid)] == place->grid &&
           vnkPageGetCell(*place->read, line.place).row == own.row &&
           vnkPageGetCell(*place->read, line.place).column > own.column;
  };
  const std::optional<int> first = findFirstColumn(*place->grid, row);
  if (!first || std::ranges::any_of(place->read->lines, isBehind)) return {};
  const auto isFirst = [&](const VNKGridCell& cell) {
    return cell.column == *first && cell.row <= row && cell.row + cell.rowSpan > row;
  };
  const auto cell = std::ranges::find_if(place->grid->cells, isFirst);
  return cell == place->grid->cells.end() ? std::nullopt : std::optional(cell->box.width());
}

// A new row gets its number, and those below it count on.
static int countRow(VNKNewRow& made, const istr& number) {
  const VNKRowPlace column = made.places.front();
  const std::optional<VNKEmptyCell> cell = findEmptyCell(made.GetCell(0), vnkGetFormatAt(made.page, column));
  if (!cell) return 0;
  if (const int error = vnkCountRowsOn(made.page, column, made.base, number)) return error;
  made.begin = 1;
  made.number = number;
  return vnkWriteNumber(made.page, *cell, number);
}

// In a list that is no table. `saysMore`: a note of that row.
static int addBelow(DKPage* page, const VNKOwnRow& row, VNKNewRow& made, bool saysMore = false) {
  constexpr double kDeep = 0.25;  // ems below the baseline
  DKTLSelection caret;
  const istr number = saysMore ? istr() : vnkFindNextNumber(page, row);
  if (const int error =
          saysMore ? vnkBeginNoteBelow(page, row, caret) : vnkBeginRowBelow(page, row, caret, !number.empty()))
    return error;
  const DKTLLine& line = caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
  const double top = line.y + row.size, bottom = line.y - kDeep * row.size;
  made = {caret.story->galleys[line.galley].page, top, bottom, {}, row.list, line.y};
  made.table.bottom = std::min(made.table.bottom, bottom);
  made.saysMore = saysMore;
  if (!saysMore) {
    made.KeepTo(*vnkPageRead(page), row);
    if (dkTLIsBehindLabel(caret) && made.places.size() > 2 && made.places.front().number) made.JoinNumber();
    return number.empty() ? 0 : countRow(made, number);
  }
  made.columns = {row.list.left - kOnLine, row.list.right + kOnLine};
  made.places = {row.places.front()};
  made.places.front().base = line.y;  // its letters are no name's
  return 0;
}

// Whether what is said of the first text of a row is read as a row of its own.
static bool hasNoteBelow(const VNKGrid& grid, const VNKOwnRow& row) {
  const Point name{row.places.front().left + 1, row.base + 1};
  const int own = vnkGridFindCell(grid, name), note = vnkGridFindCell(grid, {name.x, name.y - 1.2 * row.size});
  return !grid.ruled && own != note;
}

// Whether the rows of a list have numbers that count on.
static bool isCounted(DKPage* page, Point at) {
  const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at);
  return row && row->rows > 1 && !row->ruled && !vnkFindNextNumber(page, *row).empty();
}

static int addOldRow(DKPage* page, Point at, VNKNewRow& made) {
  const std::optional<Place> place = findPlace(page, at, false);
  const auto refuse = [] { return vnkErrorSet(VNK_NOT_IN_SCOPE, "This table takes no more rows"); };
  const auto refuseRoom = [] { return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for another row"); };
  if (vnkPageKeepsPlaces(page)) return refuse();
  const std::optional<VNKOwnRow> noted = vnkFindRowWithNote(page, at);
  if (noted && (!place || hasNoteBelow(*place->grid, *noted))) return addBelow(page, *noted, made);
  if (!place) {
    const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at);
    return row && row->rows > 1 ? addBelow(page, *row, made) : refuse();
  }
  const VNKGrid& grid = *place->grid;
  const int number = place->GetCell().row + place->GetCell().rowSpan - 1;
  const std::optional<int> begin = findFirstColumn(grid, number);
  if (!begin) return refuse();
  const Row row(page, grid, number);
  std::optional<VNKOwnRow> own = noted ? noted : vnkPageFindOwnRow(*place->read, at);
  const istr count = own && own->rows > 1 && !own->ruled ? vnkFindNextNumber(page, *own) : istr();
  const bool isValue =
      own && own->places.size() == 2 && own->places.back().number;  // of a label, such as the first sum
  const bool named = !isValue && hasItemsBelow(page, *place, row);
  const int like = named ? number + 1 : number;  // the row whose looks it gets
  const Row model = named ? Row(page, grid, like) : row;
  if (named) own = vnkPageFindOwnRow(*place->read, {at.x, model.GetTop() - model.GetHead()});
  const bool keeps = own && own->rows > 1 && !own->ruled;
  // Below the heading there may be another line than between the others.
  const bool last = number > 1 && number + 2 == std::ssize(grid.rows);
  const double head = model.GetHead();  // the row may go up, when white above it makes room
  const Row above = number > 1 ? Row(page, grid, number - 1) : model;
  const double usual = model.GetHeightOfLine(above, last);
  // The edges between rows that white parts are anywhere in it. A note below an item makes the way to the next longer.
  constexpr double kLessThanNote = 0.6;  // ems
  const double more = keeps && own->pitch < usual + kLessThanNote * own->size ? own->pitch : usual;
  const VNKRowsLike alike = vnkGridFindRowsLike(*place->read, grid, like);
  const auto edgeOf = [&grid](int each) { return grid.rows[static_cast<std::size_t>(each)]; };
  std::vector<istr> below;
  if (number + 2 < std::ssize(grid.rows))
    below = findTexts(page, {edgeOf(number + 1), grid.box.left, edgeOf(number + 2), grid.box.right});
  Rect drawn = grid.box;
  vnkTableWiden(page, grid, drawn);
  const std::optional<double> begins = model.FindBegin(), beginsAbove = above.FindBegin();
  const auto columnAt = [&grid](double x) { return std::ranges::upper_bound(grid.columns, x) - grid.columns.begin(); };
  const bool firstSum = begins && beginsAbove && columnAt(*beginsAbove) < columnAt(*begins);
  const bool ruled = !keeps && vnkGridHasRows(*place->read, grid) && partsColumns(page, grid.columns, at.y);
  const VNKRowLine line = firstSum && !ruled ? VNKRowLine::None : vnkTableFindLine(page, grid, number);
  std::vector<DKTLStory*> texts = row.GetTexts();
  // Measured now: once room is made, a text that had none to give may not know where it stands.
  const double lines = row.GetLines();
  VNKNewRow columns;
  if (ruled)
    columns.columns = model.FindEdges(page, grid, like);
  else
    model.FindColumns(grid, alike.unused, columns);
  double base = row.GetTop() - head - lines;  // of the last line above the new row
  if (keeps) {                                // what another list has beside it stays, and tells nothing
    const auto others = std::ranges::stable_partition(texts, [&own](const DKTLStory* text) {
      const double middle = rectCentre(dkTLLineGetBox(text->lines.front())).x;
      return middle > own->list.left && middle < own->list.right;
    });
    if (!others.empty() && others.begin() != texts.begin()) {
      base = HUGE_VAL;
      for (auto text = texts.begin(); text != others.begin(); ++text)
        base = std::min<double>(base, (*text)->lines.back().y);
    }
  }
  const Rect higher = {page->cropBox.top, page->cropBox.left, row.GetTop(), page->cropBox.right};
  const std::size_t stay = findTexts(page, higher).size();
  // What the net takes for harm, such as parted lines, is no reason to leave a row out.
  const auto grow = [more](DKTLStory& text) { return vnkRowMakeHigher(text, more); };
  for (DKTLStory* story : texts) {
    const double ascent = row.GetTop() - story->lines.front().y;
    const std::optional<VNKCellNote> note = vnkGalleyGetNoteBelow(story->galleys.front());
    if (const int error = vnkChangeStoryInRoom(*story, grow)) {
      vnkStoryForget(*story);  // its next edit would try again
      if (error != VNK_NOT_IN_SCOPE) return error;
      vnkErrorClear();
      continue;
    }
    // The box of a form would go to the next page as a whole.
    if (findTexts(page, higher).size() < stay) return refuseRoom();
    const DKTLLine& first = story->lines.front();
    const double top = first.y + ascent, bottom = top - row.GetHeight() - more;
    // White above the first sum stays there.
    const double edge = named || head > more ? bottom + more : top - more - lines;
    DKPage* on = story->galleys[first.galley].page;
    // The other rows tell how a column is set whose cell in the nearest one is empty.
    Rect table{on == page ? edgeOf(alike.first) + top - row.GetTop() : top, grid.box.left, bottom, grid.box.right};
    if (named) table.top = edge, table.bottom = bottom - edgeOf(like) + edgeOf(alike.end);
    made = {on, edge, bottom, {}, table, named ? edge - head : base + top - row.GetTop() - more, note, below};
    made.columns = columns.columns, made.numbers = columns.numbers;
    made.SkipColumns(grid.columns[static_cast<std::size_t>(*begin)]);
    if (begins) made.BeginWithColumnOf(*begins, grid, ruled);
    if (keeps) {
      made.KeepTo(*place->read, *own);
      made.top = std::max(made.top, made.base + own->size);  // another list beside it may reach farther down
    }
    // On a full page what stands below it may have stayed.
    const Rect inner{edge - 1, keeps ? own->list.left : made.columns.front(), bottom + 1,
                     keeps ? own->list.right : grid.box.right};
    if (!findTexts(made.page, inner).empty()) {
      const auto takeBack = [more](DKTLStory& text) { return vnkRowMakeHigher(text, -more); };
      if (const int error = on == page ? vnkChangeStory(*story, takeBack) : 0) return error;
      return refuseRoom();
    }
    if (note) countRow(made);
    const VNKHighRow high{top, edge, bottom, drawn.left, drawn.right};
    if (const int error = named ? vnkPagePartHead(made.page, high, bottom - model.GetHeight())
                                : vnkPagePartRow(made.page, high, line))
      return error;
    const Point middle{rectCentre(grid.box).x, (top + edge) / 2};
    if (const int error = vnkPageMendStripes(made.page, middle, std::array{edge, bottom})) return error;
    return count.empty() ? 0 : countRow(made, count);
  }
  const bool ends = number + 2 == std::ssize(grid.rows);
  const auto [next, heading] = ends ? findHeadingBehind(page, *place->read, grid) : std::pair<DKPage*, Point>();
  return next ? addOldRow(next, heading, made) : refuse();
}

// Whether the table at a place goes on with the next page.
static bool goesOnBehind(DKPage* page, Point at) {
  const std::optional<Place> place = findPlace(page, at, false);
  return place && findHeadingBehind(page, *place->read, *place->grid).first;
}

static int addTreeRow(DKPage* page, Point at, VNKNewRow& made, bool tight) {
  VNKTreeRow row;
  const int error = vnkPageAddTreeRow(page, at, row, tight);
  if (!error) made = {page, row.top, row.bottom, {}, row.table, row.base}, made.KeepTo(row);
  return error;
}

int vnkPageAddRow(DKPage* page, Point at, VNKNewRow& made) {
  if (!vnkPageKeepsPlaces(page) && !isCounted(page, at)) {
    const int error = addTreeRow(page, at, made, !goesOnBehind(page, at));
    if (error != VNK_NOT_IN_SCOPE) return error;
    vnkErrorClear();
  }
  return addOldRow(page, at, made);
}

int vnkEndTableRow(DKTLSelection caret, VNKNewRow& made) {
  const auto leaveLine = [&caret](DKTLStory&) { return dkTLDeleteChar(caret, true); };
  if (const int error = isInEmptyLine(caret) ? vnkChangeStory(*caret.story, leaveLine) : 0) return error;
  DKPage* page = caret.story->galleys.front().page;
  const Point at = vnkGetCaretPlace(caret);
  if (const std::optional<VNKOwnRow> row = vnkPageFindOwnRow(*vnkPageRead(page), at); row && vnkLacksNote(page, *row))
    return addBelow(page, *row, made, true);
  return vnkPageAddRow(page, at, made);
}
