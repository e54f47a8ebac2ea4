// A pixel counts when nothing like it lies at its place or beside it in the other picture; so moved edges of letters
// don't. Pale grounds differ by less than that, but over more than letters do: there the means of larger squares tell.
#include "corvan2/doc/compare/vnkcomparelooks.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <map>
#include <optional>

#include "corvan2/doc/compare/pageworkers.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/vnkprogress.h"
#include "rip/rip.h"

namespace {

// Pictures are drawn at 150 pixels to the inch while page space has 72 points, so a page 612
// points wide becomes 1275 pixels. Whatever is measured in pixels here has to be divided by this
// before it is used in page space.
constexpr double kScale = 150.0 / 72;
// A channel has to differ by more than 85: 200 against 115 is still alike, 200 against 114 is not.
constexpr int kUnlike = 255 / 3;  // of a colour's range
constexpr int kCell = 12;         // pixels: what lies nearer to each other is one area
constexpr int kSquare = 2 * kCell;
constexpr int kPale = 4;         // mean difference of a square that is seen; edges of letters make 1.9 at most
constexpr int kLeastPixels = 4;  // of an area

using Pixel = const std::uint8_t*;

// The strongest of the first three channels decides, so a change of hue at equal brightness still
// counts. The fourth byte of a pixel is left out.
int unlike(Pixel a, Pixel b) {
  return std::max({std::abs(a[0] - b[0]), std::abs(a[1] - b[1]), std::abs(a[2] - b[2])});
}

// Holds both pictures of one pair of pages. Draw has to succeed first, since it sets the size that
// Compare works with; Compare then fills the sum for GetPercent and the cells for GetAreas.
// Coordinates count from the upper left corner of the pictures, whatever the origin of their
// boxes.
class Pictures {
 public:
  int Draw(DKPage* (&pages)[2], const VNKComparedLooks& what, VNKProgress* progress) {
    for (int side = 0; side < 2; ++side) {
      RipParams params;
      params.page = pages[side];
      params.scaleX = params.scaleY = kScale;
      params.images = what.images;
      params.texts = what.texts;
      params.progress = progress;
      if (const int error = ripRender(params, surfaces_[side])) return error;
      // The larger measure of the two is taken in each direction, so nothing of either page is cut
      // off; row() fills up the smaller one.
      width_ = std::max(width_, surfaces_[side]->box().width());
      height_ = std::max(height_, surfaces_[side]->box().height());
    }
    return 0;
  }

  // Goes down both pictures once, with two tests. findUnlike marks single pixels in the cells at
  // each row; after every 24 rows the sums of the squares are judged, which by then can rely on
  // the cells below them being complete.
  void Compare() {
    columns_ = width_ / kCell + 1;
    // The extra column and row take the pixels left over when a side is no multiple of 12: at a
    // width of 1275, pixel 1274 falls into column 106, the last of 107.
    cells_.assign(static_cast<std::size_t>(columns_) * static_cast<std::size_t>(height_ / kCell + 1), {});
    std::vector<std::array<int, 3>> squares(static_cast<std::size_t>(width_ / kSquare + 1));
    for (int y = 0; y < height_; ++y) {
      const Pixel a = row(0, y), b = row(1, y);
      const auto bytes = static_cast<std::size_t>(width_) * 4;
      // Equal rows would add nothing to the sum, the cells or the squares, so they are passed over
      // at the price of one memcmp.
      if (std::memcmp(a, b, bytes) != 0) {
        std::uint32_t sum = 0;
        for (std::size_t i = 0; i < bytes; ++i) sum += static_cast<std::uint32_t>(std::abs(a[i] - b[i]));
        sum_ += sum;
        findUnlike(a, b, y);
        // Differences keep their sign here, unlike in the sum above: a letter that moved within
        // its square adds as much as it takes away and cancels out, while a tinted ground adds up.
        // Only whole squares across are summed.
        for (int x = 0; x < width_ / kSquare * kSquare; ++x)
          for (std::size_t c = 0; c < 3; ++c)
            squares[static_cast<std::size_t>(x / kSquare)][c] +=
                a[4 * x + static_cast<int>(c)] - b[4 * x + static_cast<int>(c)];
      }
      if (y % kSquare != kSquare - 1) continue;
      for (std::size_t i = 0; i < squares.size(); ++i) {
        // The mean turned into a sum over 576 pixels, so that nothing is divided: 4 * 24 * 24 =
        // 2304. A ground that is 5 levels darker in one channel makes 2880 and is seen.
        const auto least = kPale * kSquare * kSquare;
        const bool seen = std::ranges::any_of(squares[i], [](int each) { return std::abs(each) >= least; });
        const int left = static_cast<int>(i) * kSquare, top = y + 1 - kSquare;
        const auto cellOf = [&](int part) -> const Cell& {
          return cells_[static_cast<std::size_t>((top / kCell + part / 2) * columns_ + left / kCell + part % 2)];
        };
        // If findUnlike has already marked one of the four cells, that finer box stands; adding
        // the whole square would only blow it up.
        const bool marked = cellOf(0).pixels || cellOf(1).pixels || cellOf(2).pixels || cellOf(3).pixels;
        // Each quarter is entered with as many pixels as an area needs at least, so a pale square
        // is never dropped by GetAreas for being too small.
        for (int part = 0; part < 4 && seen && !marked; ++part)
          note(left + part % 2 * kCell, top + part / 2 * kCell, kCell, kLeastPixels);
        squares[i] = {};
      }
    }
  }

  // The divisor is the largest sum that three channels can reach, so white against black
  // everywhere gives 100, provided the fourth bytes agree. Small shifts count here too, although
  // they make no area.
  double GetPercent() const { return 100.0 * static_cast<double>(sum_) / (3.0 * 255 * width_ * height_); }

  // Cells that touch, with all that lies in them.
  std::vector<RipBox> GetAreas() {
    // A flood fill over the cells, diagonals included. Taking a cell empties it, which both marks
    // it as visited and uses it up, so a second call without Compare finds nothing. Marks less
    // than 12 pixels apart lie in the same or in touching cells and so always end up in one area.
    std::vector<RipBox> areas;
    std::vector<std::size_t> open;
    const int rows = static_cast<int>(cells_.size()) / columns_;
    for (std::size_t start = 0; start < cells_.size(); ++start) {
      if (!cells_[start].pixels) continue;
      Cell area = std::exchange(cells_[start], {});
      open.assign(1, start);
      while (!open.empty()) {
        const int x = static_cast<int>(open.back()) % columns_, y = static_cast<int>(open.back()) / columns_;
        open.pop_back();
        for (int beside = 0; beside < 9; ++beside) {
          const int column = x + beside % 3 - 1, line = y + beside / 3 - 1;
          // Without the test for columns, a cell at the right edge would join the first one of the
          // next line, as they are neighbours in the vector.
          if (column < 0 || line < 0 || column >= columns_ || line >= rows) continue;
          const auto at = static_cast<std::size_t>(line * columns_ + column);
          if (!cells_[at].pixels) continue;
          area.Add(std::exchange(cells_[at], {}));
          open.push_back(at);
        }
      }
      // The pixels are counted over the whole area, so specks in touching cells can reach the
      // limit together.
      if (area.pixels >= kLeastPixels) areas.push_back(area.box);
    }
    return areas;
  }

 private:
  struct Cell {
    int pixels = 0;
    RipBox box;
    void Add(const Cell& more) {
      // An empty cell has no meaningful box, so it must not enter the minimum and maximum below.
      if (!pixels) return void(*this = more);
      pixels += more.pixels;
      box = {std::min(box.left, more.box.left), std::min(box.top, more.box.top), std::max(box.right, more.box.right),
             std::max(box.bottom, more.box.bottom)};
    }
  };

  void note(int x, int y, int size, int pixels) {
    cells_[static_cast<std::size_t>(y / kCell * columns_ + x / kCell)].Add({pixels, {x, y, x + size, y + size}});
  }

  // A smaller page is white where only the other one is.
  Pixel row(int side, int y) {
    RipSurface& surface = *surfaces_[side];
    const RipBox& box = surface.box();
    // The surface's own memory serves when the row is complete there; otherwise a copy filled up
    // with white is made.
    if (y < box.height() && box.width() == width_) return surface.at(box.left, box.top + y);
    std::vector<std::uint8_t>& line = lines_[side][static_cast<std::size_t>(y % 4)];
    line.assign(static_cast<std::size_t>(width_) * 4, 255);
    if (y < box.height())
      std::memcpy(line.data(), surface.at(box.left, box.top + y), static_cast<std::size_t>(box.width()) * 4);
    return line.data();
  }

  void findUnlike(Pixel a, Pixel b, int y) {
    Pixel rows[2][3] = {};
    for (int x = 0; x < width_; ++x) {
      // The cheap test at the same place comes first; the nine neighbours are only looked at where
      // it fails.
      if (unlike(a + 4 * x, b + 4 * x) <= kUnlike) continue;
      // The neighbouring rows are fetched once, at the first unlike pixel of this row. At the
      // upper and lower edge the clamp repeats the outermost row.
      if (!rows[0][0]) {
        for (int side = 0; side < 2; ++side)
          for (int i = 0; i < 3; ++i) rows[side][i] = row(side, std::clamp(y + i - 1, 0, height_ - 1));
      }
      // Both directions are needed: for a black dot new on white, the white pixel of the one
      // picture finds white beside the dot in the other, but the black one finds nothing like
      // itself.
      if (isAlone(a + 4 * x, rows[1], x) || isAlone(b + 4 * x, rows[0], x)) note(x, y, 1, 1);
    }
  }
  bool isAlone(Pixel pixel, const Pixel (&beside)[3], int x) const {
    for (const Pixel line : beside)
      for (int i = std::max(x - 1, 0); i <= std::min(x + 1, width_ - 1); ++i)
        if (unlike(pixel, line + 4 * i) <= kUnlike) return false;
    return true;
  }

  std::unique_ptr<RipSurface> surfaces_[2];
  std::vector<std::uint8_t> lines_[2][4];  // for pages of different sizes
  int width_ = 0, height_ = 0, columns_ = 0;
  std::uint64_t sum_ = 0;
  std::vector<Cell> cells_;
};

// ---- Pairs of pages

constexpr double kThumbCell = 36;  // points

// A page as a few grey squares, freed of its mean and as strong as any other.
std::vector<double> thumbOf(DKPage* page, VNKProgress* progress) {
  constexpr std::size_t kColumns = 17, kRows = 23;
  RipParams params;
  params.page = page;
  // Four pixels for each square across, so any page comes out at about 68 by 92 pixels whatever
  // its size. The lower limit of 36 points keeps the scale finite for a page with hardly any
  // width.
  params.scaleX = kColumns / std::max(dkPageGetShownWidth(page), kThumbCell) * 4;
  params.scaleY = kRows / std::max(dkPageGetShownHeight(page), kThumbCell) * 4;
  params.progress = progress;
  std::unique_ptr<RipSurface> surface;
  std::vector<double> cells(kColumns * kRows);
  // An empty thumb is like no other, because likeness() then has nothing to sum.
  if (ripRender(params, surface)) return {};
  const RipBox& box = surface->box();
  for (int y = 0; y < box.height(); ++y)
    for (int x = 0; x < box.width(); ++x) {
      // Rounding can make the picture a little larger than the grid; what sticks out goes to the
      // last square.
      const auto column = std::min<std::size_t>(static_cast<std::size_t>(x) / 4, kColumns - 1),
                 row = std::min<std::size_t>(static_cast<std::size_t>(y) / 4, kRows - 1);
      cells[row * kColumns + column] += surface->at(box.left + x, box.top + y)[1];
    }
  double mean = 0, length = 0;
  for (const double each : cells) mean += each / static_cast<double>(cells.size());
  for (double& each : cells) length += (each - mean) * (each - mean);
  // After this the squares sum to about 0 and their squares to 1, so the product in likeness() is
  // a correlation that paper tone and contrast don't influence.
  for (double& each : cells) each = length > 0 ? (each - mean) / std::sqrt(length) : 0;
  return cells;
}

// From 0 to about 1, so in vnkPairPages two scans that look the same weigh as much as a single
// line of text in common. Opposite pictures count as 0, not as a penalty.
double likeness(const std::vector<double>& a, const std::vector<double>& b) {
  double sum = 0;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) sum += a[i] * b[i];
  return std::max(sum, 0.0);
}

// Pages that follow each other are one row.
void addOnly(std::vector<VNKDifference>& rows, const VNKPagePair& pair, int side, int beside) {
  const int page = pair.page[side];
  if (!rows.empty() && rows.back().kind == VNKDifference::PagesOnly) {
    VNKDifference::Side& last = rows.back().sides[side];
    // `changed` has a length only on the side that has the pages, which tells pages of one version
    // from those of the other. Pages 4, 5 and 6 of one side thus become one row with page 4 and a
    // count of 3.
    if (last.changed.length && last.page + last.pages == page) return void(++last.pages);
  }
  VNKDifference row;
  row.kind = VNKDifference::PagesOnly;
  row.sides[side].page = page;
  row.sides[side].text = u"…";  // whatever they show
  row.sides[side].changed = {0, 1};
  row.sides[1 - side].page = beside;
  rows.push_back(std::move(row));
}

}  // namespace

// Every page of both documents ends up in exactly one pair, with -1 where it has no partner.
// `scanned` needs an entry for each page. The table holds the best sum for the first i pages of
// the one and the first j of the other; it is then walked back from its end.
int vnkPairPages(DKDoc* other, DKDoc* open, std::span<const VNKAnchor> anchors, const std::vector<bool> (&scanned)[2],
                 VNKProgress* progress, std::vector<VNKPagePair>& pairs) {
  DKDoc* const docs[2] = {other, open};
  std::vector<std::vector<double>> thumbs[2];
  // Thumbs are only worth drawing when both sides have scans. For other pages they stay empty, and
  // just the common lines count.
  const bool anyScans = std::ranges::count(scanned[0], true) && std::ranges::count(scanned[1], true);
  for (int side = 0; side < 2; ++side) {
    thumbs[side].resize(static_cast<std::size_t>(dkDocGetPageCount(docs[side])));
    if (!anyScans) continue;
    std::vector<int> pages = dkDocGetAllPages(docs[side]);
    std::erase_if(pages, [&](int page) { return !scanned[side][static_cast<std::size_t>(page)]; });
    const int error = dkDocForEachPage(
        docs[side], pages, progress,
        [&](DKPage* page, int index) {
          thumbs[side][static_cast<std::size_t>(index)] = thumbOf(page, progress);
          return progress && progress->CheckCancel() ? VNK_CANCEL : 0;
        },
        0);
    if (error) return error;
  }
  std::map<std::pair<int, int>, double> common;
  for (const VNKAnchor& each : anchors) common[{each.page[0], each.page[1]}] += 1;

  // The pairs that have most in common while both documents keep their order.
  const std::size_t n = thumbs[0].size(), m = thumbs[1].size();
  enum Step : std::uint8_t { Both, Other, Open };
  std::vector<std::uint8_t> steps((n + 1) * (m + 1), Both);
  // Two rows are enough for the sums, as each depends only on the one before; the way back needs
  // all of `steps`.
  std::vector<double> best(m + 1), before(m + 1);
  for (std::size_t i = 1; i <= n; ++i) {
    std::swap(best, before);
    best[0] = 0;
    for (std::size_t j = 1; j <= m; ++j) {
      const auto lines = common.find({static_cast<int>(i) - 1, static_cast<int>(j) - 1});
      const double alike = (lines == common.end() ? 0 : lines->second) + likeness(thumbs[0][i - 1], thumbs[1][j - 1]);
      // Pages with nothing in common get -1, which can't win against sums that start at 0. They
      // are left to flush().
      const double both = alike > 0 ? before[j - 1] + alike : -1;
      best[j] = std::max({both, before[j], best[j - 1]});
      // Comparing doubles for equality is sound here, since best[j] is a copy of one of the three.
      // When they tie, pairing goes first.
      steps[i * (m + 1) + j] = best[j] == both ? Both : best[j] == before[j] ? Other : Open;
    }
  }
  // What is left over between two pairs belongs together in its order.
  std::vector<int> left[2];
  // The walk goes backwards, so the leftovers are turned round, paired from the front and added in
  // reverse to match the rest of `pairs`. With pages 4 and 5 left on one side and 5, 6 and 7 on
  // the other, this gives 4 with 5, 5 with 6, and 7 alone.
  const auto flush = [&] {
    for (auto& each : left) std::ranges::reverse(each);
    const std::size_t shorter = std::min(left[0].size(), left[1].size());
    std::vector<VNKPagePair> gap;
    for (std::size_t i = 0; i < shorter; ++i) gap.push_back({{left[0][i], left[1][i]}});
    for (std::size_t i = shorter; i < left[0].size(); ++i) gap.push_back({{left[0][i], -1}});
    for (std::size_t i = shorter; i < left[1].size(); ++i) gap.push_back({{-1, left[1][i]}});
    pairs.insert(pairs.end(), gap.rbegin(), gap.rend());
    for (auto& each : left) each.clear();
  };
  pairs.clear();
  std::size_t i = n, j = m;
  while (i > 0 || j > 0) {
    // At the borders `steps` only holds its initial Both, which would count an index below 0;
    // there the document that still has pages is forced.
    const auto step = static_cast<Step>(i == 0 ? +Open : j == 0 ? +Other : steps[i * (m + 1) + j]);
    if (step == Both) {
      // What was collected lies behind this pair, so it has to go into the reversed list before
      // it.
      flush();
      pairs.push_back({{static_cast<int>(--i), static_cast<int>(--j)}});
    } else if (step == Other) {
      left[0].push_back(static_cast<int>(--i));
    } else {
      left[1].push_back(static_cast<int>(--j));
    }
  }
  // Takes the pages that come before the first pair.
  flush();
  std::ranges::reverse(pairs);
  return 0;
}

// Both pages of the pair have to exist. Equal looks are no error: `places` then stays empty, while
// the percentage is set all the same.
int vnkPagesCompareLooks(DKDoc* other, DKDoc* open, const VNKPagePair& pair, const VNKComparedLooks& what,
                         VNKProgress* progress, VNKDifference& difference) {
  DKPage* pages[2] = {dkDocGetPage(other, pair.page[0]), dkDocGetPage(open, pair.page[1])};
  Pictures pictures;
  if (const int error = pictures.Draw(pages, what, progress)) return error;
  pictures.Compare();
  difference = {};
  difference.kind = VNKDifference::Appearance;
  difference.percent = pictures.GetPercent();
  for (int side = 0; side < 2; ++side) difference.sides[side].page = pair.page[side];
  for (const RipBox& area : pictures.GetAreas()) {
    for (int side = 0; side < 2; ++side) {
      DKMatrix toPage;
      if (!calcInverseMatrix(toPage, dkPageGetMatrix(pages[side]))) continue;
      const double height = dkPageGetShownHeight(pages[side]);
      // Rows of pixels count down from the top and page space counts up, hence the subtraction: on
      // a page 792 points high, pixel row 150 lies at 792 - 72 = 720. The inverse matrix then
      // leads from the page as shown back to its own space.
      const Rect shown{height - area.top / kScale, area.left / kScale, height - area.bottom / kScale,
                       area.right / kScale};
      difference.sides[side].places.emplace_back(pair.page[side], dkRectTransform(shown, toPage));
    }
  }
  return 0;
}

// Pairs the pages, then draws only pairs that `pairs_` doesn't know yet, so a later call continues
// where one stopped. `most` limits the newly drawn pairs of a call. When it is used up, the call
// returns 0 with `complete` false and leaves `result` untouched; after an error `result` is
// untouched as well.
int VNKDocLooks::Compare(DKDoc* other, DKDoc* open, const VNKComparedPages (&words)[2], VNKProgress* progress,
                         double share, VNKComparison& result, int most, bool* complete) {
  std::vector<bool> scanned[2];
  for (int side = 0; side < 2; ++side)
    for (const VNKComparedPage& page : words[side].GetPages()) scanned[side].push_back(page.scanned);
  VNKComparison found;
  found.anchors = vnkCompareText(words[0].GetPages(), words[1].GetPages(), false).anchors;
  std::vector<VNKPagePair> pairs;
  if (const int error = vnkPairPages(other, open, found.anchors, scanned, progress, pairs)) return error;
  int error = 0;
  // Only without a limit are the pairs drawn by workers. Pairs that failed there are still
  // unknown, so the loop below tries them again and reports their error.
  if (most == INT_MAX && compareTogether(other, open, pairs, progress, share, error) && error) return error;
  const VNKPagesRead readOther(other), readOpen(open);
  const double step = progress && !pairs.empty() ? share * progress->total() / static_cast<double>(pairs.size()) : 0;
  int last[2] = {0, 0};  // that were compared
  for (const VNKPagePair& pair : pairs) {
    const int side = pair.page[1] < 0 ? 0 : 1, page = pair.page[1];
    if (progress) {
      progress->Status(0, "Comparing page %d", pair.page[side] + 1);
      if (progress->Add(step)) return VNK_CANCEL;
    }
    if (pair.page[1 - side] < 0) {
      addOnly(found.differences, pair, side, last[1 - side]);
      continue;
    }
    last[0] = pair.page[0];
    last[1] = page;
    // The open document's page is known by its ref, not its number, so results outlive pages being
    // inserted or moved before it. The entry is made before the drawing and filled in place.
    const auto [known, fresh] = pairs_.try_emplace({pair.page[0], open->pages[static_cast<std::size_t>(page)].ref});
    if (fresh) {
      const int error =
          --most < 0 ? VNK_CANCEL : vnkPagesCompareLooks(other, open, pair, what_, progress, known->second);
      // An entry left behind would pass for a pair without differences the next time.
      if (error) pairs_.erase(known);
      if (most < 0) {
        if (complete) *complete = false;
        return 0;
      }
      if (error) return error;
      readOther.Leave(pair.page[0]);
      readOpen.Leave(page);
    }
    // A copy, because the page numbers of the open document may have changed since the entry was
    // made; they are set anew below.
    VNKDifference row = known->second;
    if (row.sides[1].places.empty()) continue;  // however small they are: another price is two figures of a page
    row.sides[1].page = page;
    for (auto& place : row.sides[1].places) place.first = page;
    found.differences.push_back(std::move(row));
  }
  // Scans have no lines in common, but belong beside each other all the same.
  for (const VNKPagePair& pair : pairs) {
    if (pair.page[0] < 0 || pair.page[1] < 0 || !scanned[1][static_cast<std::size_t>(pair.page[1])]) continue;
    const Rect a = dkDocGetPage(other, pair.page[0])->cropBox, b = dkDocGetPage(open, pair.page[1])->cropBox;
    found.anchors.push_back({{pair.page[0], pair.page[1]}, {{a.left, a.top}, {b.left, b.top}}});
  }
  if (complete) *complete = true;
  result = std::move(found);
  return 0;
}

// False when the pairs have to be drawn one after the other.
bool VNKDocLooks::compareTogether(DKDoc* other, DKDoc* open, const std::vector<VNKPagePair>& pairs,
                                  VNKProgress* progress, double& share, int& error) {
  // Has to build the same key as the loop in Compare, or its results would not be found there.
  const auto keyOf = [open](const VNKPagePair& pair) {
    return std::pair(pair.page[0], open->pages[static_cast<std::size_t>(pair.page[1])].ref);
  };
  std::vector<VNKPagePair> unknown;
  std::ranges::copy_if(pairs, std::back_inserter(unknown), [&](const VNKPagePair& pair) {
    return pair.page[0] >= 0 && pair.page[1] >= 0 && !pairs_.contains(keyOf(pair));
  });
  // Sized beforehand, so each worker writes to its own element and nothing has to be locked or
  // moved.
  std::vector<std::optional<VNKDifference>> found(unknown.size());
  const auto compare = [&](VNKPageWorker& worker, std::size_t i) {
    VNKDifference difference;
    // Works on the worker's documents, whose order follows `docs` below. An error only leaves the
    // element empty.
    if (vnkPagesCompareLooks(worker.docs[0].get(), worker.docs[1].get(), unknown[i], what_, &worker.progress,
                             difference) == 0)
      found[i] = std::move(difference);
    for (const int side : {0, 1})
      dkPageRelease(worker.docs[static_cast<std::size_t>(side)].get(), unknown[i].page[side]);
  };
  DKDoc* const docs[] = {other, open};
  if (progress) progress->Status(0, "Comparing page %d", 1);
  if (!vnkWorkOnPages(docs, unknown.size(), progress, share, compare, error)) return false;
  // Runs even when `error` is set, so pairs finished before a cancel needn't be drawn again.
  for (std::size_t i = 0; i < unknown.size(); ++i) {
    if (found[i]) pairs_.emplace(keyOf(unknown[i]), std::move(*found[i]));
  }
  share = 0;  // what follows only puts it in order
  return true;
}

// The numbers are turned into refs through the document as it is now, so this has to be called
// while the pages are still in it. A range that reaches beyond the document is cut to it.
void VNKDocLooks::Forget(const DKDoc* open, int first, int last) {
  for (int page = std::max(first, 0); page <= std::min(last, dkDocGetPageCount(open) - 1); ++page)
    std::erase_if(
        pairs_, [&](const auto& each) { return each.first.second == open->pages[static_cast<std::size_t>(page)].ref; });
}

// Over all pairs that are kept, including those without a visible area, which Compare doesn't
// list; 0 when there are none.
double VNKDocLooks::GetAverage() const {
  double sum = 0;
  for (const auto& [pages, difference] : pairs_) sum += difference.percent;
  return pairs_.empty() ? 0 : sum / static_cast<double>(pairs_.size());
}
