#include "corvan2/doc/content/readtable.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/labels.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kOneLine = 1.6;  // of its leading: higher texts have several

istr textOf(const DItem& item) {
  istr text;
  if (const auto* para = std::get_if<ParaInfo>(&item.what))
    for (const TextRun& run : para->runs) text += run.text;
  return text;
}
istr textOf(const std::vector<VNKTableCell>& row) {
  istr text;
  for (const VNKTableCell& cell : row) {
    text += u'\t';
    for (const DItem& item : cell.items) text += textOf(item);
  }
  return text;
}

bool haveSameColumns(const DItem& above, const DItem& below, bool all) {
  const std::vector<double>&a = std::get<VNKTable>(above.what).columns, &b = std::get<VNKTable>(below.what).columns;
  if (all) return a.size() == b.size();
  return vnkIsNear(above.box.left, below.box.left) && std::ranges::equal(a, b, vnkIsNear);
}

// Whether they were read as paragraphs of one text, and nothing goes on from one to the other.
bool arePartedParas(const DItem& above, const DItem& item) {
  if (item.frame < 0 || above.frame != item.frame) return false;
  const auto &end = std::get<ParaInfo>(above.what).runs.back(), &begin = std::get<ParaInfo>(item.what).runs.front();
  return end.style != begin.style || begin.text.empty() || !vnkIsLower(char32_t{begin.text.front()});
}

// Whether a line of a cell was ended by its author: the next word would have stood there as well. An item of an invoice
// is described so. `room`: the width of the cell.
bool endsLine(const DItem& line, const Rect& box, const DItem& next, const Rect& nextBox, double room) {
  constexpr double kSame = 1.5, kSmaller = 0.9;  // points from edge to edge; a detail in smaller letters
  constexpr double kClear = 3;                   // lines' heights: white that nobody leaves by chance
  const auto &para = std::get<ParaInfo>(line.what), &below = std::get<ParaInfo>(next.what);
  if (para.fromRight || line.turn != 0 || box.height() > kOneLine * para.props.leading) return false;
  if (std::fabs(box.left - nextBox.left) > kSame && nextBox.height() > kSmaller * box.height()) return false;
  const istr text = textOf(next);
  if (text.empty() || vnkIsLower(text[0])) return false;
  const auto lines = std::max(std::round(nextBox.height() / std::max(below.props.leading, 1.0)), 1.0);
  const double letter = lines * nextBox.width() / static_cast<double>(text.size());
  const double word = letter * static_cast<double>(std::min(text.find(u' '), text.size()) + 1);
  return box.width() + word + kClear * box.height() < room;
}

// White alone tells where a cell ends: its lines are one text, but for those that their author has ended. `upright`
// turns the table so that they are read from its top. `room`: as above; 0 for names of columns, which break anywhere.
void joinLines(std::vector<DItem>& items, const DKMatrix& upright, double room) {
  const auto boxOf = [&upright](const DItem& item) { return dkRectTransform(item.box, upright); };
  std::ranges::stable_sort(items, std::greater(), [&](const DItem& item) { return boxOf(item).top; });
  std::vector<DItem> joined;
  for (DItem& item : items) {
    auto* above = joined.empty() ? nullptr : std::get_if<ParaInfo>(&joined.back().what);
    auto* para = std::get_if<ParaInfo>(&item.what);
    if (!above || !para || above->runs.empty() || para->runs.empty()) {
      joined.push_back(std::move(item));
      continue;
    }
    const Rect last = boxOf(joined.back()), next = boxOf(item);
    const bool beside = next.top - last.bottom > next.height() / 2;  // on the same line
    if (beside && next.left < last.left) {
      std::swap(joined.back(), item);
      above = &std::get<ParaInfo>(joined.back().what);
      para = &std::get<ParaInfo>(item.what);
    }
    if (!beside && room > 0 &&
        (arePartedParas(joined.back(), item) || endsLine(joined.back(), last, item, next, room))) {
      joined.push_back(std::move(item));
      continue;
    }
    istr& end = above->runs.back().text;
    const bool parted = end.size() > 1 && end.back() == u'-' && vnkIsAlpha(char32_t{end[end.size() - 2]});
    if (!parted) end += u' ';
    std::ranges::move(para->runs, std::back_inserter(above->runs));
    joined.back().box = rectAddRect(joined.back().box, item.box);
    joined.back().targets.insert(joined.back().targets.end(), item.targets.begin(), item.targets.end());
  }
  items = std::move(joined);
}

// The names of columns break where there is white beside them.
void joinLinesOfCells(VNKTable& table, const DKMatrix& upright) {
  const auto isFigure = [](const VNKTableCell& cell) {
    return std::ranges::any_of(cell.items, [](const DItem& item) { return vnkIsFigure(textOf(item)); });
  };
  bool head = true;
  for (auto& row : table.rows) {
    head = head && std::ranges::none_of(row, isFigure);
    for (VNKTableCell& cell : row)
      joinLines(cell.items, upright, head ? 0 : dkRectTransform(cell.box, upright).width());
  }
}

// The lines of names that stand on their side follow each other across the page. False for others.
bool sortTurned(std::vector<DItem>& items) {
  constexpr double kSide = 45;  // degrees; more is no upright text
  if (items.empty() || std::fabs(items[0].turn) < kSide) return false;
  const double turn = items[0].turn;
  if (std::ranges::any_of(items, [turn](const DItem& item) { return std::fabs(item.turn - turn) > 1; })) return false;
  const double down = std::sin(degToRad(turn)), right = std::cos(degToRad(turn));
  std::ranges::stable_sort(items, {}, [=](const DItem& item) {
    const Point centre = rectCentre(item.box);
    return centre.x * down - centre.y * right;
  });
  return true;
}

// "4.", or "10a" and "b" as forms have it.
bool isLabel(istrview text) {
  constexpr std::size_t kLongest = 3;
  return vnkIsLabelAlone(text) || (!text.empty() && text.size() <= kLongest && vnkIsDigit(char32_t{text[0]})) ||
         (text.size() == 1 && vnkIsLower(char32_t{text[0]}));
}

// "10a Add the amounts" and "b Other income": lines of forms, which are never set against the right edge.
bool isLineOfForm(istrview text) {
  const istrview first = text.substr(0, text.find_first_of(u" \t"));
  return first.size() < text.size() && isLabel(first);
}

// Behind it the first line goes on, though nobody knows any more where its tab led to.
void keepNearLabel(DItem& item) {
  auto* para = std::get_if<ParaInfo>(&item.what);
  if (!para || (para->props.tabs && !para->props.tabs->empty())) return;
  istr before;
  for (TextRun& run : para->runs) {
    const std::size_t tab = run.text.find(u'\t');
    before += run.text.substr(0, tab);
    if (tab == istr::npos) continue;
    if (isLabel(before)) run.text[tab] = u' ';
    return;
  }
}

// The number of a line, or of an item, stands before its text, which may have several lines.
void joinLabels(std::vector<DItem>& items) {
  for (std::size_t i = 0; i < items.size(); ++i) {
    const auto* label = std::get_if<ParaInfo>(&items[i].what);
    if (!label || label->fromRight || items[i].turn != 0 || !isLabel(textOf(items[i]))) continue;
    const Rect box = items[i].box;
    const auto isBehind = [&](const DItem& item) {
      return std::holds_alternative<ParaInfo>(item.what) && item.box.left > box.right &&
             vnkIsInRow(item.box.top, box.top, box.height()) && item.box.height() > box.height() / 2;
    };
    DItem* text = nullptr;
    for (DItem& item : items)
      if (isBehind(item) && (!text || item.box.left < text->box.left)) text = &item;
    if (!text || std::get<ParaInfo>(text->what).runs.empty()) continue;
    auto& runs = std::get<ParaInfo>(text->what).runs;
    runs.insert(runs.begin(), label->runs.begin(), label->runs.end());
    runs[label->runs.size() - 1].text += u' ';
    text->box = rectAddRect(text->box, box);
    items.erase(items.begin() + static_cast<std::ptrdiff_t>(i--));
  }
}

// Dots lead from the name of a row to its figures, which a cell of their own shows as well.
void dropDots(DItem& item) {
  constexpr std::size_t kLeast = 4;  // where no blank parts them from the name; three leave something out
  const istr text = textOf(item);
  const std::size_t end = text.find_last_not_of(u" \t\u00A0.\u2026") + 1;
  const istrview behind = istrview(text).substr(end);
  const auto dots = std::ranges::count(behind, u'.');
  if (end == 0 || (dots < static_cast<std::ptrdiff_t>(kLeast) && (dots < 2 || behind.front() == u'.'))) return;
  std::vector<TextRun>& runs = std::get<ParaInfo>(item.what).runs;
  for (std::size_t left = behind.size(); left > 0; runs.pop_back()) {
    istr& last = runs.back().text;
    if (last.size() > left) {
      last.resize(last.size() - left);
      return;
    }
    left -= last.size();
  }
}

constexpr double kInside = 3;  // points from the edge of a cell to its text

// The text of a line stands where a tab behind its label led to: below it, its paragraph would go on.
void keepTab(const VNKTableCell& cell, DItem& item) {
  auto* para = std::get_if<ParaInfo>(&item.what);
  const double hanging = para ? para->props.start - para->props.first : 0;
  if (hanging <= 0 || item.turn != 0 || para->fromRight) return;
  para->props.first = std::max(item.box.left - cell.box.left - kInside, 0.0);
  para->props.start = para->props.first + hanging;
  if (!para->props.tabs) para->props.tabs.emplace();
  para->props.tabs->insert(para->props.tabs->begin(), {para->props.start});
}

// Within a cell with lines around it, or an address, there may be names with their figures, each line of two texts:
// these stay beside each other.
void joinBeside(VNKTableCell& cell) {
  constexpr double kEdge = 6;  // points from the text to the cell's edge
  const auto lineOf = [](DItem& item) {
    auto* para = std::get_if<ParaInfo>(&item.what);
    const bool one = para && !para->runs.empty() && para->label.empty() && item.turn == 0 && !para->fromRight &&
                     item.box.height() < kOneLine * para->props.leading;
    return one ? para : nullptr;
  };
  const auto areBeside = [](const Rect& one, const Rect& other) {
    return std::min(one.top, other.top) - std::max(one.bottom, other.bottom) >
               std::min(one.height(), other.height()) / 2 &&
           (one.right < other.left || other.right < one.left);
  };
  constexpr double kHigh = 2;  // times the height of what stands beside it: a brace around several lines
  std::vector<DItem>& items = cell.items;
  for (DItem& item : items) {
    const bool line = lineOf(item);
    if (std::ranges::any_of(items, [&](const DItem& other) {
          return &other != &item && (!line || item.box.height() > kHigh * other.box.height()) &&
                 areBeside(item.box, other.box);
        }))
      return joinLabels(items);  // a paragraph beside others
  }
  std::vector<DItem> joined;
  std::ranges::stable_sort(items, std::greater(), [](const DItem& item) { return item.box.top; });
  for (auto first = items.begin(); first != items.end();) {
    const Rect line = first->box;
    const auto end =
        std::stable_partition(first + 1, items.end(), [&](const DItem& item) { return areBeside(line, item.box); });
    std::ranges::stable_sort(first, end, {}, [](const DItem& item) { return item.box.left; });
    if (end - first > 1) {
      std::for_each(first, end, [](DItem& item) {  // their own stops go
        std::get<ParaInfo>(item.what).props.tabs.reset();
        keepNearLabel(item);
      });
      ParaInfo& para = *lineOf(*first);
      para.props.align = DKTLAlign::Left;
      para.props.start = para.props.first = std::max(first->box.left - cell.box.left - kInside, 0.0);
      para.props.end = 0;
      para.props.tabs.emplace();
      for (auto next = first + 1; next != end; ++next) {
        const bool atEdge = cell.box.right - next->box.right < kEdge;
        para.props.tabs->push_back({(atEdge ? next->box.right : next->box.left) - cell.box.left - kInside,
                                    atEdge ? DKTLTabKind::End : DKTLTabKind::Start});
        para.runs.back().text += u'\t';
        std::ranges::move(std::get<ParaInfo>(next->what).runs, std::back_inserter(para.runs));
        first->box = rectAddRect(first->box, next->box);
        first->targets.insert(first->targets.end(), next->targets.begin(), next->targets.end());
      }
    } else {
      keepTab(cell, *first);
    }
    joined.push_back(std::move(*first));
    first = end;
  }
  items = std::move(joined);
}

// Texts of a column, and where they stand together.
struct ColumnTexts {
  void Add(DItem& item, const Rect& cell) {
    constexpr double kSame = 1.5;  // points; with less, columns of figures count as set left or in the middle
    if (paras.empty()) first = item.box, box = cell;
    paras.push_back(&std::get<ParaInfo>(item.what));
    left &= std::fabs(item.box.left - first.left) < kSame;
    right &= std::fabs(item.box.right - first.right) < kSame;
    centre &= std::fabs(rectCentre(item.box).x - rectCentre(first).x) < kSame;
  }
  bool AreTogether() const { return left || right || centre; }

  std::vector<ParaInfo*> paras;
  Rect first, box;
  bool left = true, right = true, centre = true;
};

// Those that end below each other, or have the same middle, are set so. What begins at the right ends at the left.
void alignTexts(const ColumnTexts& texts) {
  constexpr double kEdge = 5.5;  // points between an edge and its text
  const auto& [paras, first, box, left, right, centre] = texts;
  if (paras.empty()) return;
  const bool fromRight = paras[0]->fromRight;
  const bool begin = fromRight ? right : left, end = fromRight ? left : right;
  // A short text at the end of its cell is set so; a long one fills it.
  const double behind = fromRight ? first.left - box.left : box.right - first.right;
  if (paras.size() == 1 && behind < kEdge && 2 * first.width() < box.width()) {
    paras[0]->props.align = DKTLAlign::Right;
    return;
  }
  // Where all are as wide as each other the white beside them tells.
  const double before = fromRight ? box.right - first.right : first.left - box.left;
  const bool atEnd = end && behind < kEdge && before > 2 * kEdge;
  if ((begin && !atEnd) || (!end && !centre) || paras.size() < 2) return;
  for (ParaInfo* para : paras) para->props.align = end ? DKTLAlign::Right : DKTLAlign::Centre;
}

// Heads often stand otherwise than the figures below them. `told`: texts of several lines have shown how they are set.
void alignColumn(VNKTable& table, int column, const std::vector<std::vector<int>>& columns, bool told) {
  constexpr std::size_t kShort = 3, kFigures = 3;  // letters, as "NA" has; texts
  ColumnTexts all, figures, others;
  std::vector<std::pair<DItem*, const Rect*>> instead;  // of figures
  for (std::size_t row = 0; row < table.rows.size(); ++row) {
    for (std::size_t i = 0; i < table.rows[row].size(); ++i) {
      VNKTableCell& cell = table.rows[row][i];
      if (columns[row][i] != column || cell.columnSpan > 1) continue;
      for (DItem& item : cell.items) {
        const auto* para = std::get_if<ParaInfo>(&item.what);
        if (!para) continue;
        istr text;
        for (const TextRun& run : para->runs) text += run.text;
        if ((told || isLineOfForm(text)) && item.box.height() > kOneLine * para->props.leading) continue;
        all.Add(item, cell.box);
        if (vnkIsFigure(text) || !vnkHasLetter(text))
          figures.Add(item, cell.box);
        else if (text.size() <= kShort)
          instead.emplace_back(&item, &cell.box);
        else
          others.Add(item, cell.box);
      }
    }
  }
  if (all.AreTogether()) return alignTexts(all);
  alignTexts(figures);
  for (const auto& [item, box] : instead) {
    if (figures.paras.size() >= kFigures)
      std::get<ParaInfo>(item->what).props.align = figures.paras[0]->props.align;
    else
      others.Add(*item, *box);
  }
  alignTexts(others);
}

// What stands in the middle of two columns, as the heads of a menu do above dishes and their prices, is one cell there.
void centreHeads(VNKTable& table, std::vector<std::vector<int>>& columns) {
  constexpr double kLeast = 12;  // points before and behind it
  Rect none{0, HUGE_VAL, 0, -HUGE_VAL};
  std::vector<Rect> words(table.columns.size(), none);
  for (std::size_t row = 0; row < table.rows.size(); ++row)
    for (std::size_t i = 0; i < table.rows[row].size(); ++i) {
      if (table.rows[row][i].columnSpan > 1) continue;
      Rect& all = words[static_cast<std::size_t>(columns[row][i])];
      for (const DItem& item : table.rows[row][i].items)
        all = {0, std::min(all.left, item.box.left), 0, std::max(all.right, item.box.right)};
    }
  for (std::size_t row = 0; row < table.rows.size(); ++row) {
    std::vector<VNKTableCell>& cells = table.rows[row];
    for (std::size_t i = 0; i < cells.size(); ++i) {
      VNKTableCell& cell = cells[i];
      auto* para = cell.items.size() == 1 ? std::get_if<ParaInfo>(&cell.items[0].what) : nullptr;
      const bool across = cell.columnSpan == 2;
      const bool alone = cell.columnSpan == 1 && i + 1 < cells.size() && cells[i + 1].columnSpan == 1 &&
                         cells[i + 1].items.empty() && cell.rowSpan == cells[i + 1].rowSpan;
      const auto first = static_cast<std::size_t>(columns[row][i]);
      if (!para || !(across || alone) || first + 1 >= words.size()) continue;
      const Rect& text = cell.items[0].box;
      const double before = text.left - words[first].left, behind = words[first + 1].right - text.right;
      if (before < kLeast || std::fabs(before - behind) > kVNKSameWall) continue;
      para->props.align = DKTLAlign::Centre;
      para->props.start = para->props.first = para->props.end = 0;
      if (across) continue;
      cell.columnSpan = 2;
      cell.box = rectUnion(cell.box, cells[i + 1].box);
      cells.erase(cells.begin() + static_cast<std::ptrdiff_t>(i) + 1);
      columns[row].erase(columns[row].begin() + static_cast<std::ptrdiff_t>(i) + 1);
    }
  }
}

// White alone may have parted rows and columns. Where a line stands in it, that is their edge.
// `toGrid`: from the shown page.
void settleOnLines(const VNKPage& page, const DKMatrix& toGrid, VNKGrid& grid) {
  constexpr double kOutside = 12;  // points from the texts at the sides of a table to its lines
  // Those of others are theirs.
  double highest = grid.box.top + kOutside, lowest = grid.box.bottom - kOutside;
  for (const VNKTableArea& other : page.tables) {
    const Rect box = dkRectTransform(other.box, toGrid);
    if (!rectOverlapX(box, grid.box) || rectOverlap(box, grid.box)) continue;
    if (box.bottom > grid.box.top) highest = std::min(highest, box.bottom - kVNKSameWall);
    if (box.top < grid.box.bottom) lowest = std::max(lowest, box.top + kVNKSameWall);
  }
  const VNKWalls walls = vnkPageFindWalls(page, grid.turn);
  const auto settle = [&](std::vector<double>& edges, const std::vector<VNKWall>& lines, bool upright) {
    const double from = upright ? grid.box.bottom : grid.box.left, to = upright ? grid.box.top : grid.box.right;
    for (std::size_t i = 0; i < edges.size(); ++i) {
      double& edge = edges[i];
      double low = edge - kOutside, high = edge + kOutside;
      for (const VNKWord& word : page.words) {
        if (word.turn != grid.turn || word.blank) continue;
        const double begin = upright ? word.left : word.base + word.descent,
                     end = upright ? word.right : word.base + word.ascent;
        if (end < low || begin > high || !rectHasPoint(grid.box, vnkWordGetMiddle(word))) continue;
        // Letters of lines that are set close reach over edges of rows; what runs over columns stands in all of them.
        const double over = upright ? kVNKNear : (end - begin) / 2;
        if (end < edge + over) low = std::max(low, std::min(end, edge) - kVNKNear);
        if (begin > edge - over) high = std::min(high, std::max(begin, edge) + kVNKNear);
      }
      const VNKWall* nearest = nullptr;
      for (const VNKWall& line : lines)
        if (line.at > low && line.at < high && (upright || (line.at > lowest && line.at < highest)) &&
            std::min(line.to, to) - std::max(line.from, from) > kOutside &&
            (!nearest || std::fabs(line.at - edge) < std::fabs(nearest->at - edge)))
          nearest = &line;
      const auto isFree = [&](std::size_t other) { return std::fabs(edges[other] - nearest->at) > kVNKNear; };
      if (nearest && (i == 0 || isFree(i - 1)) && (i + 1 == edges.size() || isFree(i + 1))) edge = nearest->at;
    }
  };
  settle(grid.columns, walls.upright, true);
  settle(grid.rows, walls.across, false);
  grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
  vnkGridFinish(grid);
}

// Edges of coloured cells make a table, too: which of them are lines that people see?
void findLines(const VNKGrid& grid, const DKMatrix& shown, const VNKGrounds& grounds, VNKTable& table) {
  int edges = 0, across = 0, upright = 0;
  bool coloured = false;
  const auto look = [&](Point from, Point to, int& count) {
    std::optional<ParaRule> rule =
        grounds.AlongLine(dkPointTransform(from, shown), dkPointTransform(to, shown), coloured);
    count += rule.has_value();
    return rule;
  };
  auto cell = grid.cells.begin();
  for (auto& row : table.rows) {
    for (VNKTableCell& each : row) {
      const Rect& box = cell++->box;
      coloured = each.ground.has_value();
      edges += 2;
      each.ruleAbove = look({box.left, box.top}, {box.right, box.top}, across);
      each.ruleBelow = look({box.left, box.bottom}, {box.right, box.bottom}, across);
      each.ruleLeft = look({box.left, box.bottom}, {box.left, box.top}, upright);
      each.ruleRight = look({box.right, box.bottom}, {box.right, box.top}, upright);
    }
  }
  table.onlyAcross = 2 * upright <= edges;
  table.ruled = 2 * across > edges || !table.onlyAcross;
}

// One line in each row: what is between them belongs to the rows.
void setLeading(std::vector<DItem>& items) {
  constexpr double kMost = 1.5;  // times the height of a line
  for (DItem& item : items) {
    auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para) continue;
    if (&item == &items.back()) para->props.spaceAfter = 0;
    if (para->props.leading > kMost * item.box.height()) para->props.leading = item.box.height();
  }
}

// Stanzas of a song that stand in one cell.
void keepWhite(std::vector<DItem>& items) {
  constexpr double kLeast = 0.6;  // lines
  for (std::size_t i = 1; i < items.size(); ++i) {
    auto* para = std::get_if<ParaInfo>(&items[i - 1].what);
    const double white = items[i - 1].box.bottom - items[i].box.top;
    if (para && white > kLeast * para->props.leading) para->props.spaceAfter = white;
  }
}

// "Name" stands above the names, not above their numbers. Texts below each other stay so where one of them is too long
// for its indent in other fonts.
void keepIndents(VNKTable& table) {
  constexpr double kBefore = 2, kLeast = 6;  // points from the edge of a cell to its text; an indent
  constexpr double kWider = 0.1;             // of a text, in other fonts
  struct Text {
    ParaInfo* para;
    double cell, left, fits;
  };
  std::vector<Text> texts;
  for (auto& row : table.rows)
    for (VNKTableCell& cell : row)
      for (DItem& item : cell.items)
        if (auto* para = std::get_if<ParaInfo>(&item.what);
            para && para->props.align == DKTLAlign::Left && para->props.start == 0 && para->props.first == 0)
          texts.push_back({para, cell.box.left + kBefore, item.box.left,
                           cell.box.right - cell.box.left - kBefore - (1 + kWider) * item.box.width()});
  for (const Text& text : texts) {
    double indent = text.left - text.cell;
    if (indent <= kLeast) continue;
    for (const Text& other : texts)
      if (vnkIsNear(other.cell, text.cell) && vnkIsNear(other.left, text.left)) indent = std::min(indent, other.fits);
    text.para->props.start = text.para->props.first = std::max(indent, 0.0);
  }
}

// Labels that end below each other keep the white before what stands behind them, as far as other fonts leave it.
void keepEnds(VNKTable& table, std::size_t column) {
  constexpr double kWider = 0.05;  // of a text, in other fonts
  double white = HUGE_VAL;
  std::vector<ParaInfo*> paras;
  for (auto& row : table.rows) {
    for (DItem& item : row[column].items) {
      auto* para = std::get_if<ParaInfo>(&item.what);
      if (!para || para->props.align != DKTLAlign::Right) return;
      const Rect& cell = row[column].box;
      const double behind = para->fromRight ? item.box.left - cell.left : cell.right - item.box.right;
      white = std::min({white, behind, cell.width() - (1 + kWider) * item.box.width()});
      paras.push_back(para);
    }
  }
  for (ParaInfo* para : paras) para->props.end = std::max(white, 0.0);
}

// Figures that end below each other would touch what begins at the left of the next column: they keep the white behind
// them. `columns`: where the cells of each row begin.
void partFromNext(VNKTable& table, int column, const std::vector<std::vector<int>>& columns) {
  constexpr double kWider = 0.15, kMost = 6, kMargins = 6;  // the first: of a text, in other fonts; points
  double white = HUGE_VAL;
  bool touches = false;
  std::vector<ParaInfo*> paras;
  for (std::size_t row = 0; row < table.rows.size(); ++row) {
    std::vector<VNKTableCell>& cells = table.rows[row];
    const auto at = static_cast<std::size_t>(std::ranges::find(columns[row], column) - columns[row].begin());
    if (at >= cells.size() || cells[at].columnSpan > 1) continue;
    for (DItem& item : cells[at].items) {
      auto* para = std::get_if<ParaInfo>(&item.what);
      if (!para || para->fromRight || para->props.align != DKTLAlign::Right) continue;
      const Rect& cell = cells[at].box;
      white = std::min({white, cell.right - item.box.right, cell.width() - kMargins - (1 + kWider) * item.box.width()});
      paras.push_back(para);
      touches |= at + 1 < cells.size() && std::ranges::any_of(cells[at + 1].items, [](const DItem& next) {
                   const auto* text = std::get_if<ParaInfo>(&next.what);
                   return text && text->props.align == DKTLAlign::Left && text->props.first == 0;
                 });
    }
  }
  if (!touches || white <= 0) return;
  for (ParaInfo* para : paras) para->props.end = std::min(white, kMost);
}

// Indents leave words and figures their room, also in other fonts. Figures keep ending below each other.
void fitIndents(VNKTable& table, int column, const std::vector<std::vector<int>>& columns) {
  constexpr double kWider = 0.15, kMargins = 6;  // of a text, in other fonts; points
  double white = HUGE_VAL;
  std::vector<ParaInfo*> paras;
  for (std::size_t row = 0; row < table.rows.size(); ++row) {
    const auto at = static_cast<std::size_t>(std::ranges::find(columns[row], column) - columns[row].begin());
    if (at >= table.rows[row].size() || table.rows[row][at].columnSpan > 1) continue;
    const VNKTableCell& cell = table.rows[row][at];
    for (DItem& item : table.rows[row][at].items) {
      auto* para = std::get_if<ParaInfo>(&item.what);
      if (!para || item.turn != 0 || item.box.height() > kOneLine * para->props.leading) continue;
      const double own = std::max(cell.box.width() - kMargins - (1 + kWider) * item.box.width(), 0.0);
      DKTLParaProps& props = para->props;
      if (props.align == DKTLAlign::Right) {
        white = std::min(white, own);
        paras.push_back(para);
      } else if (props.start + props.end > own && textOf(item).find(u' ') == istr::npos) {
        props.start = std::min(props.start, own);
        props.first = std::min(props.first, own);
        props.end = std::min(props.end, own - props.start);
      }
    }
  }
  for (ParaInfo* para : paras) {
    para->props.end = std::min(para->props.end, white);
    para->props.start = para->props.first = std::min(para->props.start, white - para->props.end);
  }
}

// Texts keep their places in a row, and the white that all of them have above and below them.
void placeTexts(std::vector<VNKTableCell>& row, bool placed) {
  constexpr double kLevel = 3;  // points; boxes of letters have white above and below these, seldom the same
  struct White {
    VNKTableCell* cell;
    double above, below;
  };
  std::vector<White> whites;
  double above = HUGE_VAL, below = HUGE_VAL;
  for (VNKTableCell& cell : row) {
    Rect texts;
    for (const DItem& item : cell.items) texts = rectAddRect(texts, item.box);
    if (texts.width() <= 0) continue;
    const double own = vnkItemGetWhiteAbove(cell.items.front());
    whites.push_back(
        {&cell, std::max(cell.box.top - texts.top - own, 0.0), std::max(texts.bottom - cell.box.bottom, 0.0)});
    above = std::min(above, whites.back().above);
    below = std::min(below, whites.back().below);
  }
  // Rows of one line each have the white around it. Other fonts may be higher.
  const bool level =
      !placed && std::fabs(above - below) < kLevel && std::ranges::all_of(whites, [&](const White& each) {
        return each.above - above < kLevel && each.below - below < kLevel;
      });
  for (const White& each : whites) {
    const double up = each.above - above, down = each.below - below;
    each.cell->texts = level           ? VNKTableCell::Middle
                       : up < kLevel   ? VNKTableCell::Top
                       : down < kLevel ? VNKTableCell::Bottom
                                       : VNKTableCell::Middle;
    if (!placed && !level) each.cell->above = std::min(above, below);
  }
}

// `turn`: degrees against the clock.
void turnTexts(VNKTable& table, const DKMatrix& matrix, double turn) {
  for (auto& row : table.rows) {
    for (VNKTableCell& cell : row) {
      cell.box = dkRectTransform(cell.box, matrix);
      vnkForEachItem(cell.items, [&](DItem& item) {
        item.box = dkRectTransform(item.box, matrix);
        item.turn += turn;
      });
    }
  }
}

// Cells have their texts, which become lines and paragraphs and get their places. `upright` turns the table so that
// they are read from its top.
void arrangeCells(const VNKGrid& grid, bool ruled, const DKMatrix& upright, VNKTable& table) {
  const auto fromAbove = [](const DItem& a, const DItem& b) { return a.box.top > b.box.top; };
  if (table.placed) {
    for (auto& row : table.rows)
      for (VNKTableCell& cell : row) {
        std::ranges::stable_sort(cell.items, fromAbove);
        joinBeside(cell);
        keepWhite(cell.items);
      }
  } else if (!grid.ruled) {
    constexpr double kMargins = 8;  // points; white behind the text, as all other columns have some
    table.columns.back() += kMargins;
    joinLinesOfCells(table, upright);
  }
  if (!table.placed && grid.ruled)
    for (auto& row : table.rows)
      for (VNKTableCell& cell : row)
        if (!sortTurned(cell.items)) joinBeside(cell), keepWhite(cell.items);
  std::vector<std::vector<int>> columns(table.rows.size());
  for (const VNKGridCell& cell : grid.cells) columns[static_cast<std::size_t>(cell.row)].push_back(cell.column);
  if (!table.placed && !table.ruled) centreHeads(table, columns);
  for (int column = 0; column < static_cast<int>(table.columns.size()); ++column)
    alignColumn(table, column, columns, ruled);
  for (int column = 0; !table.ruled && !table.placed && column + 1 < static_cast<int>(table.columns.size()); ++column)
    partFromNext(table, column, columns);
  for (int column = 0; !table.placed && column < static_cast<int>(table.columns.size()); ++column)
    fitIndents(table, column, columns);
  // Each row of texts beside each other has a cell in all columns.
  for (std::size_t column = 0; table.placed && column + 1 < table.columns.size(); ++column) keepEnds(table, column);
  if (table.placed) keepIndents(table);
  constexpr float kDark = 0.5F;
  for (auto& row : table.rows) {
    for (VNKTableCell& cell : row) {
      setLeading(cell.items);
      if (!table.placed) std::ranges::for_each(cell.items, dropDots);
      if (!table.placed) std::ranges::for_each(cell.items, keepNearLabel);
      // These are no cells to people: only light letters need what is behind them.
      if (table.placed && cell.ground && cell.ground->g > kDark) cell.ground.reset();
    }
    placeTexts(row, table.placed);
  }
}

}  // namespace

VNKTable vnkPageReadTable(const VNKPage& page, const VNKTableArea& area, const VNKGrounds& grounds,
                          std::vector<DItem> items) {
  VNKTable table;
  VNKGrid grid = area.grid;
  const DKMatrix shown = dkMatrixConcat(page.turns[grid.turn], dkPageGetMatrix(page.page));
  table.placed = area.why == VNKTableArea::Placed;
  DKMatrix toGrid;
  if (!calcInverseMatrix(toGrid, shown)) toGrid = {};
  if (!table.placed) settleOnLines(page, toGrid, grid);
  for (std::size_t i = 1; i < grid.rows.size(); ++i) table.heights.push_back(grid.rows[i - 1] - grid.rows[i]);
  for (std::size_t i = 1; i < grid.columns.size(); ++i) table.columns.push_back(grid.columns[i] - grid.columns[i - 1]);
  table.rows.resize(grid.rows.size() - 1);
  std::vector<std::pair<std::size_t, std::size_t>> places;
  for (const VNKGridCell& cell : grid.cells) {
    std::vector<VNKTableCell>& row = table.rows[static_cast<std::size_t>(cell.row)];
    places.emplace_back(static_cast<std::size_t>(cell.row), row.size());
    row.push_back({cell.rowSpan,
                   cell.columnSpan,
                   {},
                   grounds.At(dkRectTransform(cell.box, shown)),
                   dkRectTransform(cell.box, shown)});
  }
  if (!table.placed) findLines(grid, shown, grounds, table);
  std::pair<std::size_t, std::size_t> last{0, 0};
  for (DItem& item : items) {
    const int cell = vnkGridFindCell(grid, dkPointTransform(rectCentre(item.box), toGrid));
    if (cell >= 0) last = places[static_cast<std::size_t>(cell)];  // else on a line: it goes with the one before
    table.rows[last.first][last.second].items.push_back(std::move(item));
  }
  const double turn = radToDeg(std::atan2(shown.b, shown.a));
  if (turn != 0) turnTexts(table, toGrid, -turn);
  arrangeCells(grid, area.why == VNKTableArea::Ruled, turn != 0 ? DKMatrix() : toGrid, table);
  if (turn != 0) turnTexts(table, shown, turn);
  return table;
}

void vnkContentJoinTables(VNKContent& content, bool all) {
  // In place, for a book has a hundred thousand items.
  std::vector<DItem>& items = content.items;
  std::size_t count = 0;
  int end = -1;  // the page on which the last one ends
  for (DItem& item : items) {
    auto* table = std::get_if<VNKTable>(&item.what);
    auto* above = count == 0 ? nullptr : std::get_if<VNKTable>(&items[count - 1].what);
    if (!table || !above || table->placed || above->placed || item.page != end + 1 ||
        !haveSameColumns(items[count - 1], item, all)) {
      if (table) end = item.page;
      if (&items[count] != &item) items[count] = std::move(item);
      ++count;
      continue;
    }
    end = item.page;
    const bool repeated = table->rows.size() > 1 && textOf(table->rows[0]) == textOf(above->rows[0]);
    above->headed |= repeated;
    std::move(table->rows.begin() + repeated, table->rows.end(), std::back_inserter(above->rows));
    above->heights.insert(above->heights.end(), table->heights.begin() + repeated, table->heights.end());
    std::vector<int>& targets = items[count - 1].targets;
    targets.insert(targets.end(), item.targets.begin(), item.targets.end());
  }
  items.resize(count);
}
