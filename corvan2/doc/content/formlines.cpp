#include "corvan2/doc/content/formlines.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <iterator>
#include <set>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kAbove = 0.9;  // ems that a line reaches above its baseline

// "1", "2." or "10a", without the point; empty for other words.
istrview numberOf(istrview word) {
  constexpr std::size_t kLongest = 3;
  if (word.ends_with(u'.')) word.remove_suffix(1);
  const bool number = !word.empty() && word.size() <= kLongest && word[0] != u'0' && vnkIsDigit(char32_t{word[0]});
  for (std::size_t i = 1; number && i < word.size(); ++i)
    if (!vnkIsDigit(char32_t{word[i]}) && (i + 1 < word.size() || !vnkIsLower(char32_t{word[i]}))) return {};
  return number ? word : istrview();
}

struct FormLine {
  const VNKWord* label;
  const VNKWord* again;  ///< before its box; null for a line whose box stands elsewhere, and for titles
};

double topOf(const FormLine& line) {
  return line.label->base + kAbove * line.label->size;
}

class LineFinder {
 public:
  explicit LineFinder(const VNKPage& page) : page_(page) {
    for (const VNKWord& word : page.words)
      if (word.turn == page.mainTurn && !word.blank && word.size > 0 && !word.countsLines) words_.push_back(&word);
    std::ranges::stable_sort(words_, std::greater(), &VNKWord::base);
  }

  // Those that follow each other down the page, and whose numbers stand in one column before their boxes.
  std::vector<std::vector<FormLine>> Run() const {
    std::vector<std::vector<FormLine>> forms;
    std::vector<FormLine> all;
    const std::vector<const VNKWord*> labels = findLabels();
    for (std::size_t i = 0; i < labels.size(); ++i)
      all.push_back({labels[i], findAgain(*labels[i], i + 1 < labels.size() ? labels[i + 1]->base : -HUGE_VAL)});
    const double column = findColumn(all);
    for (std::size_t first = 0, end; first < all.size(); first = end) {
      end = first + 1;
      if (!isIn(all[first], column)) continue;
      while (end < all.size() && all[end - 1].label->base - all[end].label->base < kFarthest) ++end;
      std::vector<FormLine> lines(all.begin() + static_cast<std::ptrdiff_t>(first),
                                  all.begin() + static_cast<std::ptrdiff_t>(end));
      while (!isIn(lines.back(), column)) lines.pop_back();
      const auto said = std::ranges::count_if(lines, [](const FormLine& line) { return line.again != nullptr; });
      for (FormLine& line : lines)
        if (!isIn(line, column)) line.again = nullptr;
      const auto before = std::ranges::count_if(lines, [](const FormLine& line) { return line.again != nullptr; });
      if (before >= kLeast && 2 * said >= std::ssize(lines)) forms.push_back(std::move(lines));
    }
    return forms;
  }

  const std::vector<const VNKWord*>& words() const { return words_; }

 private:
  static constexpr double kFarthest = 90;      // points from one line of a form to the next
  static constexpr std::ptrdiff_t kLeast = 3;  // lines

  static double middleOf(const FormLine& line) { return (line.again->left + line.again->right) / 2; }
  static bool isIn(const FormLine& line, double column) {
    return line.again && std::fabs(middleOf(line) - column) < 2 * kVNKSameWall;
  }
  // In which most numbers stand.
  static double findColumn(const std::vector<FormLine>& lines) {
    double column = 0;
    std::ptrdiff_t most = 0;
    for (const FormLine& each : lines) {
      if (!each.again) continue;
      const double middle = middleOf(each);
      const auto count = std::ranges::count_if(lines, [middle](const FormLine& line) { return isIn(line, middle); });
      if (count > most) most = count, column = middle;
    }
    return column;
  }

  // Words with nothing before them on their line that are numbers, and titles that begin left of these.
  std::vector<const VNKWord*> findLabels() const {
    std::vector<const VNKWord*> firsts;
    for (std::size_t i = 0; i < words_.size(); ++i) {
      const VNKWord& word = *words_[i];
      const auto isLevel = [&](std::size_t k) { return std::fabs(words_[k]->base - word.base) < word.size / 2; };
      bool first = true;
      for (std::size_t k = i; first && k-- > 0 && isLevel(k);) first = words_[k]->left > word.left;
      for (std::size_t k = i + 1; first && k < words_.size() && isLevel(k); ++k) first = words_[k]->left > word.left;
      if (first) firsts.push_back(&word);
    }
    double right = 0;  // of the widest number in their column
    std::vector<double> lefts;
    for (const VNKWord* word : firsts)
      if (!numberOf(vnkWordText(page_, *word)).empty()) lefts.push_back(word->left);
    if (lefts.empty()) return {};
    std::ranges::sort(lefts);
    const double usual = lefts[lefts.size() / 2];
    constexpr double kColumn = 12;  // points that numbers may begin apart
    for (const VNKWord* word : firsts)
      if (!numberOf(vnkWordText(page_, *word)).empty() && std::fabs(word->left - usual) < kColumn)
        right = std::max(right, word->right);
    std::erase_if(firsts, [right](const VNKWord* word) { return word->left > right; });
    return firsts;
  }
  // The same number far behind it, above the next line.
  const VNKWord* findAgain(const VNKWord& label, double next) const {
    constexpr double kFar = 12;  // ems
    const istrview number = numberOf(vnkWordText(page_, label));
    const VNKWord* found = nullptr;
    for (const VNKWord* word : words_)
      if (!number.empty() && word->base < label.base + label.size / 2 && word->base > next + label.size / 2 &&
          word->left > label.right + kFar * label.size && numberOf(vnkWordText(page_, *word)) == number &&
          (!found || word->left > found->left))
        found = word;
    return found;
  }

  const VNKPage& page_;
  std::vector<const VNKWord*> words_;
};

// The edges of the boxes behind the numbers, and how far up these go.
struct Boxes {
  std::vector<double> edges = {};
  double top = -HUGE_VAL;
};
Boxes findBoxes(const VNKPage& page, const std::vector<FormLine>& lines, double from) {
  constexpr double kNear = 60;  // points from the numbers to their boxes
  Boxes boxes;
  for (const VNKGrid& grid : page.grids) {
    const bool beside = grid.turn == page.mainTurn && grid.box.top > lines.back().label->base &&
                        grid.box.bottom < lines.front().label->base && grid.box.right > from &&
                        grid.box.left < from + kNear;
    if (!beside) continue;
    boxes.top = std::max(boxes.top, grid.box.top);
    for (const double edge : grid.columns)
      if (edge > from && std::ranges::none_of(boxes.edges, [edge](double x) { return vnkIsSameWall(x, edge); }))
        boxes.edges.push_back(edge);
  }
  std::ranges::sort(boxes.edges);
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

// A line of a form may be a table, which stays one: its rows down to the next line, if three columns have names there.
VNKGrid cutRows(const VNKPage& page, const std::vector<const VNKWord*>& words, const VNKGrid& table, double top,
                double bottom, double number) {
  constexpr std::size_t kNames = 3;
  constexpr int kLetters = 3;
  const auto below = std::ranges::find_if(table.rows, [top](double y) { return y < top - kVNKSameWall; });
  if (below == table.rows.begin() || below == table.rows.end()) return {};
  const auto begin = below - 1;  // names of several lines may begin above that of the form
  const auto end = std::find_if(begin, table.rows.end(), [bottom](double y) { return y < bottom - kVNKSameWall; });
  VNKGrid cut;
  if (end - begin < 3) return cut;
  const auto first = static_cast<int>(begin - table.rows.begin()),
             last = static_cast<int>(end - table.rows.begin()) - 1;
  std::set<int> named;
  for (const VNKWord* word : words) {
    const Point middle = vnkWordGetMiddle(*word);
    const int at = middle.x < number ? vnkGridFindCell(table, middle) : -1;
    if (at < 0 || table.cells[static_cast<std::size_t>(at)].row != first) continue;
    const istrview text = vnkWordText(page, *word);
    if (std::ranges::count_if(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); }) >= kLetters) named.insert(at);
  }
  if (named.size() < kNames) return cut;
  cut = table;
  cut.rows.assign(begin, end);
  cut.box.top = cut.rows.front();
  cut.box.bottom = cut.rows.back();
  std::erase_if(cut.cells, [&](const VNKGridCell& cell) { return cell.row < first || cell.row >= last; });
  for (VNKGridCell& cell : cut.cells) {
    cell.row -= first;
    cell.rowSpan = std::min(cell.rowSpan, last - first - cell.row);
  }
  vnkGridFinish(cut);
  return cut;
}

// `ceiling`: where the table above it ends.
VNKGrid gridOf(const VNKPage& page, const std::vector<const VNKWord*>& words, const std::vector<FormLine>& lines,
               double ceiling) {
  VNKGrid grid;
  grid.turn = page.mainTurn;
  double left = HUGE_VAL, number = HUGE_VAL, behind = 0;
  for (const FormLine& line : lines) {
    left = std::min(left, line.label->left);
    if (line.again) number = std::min(number, line.again->left), behind = std::max(behind, line.again->right);
  }
  Boxes boxes = findBoxes(page, lines, behind - 1);
  boxes.top = std::min(boxes.top, ceiling);
  for (const VNKWord* word : words)
    if (word->base > topOf(lines.front()) && word->left < number)
      boxes.top = std::min(boxes.top, word->base - kVNKSameWall);
  if (boxes.edges.size() < 2) return grid;
  grid.columns = {left - 1, number - kVNKSameWall};
  grid.columns.insert(grid.columns.end(), boxes.edges.begin(), boxes.edges.end());
  for (const FormLine& line : lines) grid.rows.push_back(topOf(line));
  // Names of the boxes stand above the first line.
  const auto isName = [&](const VNKWord* word) {
    const Point middle = vnkWordGetMiddle(*word);
    return middle.y > grid.rows.front() && middle.y < boxes.top && middle.x > boxes.edges.front() &&
           middle.x < boxes.edges.back();
  };
  if (std::ranges::any_of(words, isName)) grid.rows.insert(grid.rows.begin(), boxes.top);
  const VNKWord& last = *lines.back().again;
  grid.rows.push_back(last.base - last.size / 2);
  grid.box = {grid.rows.front(), grid.columns.front(), grid.rows.back(), grid.columns.back()};
  for (int row = 0; row + 1 < static_cast<int>(grid.rows.size()); ++row) {
    const std::vector<VNKPiece> pieces = findPieces(page, words, grid, static_cast<std::size_t>(row));
    const auto crosses = [&](int column) {
      const double edge = grid.columns[static_cast<std::size_t>(column)];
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

}  // namespace

void vnkPageFindFormLines(const VNKPage& page, std::vector<VNKTableArea>& tables) {
  if (page.turns.empty() || page.words.empty()) return;
  const LineFinder finder(page);
  const DKMatrix shown = dkMatrixConcat(page.turns[page.mainTurn], dkPageGetMatrix(page.page));
  const auto areaOf = [&shown](VNKGrid grid) {
    const Rect box = dkRectTransform(grid.box, shown);
    return VNKTableArea{box, VNKTableArea::Aligned, nullptr, std::move(grid)};
  };
  for (const std::vector<FormLine>& lines : finder.Run()) {
    std::vector<VNKTableArea> found;
    std::vector<FormLine> part;
    double ceiling = HUGE_VAL;
    const auto endPart = [&] {
      while (!part.empty() && !part.back().again) part.pop_back();
      if (VNKGrid grid = part.empty() ? VNKGrid() : gridOf(page, finder.words(), part, ceiling); !grid.cells.empty())
        found.push_back(areaOf(std::move(grid)));
      part.clear();
    };
    for (std::size_t i = 0; i < lines.size(); ++i) {
      VNKGrid inner;
      for (const VNKTableArea& table : tables)
        if (i + 1 < lines.size() && inner.cells.empty() && !table.annot && table.grid.turn == page.mainTurn)
          inner =
              cutRows(page, finder.words(), table.grid, topOf(lines[i]), topOf(lines[i + 1]), lines.back().again->left);
      if (inner.cells.empty()) {
        part.push_back(lines[i]);
        continue;
      }
      endPart();
      ceiling = inner.box.bottom;
      found.push_back(areaOf(std::move(inner)));
    }
    endPart();
    const auto overlaps = [&found](const VNKTableArea& table) {
      return std::ranges::any_of(found, [&](const VNKTableArea& each) { return rectOverlap(table.box, each.box); });
    };
    if (std::ranges::any_of(tables, [&](const VNKTableArea& table) { return table.annot && overlaps(table); }))
      continue;
    std::erase_if(tables, overlaps);
    std::ranges::move(found, std::back_inserter(tables));
  }
  std::ranges::stable_sort(tables, std::greater(), [](const VNKTableArea& area) { return area.box.top; });
}
