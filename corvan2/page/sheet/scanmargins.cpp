// The page is drawn small. From each side in turn, rows and columns of pixels go that have one light colour throughout,
// but for a few specks; paper gets darker toward its edges, so each of them has a colour of its own.
#include "corvan2/page/sheet/scanmargins.h"

#include <algorithm>
#include <array>

#include "corvan2/page/basics/unreadable.h"
#include "dkd/document/dkpage.h"
#include "rip/rip.h"

namespace {

constexpr double kLongestSide = 1200;  // pixels
constexpr int kSeen = 40;              // of 255: paper varies by less
constexpr int kDarkest = 128;          // a ground is lighter
constexpr int kTint = 64;              // most that the colours of yellowed paper are apart
constexpr int kSpecks = 2;             // pixels that may differ in a row, and one of 400
constexpr int kSpare = 2;              // pixels that stay around what is seen

class Picture {
 public:
  explicit Picture(RipSurface& surface) : surface_(surface), box_(surface.box()) {}

  /// What is left when the margin goes; empty for a blank page.
  RipBox Crop() {
    for (RipBox before; before != box_ && !box_.empty();) {
      before = box_;
      while (!box_.empty() && isPlain(box_.left, box_.top, 1, 0, box_.width())) ++box_.top;
      while (!box_.empty() && isPlain(box_.left, box_.bottom - 1, 1, 0, box_.width())) --box_.bottom;
      while (!box_.empty() && isPlain(box_.left, box_.top, 0, 1, box_.height())) ++box_.left;
      while (!box_.empty() && isPlain(box_.right - 1, box_.top, 0, 1, box_.height())) --box_.right;
    }
    return box_;
  }

 private:
  // Whether nearly all pixels from here on have the colour that most of them have.
  bool isPlain(int x, int y, int right, int down, int count) {
    std::array<int, 256> levels{};
    std::array<std::int64_t, 3> sums{};
    for (int i = 0; i < count; ++i) {
      const std::uint8_t* pixel = surface_.at(x + i * right, y + i * down);
      ++levels[pixel[1]];
      for (std::size_t k = 0; k < 3; ++k) sums[k] += pixel[k];
    }
    int middle = 0;
    for (int below = levels[0]; below <= count / 2; below += levels[static_cast<std::size_t>(middle)]) ++middle;
    const auto [least, most] = std::ranges::minmax(sums);
    if (middle < kDarkest || most - least > std::int64_t{kTint} * count) return false;
    int others = 0;
    for (int level = 0; level < 256; ++level)
      others += std::abs(level - middle) > kSeen ? levels[static_cast<std::size_t>(level)] : 0;
    return others <= kSpecks + count / 400;
  }

  RipSurface& surface_;
  RipBox box_;
};

}  // namespace

int vnkScanFindContent(DKPage* page, VNKProgress* progress, Rect& content) {
  content = page->cropBox;
  const VNKUnreadable middle = vnkPageFindUnreadable(page, rectCentre(page->cropBox));
  if (middle != VNKUnreadable::Picture && middle != VNKUnreadable::Recognised) return 0;
  RipParams params;
  params.page = page;
  params.progress = progress;
  params.scaleX = params.scaleY =
      std::min(1.0, kLongestSide / std::max(dkPageGetShownWidth(page), dkPageGetShownHeight(page)));
  std::unique_ptr<RipSurface> surface;
  if (const int error = ripRender(params, surface)) return error;
  const RipBox whole = surface->box(), seen = Picture(*surface).Crop();
  DKMatrix toPage;
  if (seen.empty() || seen == whole || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return 0;
  const double height = dkPageGetShownHeight(page), pixel = 1 / params.scaleX;
  const Rect shown{height - (seen.top - kSpare) * pixel, (seen.left - kSpare) * pixel,
                   height - (seen.bottom + kSpare) * pixel, (seen.right + kSpare) * pixel};
  rectIntersect(content, dkRectTransform(shown, toPage), page->cropBox);
  return 0;
}
