#include "corvan2/page/tableends.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <tuple>
#include <utility>

#include "corvan2/page/figurelines.h"
#include "corvan2/page/tables.h"
#include "corvan2/page/vnkpage.h"
#include "global/vnkmiddle.h"

namespace {

constexpr double kSame = 2;  // points between edges that are one; sums are often bold

class EndFinder {
 public:
  EndFinder(const VNKPage& page, const std::vector<Rect>& others, VNKGrid& grid)
      : page_(page), others_(others), grid_(grid), columns_(grid.columns.size() - 1) {
    lines_ = vnkFindFigureLines(page, wordsIn(grid.box));
    for (const VNKFigureLine& line : lines_)
      for (const VNKLineText& text : line.texts) addText(text, columnAt(text));
  }

  bool Run() {
    constexpr int kMostHead = 6, kMostSums = 6;  // lines
    if (lines_.size() < 2) return false;
    bool any = false;
    for (int i = 0; i < kMostSums && takeRow(false); ++i) any = true;
    any |= readHeadAnew();
    headed_ = std::ranges::none_of(lines_.front().texts, &VNKLineText::IsAmount);
    for (int i = 0; i < kMostHead && takeRow(true); ++i) any = true;
    return any;
  }

 private:
  struct Column {
    double left = HUGE_VAL, right = -HUGE_VAL;  // of its texts
    std::vector<double> ends = {};              // of its figures
  };

  std::vector<const VNKWord*> wordsIn(const Rect& box) const {
    std::vector<const VNKWord*> words;
    for (const VNKWord& word : page_.words)
      if (word.turn == grid_.turn && !word.blank && word.size > 0 && rectHasPoint(box, vnkWordGetMiddle(word)))
        words.push_back(&word);
    return words;
  }
  std::size_t columnAt(const VNKLineText& text) const {
    const double middle = (text.left + text.right) / 2;
    return static_cast<std::size_t>(std::upper_bound(grid_.columns.begin() + 1, grid_.columns.end() - 1, middle) -
                                    grid_.columns.begin() - 1);
  }
  void addText(const VNKLineText& text, std::size_t at) {
    Column& column = columns_[at];
    if (text.IsAmount()) column.ends.push_back(text.right);
    if (text.left < grid_.columns[at] - kSame || text.right > grid_.columns[at + 1] + kSame) return;
    column.left = std::min(column.left, text.left);
    column.right = std::max(column.right, text.right);
  }

  // Names that are wider than their columns may have run together in one cell: then the head is taken off, and in again
  // line by line.
  bool readHeadAnew() {
    const int rows = findMergedHead();
    if (rows == 0) return false;
    const auto [old, columns, lines] = std::tuple(grid_, columns_, lines_);
    grid_.rows.erase(grid_.rows.begin(), grid_.rows.begin() + rows);
    std::erase_if(grid_.cells, [rows](const VNKGridCell& cell) { return cell.row < rows; });
    for (VNKGridCell& cell : grid_.cells) cell.row -= rows;
    grid_.box.top = grid_.rows.front();
    vnkGridFinish(grid_);
    std::erase_if(lines_, [this](const VNKFigureLine& line) { return line.base > grid_.box.top; });
    std::ranges::fill(columns_, Column());
    for (const VNKFigureLine& line : lines_)
      for (const VNKLineText& text : line.texts) addText(text, columnAt(text));
    while (!lines_.empty() && lines_.size() < lines.size() && takeRow(true, old.box.top)) {
    }
    if (lines_.size() == lines.size()) return true;
    grid_ = old;
    columns_ = columns;
    lines_ = lines;
    return false;
  }
  // Behind the last row at the top in which a cell over several columns has names that end where these do.
  int findMergedHead() const {
    constexpr int kMost = 6;  // rows
    int rows = 0;
    for (const VNKGridCell& cell : grid_.cells) {
      if (cell.columnSpan < 2 || cell.rowSpan > 1 || cell.row >= kMost || cell.row + 2 > std::ssize(grid_.rows) - 1)
        continue;
      // Two words of one name may stand over the ends of two columns by chance.
      const VNKTextEdges edges = cell.columnSpan > 2 ? edgesOfNames() : VNKTextEdges();
      for (const VNKFigureLine& line : vnkFindFigureLines(page_, wordsIn(cell.box), edges))
        if (std::ssize(line.texts) >= cell.columnSpan) rows = cell.row + 1;
    }
    return rows;
  }
  VNKTextEdges edgesOfNames() const {
    VNKTextEdges edges;
    for (const Column& column : columns_)
      if (!column.ends.empty()) edges.names.push_back(vnkGetMiddle(column.ends));
    return edges;
  }

  // The next line above or below, if it is a row of the table, or known to be one as it stands below `head`.
  bool takeRow(bool above, double head = HUGE_VAL) {
    constexpr double kFar = 60, kBeside = 15, kOver = 5;  // points
    const bool known = head < HUGE_VAL;
    const double top = known ? head : above ? grid_.box.top + kFar : grid_.box.bottom;
    const std::vector<const VNKWord*> words =
        wordsIn({top, grid_.box.left - kBeside, above ? grid_.box.top : top - kFar, grid_.box.right + kBeside});
    const std::vector<VNKFigureLine> lines = vnkFindFigureLines(page_, words, above ? edgesOfNames() : VNKTextEdges());
    if (lines.empty()) return false;
    const VNKFigureLine& line = above ? lines.back() : lines.front();
    const Rect box{line.top, grid_.box.left, line.bottom, grid_.box.right};
    const auto overlaps = [&box](const Rect& other) { return rectOverlap(other, box); };
    if (std::ranges::any_of(others_, overlaps) || line.texts.front().left < grid_.box.left - kOver ||
        line.texts.back().right > grid_.box.right + kOver)
      return false;
    std::vector<std::size_t> columns;
    for (const VNKLineText& text : line.texts)
      columns.push_back(line.texts.size() == columns_.size() ? columns.size() : columnOf(text));
    if (std::ranges::adjacent_find(columns, std::greater_equal()) != columns.end()) return false;
    const bool names = known || (above && isHead(line));
    if (!names && !isRow(line, columns, above)) return false;
    if (names && !line.texts.back().year) widenColumns(line, columns);
    addRow(above, line);
    return true;
  }
  // The one whose texts it overlaps most, or is nearest to.
  std::size_t columnOf(const VNKLineText& text) const {
    const auto overlap = [&text](const Column& column) {
      return std::min(column.right, text.right) - std::max(column.left, text.left);
    };
    return static_cast<std::size_t>(std::ranges::max_element(columns_, {}, overlap) - columns_.begin());
  }

  // Names above most columns, as near to the table as the lines of a head are. Above its head there may be the years of
  // several columns each.
  bool isHead(const VNKFigureLine& line) const {
    constexpr double kNear = 1;  // ems
    constexpr int kMostWords = 5;
    if (line.bottom - lines_.front().top > kNear * line.size) return false;
    if (headed_) return line.texts.size() > 1 && std::ranges::all_of(line.texts, &VNKLineText::year);
    const auto isName = [](const VNKLineText& text) {
      return text.letters > 0 && text.digits == 0 && text.words <= kMostWords;
    };
    return line.texts.size() > 1 && 2 * line.texts.size() >= columns_.size() && std::ranges::all_of(line.texts, isName);
  }

  // All figures end where those of their columns do, and a name says what they are.
  bool isRow(const VNKFigureLine& line, const std::vector<std::size_t>& columns, bool above) const {
    constexpr double kNear = 1.7, kMore = 1.3;  // ems; times the white between the last rows
    constexpr int kMostWords = 6;
    if (above && std::ranges::none_of(lines_.front().texts, &VNKLineText::IsAmount)) return false;  // its head
    const std::size_t at = above ? 1 : lines_.size() - 1;
    const double white = lines_[at - 1].bottom - lines_[at].top,
                 own = above ? line.bottom - lines_.front().top : lines_.back().bottom - line.top;
    if (own > std::max(kNear * line.size, kMore * white)) return false;
    std::size_t figures = 0, names = 0;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const VNKLineText& text = line.texts[i];
      if (!text.IsAmount()) {
        if (text.words > kMostWords) return false;
        ++names;
        continue;
      }
      const std::vector<double>& ends = columns_[columns[i]].ends;
      const auto isThere = [&text](double end) { return std::fabs(end - text.right) < kSame; };
      if (columns[i] == 0 || 2 * std::ranges::count_if(ends, isThere) <= std::ssize(ends)) return false;
      ++figures;
    }
    return figures > 0 && names > 0;
  }

  // Names are often wider than what stands below them, and set at another side.
  void widenColumns(const VNKFigureLine& line, const std::vector<std::size_t>& columns) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      Column& column = columns_[columns[i]];
      column.left = std::min(column.left, line.texts[i].left);
      column.right = std::max(column.right, line.texts[i].right);
    }
    for (std::size_t i = 1; i < columns_.size(); ++i) {
      double& edge = grid_.columns[i];
      const double from = columns_[i - 1].right, to = columns_[i].left;
      if (std::isfinite(from) && std::isfinite(to) && from < to && (edge < from || edge > to)) edge = (from + to) / 2;
    }
  }

  void addRow(bool above, const VNKFigureLine& line) {
    if (above) {
      grid_.rows.insert(grid_.rows.begin(), line.top + 1);
      for (VNKGridCell& cell : grid_.cells) ++cell.row;
    } else {
      grid_.rows.push_back(line.bottom - 1);
    }
    lines_.insert(above ? lines_.begin() : lines_.end(), line);
    std::vector<VNKGridCell> cells;
    const int row = above ? 0 : static_cast<int>(grid_.rows.size()) - 2;
    const auto crosses = [&](int column) { return line.Crosses(grid_.columns[static_cast<std::size_t>(column)]); };
    vnkGridCutCell({row, 0, 1, 1, {}}, static_cast<int>(columns_.size()), crosses, cells);
    grid_.cells.insert(above ? grid_.cells.begin() : grid_.cells.end(), cells.begin(), cells.end());
    grid_.box.top = grid_.rows.front();
    grid_.box.bottom = grid_.rows.back();
    vnkGridFinish(grid_);
  }

  const VNKPage& page_;
  const std::vector<Rect>& others_;
  VNKGrid& grid_;
  std::vector<Column> columns_;
  std::vector<VNKFigureLine> lines_;  ///< of the table
  bool headed_ = false;               ///< names stood above its figures from the beginning
};

}  // namespace

bool vnkGridTakeEnds(const VNKPage& page, const std::vector<Rect>& others, VNKGrid& grid) {
  return EndFinder(page, others, grid).Run();
}
