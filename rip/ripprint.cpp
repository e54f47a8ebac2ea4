// Handwriting hangs together and dances. In print, letter follows letter on one line.
#include <algorithm>
#include <cmath>

#include "dkd/security/dksignlooks.h"
#include "rip/rip.h"
#include "rip/ripink.h"

namespace {

constexpr double kScale = 4;             // pixels a point
constexpr double kMostPixels = 4e6;      // of a look
constexpr int kPale = 50, kDark = 130;   // of 255: letters of small pictures run into each other in grey
constexpr double kLeast = 2;             // points: the height of a letter
constexpr int kMostLetters = 3000;       // more are no signature
constexpr std::ptrdiff_t kShortest = 6;  // letters of a row
constexpr double kOffLine = 0.12;        // of a letter's height
constexpr double kGap = 1;               // heights between two letters, at most

class Print : RipInk {
 public:
  Print(RipSurface& picture, double scale, int contrast) : RipInk(picture.box(), scale) {
    Mask ink = inkOf(greysOf(picture), contrast);
    dropLines(ink);
    for (int start = 0; start < width_ * height_ && std::ssize(letters_) < kMostLetters; ++start) {
      if (!ink[at(start)]) continue;
      const RipBox box = boundsOf(takeInk(ink, start));
      if (box.height() > kLeast * scale && box.height() < kRipLargestSign * scale && box.width() < 2 * box.height())
        letters_.push_back(box);
    }
    std::ranges::sort(letters_, {}, &RipBox::left);
  }

  bool HasRow() const {
    return std::ranges::any_of(letters_, [this](const RipBox& each) { return beginsRow(each); });
  }

 private:
  bool beginsRow(const RipBox& first) const {
    const double off = std::max(1.0, kOffLine * first.height());
    std::ptrdiff_t count = 0;
    int end = first.right;
    for (auto each = std::ranges::lower_bound(letters_, first.left, {}, &RipBox::left); each != letters_.end();
         ++each) {
      if (each->left > end + kGap * first.height()) break;
      if (std::abs(each->bottom - first.bottom) > off || 2 * each->height() < first.height() ||
          each->height() > 2 * first.height())
        continue;
      end = std::max(end, each->right);
      ++count;
    }
    return count >= kShortest;
  }

  std::vector<RipBox> letters_;
};

}  // namespace

bool dkLookHasPrint(DKPage* page, const Rect& place, const DKPageContent* look) {
  RipParams params;
  params.page = page;
  params.content = look;
  params.scaleX = params.scaleY =
      std::min(kScale, std::sqrt(kMostPixels / std::max(1.0, place.width() * place.height())));
  const DKMatrix toPicture = dkMatrixConcat(
      dkPageGetMatrix(page), {params.scaleX, 0, 0, -params.scaleY, 0, dkPageGetShownHeight(page) * params.scaleY});
  params.area = ripBoxAround(dkRectTransform(place, toPicture), ripPageBox(page, params.scaleX, params.scaleY));
  std::unique_ptr<RipSurface> picture;
  if (params.area.empty() || ripRender(params, picture) != 0) return false;
  return Print(*picture, params.scaleX, kPale).HasRow() || Print(*picture, params.scaleX, kDark).HasRow();
}
