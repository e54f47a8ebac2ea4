#include "corvan2/flow/newrows.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/flow/countedrows.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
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
    const bool isBox = !grid.ruled || grid.columns.size() < 3 || grid.rows.size() < 3;  // with text, no table yet
    if ((ruled && isBox) || !dkMatrixIsIdentity(place.read->turns[grid.turn])) continue;
    place.grid = &grid;
    place.cell = vnkGridFindCell(grid, at);
    if (place.cell >= 0 && (!ruled || partsColumns(page, grid.columns, at.y))) return place;
  }
  return {};
}

// What stands between two heights of a table.
std::vector<const VNKLine*> findLines(const VNKPage& read, const Rect& rows) {
  std::vector<const VNKLine*> lines;
  for (const VNKLine& line : read.lines)
    if (dkMatrixIsIdentity(read.turns[line.turn]) && rectHasPoint(rows, {(line.left + line.right) / 2, line.base}))
      lines.push_back(&line);
  return lines;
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

bool isInEmptyLine(const DKTLSelection& caret) {
  return vnkIsBehindText(caret) && caret.last > 0 && caret.story->chars[caret.last - 1].flags & DKTL_PARA_END;
}

// Whether the next cell is the last one of a table and as wide as that, as its notes are: no row of it stands below.
bool isNoteBelow(const VNKGrid& grid, int next) {
  const VNKGridCell& cell = grid.cells[static_cast<std::size_t>(next)];
  return next > 0 && next + 1 == std::ssize(grid.cells) && cell.columnSpan + 1 == std::ssize(grid.columns) &&
         grid.cells[static_cast<std::size_t>(next) - 1].columnSpan < cell.columnSpan;
}

// In the names of the columns with which a table goes on at the head of the next page; no page where it ends on this
// one.
std::pair<DKPage*, Point> findHeadingBehind(DKPage* page, const Place& table) {
  const VNKPage& read = *table.read;
  const auto isBelow = [&](const VNKLine& line) {
    return !line.running && dkMatrixIsIdentity(read.turns[line.turn]) && line.top < table.grid->box.bottom;
  };
  const int next = dkDocFindPage(page->doc, page->ref) + 1;
  if (next >= dkDocGetPageCount(page->doc) || std::ranges::any_of(read.lines, isBelow)) return {};
  DKPage* behind = dkDocGetPage(page->doc, next);
  const std::shared_ptr<const VNKPage> other = behind ? vnkPageRead(behind) : nullptr;
  Rect head{table.grid->rows[0], table.grid->box.left, table.grid->rows[1], table.grid->box.right};
  const std::vector<const VNKLine*> names = findLines(read, head);
  if (!other || names.size() < 2) return {};
  // Nothing but what runs on each page stands above them there.
  const VNKLine* first = nullptr;
  for (const VNKLine& line : other->lines)
    if (dkMatrixIsIdentity(other->turns[line.turn]) && (!first || line.base > first->base + kOnLine) &&
        (!line.running || vnkLineText(*other, line) == vnkLineText(read, *names.front())))
      first = &line;
  if (!first) return {};
  for (double* each : {&head.top, &head.bottom}) *each += first->base - names.front()->base;
  const auto isSame = [&](const VNKLine* a, const VNKLine* b) {
    return vnkLineText(read, *a) == vnkLineText(*other, *b);
  };
  if (!std::ranges::equal(names, findLines(*other, head), isSame)) return {};
  return {behind, {(first->left + first->right) / 2, first->base + 1}};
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

// All lines of the texts that begin in a row, in the frames at a place.
void forEachLine(const VNKNewRow& made, double x, const std::function<void(const DKTLLine& line)>& visit) {
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(made.page, stories)) return vnkErrorClear();
  for (const DKTLStory* story : stories) {
    std::uint32_t end = 0;  // of a paragraph that begins in the row
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      if (galley.page != made.page || !vnkIsTurnedAlike(galley.turn, made.turn)) continue;
      if (vnkIsNear(line.y, made.base) && x > galley.box.left && x < galley.box.right)
        end = story->paras[dkTLParaOf(*story, line.first)].end;
      if (line.first < end) visit(line);
    }
  }
}

// Where a row ends that may have grown since it was made.
double findBottom(const VNKNewRow& made, Point from) {
  const std::optional<Place> place = dkMatrixIsIdentity(made.turn) ? findPlace(made.page, from, false) : std::nullopt;
  if (place && std::fabs(place->GetCell().box.top - made.top) < (made.top - made.bottom) / 2)
    return std::min(made.bottom, place->GetCell().box.bottom);
  double bottom = made.bottom;  // a long text of its own may have more lines
  forEachLine(made, from.x, [&](const DKTLLine& line) { bottom = std::min(bottom, dkTLLineGetBox(line).bottom); });
  return bottom;
}

// The baseline of its last line.
double findLast(const VNKNewRow& made) {
  double last = made.base;
  for (const VNKRowPlace& place : made.places)
    forEachLine(made, (place.left + place.right) / 2, [&last](const DKTLLine& line) { last = std::min(last, line.y); });
  return last;
}

}  // namespace

VNKCellArea VNKNewRow::GetCell(std::size_t column) const {
  VNKCellArea cell{page, table, {top, columns[column], bottom, columns[column + 1]}, base};
  if (column < places.size()) cell.place = places[column];
  if (column < cells.size()) {
    cell.made = cells[column];
    cell.base = cell.made->room.top - cell.made->letters.size.value_or(0);
  }
  cell.turn = turn;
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

void VNKNewRow::KeepTo(const VNKTreeRow& row) {
  turn = row.turn;
  columns = row.columns;
  places = row.places;
  cells = row.cells;
}

DKTLSelection VNKNewRow::FindNumberAgain(const DKTLSelection& caret) const {
  const DKTLStory& story = *caret.story;
  const std::uint32_t para = dkTLParaOf(story, caret.last), first = dkTLParaStart(story, para);
  const bool again = !number.empty() && caret.empty() && caret.last + 1 == story.paras[para].end &&
                     dkTLGetStr(story, first, caret.last) == number &&
                     Holds(story.galleys.front().page, vnkGetCaretPlace(caret));
  return {caret.story, again ? first : caret.last, caret.last};
}

bool VNKNewRow::Holds(DKPage* on, Point at) const {
  const Point read = findRead(*this, at);
  return page == on && read.y < top && read.y > findBottom(*this, read);
}

bool VNKNewRow::IsEmpty() const {
  return findLines(*vnkPageRead(page), {top, table.left, bottom, table.right}).empty();
}

std::optional<VNKEmptyCell> vnkEnterCell(const VNKCellArea& cell, DKTLSelection& end) {
  if (cell.made) {
    const double right = cell.place ? std::min(cell.box.right, cell.place->to) : cell.box.right;
    end = vnkFindTextInRow(cell.page, cell.box.left, right, *cell.base);  // not in the sign of the next one
    if (end.story) return {};
    VNKEmptyCell made = *cell.made;
    made.room = dkRectTransform(made.room, cell.turn);
    return made;
  }
  if (cell.place && cell.base) end = vnkFindBegunRow(cell.page, cell.box, *cell.base);
  if (end.story) return {};
  std::optional<VNKEmptyCell> empty = vnkPageGetEmptyCell(cell.page, cell.table, cell.box);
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

// The grounds at this height that are as high as one of them, from left to right.
static std::vector<Rect> findGroundsBeside(const std::vector<VNKDrawn>& drawn, const Rect& one, double down) {
  std::vector<Rect> row;
  for (const VNKDrawn& each : drawn)
    if (vnkIsNear(each.box.top, one.top - down) && vnkIsNear(each.box.bottom, one.bottom - down) &&
        std::ranges::none_of(row, [&each](const Rect& known) { return vnkIsNear(known.left, each.box.left); }))
      row.push_back(each.box);
  std::ranges::sort(row, {}, &Rect::left);
  return row;
}

// Buttons make room for a longer one before them, though those above them stay.
static void followGrounds(VNKNewRow& row) {
  constexpr double kHighest = 4;  // times the letters
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(row.page);
  for (std::size_t i = 1; i < row.places.size(); ++i) {
    VNKRowPlace& place = row.places[i];
    const auto isBehind = [&, highest = kHighest * (row.top - row.base)](const VNKDrawn& each) {
      return each.box.height() < highest && rectHasPoint(each.box, {(place.left + place.right) / 2, place.base + 1});
    };
    const auto ground = std::ranges::find_if(drawn, isBehind);
    if (ground == drawn.end()) continue;
    const std::vector<Rect> above = findGroundsBeside(drawn, ground->box, 0),
                            own = findGroundsBeside(drawn, ground->box, place.base - row.base);
    if (above.size() != own.size()) continue;
    const auto at = std::ranges::find(above, ground->box.left, &Rect::left) - above.begin();
    if (at == std::ssize(above)) continue;
    const double aside = own[static_cast<std::size_t>(at)].left - ground->box.left;
    for (double* each : {&row.columns[i], &place.left, &place.right, &place.from, &place.to, &row.cells[i].room.left,
                         &row.cells[i].room.right})
      *each += aside;
  }
}

// A long text in its first cells may have made their columns wider, and moved the others.
static VNKNewRow findMoved(const VNKNewRow& made) {
  VNKNewRow moved = made;
  if (made.cells.empty()) return moved;
  const VNKRowPlace& first = made.places.front();
  const std::optional<VNKTreeRow> now =
      vnkFindTreeRow(made.page, {first.left + 1, first.base + 1}, made.base, findLast(made));
  // A row that is only begun may be read with the text beside its list.
  const bool isSame = now && now->cells.size() == made.cells.size() && now->places.front().left < first.right &&
                      now->places.front().right > first.left;
  if (isSame) moved.KeepTo(*now);
  if (dkMatrixIsIdentity(moved.turn)) followGrounds(moved);
  return moved;
}

std::optional<VNKCellArea> vnkFindNewCell(DKPage* page, Point at, const VNKNewRow& made) {
  if (!made.Holds(page, at)) return {};
  const VNKNewRow row = findMoved(made);
  const auto behind = std::ranges::upper_bound(row.columns, findRead(made, at).x);
  if (behind == row.columns.begin() || behind == row.columns.end()) return {};
  return row.GetCell(static_cast<std::size_t>(behind - row.columns.begin() - 1));
}

// The text before a cell reaches into it. What stands in its middle stays there while words like those above have room.
static void leaveOut(VNKCellArea& cell, double left) {
  if (cell.place) cell.place->from = std::max(cell.place->from, left);
  if (!cell.made) return;
  Rect& room = cell.made->room;
  const double by = std::max(left - room.left, 0.0);
  room.left += by;
  if (cell.made->align == DKTLAlign::Centre && cell.place && room.width() - by > cell.place->right - cell.place->left)
    room.right -= by;
}

// Where a new row stands by now: its long words may have taken room from other columns, and the rows above it are
// higher then.
static VNKNewRow findLowered(DKPage* page, Point from, const VNKNewRow& made) {
  VNKNewRow row = made;
  const Point at = findRead(made, from);
  if (made.cells.empty() || made.page != page || at.y > made.bottom || made.Holds(page, from)) return row;
  const VNKLine* line = findLineAt(*vnkPageRead(page), made.turn, at);
  if (!line) return row;
  const auto next = static_cast<std::size_t>(made.FindColumn(line->left, line->right)) + 1;
  if (next + 1 >= made.columns.size() || !vnkIsNear(made.places[next - 1].left, line->left)) return row;
  if (vnkFindTextInRow(page, made.columns[next], made.columns.back(), line->base).story) return row;
  const double down = made.base - line->base;
  for (double* each : {&row.top, &row.bottom, &row.base, &row.table.bottom}) *each -= down;
  return row;
}

std::optional<VNKTableWay> vnkFindTableWay(DKPage* page, Point from, bool back, const VNKNewRow& last) {
  constexpr double kWhite = 0.25;  // ems between two cells, as between words
  const VNKNewRow made = findLowered(page, from, last);
  if (made.Holds(page, from)) {
    const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
    const Point at = findRead(made, from);
    const VNKLine* line = findLineAt(*read, made.turn, at);
    const VNKNewRow row = findMoved(made);
    const auto next = row.FindColumn(line ? line->left : at.x, line ? line->right : at.x) + (back ? -1 : 1);
    if (next >= 0 && next + 1 < std::ssize(row.columns)) {
      VNKCellArea cell = row.GetCell(static_cast<std::size_t>(next));
      const VNKLine* first =
          findLineAt(*read, made.turn, {at.x, made.base + 1});  // else `from` is in the last one of several
      for (const VNKLine* each : {line, first}) {
        if (back || !each || each->right >= cell.box.right) continue;  // it may reach farther than those above it
        const double left = each->right + kWhite * each->size;
        cell.box.left = std::max(cell.box.left, left);
        leaveOut(cell, left);
      }
      return VNKTableWay{cell};
    }
    if (made.cells.size() == 1) return {};               // an item
    const bool upright = dkMatrixIsIdentity(made.turn);  // no reading finds turned tables
    if (!back && (!upright || !partsColumns(page, made.columns, from.y))) return VNKTableWay{};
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

// An empty line ends the text above it.
static DKTLSelection findEnd(const DKTLSelection& caret) {
  const std::uint32_t end = caret.last - isInEmptyLine(caret);
  return {caret.story, end, end};
}

bool vnkEndsTableRow(const DKTLSelection& caret) {
  const DKTLSelection end = findEnd(caret);
  if (vnkEndsTreeRow(end, vnkGetCaretPlace(end), end.last < caret.last)) return true;
  return !vnkPageKeepsPlaces(caret.story->galleys.front().page) && vnkIsBehindText(caret) && caret.last > 0 &&
         vnkFindLackingNote(caret);
}

// It gets its number, and those below it count on.
static int countRow(VNKNewRow& made) {
  const istr number = vnkFindNextNumber(made.page, made.places);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = number.empty() ? std::nullopt : vnkEnterCell(made.GetCell(0), end);
  if (!cell) return 0;
  if (const int error = vnkCountRowsOn(made.page, made.places.front(), made.base, number)) return error;
  made.begin = 1;
  made.number = number;
  return vnkWriteNumber(made.page, *cell, number);
}

static int addTreeRow(DKPage* page, Point at, VNKNewRow& made, bool tight) {
  VNKTreeRow row;
  if (const int error = vnkPageAddTreeRow(page, at, row, tight)) return error;
  made = {page, row.top, row.bottom, {}, row.table, row.base};
  made.KeepTo(row);
  return countRow(made);
}

int vnkPageAddRow(DKPage* page, Point at, VNKNewRow& made) {
  if (vnkPageKeepsPlaces(page)) return vnkErrorSet(VNK_NOT_IN_SCOPE, "This table takes no more rows");
  const std::optional<Place> place = findPlace(page, at, false);
  const auto [next, heading] = place ? findHeadingBehind(page, *place) : std::pair<DKPage*, Point>();
  const bool last = next && place->GetCell().row + place->GetCell().rowSpan + 1 == std::ssize(place->grid->rows);
  if (last) return addTreeRow(next, heading, made, true);
  const int error = addTreeRow(page, at, made, !next);
  return next && error == VNK_NOT_IN_SCOPE ? addTreeRow(page, at, made, true) : error;
}

// In the letters that such notes have.
static int beginNote(const VNKLackingNote& note, VNKNewRow& made) {
  constexpr double kDeep = 0.25;  // ems below the baseline
  DKTLSelection caret = note.name;
  const VNKListPlace place{note.name, note.lower, {}, VNKListEntry{note.letters, note.row.right}};
  if (const int error = vnkChangeStory(*caret.story, [&](DKTLStory&) { return place.BeginLine(caret); })) return error;
  const DKTLLine& line = caret.story->lines[dkTLLineOf(*caret.story, caret.caret())];
  const double size = line.size;
  made = {caret.story->galleys[line.galley].page, line.y + size, line.y - kDeep * size, {}, note.row, line.y};
  made.table.bottom = std::min(made.table.bottom, made.bottom);
  made.saysMore = true;
  made.columns = {note.row.left - kOnLine, note.row.right + kOnLine};
  made.places = {{note.row.left, note.row.right, line.y, note.row.left, note.row.right}};
  return 0;
}

int vnkEndTableRow(DKTLSelection caret, VNKNewRow& made) {
  const auto leaveLine = [&caret](DKTLStory&) { return dkTLDeleteChar(caret, true); };
  if (const int error = isInEmptyLine(caret) ? vnkChangeStory(*caret.story, leaveLine) : 0) return error;
  DKPage* page = caret.story->galleys.front().page;
  const Point at = vnkGetCaretPlace(caret);
  if (const std::optional<VNKLackingNote> note = vnkFindLackingNote(caret)) return beginNote(*note, made);
  return vnkPageAddRow(page, at, made);
}
