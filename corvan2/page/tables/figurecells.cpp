#include "corvan2/page/tables/figurecells.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/tables/figurelines.h"
#include "corvan2/page/tables/ruledcells.h"
#include "dkd/layout/dkfigures.h"
#include "global/ichartype.h"

namespace {

constexpr double kOver = 1;               // points that a text may reach over an edge
constexpr std::size_t kLeastFigures = 3;  // beside others, in as many lines

using Line = VNKFigureLine;
using Lines = std::vector<Line>;  // from top to bottom

class FigureParter {
 public:
  FigureParter(const VNKPage& page, VNKGrid& grid) : page_(page), grid_(grid) { readCells(); }

  bool Run() {
    bool any = partColumns();
    any |= partLabels();
    return partRows() || any;
  }

 private:
  // ---- What stands in the cells

  void readCells() {
    std::vector<std::vector<const VNKWord*>> words(grid_.cells.size());
    for (const VNKWord& word : page_.words) {
      if (word.turn != grid_.turn || word.blank || !(word.size > 0)) continue;
      const int cell = vnkGridFindCell(grid_, vnkWordGetMiddle(word));
      if (cell >= 0) words[static_cast<std::size_t>(cell)].push_back(&word);
    }
    cells_.clear();
    for (std::vector<const VNKWord*>& each : words) {
      std::ranges::stable_sort(each, {}, &VNKWord::left);
      cells_.push_back(vnkFindFigureLines(page_, each, edges_));
    }
    words_ = std::move(words);
  }

  // ---- Columns

  bool partColumns() {
    for (int column = 0; column + 1 < static_cast<int>(grid_.columns.size()); ++column) {
      Lines lines;
      for (std::size_t i = 0; i < grid_.cells.size(); ++i)
        if (grid_.cells[i].column == column && grid_.cells[i].columnSpan == 1)
          lines.insert(lines.end(), cells_[i].begin(), cells_[i].end());
      addEdges(lines);
    }
    if (!edges_.figures.empty()) readCells();
    std::vector<double> columns = grid_.columns;
    columns.insert(columns.end(), edges_.figures.begin(), edges_.figures.end());
    std::ranges::sort(columns);
    std::vector<VNKGridCell> cells;
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) cutCell(grid_.cells[i], cells_[i], columns, cells);
    if (cells.size() == grid_.cells.size()) return false;
    grid_.columns = std::move(columns);
    grid_.cells = std::move(cells);
    vnkGridFinish(grid_);
    readCells();
    return true;
  }

  struct Edge {
    double at, end;  ///< the second: of the figures before it
  };
  // Between figures that stand beside each other in line after line, as often as there are such.
  void addEdges(const Lines& lines) {
    const std::optional<Edge> edge = findEdge(lines);
    if (!edge) return;
    edges_.figures.push_back(edge->at);
    edges_.names.push_back(edge->end);
    Lines before, behind;
    for (const Line& line : lines) {
      if (line.Crosses(edge->at)) continue;
      Line parts[2] = {{line.base, line.top, line.bottom, line.size, {}},
                       {line.base, line.top, line.bottom, line.size, {}}};
      for (const VNKLineText& text : line.texts) parts[text.left + text.right > 2 * edge->at].texts.push_back(text);
      before.push_back(std::move(parts[0]));
      behind.push_back(std::move(parts[1]));
    }
    addEdges(before);
    addEdges(behind);
  }
  // A unit may stand behind each figure, but not far behind it.
  static bool areTwo(const VNKLineText& one, const VNKLineText& other, double size) {
    return (one.IsFigure() && other.IsFigure()) ||
           (one.IsAmount() && other.IsAmount() && other.left - one.right > size);
  }
  static std::optional<Edge> findEdge(const Lines& lines) {
    constexpr double kBefore = 2;  // points; white belongs to the text before it, unless that is set right
    std::vector<std::pair<double, int>> steps;
    std::size_t figures = 0;
    for (const Line& line : lines) {
      figures += std::ranges::any_of(line.texts, &VNKLineText::HasDigits);
      for (std::size_t i = 1; i < line.texts.size(); ++i) {
        if (!areTwo(line.texts[i - 1], line.texts[i], line.size)) continue;
        steps.emplace_back(line.texts[i - 1].right, 1);
        steps.emplace_back(line.texts[i].left, -1);
      }
    }
    const std::size_t least = std::clamp<std::size_t>(figures, 2, kLeastFigures);  // a table may have two rows
    if (steps.size() < 2 * least) return {};
    std::ranges::sort(steps);
    int count = 0, most = 0;
    double from = 0, to = 0;
    for (std::size_t i = 0; i + 1 < steps.size(); ++i) {
      count += steps[i].second;
      if (count > most) most = count, from = steps[i].first, to = steps[i + 1].first;
    }
    const double edge = std::min(from + kBefore, (from + to) / 2);
    // A sign of money may stand apart from its figure, but never has digits.
    std::size_t pairs = 0, others = 0;
    for (const Line& line : lines) {
      const auto hasDigits = [&](bool behind) {
        return std::ranges::any_of(line.texts, [&](const VNKLineText& text) {
          return text.IsAmount() && text.HasDigits() && (text.left + text.right > 2 * edge) == behind;
        });
      };
      pairs += hasDigits(false) && hasDigits(true);
      others += line.Crosses(edge);
    }
    const bool are = pairs >= least && 2 * static_cast<std::size_t>(most) > figures && others < pairs;
    return are ? std::optional(Edge{edge, from}) : std::nullopt;
  }

  // Adds the parts of a cell that the columns make of it. What has text over their edges stays whole.
  static void cutCell(const VNKGridCell& cell, const Lines& lines, const std::vector<double>& columns,
                      std::vector<VNKGridCell>& cells) {
    const auto find = [&columns](double edge) {
      return static_cast<int>(std::ranges::lower_bound(columns, edge) - columns.begin());
    };
    const auto isWhole = [&](int column) {
      const double edge = columns[static_cast<std::size_t>(column)];
      return cell.columnSpan == 1 ? std::ranges::any_of(lines, [edge](const Line& line) { return line.Crosses(edge); })
                                  : !partsNames(lines, columns, edge);
    };
    VNKGridCell part = cell;
    part.column = find(cell.box.left);
    vnkGridCutCell(part, find(cell.box.right), isWhole, cells);
  }
  // Whether an edge within a cell over several columns parts figures, or names that each stand over some of these.
  static bool partsNames(const Lines& lines, const std::vector<double>& columns, double edge) {
    constexpr double kApart = 0.5;  // ems between names
    bool parts = false, before = false, behind = false, figures = false;
    for (const Line& line : lines) {
      if (line.Crosses(edge)) return false;
      figures |= std::ranges::count_if(line.texts, &VNKLineText::HasDigits) > 1;
      for (const VNKLineText& text : line.texts) (text.left + text.right < 2 * edge ? before : behind) = true;
      for (std::size_t i = 1; i < line.texts.size(); ++i) {
        const double from = line.texts[i - 1].right, to = line.texts[i].left, middle = (from + to) / 2;
        if (from > edge + kOver || to < edge - kOver || to - from < kApart * line.size) continue;
        const auto isNearer = [&](double other) {
          return other > from - kOver && other < to + kOver && std::fabs(other - middle) < std::fabs(edge - middle);
        };
        parts |= std::ranges::none_of(columns, isNearer);
      }
    }
    return parts || (figures && before && behind);
  }

  // ---- Labels

  // Sums often have their label right before them, in the room of their column: "Subtotal $ 112.00". Returns whether
  // labels went to the cells beside them, which are empty.
  bool partLabels() {
    bool any = false;
    for (int column = 1; column + 1 < static_cast<int>(grid_.columns.size()); ++column) {
      const std::optional<double> edge = findLabelEdge(column);
      if (!edge) continue;
      grid_.columns[static_cast<std::size_t>(column)] = *edge;
      any = true;
    }
    if (any) vnkGridFinish(grid_);
    if (any) readCells();
    return any;
  }
  // Between the labels and all figures of a column.
  std::optional<double> findLabelEdge(int column) const {
    double labels = -HUGE_VAL, figures = HUGE_VAL, names = HUGE_VAL;
    std::size_t amounts = 0, others = 0;
    const auto hasDigit = [this](const VNKWord* word) { return vnkHasDigit(vnkWordText(page_, *word)); };
    for (std::size_t i = 0; i < grid_.cells.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (cell.column != column || cell.columnSpan > 1) continue;
      const std::vector<const VNKWord*>& words = words_[i];
      std::size_t first = words.size();  // of the amount; letters may have been placed one by one
      while (first > 0 && isPartOfAmount(*words[first - 1])) --first;
      const auto amount = words.begin() + static_cast<std::ptrdiff_t>(first);
      if (std::none_of(amount, words.end(), hasDigit) || (first > 0 && amounts == 0 && isAmongNames(cell))) {
        if (!words.empty()) names = std::min(names, words.front()->left);
        continue;
      }
      figures = std::min(figures, (*amount)->left);
      ++(first > 0 ? others : amounts);
      if (first == 0) continue;
      if (cells_[i].size() > 1 || std::any_of(words.begin(), amount, hasDigit) || !isEmptyBefore(cell)) return {};
      labels = std::max(labels, words[first - 1]->right);
    }
    const double edge = (labels + figures) / 2;
    const bool parts = others > 0 && amounts > others && labels < figures && edge < names;
    return parts ? std::optional(edge) : std::nullopt;
  }
  // Whether other texts stand in this row, but no figures: "Budget 2025" names a column, as they do.
  bool isAmongNames(const VNKGridCell& cell) const {
    bool names = false;
    for (std::size_t i = 0; i < cells_.size(); ++i) {
      if (grid_.cells[i].row != cell.row || grid_.cells[i].column == cell.column || cells_[i].empty()) continue;
      if (std::ranges::any_of(cells_[i], &Line::IsFigure)) return false;
      names |= grid_.cells[i].column > cell.column;
    }
    return names;
  }
  bool isPartOfAmount(const VNKWord& word) const {
    const istrview text = vnkWordText(page_, word);
    return !vnkHasLetter(text) || dkTLIsCurrency(text);
  }
  bool isEmptyBefore(const VNKGridCell& cell) const {
    const std::size_t columns = grid_.columns.size() - 1;
    const int before =
        grid_.slots[static_cast<std::size_t>(cell.row) * columns + static_cast<std::size_t>(cell.column) - 1];
    return before >= 0 && cells_[static_cast<std::size_t>(before)].empty() &&
           grid_.cells[static_cast<std::size_t>(before)].columnSpan == 1;
  }

  // ---- Rows

  bool partRows() {
    bool any = false;
    for (int row = static_cast<int>(grid_.rows.size()) - 2; row >= 0; --row) {
      const std::vector<double> edges = findRowEdges(row);
      if (edges.empty()) continue;
      vnkGridPartRow(grid_, row, edges, [&](std::size_t cell) { return namesSeveral(cells_[cell], edges); });
      readCells();
      any = true;
    }
    return any;
  }
  // A single line amid several others, which it names together.
  static bool namesSeveral(const Lines& lines, const std::vector<double>& edges) {
    return lines.size() == 1 && std::ranges::any_of(edges, [&lines](double edge) {
             return lines.front().top > edge && lines.front().bottom < edge;
           });
  }
  // Between lines that each have a name and figures, where all else stands in these lines, too.
  std::vector<double> findRowEdges(int row) const {
    const auto isAmount = [](const Line& line) {  // the first one of a column may have a sign of money at its edge
      return line.IsFigure() ||
             (line.texts.size() == 2 && line.texts.front().digits + line.texts.front().letters == 0 &&
              line.texts.back().IsFigure());
    };
    std::vector<const Lines*> all;
    const Lines* figures = nullptr;  // most of them
    for (std::size_t i = 0; i < cells_.size(); ++i) {
      const VNKGridCell& cell = grid_.cells[i];
      if (cell.row != row || cell.rowSpan > 1 || cells_[i].empty()) continue;
      if (!all.empty() && std::ranges::all_of(cells_[i], isAmount) && (!figures || cells_[i].size() > figures->size()))
        figures = &cells_[i];
      all.push_back(&cells_[i]);
    }
    if (!figures || figures->size() < 2) return {};
    const auto isAmong = [](const Line& line, const Lines& lines) {
      return std::ranges::any_of(lines, [&line](const Line& other) { return other.IsBeside(line); });
    };
    // A row may have several values: what tells them apart stands behind its name.
    const auto isSingle = [](const Lines* lines) { return lines->size() == 1; };
    const Lines* names = *std::ranges::find_if_not(all, isSingle);
    if (names == figures || names->size() < figures->size() ||
        2 * std::ranges::count_if(all, isSingle) > std::ssize(all))
      return {};
    std::vector<const Lines*> others(std::ranges::find(all, names) + 1, all.end());
    std::erase_if(others, isSingle);  // a bracket stands amid all of them
    for (const Lines* each : others)
      if (!std::ranges::all_of(*each, [&](const Line& line) { return isAmong(line, *figures); })) return {};
    const auto areAsMany = [figures](const Lines* lines) { return lines->size() == figures->size(); };
    const bool whole =
        figures->size() > 2 && others.size() > 1 && areAsMany(names) && std::ranges::all_of(others, areAsMany);
    const auto beginsAnew = [&](const Line& figure) {
      return std::ranges::any_of(*names, [&](const Line& line) {
        return line.IsBeside(figure) && (whole || !(line.texts.front().lower || line.texts.front().IsFigure()));
      });
    };
    if (!std::ranges::all_of(*figures, beginsAnew)) return {};
    // Names of several lines have their figures beside the first of these, or the last one.
    const bool first = names->front().IsBeside(figures->front());
    std::vector<double> edges;
    for (std::size_t i = 1; i < names->size(); ++i) {
      const Line &above = (*names)[i - 1], &below = (*names)[i];
      if (isAmong(first ? below : above, *figures)) edges.push_back((above.bottom + below.top) / 2);
    }
    return edges.size() + 1 == figures->size() ? edges : std::vector<double>();
  }

  const VNKPage& page_;
  VNKGrid& grid_;
  std::vector<Lines> cells_;                        ///< as VNKGrid::cells
  std::vector<std::vector<const VNKWord*>> words_;  ///< likewise, from left to right
  VNKTextEdges edges_;                              ///< between columns that only figures tell
};

}  // namespace

bool vnkGridPartFigures(const VNKPage& page, VNKGrid& grid) {
  return FigureParter(page, grid).Run();
}
