#include "corvan2/page/tables/boxcells.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

constexpr std::size_t kLeastFigures = 3;  // that end below each other in a column

// Whether what begins there stands behind a word that most lines begin with, such as "Go to" and "Go back". Figures and
// signs are as wide as each other anyway.
bool isBehindSameWord(const std::vector<VNKBand>& bands, double to) {
  constexpr double kWidestBlank = 0.7;  // ems; a typewriter has such ones
  constexpr std::size_t kLeast = 3;     // lines
  std::vector<double> words;
  for (const VNKBand& band : bands) {
    for (std::size_t i = 1; i < band.pieces.size(); ++i) {
      const VNKPiece &before = band.pieces[i - 1], &behind = band.pieces[i];
      if (before.base != behind.base || !vnkIsSamePlace(behind.left, to)) continue;
      const double width = before.right - before.left;
      if (before.number || width < before.size || behind.left - before.right > kWidestBlank * before.size) return false;
      words.push_back(width);
    }
  }
  const auto isRepeated = [&](double word) {
    return std::ranges::count_if(words, [word](double other) { return vnkIsExactly(other, word); }) > 1;
  };
  return words.size() >= kLeast && 3 * std::ranges::count_if(words, isRepeated) > 2 * std::ssize(words);
}

// Hardly any text has such a column, and to look for white as narrow as blanks takes time.
bool haveFigureColumn(const VNKPage& page, const std::vector<const VNKWord*>& words) {
  std::vector<double> ends;
  for (const VNKWord* word : words)
    if (vnkIsNumber(vnkWordText(page, *word))) ends.push_back(word->right);
  std::ranges::sort(ends);
  for (std::size_t i = kLeastFigures - 1; i < ends.size(); ++i)
    if (ends[i] - ends[i + 1 - kLeastFigures] < 2 * kVNKSamePlace) return true;
  return false;
}

// Spreadsheets set figures at the right of their columns and headings at the left, so that a figure ends right before
// the next heading, or the next text. "EUR" and signs stand behind figures, too, but are as wide as each other, and
// have no name of their own. "m" and "kg" are a column only where it has one, and all figures have one of these.
bool endsFigures(const std::vector<VNKBand>& bands, double from, double to) {
  std::size_t ends = 0;
  bool heading = false, figures = false;  // in the first line
  bool units = false;
  std::vector<double> texts;  // their widths
  for (const VNKBand& band : bands) {
    for (const VNKPiece& piece : band.pieces) {
      const bool figure = piece.number && vnkIsSamePlace(piece.right, from);
      ends += figure;
      figures |= figure && &band == &bands.front();
      if (!vnkIsSamePlace(piece.left, to)) continue;
      if (piece.number) return false;
      units |= piece.right - piece.left < piece.size;
      texts.push_back(piece.right - piece.left);
      heading |= &band == &bands.front();
    }
  }
  if (ends < kLeastFigures || texts.empty() || (units && (!heading || figures || texts.size() <= ends))) return false;
  const auto alike = std::ranges::count_if(texts, [&](double width) { return vnkIsExactly(width, texts.front()); });
  return texts.size() < kLeastFigures ? heading && !figures : 2 * alike < std::ssize(texts);
}

// Spreadsheets draw each cell by itself, also where a figure at the right of its column touches the next text. Between
// the words of a text they draw blanks, which other programs may leave out.
bool areFiguresApart(const std::vector<VNKBand>& bands, double from, double to) {
  std::size_t figures = 0;
  constexpr double kUnit = 2.5;  // ems; "kg" and "EUR" belong to their figure
  std::set<long> others;         // where other texts begin so near to each other
  for (const VNKBand& band : bands) {
    for (std::size_t i = 1; i < band.pieces.size(); ++i) {
      const VNKPiece &before = band.pieces[i - 1], &behind = band.pieces[i];
      const double white = behind.left - before.right;
      if (before.base != behind.base || white < 0 || white > kCellBlank * behind.size) continue;
      if (before.right > from + kVNKSamePlace || behind.left < to - kVNKSamePlace) {
        if (behind.apart) others.insert(std::lround(behind.left));
        continue;
      }
      if (!behind.number && behind.right - behind.left < kUnit * behind.size) return false;
      const bool figure = before.number && vnkIsSamePlace(before.right, from);
      if (!behind.apart || !vnkIsSamePlace(behind.left, to) || (!figure && figures > 0)) return false;
      figures += figure;  // names of columns may stand above them
    }
  }
  return figures >= kLeastFigures && others.size() < figures;
}

// The last lines of a table that have nothing at its left: sums, whose labels run over columns. Behind the last line
// when there are too many.
std::size_t findSums(const std::vector<VNKBand>& bands) {
  constexpr double kIn = 3;           // ems
  constexpr std::size_t kFewest = 3;  // other lines
  const auto leftOf = [](const VNKBand& band) { return std::ranges::min(band.pieces, {}, &VNKPiece::left).left; };
  double left = HUGE_VAL;
  for (const VNKBand& band : bands) left = std::min(left, leftOf(band));
  std::size_t first = bands.size();
  while (first > 0 && leftOf(bands[first - 1]) > left + kIn * bands[first - 1].pieces.front().size) --first;
  return first >= kFewest && 2 * first > bands.size() ? first : bands.size();
}

// Places that white keeps free from top to bottom, but for few lines: headings run over several columns. White that
// isn't `wide` is no more than a blank, and parts columns only behind figures.
std::vector<VNKColumnEdge> findColumnEdges(const std::vector<VNKBand>& bands, double blank, bool wide) {
  constexpr std::size_t kOneIn = 12;
  std::vector<std::pair<double, int>> steps;
  std::size_t lines = 0;
  const std::size_t sums = findSums(bands);
  for (const VNKBand& band : bands) {
    if (band.pieces.front().rule) continue;
    std::vector<std::pair<double, double>> covered;  // a band counts once
    for (const VNKPiece& piece : band.pieces) covered.emplace_back(piece.left, piece.right);
    std::ranges::sort(covered);
    if (lines >= sums) covered.erase(covered.begin());
    double end = -HUGE_VAL;
    for (const auto& [left, right] : covered) {
      if (right <= end) continue;
      steps.emplace_back(std::max(left, end), 1);
      steps.emplace_back(right, -1);
      end = right;
    }
    ++lines;
  }
  std::ranges::sort(steps);
  const int most = static_cast<int>(std::max(lines / kOneIn, lines > 3 ? std::size_t{1} : std::size_t{0}));
  struct Gap {
    double from, to;
    int count;
    double begin;  // of most lines behind it
  };
  std::vector<Gap> gaps;
  int count = 0;
  bool ended = false;  // a text: white below the first name, left of all else, parts nothing
  for (std::size_t i = 0; i < steps.size(); ++i) {
    count += steps[i].second;
    ended |= steps[i].second < 0;
    if (i + 1 == steps.size()) continue;
    if (count > most) {
      for (std::size_t gap = gaps.size(); gap-- > 0 && gaps[gap].begin == HUGE_VAL;) gaps[gap].begin = steps[i].first;
      continue;
    }
    constexpr double kNarrowest = 1.5;  // points
    const double from = steps[i].first, to = steps[i + 1].first;
    const bool isNarrow = !wide && to - from > kNarrowest && to - from <= blank;
    const bool figures = isNarrow && (endsFigures(bands, from, to) || areFiguresApart(bands, from, to));
    const bool parts = wide ? to - from > blank : figures;
    if (parts && ended && !isBehindSameWord(bands, to)) gaps.push_back({from, to, count, figures ? to : HUGE_VAL});
  }
  std::vector<VNKColumnEdge> edges;
  for (std::size_t i = 0; i < gaps.size(); ++i) {
    const Gap& gap = gaps[i];
    // White beside a heading that runs over the gap belongs to the same gap.
    const auto isBetter = [&](const Gap& other) {
      return other.count < gap.count && other.from < gap.to + 2 * blank && other.to > gap.from - 2 * blank;
    };
    constexpr double kBefore = 2;  // points; white belongs to the text before it
    if (gap.count == 0 || std::ranges::none_of(gaps, isBetter))
      edges.push_back(
          {std::max(gap.to - kBefore, (gap.from + gap.to) / 2), gap.begin == HUGE_VAL ? gap.to : gap.begin});
  }
  return edges;
}

class CellMaker {
 public:
  CellMaker(std::vector<VNKBand> bands, std::vector<VNKColumnEdge> edges, const VNKWalls& walls, const Rect& box,
            double size)
      : bands_(std::move(bands)), walls_(walls), box_(box), size_(size), edges_(std::move(edges)) {}

  bool Run(VNKGrid& grid) {
    if (bands_.empty()) return false;
    for (const VNKWall& wall : walls_.upright)
      if (wall.from < bands_.back().top && wall.to > bands_.front().bottom) addEdge(wall.at);
    dropEmpty();
    joinHeadings();
    findRows();
    grid.box = box_;
    for (const VNKColumnEdge& edge : edges_) grid.columns.push_back(edge.at);
    grid.columns.insert(grid.columns.begin(), box_.left);
    grid.columns.push_back(box_.right);
    grid.rows = {box_.top};
    for (std::size_t row = 1; row < rows_.size(); ++row) {
      const VNKBand &above = bands_[rows_[row] - 1], &below = bands_[rows_[row]];
      const VNKWall* wall = findWallBetween(above, below);
      grid.rows.push_back(wall ? wall->at : (above.bottom + below.top) / 2);
    }
    grid.rows.push_back(box_.bottom);
    shareWhite(grid);
    for (std::size_t row = 0; row < rows_.size(); ++row) addCells(grid, row);
    vnkGridFinish(grid);
    return true;
  }

 private:
  void addEdge(double at) {
    const auto near = [&](const VNKColumnEdge& edge) { return std::fabs(edge.at - at) < size_; };
    if (at < box_.left + size_ || at > box_.right - size_ || std::ranges::any_of(edges_, near)) return;
    edges_.insert(std::ranges::upper_bound(edges_, at, {}, &VNKColumnEdge::at), {at, at});
  }
  // Columns without any text, as between double lines, or with nothing but a name that begins left of its figures.
  void dropEmpty() {
    std::vector<std::size_t> counts(edges_.size() + 1);
    const auto isOver = [this](const VNKPiece& name) { return name.words == 1 && crosses(name); };
    for (const VNKBand& band : bands_)
      for (const VNKPiece& piece : band.pieces) counts[columnOf(piece)] += &band != &bands_.front() || !isOver(piece);
    for (std::size_t i = edges_.size(); i-- > 0;) {
      if (counts[i + 1] > 0 && counts[i] > 0) continue;
      edges_.erase(edges_.begin() + static_cast<std::ptrdiff_t>(i));
      counts[i] += counts[i + 1];
    }
  }
  // Names at the left of their column, and figures below them at the right, with white between the two.
  void joinHeadings() {
    const auto hasFigures = [](const VNKBand& band) { return std::ranges::any_of(band.pieces, &VNKPiece::number); };
    const auto first = std::ranges::find_if(bands_, hasFigures);
    const std::ptrdiff_t names = first == bands_.end() ? 0 : first - bands_.begin();
    struct Texts {
      bool heads = false, others = false;   // in the first line, and below it
      bool figures = false, words = false;  // but for titles, which run over several columns
    };
    std::vector<Texts> columns(edges_.size() + 1);
    std::vector<char> beside(columns.size());  // whether a line has texts in this column and the next one
    for (const VNKBand& band : bands_) {
      std::vector<char> filled(columns.size());
      for (const VNKPiece& piece : band.pieces) {
        const std::size_t column = columnOf(piece);
        (&band == &bands_.front() ? columns[column].heads : columns[column].others) = true;
        if (&band - bands_.data() + 1 < names && crosses(piece)) continue;
        (piece.number ? columns[column].figures : columns[column].words) = true;
        filled[column] = 1;
      }
      for (std::size_t i = 0; i < edges_.size(); ++i) beside[i] |= filled[i] && filled[i + 1];
    }
    for (std::size_t i = edges_.size(); i-- > 0;) {
      if (beside[i] || columns[i].figures || columns[i + 1].words || edges_[i].at == edges_[i].begin) continue;
      edges_.erase(edges_.begin() + static_cast<std::ptrdiff_t>(i));
      columns.erase(columns.begin() + static_cast<std::ptrdiff_t>(i + 1));
      columns[i].others = columns[i].figures = true;
    }
    // One in the middle of its column, and short texts below it at the left.
    for (std::size_t i = 0; i + 1 < columns.size(); ++i) {
      if (columns[i].heads || !columns[i + 1].heads || columns[i + 1].others) continue;
      edges_.erase(edges_.begin() + static_cast<std::ptrdiff_t>(i));
      columns.erase(columns.begin() + static_cast<std::ptrdiff_t>(i));
      columns[i].others = true;
    }
  }
  std::size_t columnOf(const VNKPiece& piece) const {
    return static_cast<std::size_t>(
        std::ranges::upper_bound(edges_, (piece.left + piece.right) / 2, {}, &VNKColumnEdge::at) - edges_.begin());
  }
  const VNKWall* findWallBetween(const VNKBand& above, const VNKBand& below) const {
    const auto wall = std::ranges::find_if(walls_.across, [&](const VNKWall& each) {
      return each.at < above.bottom + 1 && each.at > below.top - 1 &&
             std::min(each.to, box_.right) - std::max(each.from, box_.left) > box_.width() / 2;
    });
    return wall == walls_.across.end() ? nullptr : &*wall;
  }
  bool isWallBetween(const VNKBand& above, const VNKBand& below) const { return findWallBetween(above, below); }

  // The lowest text of each column.
  std::vector<const VNKPiece*> columnsOf(const VNKBand& band, bool first) const {
    std::vector<const VNKPiece*> columns(edges_.size() + 1);
    for (const VNKPiece& piece : band.pieces) {
      const VNKPiece*& known = columns[columnOf(piece)];
      if (!known || (first ? piece.base > known->base || (piece.base == known->base && piece.left < known->left)
                           : piece.base < known->base || (piece.base == known->base && piece.right > known->right)))
        known = &piece;
    }
    return columns;
  }

  // A row begins at a line, and where more white runs across all columns than between the lines of a cell. A cell goes
  // on where its line had no room for the next word.
  void findRows() {
    constexpr std::size_t kLeastWalls = 3, kMostLines = 4;  // the second: between two of them; else they part groups
    std::size_t walls = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) walls += isWallBetween(bands_[i - 1], bands_[i]);
    const bool ruled = walls >= kLeastWalls && kMostLines * walls >= bands_.size();
    const std::vector<std::size_t> strips = ruled ? findStrips() : std::vector<std::size_t>();
    std::vector<double> limits(edges_.size() + 1, -HUGE_VAL);  // where the lines of each column end
    for (const VNKBand& band : bands_)
      for (const VNKPiece& piece : band.pieces)
        if (!crosses(piece)) limits[columnOf(piece)] = std::max(limits[columnOf(piece)], piece.right);
    const double notes = findNotes(), lines = findWhite(limits);
    const bool apart = areApart(lines, limits), byWhite = apart && whiteTells(lines, limits),
               titles = !ruled && notes == HUGE_VAL && hasTitles(limits);
    const std::vector<char> headings = findHeadings();
    rows_ = {0};
    std::vector<char> filled = isFilled(0);
    for (std::size_t i = 1; i < (strips.empty() ? bands_.size() : strips.front()); ++i) {
      const std::vector<char> own = isFilled(i);
      if (const std::size_t last = findFoot(i, limits); last > i) {
        rows_.push_back(i);
        filled = isFilled(i = last);
        continue;
      }
      bool more = false, fewer = false;
      for (std::size_t column = 0; column < own.size(); ++column) {
        more |= own[column] && !filled[column];
        fewer |= !own[column] && filled[column];
      }
      const bool rule =
          bands_[i - 1].pieces.front().rule || bands_[i].pieces.front().rule || headings[i - 1] != headings[i];
      const bool noted = notes < HUGE_VAL && hasFigure(rows_.back());
      const bool goesOn = !rule && !isWallBetween(bands_[i - 1], bands_[i]) && !more && !(titles && mayBeTitle(i)) &&
                          whiteAbove(i) < (noted ? notes : lines) + kMore * size_ &&
                          (noted ? bands_[i].pieces.size() == 1
                                 : byWhite || (wraps(i, limits, apart) && (fewer || apart)) || (ruled && fewer));
      if (goesOn || areOneText(bands_[i - 1], bands_[i])) continue;
      rows_.push_back(i);
      filled = own;
    }
    rows_.insert(rows_.end(), strips.begin(), strips.end());
  }
  // Where one line of each strip between two walls begins with a text, such as the number of an item, each strip is a
  // row, whatever stands above and below that line. The first one may have the head, too, and isn't among them.
  std::vector<std::size_t> findStrips() const {
    std::vector<std::size_t> strips;
    std::size_t begun = 1;  // lines with a text in the first column, since the last wall
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (isWallBetween(bands_[i - 1], bands_[i])) {
        if (begun != 1) return {};
        strips.push_back(i);
        begun = 0;
      }
      begun += !strips.empty() && isFilled(i)[0];
    }
    return begun == 1 ? strips : std::vector<std::size_t>();
  }
  // Spreadsheets set short texts beside the last line of a longer one. Where a row begins with such a line: its last
  // one. `limits`: where the lines of each column end.
  std::size_t findFoot(std::size_t first, const std::vector<double>& limits) const {
    constexpr double kSame = 0.3, kMoreAbove = 0.5;  // points
    std::size_t last = first;
    while (last + 1 < bands_.size() && !isFilled(last)[0] && goesOnBelow(last, limits) &&
           std::fabs(whiteAbove(last + 1) - whiteAbove(first + 1)) < kSame)
      ++last;
    return last > first && isFilled(last)[0] && whiteAbove(first) > whiteAbove(last) + kMoreAbove ? last : first;
  }
  // Whether all texts of a line had no room for the next word.
  bool goesOnBelow(std::size_t band, const std::vector<double>& limits) const {
    const std::vector<const VNKPiece*> above = columnsOf(bands_[band], false),
                                       below = columnsOf(bands_[band + 1], true);
    for (std::size_t column = 0; column < above.size(); ++column)
      if (above[column] && (!below[column] || above[column]->number || below[column]->number ||
                            above[column]->right + size_ / 4 + below[column]->firstWord < limits[column] + 1))
        return false;
    return !isWallBetween(bands_[band], bands_[band + 1]);
  }
  static bool areOneText(const VNKBand& above, const VNKBand& below) {
    return std::ranges::any_of(above.pieces, [&](const VNKPiece& piece) {
      return piece.frame && std::ranges::find(below.pieces, piece.frame, &VNKPiece::frame) != below.pieces.end();
    });
  }
  double whiteAbove(std::size_t band) const { return bands_[band - 1].bottom - bands_[band].top; }
  // As the rows of a list do, never the lines of a cell.
  static bool saySame(const VNKPiece& above, const VNKPiece& below) {
    constexpr int kMost = 3;  // words
    return above.words <= kMost && above.words == below.words && vnkIsExactly(above.left, below.left) &&
           vnkIsExactly(above.right, below.right) && vnkIsExactly(above.firstWord, below.firstWord);
  }
  // Whether all that stands there goes on from the line above. `words`: single words may have been too long, too.
  bool wraps(std::size_t band, const std::vector<double>& limits, bool words) const {
    constexpr double kMostWhite = 1.6;  // ems between the lines of a cell
    if (whiteAbove(band) > kMostWhite * size_) return false;
    const std::vector<const VNKPiece*> above = columnsOf(bands_[band - 1], false),
                                       below = columnsOf(bands_[band], true);
    for (std::size_t column = 0; column < above.size(); ++column) {
      if (!below[column]) continue;
      if (!above[column] || above[column]->leads() || below[column]->number || (above[column]->words < 2 && !words) ||
          saySame(*above[column], *below[column]) || !vnkIsSameSize(above[column]->size, below[column]->size) ||
          (crosses(*below[column]) && !crosses(*above[column])) ||  // a title between rows
          above[column]->right + size_ / 4 + below[column]->firstWord < limits[column] + 1)
        return false;
    }
    return true;
  }
  // A bold line by itself in the first column names what follows, where few rows begin so.
  std::vector<char> findHeadings() const {
    const auto isBold = [](const VNKBand& band) { return band.pieces.front().bold; };
    const auto isRow = [](const VNKBand& band) { return band.pieces.size() > 1; };
    const auto isBoldRow = [&](const VNKBand& band) { return isRow(band) && isBold(band); };
    std::vector<char> headings(bands_.size());
    if (3 * std::ranges::count_if(bands_, isBoldRow) >= std::ranges::count_if(bands_, isRow)) return headings;
    for (std::size_t i = 1; i < bands_.size(); ++i)
      headings[i] = !isRow(bands_[i]) && isBold(bands_[i]) && isFilled(i)[0] &&
                    (headings[i - 1] || (!isBold(bands_[i - 1]) && !bands_[i].pieces.front().lower));
    return headings;
  }
  bool mayBeTitle(std::size_t band) const {
    return bands_[band].pieces.size() == 1 && bands_[band - 1].pieces.size() > 1 && !bands_[band].pieces.front().lower;
  }
  // Whether most lines by themselves had room above them: they name groups of rows, and the others do so, too.
  bool hasTitles(const std::vector<double>& limits) const {
    constexpr std::size_t kLeast = 2;
    std::size_t all = 0, wrapped = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (!mayBeTitle(i)) continue;
      ++all;
      wrapped += wraps(i, limits, true);
    }
    return all - wrapped >= kLeast && 2 * wrapped < all;
  }
  // The white above notes, if rows have some: these have one text in the letters of their row and no figures. They are
  // nearer to it than the next row is to them, or each row has some.
  double findNotes() const {
    const auto isAlone = [this](std::size_t band) { return bands_[band].pieces.size() == 1; };
    double rows = HUGE_VAL, notes = -HUGE_VAL;
    std::size_t noted = 0, others = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (isAlone(i) || !hasFigure(i)) continue;
      rows = std::min(rows, whiteAbove(i));
      ++(i + 1 < bands_.size() && isAlone(i + 1) ? noted : others);
    }
    const bool all = noted > 2 * others && isAlone(bands_.size() - 1);  // else they may be the titles of rows
    std::size_t count = 0;                                              // of rows with notes
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      const VNKPiece &text = bands_[i].pieces.front(), &above = bands_[i - 1].pieces.front();
      if (!isAlone(i) || whiteAbove(i) > rows + (all ? kMore : -kMore) * size_ || !vnkIsSameSize(text.size, above.size))
        continue;
      if (text.number && !vnkIsNear(text.left, above.left)) return HUGE_VAL;
      notes = std::max(notes, whiteAbove(i));
      count += !isAlone(i - 1) && hasFigure(i - 1);
    }
    return count > 1 && 2 * noted >= others ? notes : HUGE_VAL;
  }
  bool hasFigure(std::size_t band) const { return std::ranges::any_of(bands_[band].pieces, &VNKPiece::number); }
  // Between the lines of a cell.
  double findWhite(const std::vector<double>& limits) const {
    double least = HUGE_VAL;
    for (std::size_t i = 1; i < bands_.size(); ++i)
      if (!isWallBetween(bands_[i - 1], bands_[i]) && wraps(i, limits, true)) least = std::min(least, whiteAbove(i));
    return least;
  }
  // Whether most of what stands nearer to each other is the same text: else these are groups of rows.
  bool whiteTells(double lines, const std::vector<double>& limits) const {
    std::size_t near = 0, wrapped = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (whiteAbove(i) > lines + kMore * size_) continue;
      ++near;
      wrapped += wraps(i, limits, true);
    }
    return 3 * wrapped > 2 * near;
  }
  // Whether rows stand farther apart than lines: few of them may do so where all other lines are full.
  bool areApart(double lines, const std::vector<double>& limits) const {
    constexpr std::ptrdiff_t kOneIn = 4, kOneInFull = 8;
    std::ptrdiff_t wide = 0, all = 0, full = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (isWallBetween(bands_[i - 1], bands_[i])) continue;
      ++all;
      if (whiteAbove(i) > lines + kMore * size_)
        ++wide;
      else
        full += wraps(i, limits, true);
    }
    return wide > 0 && (full == all - wide ? kOneInFull : kOneIn) * wide >= all;
  }
  std::vector<char> isFilled(std::size_t band) const {
    std::vector<char> filled(edges_.size() + 1);
    for (const VNKPiece& piece : bands_[band].pieces) filled[columnOf(piece)] = 1;
    return filled;
  }
  bool crosses(const VNKPiece& piece) const {
    return std::ranges::any_of(edges_, [&](const VNKColumnEdge& edge) { return crossesAt(piece, edge); });
  }
  // Sums may be bold, and wider than the other figures of their column, as its name may be.
  static bool crossesAt(const VNKPiece& piece, const VNKColumnEdge& edge) {
    const double over = piece.words == 1 ? std::max((piece.right - piece.left) / 4, 1.0) : 1;
    return piece.left < edge.at - over && piece.right > edge.begin + 1;
  }

  // White belongs to the text before it, unless what stands behind it is set right and grows to the left.
  void shareWhite(VNKGrid& grid) const {
    constexpr double kAfter = 2;  // points
    struct Column {
      double left = HUGE_VAL, right = -HUGE_VAL, mostLeft = -HUGE_VAL, leastRight = HUGE_VAL;
      std::size_t texts = 0, numbers = 0;
      bool isSetRight() const {
        const bool figures = numbers == texts && texts >= kLeastFigures;  // a sum may have more digits than these
        return right - leastRight < kVNKNear && (figures || mostLeft - left > kVNKNear);
      }
    };
    std::vector<Column> columns(edges_.size() + 1);
    for (const VNKBand& band : bands_) {
      for (const VNKPiece& piece : band.pieces) {
        if (crosses(piece)) continue;
        Column& column = columns[columnOf(piece)];
        column = {std::min(column.left, piece.left),
                  std::max(column.right, piece.end()),
                  std::max(column.mostLeft, piece.left),
                  std::min(column.leastRight, piece.end()),
                  column.texts + 1,
                  column.numbers + piece.number};
      }
    }
    for (std::size_t i = 0; i < edges_.size(); ++i) {
      const Column &before = columns[i], &behind = columns[i + 1];
      const bool wall = edges_[i].at == edges_[i].begin;
      if (wall || before.texts == 0 || !behind.isSetRight() || before.right + 2 * kAfter > behind.left) continue;
      grid.columns[i + 1] = before.isSetRight() ? before.right + kAfter : (before.right + behind.left) / 2;
    }
  }

  void addCells(VNKGrid& grid, std::size_t row) const {
    const auto first = bands_.begin() + static_cast<std::ptrdiff_t>(rows_[row]),
               end =
                   row + 1 < rows_.size() ? bands_.begin() + static_cast<std::ptrdiff_t>(rows_[row + 1]) : bands_.end(),
               sums = bands_.begin() + static_cast<std::ptrdiff_t>(findSums(bands_));
    // The names of sums stand below each other, though one may be longer.
    const bool sum = first >= sums && first->pieces.size() == 2;
    const auto crosses = [&](int column) {
      VNKColumnEdge edge = edges_[static_cast<std::size_t>(column) - 1];
      edge.at = std::min(edge.at, grid.columns[static_cast<std::size_t>(column)]);
      const auto isOver = [&edge](const VNKPiece& each) { return crossesAt(each, edge); };
      return std::any_of(sum ? sums : first, sum ? bands_.end() : end,
                         [&](const VNKBand& band) { return std::ranges::any_of(band.pieces, isOver); });
    };
    vnkGridCutCell({static_cast<int>(row), 0, 1, 1, {}}, static_cast<int>(edges_.size()) + 1, crosses, grid.cells);
  }

  static constexpr double kMore = 0.16;  // ems of white that tell rows from lines

  const std::vector<VNKBand> bands_;
  const VNKWalls& walls_;
  const Rect box_;
  const double size_;
  std::vector<VNKColumnEdge> edges_;  // between columns
  std::vector<std::size_t> rows_;     // the first band of each
};

}  // namespace

bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, double blank,
                     VNKGrid& grid) {
  const std::vector<const VNKWord*> words = vnkPageFindWordsIn(page, turn, box);
  Rect text;
  for (const VNKWord* word : words)
    text = rectAddRect(text, {word->base + static_cast<double>(word->ascent), word->left,
                              word->base + static_cast<double>(word->descent), word->right});
  if (words.empty()) return false;
  const double size = vnkGetUsualSize(words);
  rectGrow(text, 1, 1);
  grid = {};
  grid.turn = turn;
  std::vector<VNKColumnEdge> edges = findColumnEdges(vnkFindBands(page, words, blank), blank * size, true);
  if (haveFigureColumn(page, words)) {
    const std::vector<VNKBand> pieces = vnkFindBands(page, words, 0);
    const auto haveColumnBetween = [&pieces](const auto& begins) {  // of single digits
      const auto isBetween = [&begins](const VNKPiece& piece) {
        return piece.number && piece.left > begins.first - kVNKSamePlace && piece.right < begins.second;
      };
      const auto isRow = [&](const VNKBand& band) { return std::ranges::any_of(band.pieces, isBetween); };
      return std::ranges::count_if(pieces, isRow) >= std::ptrdiff_t{kLeastFigures};
    };
    for (const VNKColumnEdge& edge : findColumnEdges(pieces, blank * size, false))
      if (std::ranges::none_of(edges, [&](const VNKColumnEdge& other) {
            return std::fabs(other.begin - edge.begin) < size &&
                   !haveColumnBetween(std::minmax(other.begin, edge.begin));
          }))
        edges.push_back(edge);
    std::ranges::sort(edges, {}, &VNKColumnEdge::at);
  }
  return CellMaker(vnkFindBands(page, words, blank, edges), edges, walls, text, size).Run(grid);
}
