#include "talvek3/writers/sheetblocks.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "global/ichartype.h"

namespace {

struct Gap {
  double from, to;
};

// Where fewest texts of other rows reach over it, and most begin.
double findEdge(std::span<const SheetCell> texts, const Gap& gap) {
  double best = gap.to;
  std::ptrdiff_t fewest = std::ssize(texts) + 1;
  for (const SheetCell& each : texts) {
    const double at = each.place.text.left;
    if (at <= gap.from || at > gap.to) continue;
    const std::ptrdiff_t over = std::ranges::count_if(
        texts, [at](const SheetCell& text) { return text.place.text.left < at && text.place.text.right > at; });
    if (over < fewest || (over == fewest && at < best)) best = at, fewest = over;
  }
  return best;
}

double middleOf(const SheetCell& text) {
  return text.place.text.top - text.place.line / 2;
}

// From the top, and from the left on each line. Returns how many lines they are.
int findRows(std::vector<SheetCell>& texts) {
  std::ranges::stable_sort(texts, [](const SheetCell& a, const SheetCell& b) { return middleOf(a) > middleOf(b); });
  int row = -1;
  for (auto begin = texts.begin(), next = begin; begin != texts.end(); begin = next) {
    ++row;
    next = std::find_if(begin, texts.end(), [&](const SheetCell& text) {
      return middleOf(*begin) - middleOf(text) > begin->place.line / 2;
    });
    std::stable_sort(begin, next,
                     [](const SheetCell& a, const SheetCell& b) { return a.place.text.left < b.place.text.left; });
    for (auto text = begin; text != next; ++text) text->row = row;
  }
  return row + 1;
}

// Makes several columns of one: what was in it is in all of them.
void partColumn(std::vector<SheetCell>& cells, int column) {
  for (SheetCell& cell : cells) {
    if (cell.column > column)
      ++cell.column;
    else if (cell.column + cell.columnSpan > column)
      ++cell.columnSpan;
  }
}

}  // namespace

std::vector<double> sheetFindColumns(std::span<SheetCell> texts) {
  constexpr double kPart = 0.3, kMost = 9;  // of a text, points: it has one cell all the same
  std::vector<Gap> gaps;
  for (std::size_t i = 0; i + 1 < texts.size(); ++i) {
    if (texts[i].row != texts[i + 1].row) continue;
    const Rect &one = texts[i].place.text, &next = texts[i + 1].place.text;
    gaps.push_back({std::max(std::min(one.right, next.left - 1), one.left), next.left});
  }
  std::ranges::sort(gaps, {}, &Gap::to);
  std::vector<Gap> common;  // white that all of some gaps have
  for (const Gap& gap : gaps) {
    if (common.empty() || gap.from >= common.back().to)
      common.push_back(gap);
    else
      common.back().from = std::max(common.back().from, gap.from);
  }
  double left = HUGE_VAL, right = -HUGE_VAL;
  for (const SheetCell& text : texts) {
    left = std::min(left, text.place.text.left);
    right = std::max(right, text.place.text.right);
  }
  std::vector<double> edges = {left};
  for (const Gap& gap : common) edges.push_back(findEdge(texts, gap));
  edges.push_back(std::max(right, edges.back() + 1));
  const auto columnOf = [&edges](double at) {
    return static_cast<int>(std::upper_bound(edges.begin() + 1, edges.end() - 1, at) - edges.begin()) - 1;
  };
  for (std::size_t i = texts.size(); i-- > 0;) {
    SheetCell& text = texts[i];
    const Rect& box = text.place.text;
    const double beyond = std::min(kPart * box.width(), kMost);
    const bool last = i + 1 == texts.size() || texts[i + 1].row != text.row;
    const int end = last ? static_cast<int>(edges.size()) - 1 : texts[i + 1].column;
    // Figures are in one column, though longer ones may begin before it.
    const bool figure = vnkHasDigit(text.text) && !vnkHasLetter(text.text) && text.text.find(u' ') == istr::npos;
    const double in = figure ? box.width() / 2 : beyond;
    text.column = std::min(columnOf(box.left + in), end - 1);
    text.columnSpan = std::clamp(columnOf(box.right - in) + 1, text.column + 1, end) - text.column;
  }
  return edges;
}

bool sheetStandBeside(std::span<const SheetCell> texts) {
  return std::ranges::any_of(texts, [&texts](const SheetCell& one) {
    return std::ranges::any_of(texts, [&one](const SheetCell& other) {
      const Rect &left = one.place.text, &right = other.place.text;
      return one.place.turn == 0 && other.place.turn == 0 && left.right <= right.left &&
             2 * (std::min(left.top, right.top) - std::max(left.bottom, right.bottom)) >
                 std::min(left.height(), right.height());
    });
  });
}

void sheetPartCell(SheetTable& table, double left, std::size_t number, std::vector<SheetCell> texts) {
  constexpr double kSame = 15;  // points; nearer edges are one
  const SheetCell whole = table.cells[number];
  table.cells.erase(table.cells.begin() + static_cast<std::ptrdiff_t>(number));
  const int lines = findRows(texts);
  const std::vector<double> edges = sheetFindColumns(texts);
  // Which column of the table begins at each edge.
  std::vector<int> columns = {whole.column};
  int end = whole.column + whole.columnSpan;
  for (int i = 0; i < whole.column; ++i) left += table.columns[static_cast<std::size_t>(i)];
  for (std::size_t i = 1; i + 1 < edges.size(); ++i) {
    int column = columns.back();  // in which the edge is
    while (column + 1 < end && left + table.columns[static_cast<std::size_t>(column)] < edges[i] - kSame)
      left += table.columns[static_cast<std::size_t>(column++)];
    double& width = table.columns[static_cast<std::size_t>(column)];
    if (column + 1 == end || left + width > edges[i] + kSame) {
      partColumn(table.cells, column);
      ++end;
      const double before = std::clamp(edges[i] - left, 1.0, std::max(width - 1, 1.0)), behind = width - before;
      width = before;
      table.columns.insert(table.columns.begin() + column + 1, std::max(behind, 1.0));
    }
    left += table.columns[static_cast<std::size_t>(column)];
    columns.push_back(column + 1);
  }
  columns.push_back(end);
  // What stands beside one of the lines is in its row.
  for (SheetCell& cell : table.cells) {
    if (cell.row > whole.row) {
      cell.row += lines - 1;
    } else if (cell.row < whole.row || cell.rowSpan > 1 || cell.text.empty()) {
      if (cell.row + cell.rowSpan > whole.row) cell.rowSpan += lines - 1;
    } else {
      const auto beside = std::ranges::min_element(
          texts, {}, [&cell](const SheetCell& text) { return std::fabs(middleOf(text) - middleOf(cell)); });
      cell.row += beside->row;
    }
  }
  table.rows += lines - 1;
  for (SheetCell& text : texts) {
    const int last = text.column + text.columnSpan;
    text.row += whole.row;
    text.column = columns[static_cast<std::size_t>(text.column)];
    text.columnSpan = columns[static_cast<std::size_t>(last)] - text.column;
    table.cells.push_back(std::move(text));
  }
  std::ranges::stable_sort(table.cells, {}, [](const SheetCell& cell) { return std::pair(cell.row, cell.column); });
}
