#include "corvan2/page/tables/wholerows.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <ranges>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/listsbeside.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/boxcells.h"
#include "corvan2/page/tables/figurecells.h"
#include "corvan2/page/tables/figurelines.h"
#include "corvan2/page/tables/gridtexts.h"
#include "corvan2/page/tables/headgroups.h"
#include "corvan2/page/tables/joinedrows.h"
#include "corvan2/page/tables/prose.h"
#include "dkd/document/dkpage.h"

namespace {

using Line = VNKFigureLine;

// Whether two texts are meant to be one column.
bool areBelow(const VNKLineText& one, const VNKLineText& other) {
  if (one.IsAmount() && other.IsAmount()) return std::min(one.right, other.right) > std::max(one.left, other.left);
  return vnkIsNear(one.left, other.left) || vnkIsNear(one.right, other.right) ||
         vnkIsNear(one.left + one.right, other.left + other.right);
}

// Names of columns, which stand apart.
bool isHead(const Line& line) {
  constexpr std::size_t kLeast = 3;
  constexpr int kMostWords = 4;
  constexpr double kApart = 0.9;  // ems
  const auto isName = [](const VNKLineText& text) {
    return text.letters > 0 && text.digits == 0 && text.words <= kMostWords;
  };
  const auto areNear = [&line](const VNKLineText& one, const VNKLineText& other) {
    return other.left - one.right < kApart * line.size;
  };
  return line.texts.size() >= kLeast && std::ranges::all_of(line.texts, isName) &&
         std::ranges::adjacent_find(line.texts, areNear) == line.texts.end();
}

bool hasAmount(const Line& line) {
  return std::ranges::any_of(line.texts, &VNKLineText::IsAmount);
}

// Whether amounts stand below the names of columns, and what they are of.
bool isItemBelow(const Line& head, const Line& line) {
  const auto isBelowName = [&](const VNKLineText& text) {
    return text.IsAmount() && std::any_of(head.texts.begin() + 1, head.texts.end(), [&](const VNKLineText& name) {
             return text.left < name.right && text.right > name.left;
           });
  };
  return line.texts.size() > 1 && std::ranges::any_of(line.texts, isBelowName) && isHead(head);
}

// `named`: columns of names are enough.
bool areRows(const Line& one, const Line& other, bool named = false) {
  std::size_t figures = 0, names = 0;
  for (const VNKLineText& a : one.texts)
    for (const VNKLineText& b : other.texts)
      if (areBelow(a, b)) ++(a.IsAmount() && b.IsAmount() ? figures : names);
  return figures > 1 || (figures > 0 && names > 0) || (named && names > 1);
}

// Captions and notes have no more white than blanks in justified lines, but for that behind "Table 3:".
bool isRunningText(const Line& line) {
  constexpr int kLeastWords = 6;
  int words = 0, wide = 0;
  for (std::size_t i = 0; i < line.texts.size(); ++i) {
    words += line.texts[i].words;
    wide += i > 0 && line.texts[i].left - line.texts[i - 1].right > line.size;
  }
  return words >= kLeastWords && wide < 2 && !(wide == 1 && line.texts.back().IsAmount());
}

Rect boxOf(const Line& line) {
  return {line.top, line.texts.front().left, line.bottom, line.texts.back().right};
}

// Lines of figures below each other, as far as they are near enough.
class RowFinder {
 public:
  RowFinder(std::vector<Line> lines, bool named) : lines_(std::move(lines)), named_(named) {}

  std::vector<VNKRows> Run() const {
    std::vector<VNKRows> found;
    for (std::size_t first = 0, last = 0; first < lines_.size(); first = last + 1) {
      std::vector<std::size_t> rows{first};
      last = first;
      const bool headed = named_ && isHead(lines_[first]);
      const auto beginsAnother = [&](std::size_t line) {  // the next table, by its head
        return named_ && line + 1 < lines_.size() && isHead(lines_[line]) && !hasAmount(lines_[line]) &&
               hasAmount(lines_[line + 1]) &&
               std::ranges::any_of(rows, [this](std::size_t row) { return hasAmount(lines_[row]); });
      };
      std::size_t between = 0;  // lines since the last row
      for (std::size_t i = first + 1; i < lines_.size() && (isNear(i, headed ? kBelowHead : 3) || isEven(i)) &&
                                      between <= kBetween && !beginsAnother(i);
           ++i)
        if (std::ranges::any_of(rows | std::views::reverse | std::views::take(kLook), [&](std::size_t row) {
              return areRows(lines_[row], lines_[i], named_) || (named_ && isItemBelow(lines_[row], lines_[i]));
            }))
          rows.push_back(last = i), between = 0;
        else
          between += !goesOn(last, i);
      if (rows.size() >= kLeastRows) found.push_back({findHead(findGroup(rows), found), first, last + 1});
    }
    return found;
  }

 private:
  static constexpr std::size_t kLeastRows = 3, kLook = 6;  // the second: rows may leave columns empty
  static constexpr double kBelowHead = 6;                  // ems
  static constexpr double kMostWhite = 4;                  // ems
  static constexpr std::size_t kBetween = 4;               // names of groups, and lines of one cell

  // Whether a line has nothing but the next line of a text behind the first one of a row, which may have many.
  bool goesOn(std::size_t row, std::size_t line) const {
    const std::vector<VNKLineText>&texts = lines_[row].texts, &own = lines_[line].texts;
    return own.size() == 1 && texts.size() > 1 &&
           std::any_of(texts.begin() + 1, texts.end(),
                       [&](const VNKLineText& text) { return vnkIsNear(text.left, own[0].left); });
  }
  bool isNear(std::size_t line, double ems = 3) const {
    return lines_[line - 1].bottom - lines_[line].top < ems * std::max(lines_[line].size, lines_[line - 1].size);
  }
  // Rows that are as far from each other may have much white between them.
  bool isEven(std::size_t line) const {
    const auto stepTo = [this](std::size_t i) { return lines_[i - 1].base - lines_[i].base; };
    return isNear(line, kMostWhite) && ((line > 1 && vnkIsSameWall(stepTo(line - 1), stepTo(line))) ||
                                        (line + 1 < lines_.size() && vnkIsSameWall(stepTo(line + 1), stepTo(line))));
  }
  // Where names of groups stand between rows, that of the first group stands above them all.
  std::size_t findGroup(const std::vector<std::size_t>& rows) const {
    constexpr double kNear = 2;  // ems
    const std::size_t first = rows.front();
    const auto isName = [this](std::size_t line) { return lines_[line].texts.size() == 1; };
    if (first == 0 || !isName(first - 1) || !isNear(first, kNear)) return first;
    const double left = lines_[first - 1].texts[0].left;
    for (std::size_t i = first + 1; i < rows.back(); ++i)
      if (isName(i) && vnkIsNear(lines_[i].texts[0].left, left)) return first - 1;
    return first;
  }
  // Names of columns stand over these, and names of groups over several. Where there are many of them, white or a line
  // may part them from their rows.
  std::size_t findHead(std::size_t first, const std::vector<VNKRows>& found) const {
    constexpr std::size_t kMost = 6;
    constexpr double kNear = 1.2, kFar = 3;  // ems
    std::size_t head = first;
    for (std::size_t i = first; i > 0 && first - i < kMost; --i) {
      const Line& line = lines_[i - 1];
      if (!isNear(i, line.texts.size() == 1 ? kNear : kFar) || isRunningText(line) ||
          (!found.empty() && i <= found.back().end))
        break;
      if (line.texts.size() > 1) head = i - 1;
    }
    return head;
  }

  const std::vector<Line> lines_;
  const bool named_;  ///< rows may have nothing but names
};

// Whether a line belongs to rows: it is one, or the name of a group between some. Titles have no rows above them, and
// what stands beside a table has other lines.
bool isOfRows(const std::vector<Line>& lines, std::size_t at) {
  constexpr std::size_t kNear = 3;
  const Line& line = lines[at];
  if (isRunningText(line)) return false;
  for (std::size_t i = at - std::min(at, kNear); i < std::min(at + kNear + 1, lines.size()); ++i)
    if (i != at && line.texts.size() > 1 && areRows(line, lines[i])) return true;
  if (line.texts.size() > 1 || at == 0 || at + 1 == lines.size()) return false;
  const Line &above = lines[at - 1], &below = lines[at + 1];
  return areRows(above, below) && rectOverlapX(boxOf(line), boxOf(above));
}

// The tables of one direction, and the rows that are really there.
class RowTaker {
 public:
  RowTaker(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, std::vector<VNKTableArea>& tables)
      : page_(page),
        turn_(turn),
        walls_(walls),
        shown_(dkMatrixConcat(page.turns[turn], dkPageGetMatrix(page.page))),
        prose_(page, turn),
        tables_(tables) {}

  void MendTables() {
    const VNKListsBeside lists(page_, turn_);
    for (const Rect& rows : findRows()) {
      const std::vector<std::size_t> own = tablesIn(rows);
      if (own.empty() || lists.AreIn(rows) ||
          std::ranges::any_of(own, [&](std::size_t i) { return staysAsItIs(i, own); }))
        continue;
      takeOver(own, boxAround(rows, own),
               [this](const VNKGrid& grid) { return !VNKGridTexts(page_, grid).AreListsBeside(); });
    }
  }

  void AddOthers() {
    for (const Rect& rows : findRows()) {
      const std::vector<std::size_t> own = tablesIn(rows);
      const auto isOpen = [this](std::size_t i) {  // charts have no cells
        return tables_[i].why == VNKTableArea::Placed && !tables_[i].grid.cells.empty();
      };
      if (!std::ranges::all_of(own, isOpen)) continue;
      takeOver(own, boxAround(rows, own), [this, &own](VNKGrid& grid) {
        partByLines(grid);
        const VNKGridTexts texts(page_, grid);
        const std::vector<const VNKWord*> words = vnkPageFindWordsIn(page_, turn_, grid.box);
        return (texts.HasNamedFigures() || texts.HasNamedMoney()) &&
               (!own.empty() || !vnkBoxIsDrawing(page_, turn_, grid.box, vnkGetUsualSize(words)));
      });
    }
  }

 private:
  std::vector<Rect> findRows() const {
    const std::vector<Line> lines = vnkFindFigureLines(page_, wordsIn(nullptr));
    std::vector<Rect> boxes;
    for (const VNKRows& rows : RowFinder(lines, false).Run())
      boxes.push_back(vnkGetBoxOf(std::span(lines).subspan(rows.head, rows.end - rows.head)));
    return boxes;
  }
  std::vector<const VNKWord*> wordsIn(const Rect* box) const {
    std::vector<const VNKWord*> words;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (word.turn == turn_ && !word.blank && !word.countsLines && word.size > 0 && !prose_.Has(i) &&
          (!box || rectHasPoint(*box, vnkWordGetMiddle(word))))
        words.push_back(&word);
    }
    return words;
  }

  std::vector<std::size_t> tablesIn(const Rect& rows) const {
    const Rect box = dkRectTransform(rows, shown_);
    std::vector<std::size_t> own;
    for (std::size_t i = 0; i < tables_.size(); ++i)
      if (rectOverlap(tables_[i].box, box)) own.push_back(i);
    return own;
  }
  // Somebody has said what it is, or it stands beside another one.
  bool staysAsItIs(std::size_t table, const std::vector<std::size_t>& own) const {
    const VNKTableArea& area = tables_[table];
    return area.why < VNKTableArea::Ruled || area.why == VNKTableArea::Placed || area.grid.stored ||
           area.grid.turn != turn_ || std::ranges::any_of(own, [&](std::size_t other) {
             return other != table && rectOverlapY(tables_[other].grid.box, area.grid.box);
           });
  }

  Rect boxAround(Rect rows, const std::vector<std::size_t>& own) const {
    for (const std::size_t i : own) {
      const Rect& table = tables_[i].grid.box;
      // Beyond lines on all sides stands something else.
      if (tables_[i].why == VNKTableArea::Ruled) rows.left = table.left, rows.right = table.right;
      rows = rectUnion(rows, table);
    }
    return rows;
  }

  template <class IsTable>
  void takeOver(const std::vector<std::size_t>& own, Rect box, const IsTable& isTable) {
    constexpr std::size_t kLeast = 2;  // one text may be a note
    if (!prose_.Leave(box) || tablesIn(box) != own) return;
    std::vector<const VNKGrid*> grids;
    std::size_t columns = 0;
    for (const std::size_t i : own) {
      grids.push_back(&tables_[i].grid);
      columns = std::max(columns, tables_[i].grid.columns.size());
    }
    const std::size_t harmed = countHarmed(box, grids);
    VNKGrid whole;
    if (harmed < kLeast || !vnkBoxFindCells(page_, turn_, box, walls_, kCellBlank, whole)) return;
    vnkGridJoinRows(page_, walls_, whole);
    vnkGridPartFigures(page_, whole);
    std::size_t left = countHarmed(box, {&whole});
    VNKGrid headed = whole;  // rows without a name look like lines of the head
    vnkGridGroupHead(page_, walls_, headed);
    if (const std::size_t now = countHarmed(box, {&headed}); now <= left) whole = std::move(headed), left = now;
    if (whole.columns.size() < columns || 2 * left >= harmed || !isTable(whole)) return;
    for (const std::size_t i : own | std::views::reverse)
      tables_.erase(tables_.begin() + static_cast<std::ptrdiff_t>(i));
    const VNKTableArea area{dkRectTransform(whole.box, shown_), VNKTableArea::Aligned, nullptr, std::move(whole)};
    tables_.insert(std::ranges::upper_bound(tables_, area.box.top, std::greater(),
                                            [](const VNKTableArea& each) { return each.box.top; }),
                   area);
  }

  // Lists beside each other have lines at other heights: each of them is a row.
  void partByLines(VNKGrid& grid) const {
    constexpr double kMiddle = 0.3;  // ems above the baseline
    grid.rows = {grid.box.top};
    double above = HUGE_VAL;
    for (const Line& line : vnkFindFigureLines(page_, wordsIn(&grid.box))) {
      const double middle = line.base + kMiddle * line.size;
      if (above < HUGE_VAL) grid.rows.push_back((above + middle) / 2);
      above = middle;
    }
    grid.rows.push_back(grid.box.bottom);
    grid.cells.clear();
    for (int row = 0; row + 1 < static_cast<int>(grid.rows.size()); ++row)
      for (int column = 0; column + 1 < static_cast<int>(grid.columns.size()); ++column)
        grid.cells.push_back({row, column, 1, 1, {}});
    vnkGridFinish(grid);
  }

  // How many texts of the rows in a box are in no cell, share one with others, or are cut by its edge.
  std::size_t countHarmed(const Rect& box, const std::vector<const VNKGrid*>& grids) const {
    using Cell = std::pair<std::size_t, int>;
    const auto cellAt = [&](double x, double y) {
      for (std::size_t i = 0; i < grids.size(); ++i)
        if (const int cell = vnkGridFindCell(*grids[i], {x, y}); cell >= 0) return Cell(i, cell);
      return Cell(0, -1);
    };
    const std::vector<Line> lines = vnkFindFigureLines(page_, wordsIn(&box));
    std::size_t harmed = 0;
    std::map<Cell, std::size_t> figures;
    for (std::size_t i = 0; i < lines.size(); ++i) {
      if (!isOfRows(lines, i)) continue;
      constexpr double kMiddle = 0.3, kApart = 0.8;  // ems above the baseline; of white within a cell
      const Line& line = lines[i];
      const double y = line.base + kMiddle * line.size;
      const VNKLineText* known = nullptr;  // a text in a cell
      for (const VNKLineText& text : line.texts)
        if (cellAt((text.left + text.right) / 2, y).second >= 0) known = &text;
      const VNKLineText* before = nullptr;  // in its cell, and no sign such as "$", nor the number of an item
      Cell last(0, -1);
      for (const VNKLineText& text : line.texts) {
        const Cell cell = cellAt((text.left + text.right) / 2, y);
        if (std::exchange(last, cell) != cell) before = nullptr;
        const bool shared = before && cell.second >= 0 && text.left - before->right > kApart * line.size &&
                            (text.IsAmount() || !before->IsAmount());
        harmed += shared;
        if (text.digits + text.letters > 0) before = &text;
        if (cell.second < 0) {
          harmed += !known || vnkIsAligned(text.base, known->base, line.size);
          continue;
        }
        if (text.IsAmount() && !shared) harmed += figures[cell]++ > 0;
        const double in = std::min(line.size, (text.right - text.left) / 4);
        harmed += cellAt(text.left + in, y) != cellAt(text.right - in, y);
      }
    }
    return harmed;
  }

  const VNKPage& page_;
  const std::uint16_t turn_;
  const VNKWalls& walls_;
  const DKMatrix shown_;
  const VNKProse prose_;
  std::vector<VNKTableArea>& tables_;
};

}  // namespace

std::vector<VNKRows> vnkFindRows(const std::vector<VNKFigureLine>& lines) {
  return RowFinder(lines, true).Run();
}

Rect vnkGetBoxOf(std::span<const VNKFigureLine> lines) {
  Rect box;
  for (const VNKFigureLine& line : lines) box = rectAddRect(box, boxOf(line));
  rectGrow(box, 1, 0);
  return box;
}

void vnkPageTakeWholeRows(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls,
                          std::vector<VNKTableArea>& tables) {
  RowTaker(page, turn, walls, tables).MendTables();
}

void vnkPageAddRows(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (page.turns.empty()) return;
  const VNKWalls walls = vnkPageFindWalls(page, page.mainTurn);
  RowTaker(page, page.mainTurn, walls, tables).AddOthers();
}

bool vnkBoxIsDrawing(const VNKPage& page, std::uint16_t turn, const Rect& box, double size) {
  constexpr double kRow = 2.5, kMost = 0.15;  // ems; of the box
  double drawn = 0;
  Rect common;
  for (const Rect& picture : vnkPageGetObstacles(page, turn).pictures)
    if (picture.height() > kRow * size && !rectInsideTol(box, picture, size) && rectIntersect(common, picture, box))
      drawn += rectArea(common);
  return drawn > kMost * rectArea(box);
}
