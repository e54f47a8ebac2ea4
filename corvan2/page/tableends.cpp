#include "corvan2/page/tableends.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "corvan2/page/tables.h"
#include "corvan2/page/textbands.h"
#include "corvan2/page/vnkpage.h"
#include "global/ichartype.h"

namespace {

constexpr double kWide = 0.6;  // ems of white between texts beside each other
constexpr double kSame = 1.5;  // points between edges that are one
constexpr double kOver = 2;    // points that a text may reach over the edge of its column

class EndFinder {
 public:
  EndFinder(const VNKPage& page, const std::vector<Rect>& others, VNKGrid& grid)
      : page_(page), others_(others), grid_(grid), ends_(grid.columns.size() - 1) {
    readTable();
  }

  bool Run() {
    constexpr int kMostHead = 3, kMostSums = 6;  // lines
    bool any = false;
    if (rows_.size() < 2) return false;
    for (int i = 0; i < kMostSums && takeRow(false); ++i) any = true;
    if (!figuresIn(rows_.front())) return any;
    for (int i = 0; i < kMostHead && takeRow(true); ++i) any = true;
    return any;
  }

 private:
  std::vector<const VNKWord*> wordsIn(const Rect& box) const {
    std::vector<const VNKWord*> words;
    for (const VNKWord& word : page_.words)
      if (word.turn == grid_.turn && !word.blank && word.size > 0 && rectHasPoint(box, vnkWordGetMiddle(word)))
        words.push_back(&word);
    return words;
  }
  std::size_t columnOf(const VNKPiece& piece) const {
    const double middle = (piece.left + piece.right) / 2;
    return static_cast<std::size_t>(std::upper_bound(grid_.columns.begin() + 1, grid_.columns.end() - 1, middle) -
                                    grid_.columns.begin() - 1);
  }

  // Where the figures of each column end, and how much white is between its lines.
  void readTable() {
    const std::vector<const VNKWord*> words = wordsIn(grid_.box);
    if (words.empty()) return;
    size_ = vnkGetUsualSize(words);
    rows_ = vnkFindBands(page_, words, kWide);
    for (const VNKBand& band : rows_)
      for (const VNKPiece& piece : band.pieces)
        if (piece.number) ends_[columnOf(piece)].push_back(piece.right);
    for (std::size_t i = 1; i < rows_.size(); ++i) white_ = std::max(white_, rows_[i - 1].bottom - rows_[i].top);
  }
  static std::size_t figuresIn(const VNKBand& band) {
    return static_cast<std::size_t>(std::ranges::count_if(band.pieces, &VNKPiece::number));
  }

  // The next line above or below, if it is a row of the table.
  bool takeRow(bool above) {
    constexpr double kFar = 60, kBeside = 15;  // points
    const Rect strip =
        above ? Rect{grid_.box.top + kFar, grid_.box.left - kBeside, grid_.box.top, grid_.box.right + kBeside}
              : Rect{grid_.box.bottom, grid_.box.left - kBeside, grid_.box.bottom - kFar, grid_.box.right + kBeside};
    const std::vector<const VNKWord*> words = wordsIn(strip);
    if (words.empty()) return false;
    const std::vector<VNKBand> bands = vnkFindBands(page_, words, kWide);
    const VNKBand& band = above ? bands.back() : bands.front();
    const Rect box{band.top, grid_.box.left, band.bottom, grid_.box.right};
    if (std::ranges::any_of(others_, [&box](const Rect& other) { return rectOverlap(other, box); })) return false;
    for (const VNKPiece& piece : band.pieces)
      if (piece.left < grid_.box.left - kOver || piece.right > grid_.box.right + kOver || piece.rule) return false;
    if (!(above ? isHead(band) : isSum(band))) return false;
    addRow(above, band);
    return true;
  }

  // Names that each stand in a column, or over several of them, as near to the table as the lines of a head are.
  bool isHead(const VNKBand& band) const {
    constexpr double kNear = 1;  // ems
    if (band.bottom - rows_.front().top > kNear * size_) return false;
    std::set<std::size_t> columns;
    for (const VNKPiece& piece : band.pieces) {
      if (piece.number) return false;
      columns.insert(columnOf(piece));
    }
    return columns.size() == band.pieces.size() && columns.size() > 1 && 2 * columns.size() >= grid_.columns.size() - 1;
  }

  // All figures end where those of their columns do, and a name says what they are.
  bool isSum(const VNKBand& band) const {
    constexpr double kNear = 1.6, kMore = 1.3;  // ems; times the white between other rows
    constexpr std::size_t kLeast = 2;           // figures in a column
    constexpr int kMostWords = 6;
    if (rows_.back().bottom - band.top > std::max(kNear * size_, kMore * white_)) return false;
    std::size_t figures = 0, names = 0;
    for (const VNKPiece& piece : band.pieces) {
      if (!piece.number) {
        names += piece.words <= kMostWords;
        if (piece.words > kMostWords) return false;
        continue;
      }
      const std::vector<double>& ends = ends_[columnOf(piece)];
      const auto isThere = [&piece](double end) { return std::fabs(end - piece.right) < kSame; };
      if (columnOf(piece) == 0 || static_cast<std::size_t>(std::ranges::count_if(ends, isThere)) < kLeast) return false;
      ++figures;
    }
    return figures > 0 && names > 0;
  }

  void addRow(bool above, const VNKBand& band) {
    if (above) {
      grid_.rows.insert(grid_.rows.begin(), band.top + 1);
      for (VNKGridCell& cell : grid_.cells) ++cell.row;
      rows_.insert(rows_.begin(), band);
    } else {
      grid_.rows.push_back(band.bottom - 1);
      rows_.push_back(band);
    }
    std::vector<VNKGridCell> cells;
    VNKGridCell cell{above ? 0 : static_cast<int>(grid_.rows.size()) - 2, 0, 1, 1, {}};
    for (std::size_t i = 1; i + 1 < grid_.columns.size(); ++i) {
      const double edge = grid_.columns[i];
      const auto crosses = [edge](const VNKPiece& piece) {
        return piece.left < edge - kOver && piece.right > edge + kOver;
      };
      if (std::ranges::any_of(band.pieces, crosses)) {
        ++cell.columnSpan;
        continue;
      }
      cells.push_back(cell);
      cell.column = static_cast<int>(i);
      cell.columnSpan = 1;
    }
    cells.push_back(cell);
    grid_.cells.insert(above ? grid_.cells.begin() : grid_.cells.end(), cells.begin(), cells.end());
    grid_.box.top = grid_.rows.front();
    grid_.box.bottom = grid_.rows.back();
    vnkGridFinish(grid_);
  }

  const VNKPage& page_;
  const std::vector<Rect>& others_;
  VNKGrid& grid_;
  std::vector<std::vector<double>> ends_;  ///< of the figures in each column
  std::vector<VNKBand> rows_;              ///< the lines of the table
  double size_ = 0, white_ = 0;            ///< of its letters; the most between two lines
};

}  // namespace

bool vnkGridTakeEnds(const VNKPage& page, const std::vector<Rect>& others, VNKGrid& grid) {
  return EndFinder(page, others, grid).Run();
}
