#include "corvan2/doc/content/formlines.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <set>
#include <utility>

#include "corvan2/doc/content/formlabels.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

const VNKWord* endOf(const VNKFormLine& line) {
  return line.total ? line.total : line.again;
}

// The upright lines of a form, but for those of boxes to tick.
std::vector<VNKWall> findUprights(const VNKWalls& walls, double left, double right, double top, double bottom) {
  constexpr double kTick = 14;  // points
  std::vector<VNKWall> found;
  for (const VNKWall& wall : walls.upright) {
    const auto isOtherSide = [&wall](const VNKWall& other) {
      const double apart = std::fabs(other.at - wall.at);
      return apart > kVNKSameWall && apart < kTick && vnkIsNear(other.from, wall.from) && vnkIsNear(other.to, wall.to);
    };
    if (wall.at > left && wall.at < right + kVNKSameWall && wall.to > bottom && wall.from < top &&
        (wall.to - wall.from > kTick || std::ranges::none_of(walls.upright, isOtherSide)))
      found.push_back(wall);
  }
  return found;
}
// How much of the way between two heights has one of them.
double coveredBy(const std::vector<VNKWall>& uprights, double at, double top, double bottom) {
  double covered = 0;
  for (const VNKWall& wall : uprights)
    if (std::fabs(wall.at - at) < kVNKSameWall)
      covered += std::max(std::min(wall.to, top) - std::max(wall.from, bottom), 0.0);
  return covered / (top - bottom);
}

// The edges of the boxes behind the numbers, how far up these go, and the lines across the names above the first one.
struct Boxes {
  std::vector<double> edges = {}, heads = {};
  double top = -HUGE_VAL;
};
Boxes findBoxes(const VNKWalls& walls, const VNKForm& form, double from) {
  constexpr double kLeast = 0.3;   // of the height of the form, that lines between its boxes have together
  constexpr double kHighest = 60;  // points that names of boxes have above the first line
  const double top = vnkFormLineGetTop(form.lines.front()), bottom = endOf(form.lines.back())->base;
  const std::vector<VNKWall> uprights = findUprights(walls, from, form.right, top, bottom);
  Boxes boxes;
  const auto add = [&boxes](double x) {
    if (std::ranges::none_of(boxes.edges, [x](double edge) { return std::fabs(x - edge) < kVNKSameWall; }))
      boxes.edges.push_back(x);
  };
  for (const VNKWall& wall : uprights)
    if (coveredBy(uprights, wall.at, top, bottom) > kLeast) add(wall.at);
  if (boxes.edges.empty()) return boxes;
  std::ranges::sort(boxes.edges);
  // At the edge of the paper there is often no line.
  const double last = boxes.edges.back();
  std::vector<double> ends;
  for (const VNKWall& wall : walls.across)
    if (wall.at < top && wall.at > bottom && wall.from < last + kVNKSameWall && wall.to > last + kVNKSameWall &&
        wall.to < form.right)
      ends.push_back(wall.to);
  std::ranges::sort(ends);
  if (!ends.empty()) add(ends[ends.size() / 2]);
  for (const VNKWall& wall : uprights) boxes.top = std::max(boxes.top, std::min(wall.to, top + kHighest));
  for (const VNKWall& wall : walls.across) {
    const double common = std::min(wall.to, boxes.edges.back()) - std::max(wall.from, boxes.edges.front());
    if (wall.at > top && 2 * common > boxes.edges.back() - boxes.edges.front()) boxes.heads.push_back(wall.at);
  }
  return boxes;
}

std::vector<VNKPiece> findPieces(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKGrid& grid,
                                 std::size_t row) {
  constexpr double kBlank = 0.6;  // ems
  std::vector<const VNKWord*> own;
  for (const VNKWord* word : words)
    if (const Point middle = vnkWordGetMiddle(*word); middle.y < grid.rows[row] && middle.y > grid.rows[row + 1] &&
                                                      middle.x > grid.box.left && middle.x < grid.box.right)
      own.push_back(word);
  std::vector<VNKPiece> pieces;
  for (const VNKBand& band : own.empty() ? std::vector<VNKBand>() : vnkFindBands(page, own, kBlank))
    pieces.insert(pieces.end(), band.pieces.begin(), band.pieces.end());
  return pieces;
}

// Whether a number stands right behind an upright line that is as high: its box may be lower than the row.
bool beginsBox(const VNKPage& page, const std::vector<const VNKWord*>& words, const std::vector<VNKWall>& uprights,
               double at, double top, double bottom) {
  constexpr double kInside = 10;       // points
  constexpr std::size_t kLongest = 4;  // letters
  return std::ranges::any_of(words, [&](const VNKWord* word) {
    const istrview text = vnkWordText(page, *word);
    return word->left > at && word->left < at + kInside && word->base < top && word->base > bottom && !text.empty() &&
           text.size() <= kLongest && vnkIsDigit(char32_t{text[0]}) &&
           coveredBy(uprights, at, word->base + word->size / 2, word->base) == 1;
  });
}

// The rows from `first` up to `last`, but none where a cell goes on beyond them.
VNKGrid takeRows(const VNKGrid& table, int first, int last) {
  VNKGrid cut = table;
  const auto isElsewhere = [&](const VNKGridCell& cell) {
    return cell.row >= last || cell.row + cell.rowSpan <= first;
  };
  std::erase_if(cut.cells, isElsewhere);
  if (std::ranges::any_of(cut.cells, [&](const VNKGridCell& cell) { return cell.row < first; })) return {};
  cut.rows.assign(table.rows.begin() + first, table.rows.begin() + last + 1);
  cut.box.top = cut.rows.front();
  cut.box.bottom = cut.rows.back();
  for (VNKGridCell& cell : cut.cells) {
    cell.row -= first;
    cell.rowSpan = std::min(cell.rowSpan, last - first - cell.row);
  }
  vnkGridFinish(cut);
  return cut;
}

// The cells of its first row with a name in them, left of `right`.
std::ptrdiff_t countNames(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKGrid& grid, int row,
                          double right) {
  constexpr int kLetters = 3;
  std::set<int> named;
  for (const VNKWord* word : words) {
    const Point middle = vnkWordGetMiddle(*word);
    const int at = middle.x < right ? vnkGridFindCell(grid, middle) : -1;
    if (at < 0 || grid.cells[static_cast<std::size_t>(at)].row != row) continue;
    const istrview text = vnkWordText(page, *word);
    if (std::ranges::count_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); }) >= kLetters) named.insert(at);
  }
  return std::ssize(named);
}

constexpr std::ptrdiff_t kNames = 3;  // of columns, in the head of a table

// A line of a form may be a table, which stays one: its rows down to the next line, if three columns have names there.
VNKGrid cutRows(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKGrid& table, double top,
                double bottom, double number) {
  const auto below = std::ranges::find_if(table.rows, [top](double y) { return y < top - kVNKSameWall; });
  if (below == table.rows.begin() || below == table.rows.end()) return {};
  const auto begin = below - 1;  // names of several lines may begin above that of the form
  const auto end = std::find_if(begin, table.rows.end(), [bottom](double y) { return y < bottom - kVNKSameWall; });
  const auto first = static_cast<int>(begin - table.rows.begin()),
             last = static_cast<int>(end - table.rows.begin()) - 1;
  if (end - begin < 3 || countNames(page, words, table, first, number) < kNames) return {};
  return takeRows(table, first, last);
}

// What lines part above a form, down to where `bottom` is, is a table of its own if its columns have names, and rows or
// the boxes of the form go on below these.
VNKGrid cutAbove(const VNKPage& page, const VNKWalls& walls, const std::vector<const VNKWord*>& words,
                 const VNKGrid& table, double bottom) {
  constexpr double kBelow = 6;  // points into the first line
  const auto end = std::ranges::find_if(table.rows, [bottom](double y) { return y < bottom - kVNKSameWall; });
  const auto last = static_cast<int>(end - table.rows.begin()) - 1;
  const auto goesOn = [&](int row) {
    if (row + 1 < last) return std::ranges::count(table.cells, row + 1, &VNKGridCell::row) >= kNames;
    return std::ranges::count_if(table.cells,
                                 [&](const VNKGridCell& cell) {
                                   return cell.row == row && cell.column > 0 &&
                                          std::ranges::any_of(walls.upright, [&](const VNKWall& wall) {
                                            return std::fabs(wall.at - cell.box.left) < kVNKSameWall &&
                                                   wall.from < bottom - kBelow && wall.to > bottom - kBelow;
                                          });
                                 }) +
               1 >=
           kNames;
  };
  for (int row = 0; row < last; ++row)
    if (countNames(page, words, table, row, HUGE_VAL) >= kNames && goesOn(row)) return takeRows(table, row, last);
  return {};
}

// `ceiling`: where the table above it ends.
VNKGrid gridOf(const VNKPage& page, const VNKWalls& walls, const VNKForm& form, double ceiling) {
  const std::vector<const VNKWord*>& words = form.words;
  const std::vector<VNKFormLine>& lines = form.lines;
  constexpr double kLeastHigh = 5;  // points, of a row of names
  constexpr double kText = 15;      // points, of the text before a box
  constexpr double kStands = 0.5;   // of the height of a row, where a line parts it
  VNKGrid grid;
  grid.turn = page.mainTurn;
  double left = HUGE_VAL, number = HUGE_VAL, behind = 0;
  for (const VNKFormLine& line : lines) {
    left = std::min(left, line.label->left);
    if (line.again) number = std::min(number, line.again->left), behind = std::max(behind, line.again->right);
  }
  Boxes boxes = findBoxes(walls, form, behind - 1);
  boxes.top = std::min(boxes.top, ceiling);
  for (const VNKWord* word : words)
    if (word->base > vnkFormLineGetTop(lines.front()) && word->left < number)
      boxes.top = std::min(boxes.top, word->base - kVNKSameWall);
  if (boxes.edges.size() < 2) return grid;
  // Some lines have boxes of their own within their text.
  const double top = vnkFormLineGetTop(lines.front()), bottom = endOf(lines.back())->base;
  const std::vector<VNKWall> inner = findUprights(walls, left + kText, number - kText, top, bottom);
  std::set<double> within;
  for (const VNKWall& wall : inner)
    if (std::ranges::none_of(within, [&wall](double x) { return std::fabs(x - wall.at) < kVNKSameWall; }))
      within.insert(wall.at);
  grid.columns = {left - 1};
  grid.columns.insert(grid.columns.end(), within.begin(), within.end());
  grid.columns.push_back(number - kVNKSameWall);
  grid.columns.insert(grid.columns.end(), boxes.edges.begin(), boxes.edges.end());
  std::set<double> titles;  // where their rows begin
  for (const VNKFormLine& line : lines) {
    if (const double title = grid.rows.empty() ? 0 : vnkFormFindTitle(walls, words, (&line)[-1], line); title > 0)
      titles.insert(title), grid.rows.push_back(title);
    // Tables that follow each other closely touch, and share nothing.
    grid.rows.push_back(std::min(vnkFormLineGetTop(line), std::max(ceiling, line.label->base)));
  }
  // Names of the boxes stand above the first line.
  const auto isName = [&](const VNKWord* word) {
    const Point middle = vnkWordGetMiddle(*word);
    return middle.y > grid.rows.front() && middle.y < boxes.top && middle.x > boxes.edges.front() &&
           middle.x < boxes.edges.back();
  };
  if (std::ranges::any_of(words, isName)) {
    std::vector<double> heads = {boxes.top};
    std::ranges::sort(boxes.heads, std::greater());
    for (const double y : boxes.heads)
      if (y < heads.back() - kLeastHigh && y > grid.rows.front() + kLeastHigh) heads.push_back(y);
    grid.rows.insert(grid.rows.begin(), heads.begin(), heads.end());
  }
  const std::vector<VNKWall> outer = findUprights(walls, number, form.right, boxes.top, bottom);
  const VNKWord& last = *endOf(lines.back());
  grid.rows.push_back(last.base - last.size / 2);
  grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
  for (int row = 0; row + 1 < static_cast<int>(grid.rows.size()); ++row) {
    const std::vector<VNKPiece> pieces = findPieces(page, words, grid, static_cast<std::size_t>(row));
    const double above = grid.rows[static_cast<std::size_t>(row)], below = grid.rows[static_cast<std::size_t>(row) + 1];
    const auto crosses = [&](int column) {
      const double edge = grid.columns[static_cast<std::size_t>(column)];
      if (within.contains(edge) && coveredBy(inner, edge, above, below) < kStands &&
          !beginsBox(page, words, inner, edge, above, below))
        return true;
      if (titles.contains(above) && coveredBy(outer, edge, above, below) < kStands) return true;
      const bool isHead = above > top + kVNKSameWall && edge > boxes.edges.front() + kVNKSameWall &&
                          edge < boxes.edges.back() - kVNKSameWall;
      if (isHead && coveredBy(outer, edge, above, below) < kStands) return true;
      return std::ranges::any_of(pieces, [edge](const VNKPiece& piece) {
        return piece.left < edge - kVNKSameWall && piece.right > edge + kVNKSameWall;
      });
    };
    vnkGridCutCell({row, 0, 1, 1, {}}, static_cast<int>(grid.columns.size()) - 1, crosses, grid.cells);
  }
  grid.ruled = true;  // what stands below each other in a box stays so
  vnkGridFinish(grid);
  return grid;
}

// Whether most lines say what is written there. In tables of figures some count up, too.
bool hasNames(const VNKPage& page, const VNKForm& form) {
  const auto isNamed = [&](const VNKFormLine& line) {
    return std::ranges::any_of(form.words, [&](const VNKWord* word) {
      return word->left > line.label->right && std::fabs(word->base - line.label->base) < line.label->size / 2 &&
             vnkHasLetter(vnkWordText(page, *word));
    });
  };
  return 2 * std::ranges::count_if(form.lines, isNamed) > std::ssize(form.lines);
}

}  // namespace

void vnkPageFindFormLines(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (page.turns.empty() || page.words.empty()) return;
  std::vector<VNKForm> forms = vnkPageFindNumberedLines(page);
  std::erase_if(forms, [&page](const VNKForm& form) { return !hasNames(page, form); });
  if (forms.empty()) return;
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  std::vector<VNKTableArea> found;  // on the whole page: one table may lie around several forms
  const auto add = [&](VNKGrid grid) {
    const Rect box = dkRectTransform(grid.box, shown);
    const auto overlaps = [&box](const VNKTableArea& area) { return rectOverlap(area.box, box); };
    if (!grid.cells.empty() && std::ranges::none_of(found, overlaps))
      found.push_back({box, VNKTableArea::Aligned, nullptr, std::move(grid)});
  };
  const auto isOther = [&page](const VNKTableArea& table) { return table.annot || table.grid.turn != page.mainTurn; };
  for (const VNKForm& form : forms) {
    VNKForm part{{}, form.words, form.right};
    double ceiling = HUGE_VAL;
    const auto endPart = [&] {
      while (!part.lines.empty() && !endOf(part.lines.back())) part.lines.pop_back();
      for (const VNKTableArea& other : found)
        if (!part.lines.empty() && other.grid.box.left < form.right &&
            rectCentre(other.grid.box).y > vnkFormLineGetTop(part.lines.front()))
          ceiling = std::min(ceiling, other.grid.box.bottom);
      if (!part.lines.empty()) add(gridOf(page, walls, part, ceiling));
      part.lines.clear();
    };
    const double top = vnkFormLineGetTop(form.lines.front());
    double number = HUGE_VAL;  // where the last number before a box begins
    for (const VNKFormLine& line : form.lines)
      if (line.again) number = line.again->left;
    for (const VNKTableArea& table : tables) {
      if (isOther(table) || table.grid.box.left > form.lines.front().label->right || table.grid.box.bottom > top)
        continue;
      if (VNKGrid above = cutAbove(page, walls, form.words, table.grid, top); !above.cells.empty()) {
        ceiling = above.box.bottom;
        add(std::move(above));
      }
    }
    for (std::size_t i = 0; i < form.lines.size(); ++i) {
      VNKGrid inner;
      for (const VNKTableArea& table : tables)
        if (i + 1 < form.lines.size() && inner.cells.empty() && !isOther(table))
          inner = cutRows(page, form.words, table.grid, vnkFormLineGetTop(form.lines[i]),
                          vnkFormLineGetTop(form.lines[i + 1]), number);
      if (inner.cells.empty()) {
        part.lines.push_back(form.lines[i]);
        continue;
      }
      endPart();
      ceiling = inner.box.bottom;
      add(std::move(inner));
    }
    endPart();
  }
  const auto overlaps = [&found](const VNKTableArea& table) {
    return std::ranges::any_of(found, [&](const VNKTableArea& each) { return rectOverlap(table.box, each.box); });
  };
  if (std::ranges::any_of(tables, [&](const VNKTableArea& table) { return table.annot && overlaps(table); })) return;
  std::erase_if(tables, overlaps);
  std::ranges::move(found, std::back_inserter(tables));
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
