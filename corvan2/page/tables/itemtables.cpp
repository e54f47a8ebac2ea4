#include "corvan2/page/tables/itemtables.h"

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/basics/walls.h"
#include "corvan2/page/tables/figurelines.h"
#include "corvan2/page/tables/gridtexts.h"

namespace {

using Line = VNKFigureLine;

// One table, from its head down.
class ItemReader {
 public:
  ItemReader(std::span<const Line> lines, const VNKWalls& walls) : lines_(lines), walls_(walls) {}

  /// Behind the last line of the table; 0 where the first one is no head of any.
  std::size_t Run() {
    constexpr std::size_t kNames = 4;  // in the head of a single item
    if (!readHead()) return 0;
    for (std::size_t i = rows_.front().end; i < lines_.size(); ++i)
      if (!addLine(i)) break;
    dropEnd();
    partNotes();
    const bool several = items_ > 1 || (items_ == 1 && names_.size() >= kNames);
    return several ? rows_.back().end : 0;
  }

  bool MakeGrid(VNKGrid& grid) const {
    grid.columns = findEdges();
    grid.rows = {lines_.front().top + 1};
    for (std::size_t row = 1; row < rows_.size(); ++row)
      grid.rows.push_back((lines_[rows_[row].first - 1].bottom + lines_[rows_[row].first].top) / 2);
    grid.rows.push_back(lines_[rows_.back().end - 1].bottom - 1);
    if (!std::ranges::is_sorted(grid.columns) || !std::ranges::is_sorted(grid.rows, std::greater())) return false;
    grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
    for (std::size_t row = 0; row < rows_.size(); ++row) addCells(row, grid);
    vnkGridFinish(grid);
    return true;
  }

 private:
  struct Column {
    double left, right;    // of its name, and of the lines below it
    bool figures = false;  // it has some
  };
  struct Row {
    std::size_t first, end;  // lines
    bool item;               // it has figures
  };

  bool readHead() {
    constexpr std::size_t kLeastNames = 3, kMostLines = 4;
    constexpr int kMostWords = 4;
    constexpr double kApart = 0.9;  // ems between names
    constexpr double kNear = 0.7;   // ems between its lines
    const auto isName = [](const VNKLineText& text) {
      return text.letters > 0 && text.digits == 0 && text.words <= kMostWords;
    };
    const Line& first = lines_.front();
    const auto areNear = [&first](const VNKLineText& one, const VNKLineText& other) {
      return other.left - one.right < kApart * first.size;  // justified text
    };
    if (first.texts.size() < kLeastNames || !std::ranges::all_of(first.texts, isName) ||
        std::ranges::adjacent_find(first.texts, areNear) != first.texts.end())
      return false;
    for (const VNKLineText& text : first.texts) names_.push_back({text.left, text.right});
    std::size_t end = 1;
    for (; end < std::min(kMostLines, lines_.size()) && whiteAbove(end) < kNear * first.size; ++end) {
      const auto goesOn = [&](const VNKLineText& text) { return isName(text) && isBelowName(text); };
      if (!std::ranges::all_of(lines_[end].texts, goesOn)) break;
      for (const VNKLineText& text : lines_[end].texts) widen(names_[columnOf(text)], text);
    }
    rows_.push_back({0, end, false});
    return true;
  }
  bool isBelowName(const VNKLineText& text) const {
    const Column& name = names_[columnOf(text)];
    return text.left < name.right && text.right > name.left;
  }
  static void widen(Column& column, const VNKLineText& text) {
    column.left = std::min(column.left, text.left);
    column.right = std::max(column.right, text.right);
  }
  double whiteAbove(std::size_t line) const { return lines_[line - 1].bottom - lines_[line].top; }

  // The nearest one: that whose text overlaps it most, or leaves the least white.
  std::size_t columnOf(const VNKLineText& text) const {
    const auto overlap = [&text](const Column& column) {
      return std::min(column.right, text.right) - std::max(column.left, text.left);
    };
    return static_cast<std::size_t>(std::ranges::max_element(names_, {}, overlap) - names_.begin());
  }

  // False where the table ends above it.
  bool addLine(std::size_t i) {
    constexpr double kOver = 12;     // points beside the names
    constexpr double kFarthest = 6;  // ems between items
    const Line& line = lines_[i];
    const double white = whiteAbove(i);
    if (white > kFarthest * line.size || line.texts.front().left < names_.front().left - kOver ||
        line.texts.back().right > names_.back().right + kOver)
      return false;
    std::vector<std::size_t> columns;
    for (const VNKLineText& text : line.texts) columns.push_back(columnOf(text));
    if (std::ranges::adjacent_find(columns, std::greater_equal()) != columns.end()) return false;
    if (!isItem(line, columns)) return addNote(i);
    for (std::size_t text = 0; text < columns.size(); ++text) {
      names_[columns[text]].figures |= columns[text] > 0 && line.texts[text].IsAmount();
      widen(names_[columns[text]], line.texts[text]);
    }
    rows_.push_back({i, i + 1, true});
    ++items_;
    return true;
  }
  // Amounts below names, and what they are of.
  bool isItem(const Line& line, const std::vector<std::size_t>& columns) const {
    bool amounts = false;
    for (std::size_t i = 0; i < columns.size(); ++i)
      amounts |= columns[i] > 0 && line.texts[i].IsAmount() && isBelowName(line.texts[i]);
    return amounts && columns.size() > 1;
  }

  // Lines that describe an item stand as far below each other. Others are rows by themselves: groups, and what is said
  // of all items.
  bool addNote(std::size_t i) {
    constexpr double kFarthest = 2, kMore = 0.2;  // ems
    constexpr std::size_t kMostTexts = 2;
    const double white = whiteAbove(i), size = lines_[i].size;
    Row& above = rows_.back();
    if (lines_[i].texts.size() > kMostTexts || white > kFarthest * size) return false;
    // An address beside dates.
    const auto isOther = [this](const VNKLineText& text) {
      const std::size_t column = columnOf(text);
      return names_[column].figures || (column + 1 < names_.size() && text.right > names_[column + 1].left);
    };
    if (items_ == 1 && std::ranges::any_of(lines_[i].texts, isOther)) {
      items_ = 0;
      return false;
    }
    const bool near = !white_ || white < *white_ + kMore * size;
    if (above.item && near) {
      if (!white_) white_ = white;
      above.end = i + 1;
    } else {
      rows_.push_back({i, i + 1, false});
    }
    return true;
  }
  // What stands behind the last item is no row of the table.
  void dropEnd() {
    while (rows_.size() > 1 && !rows_.back().item) rows_.pop_back();
  }

  // Descriptions may be wider than what the item is called. Those that run below figures are rows by themselves.
  void partNotes() {
    const auto runsOn = [this](const VNKLineText& text) {
      const std::size_t next = columnOf(text) + 1;
      return next < names_.size() && text.right > names_[next].left;
    };
    std::vector<Row> rows;
    for (const Row& row : rows_) {
      rows.push_back(row);
      if (!row.item) continue;
      for (std::size_t i = row.first + 1; i < row.end; ++i) {
        const bool wide = std::ranges::any_of(lines_[i].texts, runsOn);
        if (wide || !rows.back().item) {
          rows.back().end = i;
          rows.push_back({i, i + 1, false});
        } else {
          for (const VNKLineText& text : lines_[i].texts) widen(names_[columnOf(text)], text);
        }
      }
    }
    rows_ = std::move(rows);
  }

  // White belongs to the text before it, unless figures behind it grow to the left.
  std::vector<double> findEdges() const {
    constexpr double kBeside = 2;  // points
    std::vector<double> edges{names_.front().left - 1};
    for (std::size_t i = 1; i < names_.size(); ++i) {
      const double from = names_[i - 1].right, to = names_[i].left;
      const double edge =
          names_[i].figures ? std::min(from + kBeside, (from + to) / 2) : std::max(to - kBeside, (from + to) / 2);
      edges.push_back(from < to ? edge : to - 1);
    }
    edges.push_back(names_.back().right + 1);
    return edges;
  }
  void addCells(std::size_t row, VNKGrid& grid) const {
    VNKGridCell cell{static_cast<int>(row), 0, 1, 1, {}};
    const std::span<const Line> lines = lines_.subspan(rows_[row].first, rows_[row].end - rows_[row].first);
    for (std::size_t i = 1; i + 1 < grid.columns.size(); ++i) {
      const auto crosses = [&](const Line& line) { return line.Crosses(grid.columns[i]); };
      if (!rows_[row].item && std::ranges::any_of(lines, crosses)) {
        ++cell.columnSpan;
        continue;
      }
      grid.cells.push_back(cell);
      cell.column = static_cast<int>(i);
      cell.columnSpan = 1;
    }
    grid.cells.push_back(cell);
  }

  const std::span<const Line> lines_;
  const VNKWalls& walls_;
  std::vector<Column> names_;
  std::vector<Row> rows_;  // the first one is the head
  std::size_t items_ = 0;
  std::optional<double> white_;  // between the lines of an item
};

}  // namespace

void vnkPageFindItems(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                      std::vector<VNKGrid>& grids) {
  constexpr double kLeastFilled = 0.3;
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words) {
    const auto isIn = [&](const Rect& box) { return rectHasPoint(box, vnkWordGetMiddle(word)); };
    if (word.turn == turn && !word.blank && !word.countsLines && word.size > 0 && std::ranges::none_of(taken, isIn))
      words.push_back(&word);
  }
  const std::vector<Line> lines = vnkFindFigureLines(page, std::move(words));
  for (std::size_t first = 0; first < lines.size();) {
    ItemReader reader{std::span<const Line>(lines).subspan(first), walls};
    const std::size_t end = reader.Run();
    VNKGrid grid;
    grid.turn = turn;
    const auto overlaps = [&grid](const Rect& box) { return rectOverlap(box, grid.box); };
    if (end == 0 || !reader.MakeGrid(grid) || std::ranges::any_of(taken, overlaps) ||
        !VNKGridTexts(page, grid).IsTable(kLeastFilled)) {
      ++first;
      continue;
    }
    first += end;
    grids.push_back(std::move(grid));
  }
}
