#include "corvan2/page/tables/tableends.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/figurelines.h"
#include "global/vnkmiddle.h"

namespace {

class EndFinder {
 public:
  EndFinder(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid)
      : page_(page), walls_(walls), others_(others), grid_(grid), columns_(grid.columns.size() - 1) {
    lines_ = vnkFindFigureLines(page, wordsIn(grid.box));
    for (const VNKFigureLine& line : lines_)
      for (const VNKLineText& text : line.texts) addText(text, columnAt(text));
  }

  bool Run() {
    constexpr int kMostHead = 6, kMostSums = 6;  // lines
    if (lines_.size() < 2) return false;
    bool any = false;
    for (int i = 0; i < kMostSums && (takeRow(false) || takeEndOfName()); ++i) any = true;
    any |= readHeadAnew();
    headed_ = std::ranges::none_of(lines_.front().texts, &VNKLineText::IsAmount);
    for (int i = 0; i < kMostHead && (takeRow(true) || takeBeginOfNames()); ++i) any = true;
    return any;
  }

 private:
  struct Column {
    double left = HUGE_VAL, right = -HUGE_VAL;  // of its texts
    std::vector<double> ends = {};              // of its figures
  };

  std::vector<const VNKWord*> wordsIn(const Rect& box) const { return vnkPageFindWordsIn(page_, grid_.turn, box); }
  std::size_t columnAt(const VNKLineText& text) const {
    const double middle = (text.left + text.right) / 2;
    return static_cast<std::size_t>(std::upper_bound(grid_.columns.begin() + 1, grid_.columns.end() - 1, middle) -
                                    grid_.columns.begin() - 1);
  }
  void addText(const VNKLineText& text, std::size_t at) {
    Column& column = columns_[at];
    if (text.IsAmount()) column.ends.push_back(text.right);
    if (text.left < grid_.columns[at] - kVNKSameWall || text.right > grid_.columns[at + 1] + kVNKSameWall) return;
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

  // The next line above or below, unless it is wider than the table or another one has it. The title of the first
  // group may part the head from the rows: this comes first, and then the line above it.
  std::vector<VNKFigureLine> findNext(bool above, double head = HUGE_VAL) const {
    constexpr double kFar = 60, kBeside = 15, kOver = 5;  // points
    const double top = head < HUGE_VAL ? head : above ? grid_.box.top + kFar : grid_.box.bottom;
    const std::vector<const VNKWord*> words =
        wordsIn({top, grid_.box.left - kBeside, above ? grid_.box.top : top - kFar, grid_.box.right + kBeside});
    std::vector<VNKFigureLine> lines = vnkFindFigureLines(page_, words, above ? edgesOfNames() : VNKTextEdges());
    if (above) std::ranges::reverse(lines);
    const bool two = above && lines.size() > 1 && isTitle(lines.front());
    const std::size_t count = two ? 2 : 1;
    if (lines.size() < count) return {};
    lines.resize(count);
    const auto isOutside = [&](const VNKFigureLine& line) {
      const Rect box{line.top, grid_.box.left, line.bottom, grid_.box.right};
      return line.texts.front().left < grid_.box.left - kOver || line.texts.back().right > grid_.box.right + kOver ||
             std::ranges::any_of(others_, [&box](const Rect& other) { return rectOverlap(other, box); });
    };
    return std::ranges::any_of(lines, isOutside) ? std::vector<VNKFigureLine>() : lines;
  }

  bool isTitle(const VNKFigureLine& line) const {
    constexpr double kNear = 1;  // ems
    constexpr int kMostWords = 6;
    const VNKLineText& text = line.texts.front();
    return line.texts.size() == 1 && text.letters > text.digits && text.words <= kMostWords && columnAt(text) == 0 &&
           std::fabs(text.left - grid_.box.left) < kNear * line.size &&
           line.bottom - lines_.front().top < kNear * line.size;
  }

  // The next line above or below, if it is a row of the table, or known to be one as it stands below `head`.
  bool takeRow(bool above, double head = HUGE_VAL) {
    const std::vector<VNKFigureLine> next = findNext(above, head);
    if (next.empty()) return false;
    const bool known = head < HUGE_VAL;
    const VNKFigureLine line = above ? next.back() : joinNames(next.back());
    const double white = !above            ? lines_.back().bottom - line.top
                         : next.size() > 1 ? line.bottom - next.front().top
                                           : line.bottom - lines_.front().top;
    const bool cells = !above && standsInCells(line);
    std::vector<std::size_t> columns;
    for (const VNKLineText& text : line.texts)
      columns.push_back(cells                                  ? columnAt(text)
                        : line.texts.size() == columns_.size() ? columns.size()
                                                               : columnOf(text));
    if (std::ranges::adjacent_find(columns, std::greater_equal()) != columns.end()) return false;
    const bool names = known || (above && isHead(line, white));
    if (!names && !cells && !isRow(line, columns, above, white)) return false;
    if (names && !line.texts.back().year) widenColumns(line, columns);
    for (const VNKFigureLine& each : next) addRow(above, each);
    return true;
  }

  // "Average =": texts without figures that stand in one column, though much white parts them.
  VNKFigureLine joinNames(const VNKFigureLine& line) const {
    VNKFigureLine joined = line;
    joined.texts.clear();
    for (const VNKLineText& text : line.texts) {
      VNKLineText* last = joined.texts.empty() ? nullptr : &joined.texts.back();
      const bool isSign = text.digits + text.letters == 0;
      if (!last || last->letters == 0 || text.digits > 0 || (last->digits > 0 && !isSign) ||
          columnOf(*last) != columnOf(text)) {
        joined.texts.push_back(text);
        continue;
      }
      last->right = text.right;
      last->words += text.words;
      last->letters += text.letters;
    }
    return joined;
  }

  // The names of columns end at one height, so that long ones begin above the others. That of the first column may be a
  // title, where it stands alone.
  bool takeBeginOfNames() {
    const std::vector<VNKFigureLine> next = findNext(true);
    const std::vector<VNKLineText>& below = lines_.front().texts;
    if (next.size() != 1 || !isNextLine(next[0], lines_.front()) || std::ranges::any_of(below, &VNKLineText::IsAmount))
      return false;
    const auto isBegin = [&](const VNKLineText& text) {
      const std::size_t column = columnAt(text);
      const auto goesOn = [&](const VNKLineText& other) {
        const double left = other.left - text.left, right = other.right - text.right;
        return columnAt(other) == column &&
               std::min({std::fabs(left), std::fabs(right), std::fabs(left + right) / 2}) < kVNKSameWall;
      };
      return (column > 0 || next[0].texts.size() > 1) && text.digits == 0 &&
             text.left > grid_.columns[column] - kVNKSameWall &&
             text.right < grid_.columns[column + 1] + kVNKSameWall && std::ranges::any_of(below, goesOn);
    };
    if (!std::ranges::all_of(next[0].texts, isBegin)) return false;
    grid_.box.top = grid_.rows.front() = next[0].top + 1;
    lines_.insert(lines_.begin(), next[0]);
    vnkGridFinish(grid_);
    return true;
  }
  // The name of the last row may go on below it, where nothing else stands. Notes begin with "(1)".
  bool takeEndOfName() {
    const std::vector<VNKFigureLine> next = findNext(false);
    if (next.empty() || next[0].texts.size() != 1 || !isNextLine(lines_.back(), next[0]) ||
        std::ranges::none_of(lines_.back().texts, &VNKLineText::IsAmount))
      return false;
    const VNKLineText& text = next[0].texts.front();
    const std::vector<const VNKWord*> words = wordsIn({next[0].top, text.left - 1, next[0].bottom, text.right + 1});
    if (!text.lower || text.digits > 0 || text.right > columns_[1].left || words.empty() ||
        vnkWordText(page_, **std::ranges::min_element(words, {}, &VNKWord::left)).back() == u')')
      return false;
    grid_.box.bottom = grid_.rows.back() = next[0].bottom - 1;
    lines_.push_back(next[0]);
    vnkGridFinish(grid_);
    return true;
  }
  // Whether two lines stand as near to each other as those of one text.
  static bool isNextLine(const VNKFigureLine& above, const VNKFigureLine& below) {
    constexpr double kNear = 0.3;  // ems
    return above.bottom - below.top < kNear * below.size;
  }
  // The one whose texts it overlaps most, or is nearest to.
  std::size_t columnOf(const VNKLineText& text) const {
    const auto overlap = [&text](const Column& column) {
      return std::min(column.right, text.right) - std::max(column.left, text.left);
    };
    return static_cast<std::size_t>(std::ranges::max_element(columns_, {}, overlap) - columns_.begin());
  }

  // Whether a line of its own parts a text from the names of some columns, which it stands over.
  bool namesGroup(const VNKFigureLine& line, const VNKLineText& text) const {
    constexpr double kMost = 0.8;  // of the width of the table
    return columnAt(text) > 0 && std::ranges::any_of(walls_.across, [&](const VNKWall& wall) {
             return wall.at < line.bottom + line.size / 4 && wall.at > lines_.front().top - 1 &&
                    wall.from < text.left + 1 && wall.to > text.right - 1 &&
                    wall.to - wall.from < kMost * grid_.box.width();
           });
  }

  // Names above most columns, as near to the table as the lines of a head are. Above its head there may be the years of
  // several columns each. Units may stand for a name: "%", "(x 1000)".
  bool isHead(const VNKFigureLine& line, double white) const {
    constexpr double kNear = 1;  // ems
    constexpr int kMostWords = 5;
    if (white > kNear * line.size) return false;
    if (line.texts.size() > 1 && columnAt(line.texts.front()) > 0 &&
        std::ranges::all_of(line.texts, &VNKLineText::year))
      return true;
    if (std::ranges::all_of(line.texts, [&](const VNKLineText& text) { return namesGroup(line, text); })) return true;
    if (headed_) return false;
    const auto isName = [](const VNKLineText& text) {
      return text.letters > 0 && text.digits == 0 && text.words <= kMostWords;
    };
    const auto isUnit = [](const VNKLineText& text) {
      return text.words <= kMostWords && (text.digits == 0 || (text.lower && text.letters > 0));
    };
    const auto names = static_cast<std::size_t>(std::ranges::count_if(line.texts, isName));
    return names > 1 && 2 * names >= columns_.size() &&
           std::ranges::all_of(line.texts, [&](const VNKLineText& text) { return isName(text) || isUnit(text); });
  }

  // Sums may have a frame of their own, apart from the table, but with the same lines between their columns.
  bool standsInCells(const VNKFigureLine& line) const {
    constexpr std::ptrdiff_t kLeast = 3;
    const auto isDrawn = [&](double edge) {
      return std::ranges::any_of(walls_.upright, [&](const VNKWall& wall) {
        return vnkIsSameWall(wall.at, edge) && wall.from < line.base && wall.to > line.base;
      });
    };
    const std::ptrdiff_t drawn = std::count_if(grid_.columns.begin() + 1, grid_.columns.end(), isDrawn);
    return drawn >= kLeast && 3 * drawn >= 2 * (std::ssize(grid_.columns) - 1) &&
           std::ranges::any_of(line.texts, &VNKLineText::IsAmount);
  }

  // All figures end where those of their columns do, and a name says what they are.
  bool isRow(const VNKFigureLine& line, const std::vector<std::size_t>& columns, bool above, double own) const {
    constexpr double kNear = 1.7, kMore = 1.3;  // ems; times the white between the last rows
    constexpr int kMostWords = 6;
    if (above && std::ranges::none_of(lines_.front().texts, &VNKLineText::IsAmount)) return false;  // its head
    const std::size_t at = above ? 1 : lines_.size() - 1;
    const double white = lines_[at - 1].bottom - lines_[at].top;
    if (own > std::max(kNear * line.size, kMore * white)) return false;
    int figures = 0, names = 0;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const VNKLineText& text = line.texts[i];
      const std::vector<double>& ends = columns_[columns[i]].ends;
      if (!text.IsAmount() || (text.letters > 0 && ends.empty())) {
        if (text.words > kMostWords) return false;
        ++names;
        continue;
      }
      const auto isThere = [&text](double end) { return vnkIsSameWall(end, text.right); };
      if (columns[i] == 0 || 2 * std::ranges::count_if(ends, isThere) <= std::ssize(ends)) return false;
      ++figures;
    }
    if (names == 0 && line.texts.front().letters > 0) ++names, --figures;  // "VAT 20 %" looks like an amount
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
  const VNKWalls& walls_;
  const std::vector<Rect>& others_;
  VNKGrid& grid_;
  std::vector<Column> columns_;
  std::vector<VNKFigureLine> lines_;  ///< of the table
  bool headed_ = false;               ///< names stood above its figures from the beginning
};

}  // namespace

bool vnkGridTakeEnds(const VNKPage& page, const VNKWalls& walls, const std::vector<Rect>& others, VNKGrid& grid) {
  return EndFinder(page, walls, others, grid).Run();
}
