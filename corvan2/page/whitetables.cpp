/*
 * Finds tables on a page from where its words stand, with drawn lines as a help. Words are joined
 * into pieces, pieces that overlap in height into bands, and upright white that few bands cross
 * gives the column edges; CellMaker then groups the bands into rows and fills a grid. One entry
 * works in a box that it is given; the other looks for tables itself, first between drawn lines,
 * then without them, and tests what it finds. That order matters, as the second search leaves out
 * ground that the first has taken. Heights grow upwards, so a top is larger than its bottom.
 */
#include "corvan2/page/whitetables.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <map>
#include <span>
#include <utility>

#include "corvan2/page/vnkpage.h"
#include "global/icharencode.h"
#include "global/ichartype.h"

namespace {

constexpr double kBlank = 0.5;  // ems; narrower white parts nothing
constexpr double kWide = 0.6;   // likewise, where nobody says that there is a table
constexpr double kSame = 3;     // points between lines that are one

// Words on a baseline with blanks between them.
struct Piece {
  // Base, size and height are those of the leftmost word; words that join later change `right`,
  // `number` and `words` alone.
  double left, right, top, bottom, base, size;
  double firstWord;  // its width
  int words;
  bool number;  // digits and signs
};

// Pieces with no white above or below that runs over all of them.
struct Band {
  // findBands keeps these from top to bottom without overlap, so the bottom of one less the top of
  // the next is the white between them.
  double top, bottom;
  std::vector<Piece> pieces;
};

// At least one digit and no letter: "-3.5" and "(12)" pass, a lone "-" and "3a" do not.
bool isNumber(istrview text) {
  return std::ranges::any_of(text, [](ichar c) { return vnkIsDigit(char32_t{c}); }) &&
         std::ranges::none_of(text, [](ichar c) { return vnkIsAlpha(char32_t{c}); });
}

// Between two columns; `begin` is where the text of the second one begins.
struct Edge {
  // `at` decides in which column a piece lies, `begin` where pieces are split and whether one runs
  // over the edge. An edge made from a drawn line has the same value in both.
  double at, begin;
};

// Words that stand close to each other are one piece, but where the second one begins a column.
// "12" or "12."; -1 for anything else.
int readWhole(istrview word) {
  // One byte of any kind may follow the digits, so "12)" gives 12 as well, but "12.5" gives -1.
  // Empty text and numbers too large for an int give -1, too.
  const std::string text = istrtoUTF8(word);
  int value = -1;
  const auto end = std::from_chars(text.data(), text.data() + text.size(), value);
  return end.ec == std::errc() && end.ptr + 1 >= text.data() + text.size() ? value : -1;
}

// `blank` is in ems here, and with 0 only words that overlap are joined, so that nearly each word
// stays a piece of its own. The result runs line by line from the top, and from left to right
// within a line.
std::vector<Piece> findPieces(const VNKPage& page, std::span<const VNKWord* const> all, double blank,
                              std::span<const Edge> edges = {}) {
  // A word that begins within a point of a known column begin starts a new piece even when the
  // space before it is small, provided that the piece before it ends left of that begin.
  const auto isParted = [&](const Piece& last, const VNKWord& word) {
    constexpr double kSameBegin = 1;  // points
    return std::ranges::any_of(edges, [&](const Edge& edge) {
      return last.right < edge.begin && std::fabs(word.left - edge.begin) < kSameBegin;
    });
  };
  constexpr double kSameBase = 0.1, kHigh = 0.65, kDeep = 0.15;  // ems
  std::vector<const VNKWord*> words(all.begin(), all.end());
  std::ranges::stable_sort(words, std::greater(), &VNKWord::base);
  std::vector<Piece> pieces;
  // A line goes on while the next base is less than a tenth of the first word's size below the one
  // before: at size 10, bases 100 and 99.5 are one line, 100 and 98 are two. This needs the words
  // sorted by base.
  for (std::size_t first = 0, end; first < words.size(); first = end) {
    for (end = first + 1;
         end < words.size() && words[end - 1]->base - words[end]->base < kSameBase * words[first]->size;)
      ++end;
    // The joining below looks at the last piece alone, so the words of a line must come from left
    // to right.
    std::sort(words.begin() + static_cast<std::ptrdiff_t>(first), words.begin() + static_cast<std::ptrdiff_t>(end),
              [](const VNKWord* a, const VNKWord* b) { return a->left < b->left; });
    for (std::size_t i = first; i < end; ++i) {
      const VNKWord& word = *words[i];
      const bool number = isNumber(vnkWordText(page, word));
      Piece* last = i > first ? &pieces.back() : nullptr;
      // With sizes of 10 and a blank of 0.5, a space of 4 points joins the word and one of 5
      // begins a new piece. `last` is null at the start of a line, so pieces do not run on from
      // the line above.
      if (last && word.left - last->right < blank * std::max(word.size, last->size) && !isParted(*last, word)) {
        last->right = std::max(last->right, word.right);
        last->number &= number;
        ++last->words;
        continue;
      }
      pieces.push_back({word.left, word.right, word.base + kHigh * word.size, word.base - kDeep * word.size, word.base,
                        word.size, word.right - word.left, 1, number});
    }
  }
  return pieces;
}

// Taking the pieces by falling top makes one comparison enough: a piece that starts at or below
// the lowest bottom so far opens a new band. The stable sort keeps pieces of equal top in their
// order from left to right, on which partsColumns relies when it compares neighbours.
std::vector<Band> findBands(std::vector<Piece> pieces) {
  std::ranges::stable_sort(pieces, std::greater(), &Piece::top);
  std::vector<Band> bands;
  for (const Piece& piece : pieces) {
    if (bands.empty() || piece.top <= bands.back().bottom) bands.push_back({piece.top, piece.bottom, {}});
    bands.back().bottom = std::min(bands.back().bottom, piece.bottom);
    bands.back().pieces.push_back(piece);
  }
  return bands;
}

// Whether a strip that is no wider than a blank parts columns: then line after line begins behind it, or has more
// white.
bool partsColumns(const std::vector<Band>& bands, double from, double to, double blank) {
  // Here `blank` is in points. A pair of neighbours on one base counts as a line if the first ends
  // before the strip and the second begins at its right side or up to eight blanks behind it.
  constexpr double kSameBegin = 0.7;  // points
  constexpr std::size_t kLeast = 3;
  constexpr double kNear = 8;  // blanks
  std::size_t lines = 0, parted = 0, numbers = 0;
  bool first = false;  // a number begins there: others are shorter
  for (const Band& band : bands) {
    for (std::size_t i = 1; i < band.pieces.size(); ++i) {
      const Piece &before = band.pieces[i - 1], &behind = band.pieces[i];
      if (before.base != behind.base || before.right > from + kSameBegin || behind.left < to - kSameBegin ||
          behind.left > to + kNear * blank)
        continue;
      const bool begins = behind.left < to + kSameBegin, number = behind.number && behind.left - before.right > blank;
      ++lines;
      parted += begins;
      numbers += number && !begins;
      first |= begins && behind.number;
    }
  }
  // Numbers set flush right begin at different places. Once one of them fills the width up to the
  // strip, the shorter ones speak for the column as well.
  if (first) parted += numbers;
  // Three lines are needed, or two if a number begins at the strip, and three in four must agree:
  // of 8 lines, 6 are enough (24 >= 24) and 5 are not.
  return lines + first >= kLeast && 4 * parted >= 3 * lines;
}

// Places that white keeps free from top to bottom, but for few lines: headings run over several columns. `narrow`:
// those that are no wider than a blank.
std::vector<Edge> findColumnEdges(const std::vector<Band>& bands, double blank, bool narrow) {
  // Sweeps from left to right over the begins and ends of covered stretches and keeps count of how
  // many bands cover the current place. Stretches with a low count and a fitting width become
  // gaps, and gaps become edges. `blank` is in points.
  constexpr std::size_t kOneIn = 12;
  std::vector<std::pair<double, int>> steps;
  std::size_t lines = 0;
  for (const Band& band : bands) {
    std::vector<std::pair<double, double>> covered;  // a band counts once
    for (const Piece& piece : band.pieces) covered.emplace_back(piece.left, piece.right);
    std::ranges::sort(covered);
    double end = -HUGE_VAL;
    for (const auto& [left, right] : covered) {
      if (right <= end) continue;
      // Trimming the left side to `end` keeps overlapping pieces of one band from adding to the
      // count twice.
      steps.emplace_back(std::max(left, end), 1);
      steps.emplace_back(right, -1);
      end = right;
    }
    ++lines;
  }
  std::ranges::sort(steps);
  // How many bands may run over a gap: none for up to 3 bands, one for 4 to 23, two from 24 on.
  const int most = static_cast<int>(std::max(lines / kOneIn, lines > 3 ? std::size_t{1} : std::size_t{0}));
  struct Gap {
    double from, to;
    int count;
    double begin;  // of most lines behind it
  };
  std::vector<Gap> gaps;
  int count = 0;
  for (std::size_t i = 0; i < steps.size(); ++i) {
    count += steps[i].second;
    if (i + 1 == steps.size()) continue;
    if (count > most) {
      // The count has just risen above the limit, so the columns' text begins here. The gaps still
      // waiting for a begin are the last ones in the list, hence the walk backwards until one has
      // it.
      for (std::size_t gap = gaps.size(); gap-- > 0 && gaps[gap].begin == HUGE_VAL;) gaps[gap].begin = steps[i].first;
      continue;
    }
    constexpr double kNarrowest = 1.5;  // points
    const double from = steps[i].first, to = steps[i + 1].first;
    if (narrow ? to - from > kNarrowest && to - from <= blank && partsColumns(bands, from, to, blank)
               : to - from > blank)
      gaps.push_back({from, to, count, HUGE_VAL});
  }
  std::vector<Edge> edges;
  for (std::size_t i = 0; i < gaps.size(); ++i) {
    const Gap& gap = gaps[i];
    // White beside a heading that runs over the gap belongs to the same gap.
    const auto isBetter = [&](const Gap& other) {
      // A heading that ends within a gap splits it in two, one part with a higher count. The part
      // with the lower count wins if the two lie less than two blanks apart, so that one gap does
      // not give two edges.
      return other.count < gap.count && other.from < gap.to + 2 * blank && other.to > gap.from - 2 * blank;
    };
    constexpr double kBefore = 2;  // points; white belongs to the text before it
    // A gap from 100 to 110 puts the edge at 108, one from 100 to 102 at its middle, 101, because
    // 2 points before the end would be its very start. Without a known begin the right side of the
    // gap serves.
    if (gap.count == 0 || std::ranges::none_of(gaps, isBetter))
      edges.push_back(
          {std::max(gap.to - kBefore, (gap.from + gap.to) / 2), gap.begin == HUGE_VAL ? gap.to : gap.begin});
  }
  return edges;
}

class CellMaker {
 public:
  // `edges` must come sorted by `at`, since columnOf and addEdge search them by halves. `walls` is
  // kept by reference and must outlive the object.
  CellMaker(std::vector<Band> bands, std::vector<Edge> edges, const VNKWalls& walls, const Rect& box, double size)
      : bands_(std::move(bands)), walls_(walls), box_(box), size_(size), edges_(std::move(edges)) {}

  bool Run(VNKGrid& grid) {
    // Expects a grid without columns and cells, as it appends to them. The steps depend on each
    // other: columns must be final before findRows asks which of them are filled, and rows before
    // cells are made. The grid stays untouched if there are fewer than two bands, columns or rows.
    if (bands_.size() < 2) return false;
    // A drawn line parts columns only if it reaches from the first band down into the last one.
    for (const VNKWall& wall : walls_.upright)
      if (wall.from < bands_.back().top && wall.to > bands_.front().bottom) addEdge(wall.at);
    dropEmpty();
    if (edges_.empty()) return false;
    findRows();
    if (rows_.size() < 2) return false;
    grid.box = box_;
    for (const Edge& edge : edges_) grid.columns.push_back(edge.at);
    grid.columns.insert(grid.columns.begin(), box_.left);
    grid.columns.push_back(box_.right);
    grid.rows = {box_.top};
    // The border between two rows is the middle of the white between the last band of the one and
    // the first band of the other.
    for (std::size_t row = 1; row < rows_.size(); ++row)
      grid.rows.push_back((bands_[rows_[row] - 1].bottom + bands_[rows_[row]].top) / 2);
    grid.rows.push_back(box_.bottom);
    for (std::size_t row = 0; row < rows_.size(); ++row) addCells(grid, row);
    vnkGridFinish(grid);
    return true;
  }

 private:
  void addEdge(double at) {
    const auto near = [&](const Edge& edge) { return std::fabs(edge.at - at) < size_; };
    // Lines at the rim of the box frame it, and a line less than one size away from a known edge
    // marks the same border. Inserting at the upper bound keeps the edges sorted.
    if (at < box_.left + size_ || at > box_.right - size_ || std::ranges::any_of(edges_, near)) return;
    edges_.insert(std::ranges::upper_bound(edges_, at, {}, &Edge::at), {at, at});
  }
  // Columns without any text, as between double lines.
  void dropEmpty() {
    std::vector<std::size_t> counts(edges_.size() + 1);
    for (const Band& band : bands_)
      for (const Piece& piece : band.pieces) ++counts[columnOf(piece)];
    // An edge goes when either side of it is empty, and the counts of both sides merge. With
    // counts 3, 0, 4 the second edge goes, giving 3, 4, and the first one stays. Going from right
    // to left keeps the indexes still to come valid.
    for (std::size_t i = edges_.size(); i-- > 0;) {
      if (counts[i + 1] > 0 && counts[i] > 0) continue;
      edges_.erase(edges_.begin() + static_cast<std::ptrdiff_t>(i));
      counts[i] += counts[i + 1];
    }
  }
  std::size_t columnOf(const Piece& piece) const {
    // The middle of a piece decides, so one that runs over several columns counts for a single
    // one. A middle right on an edge belongs to the column behind it.
    return static_cast<std::size_t>(std::ranges::upper_bound(edges_, (piece.left + piece.right) / 2, {}, &Edge::at) -
                                    edges_.begin());
  }
  bool isWallBetween(const Band& above, const Band& below) const {
    // The line may touch the text by up to a point, and must cover more than half of the width
    // within the box, so that underlined words do not part rows.
    return std::ranges::any_of(walls_.across, [&](const VNKWall& wall) {
      return wall.at < above.bottom + 1 && wall.at > below.top - 1 &&
             std::min(wall.to, box_.right) - std::max(wall.from, box_.left) > box_.width() / 2;
    });
  }

  // The lowest text of each column.
  std::vector<const Piece*> columnsOf(const Band& band, bool first) const {
    // With `first` it is the highest text instead, and the leftmost on a tie; otherwise the
    // rightmost wins. Columns without text stay null. The pointers lead into `bands_`, so pass a
    // band from there.
    std::vector<const Piece*> columns(edges_.size() + 1);
    for (const Piece& piece : band.pieces) {
      const Piece*& known = columns[columnOf(piece)];
      if (!known || (first ? piece.base > known->base || (piece.base == known->base && piece.left < known->left)
                           : piece.base < known->base || (piece.base == known->base && piece.right > known->right)))
        known = &piece;
    }
    return columns;
  }

  // A row begins at a line, and where more white runs across all columns than between the lines of a cell. A cell goes
  // on where its line had no room for the next word.
  void findRows() {
    constexpr std::size_t kLeastWalls = 3;
    std::size_t walls = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) walls += isWallBetween(bands_[i - 1], bands_[i]);
    const bool ruled = walls >= kLeastWalls;
    // Pieces that run over an edge are left out, as a heading would push the limit far beyond the
    // column. A column without other text keeps minus infinity.
    std::vector<double> limits(edges_.size() + 1, -HUGE_VAL);  // where the lines of each column end
    for (const Band& band : bands_)
      for (const Piece& piece : band.pieces)
        if (!crosses(piece)) limits[columnOf(piece)] = std::max(limits[columnOf(piece)], piece.right);
    // This is infinite if no band goes on from the one above. Then `apart` and `byWhite` are
    // false, and bands are joined only under drawn lines.
    const double lines = findWhite(limits);
    const bool apart = areApart(lines), byWhite = apart && whiteTells(lines, limits);
    rows_ = {0};
    // Belongs to the first band of the current row, and changes only when a new row begins. Later
    // bands are compared with that first one, not with the band right above.
    std::vector<char> filled = isFilled(0);
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      const std::vector<char> own = isFilled(i);
      bool more = false, fewer = false;
      for (std::size_t column = 0; column < own.size(); ++column) {
        more |= own[column] && !filled[column];
        fewer |= !own[column] && filled[column];
      }
      // Walls, text in a column that was empty, or too much white end the row in any case. At size
      // 10 and 2.5 points between lines, white from 4.1 points on is too much. Beyond that a
      // reason to go on is needed: the white tells, the text wraps, or a ruled table leaves a
      // column empty.
      const bool goesOn = !isWallBetween(bands_[i - 1], bands_[i]) && !more && whiteAbove(i) < lines + kMore * size_ &&
                          (byWhite || (wraps(i, limits, apart) && (fewer || apart)) || (ruled && fewer));
      if (goesOn) continue;
      rows_.push_back(i);
      filled = own;
    }
  }
  double whiteAbove(std::size_t band) const { return bands_[band - 1].bottom - bands_[band].top; }
  // Whether all that stands there goes on from the line above. `words`: single words may have been too long, too.
  bool wraps(std::size_t band, const std::vector<double>& limits, bool words) const {
    const std::vector<const Piece*> above = columnsOf(bands_[band - 1], false), below = columnsOf(bands_[band], true);
    for (std::size_t column = 0; column < above.size(); ++column) {
      if (!below[column]) continue;
      // The test is whether the first word below would still have fitted above. With size 10 and a
      // limit of 200, a line that ends at 180 has no room for a word of 30 (212.5 >= 201), so the
      // text goes on; a word of 12 would have fitted (194.5), so it begins something new. Numbers
      // do not count as wrapped text.
      if (!above[column] || below[column]->number || (above[column]->words < 2 && !words) ||
          above[column]->right + size_ / 4 + below[column]->firstWord < limits[column] + 1)
        return false;
    }
    return true;
  }
  // Between the lines of a cell.
  double findWhite(const std::vector<double>& limits) const {
    // The least is taken because a wrapped look can also arise by chance between rows, where the
    // white is larger.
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
    // More than two in three must wrap: of 6 near bands, 5 are enough and 4 are not.
    return 3 * wrapped > 2 * near;
  }
  // Whether rows stand farther apart than lines.
  bool areApart(double lines) const {
    constexpr std::ptrdiff_t kOneIn = 4;
    std::ptrdiff_t wide = 0, all = 0;
    for (std::size_t i = 1; i < bands_.size(); ++i) {
      if (isWallBetween(bands_[i - 1], bands_[i])) continue;
      ++all;
      wide += whiteAbove(i) > lines + kMore * size_;
    }
    // At least one in four of the pairs without a drawn line must stand farther apart: 2 of 8 do,
    // 1 of 8 does not.
    return wide > 0 && kOneIn * wide >= all;
  }
  std::vector<char> isFilled(std::size_t band) const {
    std::vector<char> filled(edges_.size() + 1);
    for (const Piece& piece : bands_[band].pieces) filled[columnOf(piece)] = 1;
    return filled;
  }
  bool crosses(const Piece& piece) const {
    return std::ranges::any_of(edges_, [&](const Edge& edge) { return crossesAt(piece, edge); });
  }
  static bool crossesAt(const Piece& piece, const Edge& edge) {
    // The point on both sides keeps text that merely touches the border from joining two cells.
    return piece.left < edge.at - 1 && piece.right > edge.begin + 1;
  }

  void addCells(VNKGrid& grid, std::size_t row) const {
    const std::size_t end = row + 1 < rows_.size() ? rows_[row + 1] : bands_.size();
    VNKGridCell cell{static_cast<int>(row), 0, 1, 1, {}};
    // A cell is closed at each edge that no text of the row crosses, and widened at the others.
    // With three columns and text over the first edge this gives one cell of span 2 at column 0
    // and one of span 1 at column 2. The last cell has no edge behind it and is added after the
    // loop.
    for (const Edge& edge : edges_) {
      bool whole = false;
      for (std::size_t band = rows_[row]; band < end; ++band)
        whole |= std::ranges::any_of(bands_[band].pieces, [&](const Piece& each) { return crossesAt(each, edge); });
      if (whole) {
        ++cell.columnSpan;
        continue;
      }
      grid.cells.push_back(cell);
      cell.column += cell.columnSpan;
      cell.columnSpan = 1;
    }
    grid.cells.push_back(cell);
  }

  static constexpr double kMore = 0.16;  // ems of white that tell rows from lines

  const std::vector<Band> bands_;
  const VNKWalls& walls_;
  const Rect box_;
  const double size_;
  std::vector<Edge> edges_;        // between columns
  std::vector<std::size_t> rows_;  // the first band of each
};

double usualSize(std::span<const VNKWord* const> words) {
  // `words` must not be empty, or there is no middle to read; the callers test that first. For an
  // even count it is the upper of the two middle sizes: 8, 10, 12, 14 give 12.
  std::vector<double> sizes;
  for (const VNKWord* word : words) sizes.push_back(word->size);
  const auto middle = sizes.begin() + static_cast<std::ptrdiff_t>(sizes.size() / 2);
  std::nth_element(sizes.begin(), middle, sizes.end());
  return *middle;
}

// Looks at the words three times: for wide gaps, for narrow ones if `blank` is small, and at last
// with the edges found, so that pieces are split at them. With no words in the box `grid` is left
// as it was; on a later failure it is empty but for `turn`.
bool findCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, double blank,
               VNKGrid& grid) {
  std::vector<const VNKWord*> words;
  Rect text;
  for (const VNKWord& word : page.words) {
    if (word.turn != turn || word.blank || !(word.size > 0) || !rectHasPoint(box, vnkWordGetMiddle(word))) continue;
    words.push_back(&word);
    text = rectAddRect(text, {word.base + static_cast<double>(word.ascent), word.left,
                              word.base + static_cast<double>(word.descent), word.right});
  }
  if (words.empty()) return false;
  const double size = usualSize(words);
  rectGrow(text, 1, 1);
  grid = {};
  grid.turn = turn;
  std::vector<Edge> edges = findColumnEdges(findBands(findPieces(page, words, blank)), blank * size, false);
  // Whole pieces would hide narrow gaps, so the words are taken one by one here. An edge that
  // begins less than one size from a known one is left out, and the sort afterwards restores the
  // order that CellMaker needs.
  if (blank < kWide) {
    for (const Edge& edge : findColumnEdges(findBands(findPieces(page, words, 0)), blank * size, true))
      if (std::ranges::none_of(edges, [&](const Edge& other) { return std::fabs(other.begin - edge.begin) < size; }))
        edges.push_back(edge);
    std::ranges::sort(edges, {}, &Edge::at);
  }
  return CellMaker(findBands(findPieces(page, words, blank, edges)), edges, walls, text, size).Run(grid);
}

class AlignedFinder {
 public:
  // `taken` is copied, so what the search adds to it stays unknown to the caller, while `grids` is
  // filled in place. Prose is marked at once because both searches ask for it.
  AlignedFinder(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                std::vector<VNKGrid>& grids)
      : page_(page), turn_(turn), walls_(walls), taken_(taken), grids_(grids), prose_(page.words.size()) {
    markProse();
  }

  // Lines as long as each other above, below and between rows.
  void FindBetweenLines() {
    constexpr double kLeast = 50, kSameEnd = 5;  // points
    std::vector<char> used(walls_.across.size());
    // Going from the back takes the lines from top to bottom, which needs `across` sorted by
    // rising `at`: below, the earlier line of a pair is used as the top of a strip.
    for (std::size_t i = walls_.across.size(); i-- > 0;) {
      const VNKWall& top = walls_.across[i];
      if (used[i] || top.to - top.from < kLeast) continue;
      std::vector<double> lines{top.at};
      for (std::size_t j = i; j-- > 0;) {
        const VNKWall& next = walls_.across[j];
        if (std::fabs(next.from - top.from) > kSameEnd || std::fabs(next.to - top.to) > kSameEnd) continue;
        used[j] = 1;
        lines.push_back(next.at);
      }
      for (std::size_t first = 0, end; first + 1 < lines.size(); first = std::max(end, first + 1)) {
        for (end = first; end + 1 < lines.size() && isRows({lines[end], top.from, lines[end + 1], top.to});) ++end;
        if (end > first) add({lines[first], top.from, lines[end], top.to});
      }
    }
  }

  // Rows below each other with no lines at all.
  void FindAlone() {
    constexpr double kMostWhite = 1.6, kApart = 1;  // ems
    constexpr std::size_t kLeastRows = 3, kMostWords = 5000;
    std::vector<const VNKWord*> words;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      const auto isIn = [&](const Rect& box) { return rectHasPoint(box, vnkWordGetMiddle(word)); };
      // By now `taken_` also holds the tables found between lines, so their words are not used
      // again.
      if (word.turn == turn_ && !word.blank && word.size > 0 && !prose_[i] && std::ranges::none_of(taken_, isIn))
        words.push_back(&word);
    }
    if (words.empty() || words.size() > kMostWords) return;
    const double size = usualSize(words);
    const std::vector<Band> bands = findBands(findPieces(page_, words, kApart));
    const auto isRow = [&](std::size_t i) { return bands[i].pieces.size() > 1; };
    for (std::size_t first = 0, end; first < bands.size(); first = end) {
      end = first + 1;
      if (!isRow(first)) continue;
      std::size_t rows = 1, last = first;
      Rect box;
      // One band with a single piece may stand between two rows, as a heading or a wrapped cell
      // does; two in succession end the run. At size 10 white of 16 points ends it as well.
      for (; end < bands.size() && bands[end - 1].bottom - bands[end].top < kMostWhite * size; ++end) {
        if (!isRow(end) && !isRow(end - 1)) break;
        if (!isRow(end)) continue;
        ++rows;
        last = end;
      }
      // Bands with a single piece after the last row do not belong to the table; the next search
      // begins with them.
      end = last + 1;
      if (rows < kLeastRows) continue;
      for (std::size_t i = first; i < end; ++i)
        for (const Piece& piece : bands[i].pieces)
          box = rectAddRect(box, {piece.top, piece.left, piece.bottom, piece.right});
      rectGrow(box, 1, 1);
      VNKGrid grid, narrow;
      if (isDrawing(box, size) || !findCells(page_, turn_, box, walls_, kApart, grid) || !isTable(grid) ||
          !standsAlone(grid))
        continue;
      // The wide blank has shown that this is a table, so a smaller one may now find columns that
      // stand closer. It replaces the first grid only if it passes the same tests.
      const bool more = findCells(page_, turn_, box, walls_, kWide, narrow) && isTable(narrow) && standsAlone(narrow);
      grids_.push_back(std::move(more ? narrow : grid));
    }
  }

 private:
  // The labels of a chart stand below each other, too. Grounds of rows and cells are no drawing.
  bool isDrawing(const Rect& box, double size) const {
    constexpr double kRow = 2.5, kMost = 0.15;  // ems; of the box
    const auto obstacles = page_.obstacles.find(turn_);
    if (obstacles == page_.obstacles.end()) return false;
    double drawn = 0;
    Rect common;
    // The areas are added up, so pictures that overlap count more than once. In a box of 200 by
    // 100 points, more than 3000 square points make a drawing.
    for (const Rect& picture : obstacles->second.pictures)
      if (picture.height() > kRow * size && !rectInsideTol(box, picture, size) && rectIntersect(common, picture, box))
        drawn += rectArea(common);
    return drawn > kMost * rectArea(box);
  }

  // Without lines only a table is as regular: each column has an edge, or a middle, and one has numbers.
  bool standsAlone(const VNKGrid& grid) const {
    constexpr double kSameEdge = 1.5;  // points
    constexpr std::size_t kManyRows = 6;
    struct Text {
      double left = HUGE_VAL, right = -HUGE_VAL;
      bool number = true;
      int value = -1;  // of a whole number alone
    };
    const std::size_t rows = grid.rows.size() - 1, columns = grid.columns.size() - 1;
    std::vector<std::vector<Text>> texts(columns, std::vector<Text>(rows));
    for (const VNKWord& word : page_.words) {
      if (word.turn != turn_ || word.blank) continue;
      const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
      if (cell < 0 || grid.cells[static_cast<std::size_t>(cell)].columnSpan > 1) continue;
      const VNKGridCell& found = grid.cells[static_cast<std::size_t>(cell)];
      Text& text = texts[static_cast<std::size_t>(found.column)][static_cast<std::size_t>(found.row)];
      const bool first = text.left > text.right;
      // The extent grows with each word of the cell. A second word sets `value` back to -1, so it
      // survives only where the whole number is the sole word.
      text = {std::min(text.left, word.left), std::max(text.right, word.right),
              text.number && isNumber(vnkWordText(page_, word)), first ? readWhole(vnkWordText(page_, word)) : -1};
    }
    std::size_t numbers = 0;
    for (std::vector<Text>& column : texts) {
      std::erase_if(column, [](const Text& text) { return text.left > text.right; });
      // Pages, in a table of contents.
      const bool rises =
          std::ranges::is_sorted(column, {}, &Text::value) && !column.empty() && column.front().value > 0;
      // Three or more whole numbers that do not fall from row to row, such as 3, 7, 7, 12, are
      // taken for page numbers. The first column is exempt here, as its numbers may name the rows.
      if (rises && column.size() > 2 && &column != &texts.front()) return false;
      // Takes each text in turn as the measure and counts those within 1.5 points of it, itself
      // included; the largest count is the best alignment for that edge.
      const auto most = [&](auto getEdge) {
        std::size_t best = 0;
        for (const Text& text : column) {
          const auto same = [&](const Text& other) { return std::fabs(getEdge(text) - getEdge(other)) < kSameEdge; };
          best = std::max(best, static_cast<std::size_t>(std::ranges::count_if(column, same)));
        }
        return best;
      };
      const std::size_t aligned =
          std::max({most([](const Text& text) { return text.left; }), most([](const Text& text) { return text.right; }),
                    most([](const Text& text) { return (text.left + text.right) / 2; })});
      // Three in four must share a left edge, a right edge or a middle: 6 of 8 texts pass, 5 do
      // not. Columns with one or two texts prove nothing and are passed over.
      if (column.size() > 2 && 4 * aligned < 3 * column.size()) return false;
      numbers += 3 * std::ranges::count_if(column, &Text::number) > 2 * std::ssize(column) && column.size() > 2;
    }
    // Two columns look like many other things, so they need both a column of numbers and six rows;
    // with more columns one of the two is enough.
    return columns > 2 ? numbers > 0 || rows >= kManyRows : numbers > 0 && rows >= kManyRows;
  }

  // Paragraphs of three lines and more that fill their width, and which no neighbour makes cells.
  void markProse() {
    constexpr std::uint32_t kLeast = 3;
    constexpr double kNarrow = 10, kRagged = 0.25;  // ems; of the width
    for (const VNKGalley& galley : page_.galleys) {
      if (galley.cell || galley.turn != turn_) continue;
      for (const VNKPara& para : galley.paras) {
        if (para.end - para.first < kLeast) continue;
        double left = HUGE_VAL, right = -HUGE_VAL, shortest = HUGE_VAL;
        for (std::uint32_t i = para.first; i < para.end; ++i) {
          const VNKLine& line = page_.lines[galley.lines[i]];
          left = std::min(left, line.left);
          right = std::max(right, line.right);
          // The last line of a paragraph may be short, so it does not count for the ragged side.
          // In a width of 300 points the other lines may end up to 75 before the right side.
          if (i + 1 < para.end) shortest = std::min(shortest, line.right);
        }
        if (right - left < kNarrow * page_.lines[galley.lines[para.first]].size ||
            right - shortest > kRagged * (right - left))
          continue;
        for (std::uint32_t i = para.first; i < para.end; ++i)
          for (const std::uint32_t word : page_.lines[galley.lines[i]].words) prose_[word] = 1;
      }
    }
  }

  bool isRows(Rect strip) const {
    rectGrow(strip, kSame, 0);
    bool any = false;
    std::vector<const VNKWord*> words;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      if (word.turn != turn_ || word.blank || !rectHasPoint(strip, vnkWordGetMiddle(word))) continue;
      // A single word of a marked paragraph is enough to refuse the strip, so that text between
      // two rules does not become a table.
      if (prose_[i]) return false;
      words.push_back(&word);
      any = true;
    }
    if (!any) return false;
    // Above and below a table is more white than between its lines and its rows.
    constexpr double kMostWhite = 1.5;  // ems
    const std::vector<Band> bands = findBands(findPieces(page_, words, kWide));
    const double white = kMostWhite * usualSize(words);
    // At size 10 the text must come nearer than 15 points to both lines. At least one band needs
    // two pieces, or there would be no sign of columns.
    return strip.top - bands.front().top < white && bands.back().bottom - strip.bottom < white &&
           std::ranges::any_of(bands, [](const Band& band) { return band.pieces.size() > 1; });
  }

  // The lines may stand under the figures only: what stands beside each row names it.
  Rect widen(const Rect& box) const {
    constexpr double kMost = 150;  // points
    std::vector<const VNKWord*> inside, left;
    for (std::size_t i = 0; i < page_.words.size(); ++i) {
      const VNKWord& word = page_.words[i];
      const Point middle = vnkWordGetMiddle(word);
      // Only the height is tested here; whether a word is inside or to the left follows below.
      // Words more than 150 points away are ignored, as they may belong to another column of the
      // page.
      if (word.turn != turn_ || word.blank || prose_[i] || middle.y > box.top || middle.y < box.bottom) continue;
      if (rectHasPoint(box, middle))
        inside.push_back(&word);
      else if (word.right < box.left + kSame && word.left > box.left - kMost)
        left.push_back(&word);
    }
    if (inside.empty() || left.empty()) return box;
    const std::vector<Band> rows = findBands(findPieces(page_, inside, kWide));
    std::size_t named = 0;
    double begin = box.left;
    for (const Band& row : rows) {
      const auto isBeside = [&](const VNKWord* word) {
        return std::ranges::any_of(row.pieces,
                                   [&](const Piece& piece) { return std::fabs(piece.base - word->base) < 1; });
      };
      bool any = false;
      for (const VNKWord* word : left) {
        if (!isBeside(word)) continue;
        any = true;
        begin = std::min(begin, word->left);
      }
      named += any;
    }
    // Two in three rows need text beside them on the same base: 4 of 6 widen the box, 3 leave it
    // as it is. The left side then moves to the leftmost of these words, with a point to spare.
    if (3 * named < 2 * rows.size()) return box;
    return {box.top, begin - 1, box.bottom, box.right};
  }

  void add(Rect box) {
    rectGrow(box, kSame, 0);
    for (const Rect& known : taken_)
      if (rectOverlap(known, box)) return;
    VNKGrid grid;
    if (!findCells(page_, turn_, widen(box), walls_, kWide, grid) || !isTable(grid)) return;
    // The grid's box holds the text that was really used, names of the rows included, so later
    // boxes and FindAlone keep clear of all of it.
    taken_.push_back(grid.box);
    grids_.push_back(std::move(grid));
  }

  // A listing, or a list: what stands before its rows only counts them.
  bool isNumbered(const VNKGrid& grid) const {
    constexpr int kNone = -1, kOther = -2;
    const std::size_t rows = grid.rows.size() - 1, columns = grid.columns.size() - 1;
    // The rows of a column lie next to each other, so that the distance of two pointers below is
    // the distance of their rows.
    std::vector<int> numbers(rows * columns, kNone);
    for (const VNKWord& word : page_.words) {
      if (word.turn != turn_ || word.blank) continue;
      const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
      if (cell < 0) continue;
      const VNKGridCell& found = grid.cells[static_cast<std::size_t>(cell)];
      int& number = numbers[static_cast<std::size_t>(found.column) * rows + static_cast<std::size_t>(found.row)];
      const int value = readWhole(vnkWordText(page_, word));
      // A number stays only if it is the sole word of its cell; a second word turns it into
      // kOther. Cells over several columns count as empty, so a heading does not disturb the
      // counting.
      number = number == kNone && value >= 0 && found.columnSpan == 1 ? value : found.columnSpan > 1 ? kNone : kOther;
    }
    for (std::size_t column = 0; column < columns; ++column) {
      std::size_t counted = 0, others = 0;
      const int* first = nullptr;
      for (std::size_t row = 0; row < rows; ++row) {
        // Must stay a reference, since its address gives the row. Numbers have to grow by one with
        // each row, gaps included: 5, empty, 7, 8 fits, while 5 followed directly by 7 does not.
        // One misfit clears the column of the suspicion.
        const int& number = numbers[column * rows + row];
        if (number == kNone) continue;
        if (!first) first = &number;
        (number > 0 && *first > 0 && number - *first == &number - first ? counted : others) += 1;
      }
      if (counted > 1 && others == 0) return true;
    }
    return false;
  }

  // Most rows and columns have several cells with text, few of which are empty: drawings have labels anywhere.
  bool isTable(const VNKGrid& grid) const {
    constexpr double kLeastFilled = 0.4;
    constexpr std::size_t kLeastCells = 5;
    constexpr std::size_t kMostDots = 4;  // in each row; contents have more
    std::vector<std::size_t> filled(grid.rows.size() - 1), columns(grid.columns.size() - 1);
    std::vector<char> known(grid.cells.size());
    std::size_t cells = 0, dots = 0, words = 0, fixed = 0;
    for (const VNKWord& word : page_.words) {
      if (word.turn != turn_ || word.blank) continue;
      const int cell = vnkGridFindCell(grid, vnkWordGetMiddle(word));
      if (cell < 0) continue;
      const istrview text = vnkWordText(page_, word);
      // Counts the characters of words made up of leaders alone. Ten rows may have up to 39 of
      // them.
      if (text.find_first_not_of(u"\u2026\u00B7._ ") == istrview::npos) dots += text.size();
      ++words;
      fixed += std::ranges::find(page_.fixedFonts, word.text->font) != page_.fixedFonts.end();
      // A cell counts once, with its first word; the sums above still take in each word.
      if (std::exchange(known[static_cast<std::size_t>(cell)], 1)) continue;
      const VNKGridCell& found = grid.cells[static_cast<std::size_t>(cell)];
      ++cells;
      ++filled[static_cast<std::size_t>(found.row)];
      ++columns[static_cast<std::size_t>(found.column)];
    }
    const auto whole = std::ranges::count_if(filled, [](std::size_t count) { return count > 1; });
    // More than half of the rows need two filled cells, and so do at least two columns. Of 12
    // cells 5 must hold text. Text that is at least half in fixed fonts is refused, as listings
    // line up without being tables.
    return 2 * whole > std::ssize(filled) &&
           std::ranges::count_if(columns, [](std::size_t count) { return count > 1; }) > 1 &&
           static_cast<double>(cells) >= kLeastFilled * static_cast<double>(grid.cells.size()) &&
           cells >= kLeastCells && !isNumbered(grid) && dots < kMostDots * filled.size() && 2 * fixed < words;
  }

  const VNKPage& page_;
  const std::uint16_t turn_;
  const VNKWalls& walls_;
  std::vector<Rect> taken_;
  std::vector<VNKGrid>& grids_;
  std::vector<char> prose_;  // of each word
};

}  // namespace

bool vnkBoxFindCells(const VNKPage& page, std::uint16_t turn, const Rect& box, const VNKWalls& walls, VNKGrid& grid) {
  // Uses the smallest blank, which also turns on the search for narrow gaps. The result is not put
  // through the tests for tables, so the caller must have its own reason to expect one in the box.
  return findCells(page, turn, box, walls, kBlank, grid);
}

void vnkPageFindAligned(const VNKPage& page, std::uint16_t turn, const VNKWalls& walls, const std::vector<Rect>& taken,
                        std::vector<VNKGrid>& grids) {
  // Appends to `grids` and leaves what is already there. FindAlone has to come second, because it
  // skips the boxes that FindBetweenLines has recorded.
  AlignedFinder finder(page, turn, walls, taken, grids);
  finder.FindBetweenLines();
  finder.FindAlone();
}
