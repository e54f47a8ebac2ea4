/*
 * Finds marks such as signatures on scanned pages whose recognised text lies invisibly over the
 * picture. A page must have such text and an image over more than half of it before it is rendered
 * at all. The rendering leaves the text out, the boxes of recognised words are painted white, and
 * the dark squares still there are joined into groups. Those groups become rectangles in points,
 * which are then sifted by size, place and overlap with words. Words must be erased before the
 * search, as both work on the same pixels.
 */
#include "corvan2/doc/content/scanmarks.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisual.h"
#include "global/ichartype.h"
#include "rip/rip.h"

namespace {

// Pixels per point, about 1.39, so that a square of 4 pixels is 2.88 points wide.
constexpr double kDotsPerInch = 100, kScale = kDotsPerInch / 72;

// The print of a page, without its recognised letters, in squares that are large enough to join the strokes of a
// signature.
class Print {
 public:
  explicit Print(DKPage* page) : box_(ripPageBox(page, kScale, kScale)) {
    light_.resize(static_cast<std::size_t>(box_.width()) * static_cast<std::size_t>(box_.height()));
    RipParams params;
    params.page = page;
    params.scaleX = params.scaleY = kScale;
    params.texts = params.annotations = false;
    // Anything but 0 from the renderer leaves read_ false, and FindMarks then returns nothing
    // rather than judge a page that is partly filled in.
    read_ = ripRenderBands(params, [this](RipSurface& band) {
              // The least of the three colours is kept, so that blue ink of 0, 0, 255 counts as
              // fully dark.
              for (int y = band.box().top; y < band.box().bottom; ++y) {
                const std::uint8_t* pixel = band.at(band.box().left, y);
                for (int x = 0; x < box_.width(); ++x, pixel += static_cast<int>(RipPixel::RGB))
                  at(x, y - box_.top) = std::min({pixel[0], pixel[1], pixel[2]});
              }
              return 0;
            }) == 0;
  }

  /// In points of the shown page.
  void Erase(const Rect& box) {
    // Heights grow upwards but rows downwards, so the top of the box gives the first row. Both
    // ends are clamped, as a box may reach beyond the page.
    for (int y = std::max(rowOf(box.top), 0); y <= std::min(rowOf(box.bottom), box_.height() - 1); ++y)
      for (int x = std::max(static_cast<int>(box.left * kScale), 0);
           x <= std::min(static_cast<int>(box.right * kScale), box_.width() - 1); ++x)
        at(x, y) = UINT8_MAX;
  }

  /// What is left, with white around it.
  std::vector<Rect> FindMarks() {
    std::vector<Rect> marks;
    if (!read_ || light_.empty()) return marks;
    findDark();
    // take() clears the squares it gathers, so each group is met once, at its first square in
    // reading order.
    for (int row = 0; row < rows_; ++row)
      for (int column = 0; column < columns_; ++column)
        if (dark_[static_cast<std::size_t>(row * columns_ + column)])
          if (const Rect mark = take(column, row); mark.width() > 0) marks.push_back(mark);
    return marks;
  }

 private:
  static constexpr int kSquare = 4;  // pixels

  std::uint8_t& at(int x, int y) {
    return light_[static_cast<std::size_t>(y) * static_cast<std::size_t>(box_.width()) + static_cast<std::size_t>(x)];
  }
  int rowOf(double height) const { return box_.height() - 1 - static_cast<int>(height * kScale); }

  // Paper may be yellow or grey, and has specks.
  void findDark() {
    constexpr int kDarker = 70, kFewest = 2;  // than the paper; pixels of a square
    std::vector<std::uint8_t> sorted = light_;
    const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    // The median stands for the paper, which holds as long as more than half of the pixels are
    // paper or erased. With paper at 230, a pixel is dark below 160. Erased pixels are 255 and
    // can't be dark.
    std::ranges::nth_element(sorted, middle);
    // Rounded up, so that a strip narrower than a square at the right or bottom still has a place
    // in the counts.
    columns_ = (box_.width() + kSquare - 1) / kSquare, rows_ = (box_.height() + kSquare - 1) / kSquare;
    std::vector<int> counts(static_cast<std::size_t>(columns_ * rows_));
    for (int y = 0; y < box_.height(); ++y)
      for (int x = 0; x < box_.width(); ++x)
        counts[static_cast<std::size_t>(y / kSquare * columns_ + x / kSquare)] += at(x, y) + kDarker < *middle;
    dark_.assign(counts.size(), false);
    for (std::size_t i = 0; i < counts.size(); ++i) dark_[i] = counts[i] >= kFewest;
  }

  // All dark squares that stand together with this one. Empty for lines and bars, as tables have them, and words that
  // were blacked out.
  Rect take(int column, int row) {
    // Squares join across one empty square, which bridges small gaps between strokes.
    constexpr int kNear = 2;  // squares
    int left = column, right = column, top = row, bottom = row;
    std::vector<std::pair<int, int>> open{{column, row}}, all;
    dark_[static_cast<std::size_t>(row * columns_ + column)] = false;
    while (!open.empty()) {
      const auto [x, y] = open.back();
      open.pop_back();
      all.emplace_back(x, y);
      left = std::min(left, x), right = std::max(right, x), top = std::min(top, y), bottom = std::max(bottom, y);
      for (int nextY = std::max(y - kNear, 0); nextY <= std::min(y + kNear, rows_ - 1); ++nextY) {
        for (int nextX = std::max(x - kNear, 0); nextX <= std::min(x + kNear, columns_ - 1); ++nextX) {
          const auto i = static_cast<std::size_t>(nextY * columns_ + nextX);
          if (!dark_[i]) continue;
          // Cleared when it is put on the stack, not when it is taken off, so that no square is
          // gathered twice.
          dark_[i] = false;
          open.emplace_back(nextX, nextY);
        }
      }
    }
    if (isRuled(all, {left, top}, {right, bottom})) return {};
    const auto toPoints = [](int squares) { return squares * kSquare / kScale; };
    const double height = box_.height() / kScale;
    // The far edges use bottom + 1 and right + 1 to take in the whole last square: columns 10 to
    // 19 reach from 28.8 to 57.6 points.
    return {height - toPoints(top), toPoints(left), height - toPoints(bottom + 1), toPoints(right + 1)};
  }

  // Whether most squares are in rows and columns that reach from one side to the other.
  static bool isRuled(const std::vector<std::pair<int, int>>& squares, std::pair<int, int> first,
                      std::pair<int, int> last) {
    // An outline of 20 by 10 squares has 56 squares, all in full rows or columns, and is ruled. So
    // is a single square, which drops lone specks.
    constexpr double kFull = 0.9, kMost = 0.9;
    std::vector<int> columns(static_cast<std::size_t>(last.first - first.first + 1));
    std::vector<int> rows(static_cast<std::size_t>(last.second - first.second + 1));
    for (const auto& [x, y] : squares) {
      ++columns[static_cast<std::size_t>(x - first.first)];
      ++rows[static_cast<std::size_t>(y - first.second)];
    }
    const auto isFull = [](int count, std::size_t length) { return count >= kFull * static_cast<double>(length); };
    const auto ruled = std::ranges::count_if(squares, [&](const auto& square) {
      return isFull(columns[static_cast<std::size_t>(square.first - first.first)], rows.size()) ||
             isFull(rows[static_cast<std::size_t>(square.second - first.second)], columns.size());
    });
    return static_cast<double>(ruled) > kMost * static_cast<double>(squares.size());
  }

  const RipBox box_;
  std::vector<std::uint8_t> light_;  ///< of each pixel, its darkest colour
  std::vector<bool> dark_;           ///< squares
  int columns_ = 0, rows_ = 0;
  bool read_ = false;
};

}  // namespace

bool vnkPageIsScan(const DKPage* page) {
  constexpr int kInvisible = 3;
  const DKGroup* root = page->content->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->mode % 4 == kInvisible) return true;
  return false;
}

bool vnkIsMisreadMark(istrview text) {
  // Also true for empty text.
  return std::ranges::none_of(text, [](ichar c) { return vnkIsAlnum(char32_t{c}); });
}

std::vector<Rect> vnkPageFindScanMarks(const VNKPage& page, const DKMatrix& shown) {
  constexpr double kLow = 12, kWide = 20;        // points
  constexpr double kEdge = 12;                   // points of the paper where scans are dark
  constexpr double kLargest = 0.2, kFull = 0.5;  // of the page: a mark; the scan
  constexpr std::size_t kMost = 6;
  const auto fills = [&page](const DKImage* image) {
    Rect seen;
    return rectIntersect(seen, image->bbox, page.page->cropBox) &&
           rectArea(seen) > kFull * rectArea(page.page->cropBox);
  };
  // Both tests come before the rendering, which is the costly step.
  if (!vnkPageIsScan(page.page) || std::ranges::none_of(dkPageGetImageArray(page.page, true), fills)) return {};
  Print print(page.page);
  std::vector<Rect> words;
  for (const VNKWord& word : page.words) {
    // Words without a letter or digit stay in the print, since a signature may have been
    // recognised as mere punctuation.
    if (word.blank || vnkIsMisreadMark(vnkWordText(page, word))) continue;
    constexpr double kUp = 1, kDown = 0.35, kBeside = 0.2;  // of its size: recognised letters don't cover all print
    // A word of size 10 on base 100 is erased from 96.5 to 110, and 2 points further on each side.
    // The box is turned with its word, then brought to the shown page, where Print and the tests
    // below measure.
    words.push_back(dkRectTransform({word.base + kUp * word.size, word.left - kBeside * word.size,
                                     word.base - kDown * word.size, word.right + kBeside * word.size},
                                    dkMatrixConcat(page.turns[word.turn], shown)));
    print.Erase(words.back());
  }
  const double width = dkPageGetShownWidth(page.page), height = dkPageGetShownHeight(page.page);
  std::vector<Rect> marks = print.FindMarks();
  std::erase_if(marks, [&](const Rect& mark) {
    // A mark of 15 by 40 points is large enough, one of 10 by 60 is too thin. A mark around the
    // centre of a word is taken for remains of print.
    return std::min(mark.width(), mark.height()) < kLow || std::max(mark.width(), mark.height()) < kWide ||
           mark.left < kEdge || mark.bottom < kEdge || mark.right > width - kEdge || mark.top > height - kEdge ||
           rectArea(mark) > kLargest * width * height ||
           std::ranges::any_of(words, [&](const Rect& word) { return rectHasPoint(mark, rectCentre(word)); });
  });
  // With seven or more, none is returned, not the first six.
  return marks.size() <= kMost ? marks : std::vector<Rect>();
}
