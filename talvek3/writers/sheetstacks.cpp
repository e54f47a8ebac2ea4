#include "talvek3/writers/sheetstacks.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>

namespace {

// The white between two columns, or where an edge can be.
struct Gap {
  double from = -HUGE_VAL, to = HUGE_VAL;
  double middle() const { return (from + to) / 2; }
};

bool isUpright(const SheetCell& cell) {
  return !cell.text.empty() && cell.place.line > 0 && cell.place.turn == 0;
}

// What a table is on its first or its last page.
struct Part {
  Part(const SheetTable& table, bool last) {
    for (const SheetCell& cell : table.cells)
      if (isUpright(cell) && (page < 0 || (last ? cell.place.page > page : cell.place.page < page)))
        page = cell.place.page;
    for (const SheetCell& cell : table.cells) {
      if (!isUpright(cell) || cell.place.page != page) continue;
      box = box.width() > 0 ? rectUnion(box, cell.place.text) : cell.place.text;
      line = std::max(line, cell.place.line);
    }
  }
  int page = -1;
  Rect box = {};
  double line = 0;
};

// "2026" names a column, too.
bool isYear(const SheetCell& cell) {
  return cell.text.size() == 4 && (cell.text.starts_with(u"19") || cell.text.starts_with(u"20"));
}

// The names of columns stand beside each other above the first figures. Empty where there are none.
istr headOf(const SheetTable& table) {
  for (int row = 0; row < table.rows; ++row) {
    int texts = 0;
    bool number = false;
    istr head;
    for (const SheetCell& cell : table.cells) {
      if (cell.row != row || cell.text.empty()) continue;
      ++texts;
      number |= cell.number && !isYear(cell);
      head += cell.text + u'\t';
    }
    if (texts > 1) return number ? istr() : head;
  }
  return {};
}

// Edges between the columns of both tables: one where the same white parts columns in either.
class Stack {
 public:
  Stack(const SheetTable& above, const SheetTable& below) {
    constexpr double kNear = 4;  // points between white that parts the same columns
    const std::vector<Gap> upper = gapsOf(above), lower = gapsOf(below);
    for (std::size_t i = 0, j = 0; i < upper.size() || j < lower.size();) {
      const bool both = i < upper.size() && j < lower.size();
      const Gap common =
          both ? Gap{std::max(upper[i].from, lower[j].from), std::min(upper[i].to, lower[j].to)} : Gap{1, 0};
      const bool same = common.from <= common.to + kNear;
      const bool first = i < upper.size() && (!both || upper[i].middle() < lower[j].middle());
      edges_.push_back(same    ? Gap{std::min(common.from, common.to), std::max(common.from, common.to)}
                       : first ? upper[i]
                               : lower[j]);
      if (same || first) upper_.push_back(static_cast<int>(edges_.size())), ++i;
      if (same || !first) lower_.push_back(static_cast<int>(edges_.size())), ++j;
    }
    upper_.push_back(static_cast<int>(edges_.size()) + 1);
    lower_.push_back(static_cast<int>(edges_.size()) + 1);
  }

  // Cells with text keep to the columns that they stand in; others are none.
  std::vector<SheetCell> Place(const std::vector<SheetCell>& cells, bool below, int row) const {
    const std::vector<int>& ends = below ? lower_ : upper_;
    std::vector<SheetCell> placed;
    for (SheetCell cell : cells) {
      if (cell.text.empty()) continue;
      int first = cell.column > 0 ? ends[static_cast<std::size_t>(cell.column) - 1] : 0,
          end = ends[static_cast<std::size_t>(cell.column + cell.columnSpan) - 1];
      const Rect& text = cell.place.text;
      const double middle = (text.left + text.right) / 2;
      while (first + 1 < end && isBefore(edgeBehind(first), text, middle)) ++first;
      while (first + 1 < end && isBehind(edgeBehind(end - 2), text, middle)) --end;
      cell.column = first;
      cell.columnSpan = end - first;
      cell.row += row;
      placed.push_back(std::move(cell));
    }
    return placed;
  }

  std::vector<double> GetWidths(const Rect& box) const {
    std::vector<double> widths;
    double left = box.left;
    for (const Gap& edge : edges_) widths.push_back(std::max(edge.middle() - std::exchange(left, edge.middle()), 1.0));
    widths.push_back(std::max(box.right - left, 1.0));
    return widths;
  }
  // Whether neither has a column that the other one lacks.
  bool IsOneTable() const { return upper_ == lower_; }

 private:
  const Gap& edgeBehind(int column) const { return edges_[static_cast<std::size_t>(column)]; }
  static bool isBefore(const Gap& edge, const Rect& text, double middle) {
    return edge.middle() < middle && text.left > edge.from - 1;
  }
  static bool isBehind(const Gap& edge, const Rect& text, double middle) {
    return edge.middle() >= middle && text.right < edge.to + 1;
  }

  // Some texts are longer than their column.
  static std::vector<Gap> gapsOf(const SheetTable& table) {
    std::vector<Gap> gaps(table.columns.size() - 1);
    const auto forEach = [&table](const auto& visit) {
      for (const SheetCell& cell : table.cells)
        if (isUpright(cell) && cell.columnSpan == 1) visit(static_cast<std::size_t>(cell.column), cell.place.text);
    };
    forEach([&gaps](std::size_t column, const Rect& text) {
      if (column > 0) gaps[column - 1].to = std::min(gaps[column - 1].to, text.left);
    });
    forEach([&gaps](std::size_t column, const Rect& text) {
      if (column < gaps.size() && text.right < gaps[column].to + 1)
        gaps[column].from = std::max(gaps[column].from, std::min(text.right, gaps[column].to));
    });
    double last = table.cells.empty() ? 0 : table.cells.front().place.text.left;
    for (Gap& gap : gaps) {
      if (!std::isfinite(gap.to)) gap.to = std::isfinite(gap.from) ? gap.from : last;
      if (!std::isfinite(gap.from)) gap.from = gap.to;
      last = gap.to;
    }
    return gaps;
  }

  std::vector<Gap> edges_;
  std::vector<int> upper_, lower_;  // behind each column: how many of the common ones there are
};

bool areAsWide(const Rect& one, const Rect& other) {
  constexpr double kSame = 0.1;  // of the width
  const double most = kSame * std::max(one.width(), other.width());
  return std::fabs(one.left - other.left) < most && std::fabs(one.right - other.right) < most;
}

// Whether rows go on below others: right below them, or on the next page with the same columns.
bool goesOn(const Part& above, const Part& below, bool same) {
  constexpr double kFar = 3.5;  // lines
  if (above.page < 0 || !areAsWide(above.box, below.box)) return false;
  if (above.page + 1 == below.page) return same;
  const double white = above.box.bottom - below.box.top;
  return above.page == below.page && white > -above.line && white < kFar * std::max(above.line, below.line);
}

}  // namespace

void sheetJoinStacks(std::vector<SheetTable>& tables) {
  for (std::size_t i = 0; i + 1 < tables.size();) {
    SheetTable &above = tables[i], &below = tables[i + 1];
    const Part end(above, true), begin(below, false);
    const Stack stack(above, below);
    const istr head = headOf(below);  // another one begins another table, and so does a title at the top of a page
    const bool same = stack.IsOneTable(), next = end.page != begin.page;
    if (above.fromRight || below.fromRight || !goesOn(end, begin, same) ||
        (!head.empty() && (!same || head != headOf(above))) || (next && !below.title.empty())) {
      ++i;
      continue;
    }
    const bool apart = !next && end.box.bottom - begin.box.top > std::max(end.line, begin.line);
    std::vector<SheetCell> cells = stack.Place(above.cells, false, 0);
    std::ranges::move(stack.Place(below.cells, true, above.rows + apart), std::back_inserter(cells));
    above.cells = std::move(cells);
    above.columns = stack.GetWidths(rectUnion(end.box, begin.box));
    above.rows += below.rows + apart;
    if (above.title.empty()) above.title = std::move(below.title);
    tables.erase(tables.begin() + static_cast<std::ptrdiff_t>(i) + 1);
  }
}
