// Prices on posters and price tags are often outlines. Strokes as thick as theirs make another figure of them, wherever
// they touch them; a pen's strokes and small print beside them don't.
#include <algorithm>
#include <cstdlib>

#include "rip/ripink.h"
#include "rip/ripsigns.h"

namespace {

constexpr int kContrast = 80;      // of 255: between the page's ink and its ground
constexpr int kChanged = 40;       // of 255
constexpr int kSteps[] = {4, 16};  // how much larger than other signs; each one has the last for its smallest
constexpr double kThinnest = 16;   // times as large as its strokes are thick
constexpr double kAsThick = 3;     // a third is as thick
constexpr double kBeside = 0.3;    // of a figure's height: nearer strokes belong to its number
constexpr int kAcross = 2;         // strokes that a row meets in any figure
constexpr int kDown = 3;           // the same for columns

class LargeFigures : RipInk {
 public:
  LargeFigures(RipSurface& before, RipSurface& after, const RipBox& area, double scale, const RipLater& later)
      : RipInk(area, scale), ink_(inkOf(greysOf(before), kContrast)), changed_(ink_.size()) {
    const Greys old = greysOf(before), now = greysOf(after);
    for (const RipBox& each : later.signatures)
      forEach(within(each), [&](int i) { changed_[at(i)] = std::abs(now[at(i)] - old[at(i)]) > kChanged; });
  }

  /// `least`: pixels of the smallest.
  RipBox FindRedrawn(const std::vector<RipLetter>& letters, double least) {
    for (const RipLetter& letter : letters) forEach(within(letter.cell), [&](int i) { ink_[at(i)] = false; });
    Mask left = ink_;
    for (int start = 0; start < width_ * height_; ++start) {
      if (!left[at(start)]) continue;
      const std::vector<int> pixels = takeInk(left, start);
      const RipBox box = boundsOf(pixels);
      const int size = std::max(box.width(), box.height());
      if (size < least || size >= kRipLargestSign * scale_) continue;
      const int stroke = thicknessOf(pixels);
      if (stroke * kThinnest > size && isFigure(box) && hasNewStroke(box, stroke)) return onPicture(box);
    }
    return {};
  }

 private:
  // Half of a long stroke's edge is as long as the stroke.
  int thicknessOf(const std::vector<int>& pixels) const {
    std::size_t edge = 0;
    for (const int i : pixels) {
      const int x = i % width_, y = i / width_;
      edge += x == 0 || y == 0 || x == width_ - 1 || y == height_ - 1 || !ink_[at(i - 1)] || !ink_[at(i + 1)] ||
              !ink_[at(i - width_)] || !ink_[at(i + width_)];
    }
    return static_cast<int>(2 * pixels.size() / std::max<std::size_t>(edge, 1));
  }

  bool isFigure(const RipBox& box) const {
    const auto strokesOf = [&](int first, int step, int count) {
      int strokes = 0;
      for (int i = 0; i < count; ++i)
        strokes += ink_[at(first + i * step)] && (i == 0 || !ink_[at(first + (i - 1) * step)]);
      return strokes;
    };
    for (int y = box.top; y < box.bottom; ++y)
      if (strokesOf(y * width_ + box.left, 1, box.width()) > kAcross) return false;
    for (int x = box.left; x < box.right; ++x)
      if (strokesOf(box.top * width_ + x, width_, box.height()) > kDown) return false;
    return true;
  }

  // A square of changed pixels, as large as a stroke is thick.
  bool hasNewStroke(const RipBox& box, int stroke) const {
    const int size = std::max(2, static_cast<int>(stroke / kAsThick)), gap = static_cast<int>(kBeside * box.height());
    const RipBox around = ripBoxIntersect({box.left - gap, box.top, box.right + gap, box.bottom}, all());
    std::vector<int> above(at(around.width())), row(above.size());  // the sides of the squares that end there
    for (int y = around.top; y < around.bottom; ++y) {
      for (int x = 0; x < around.width(); ++x) {
        const std::size_t i = at(x);
        const int least = x ? std::min({above[i - 1], above[i], row[i - 1]}) : 0;
        row[i] = changed_[at(y * width_ + around.left + x)] ? least + 1 : 0;
        if (row[i] >= size) return true;
      }
      above.swap(row);
    }
    return false;
  }

  Mask ink_, changed_;
};

}  // namespace

RipBox ripFindRedrawnFigure(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                            const std::vector<RipLetter>& letters, const RipLater& later) {
  const RipBox common = ripBoxIntersect(area, ripBoxIntersect(before.box(), after.box()));
  double least = kRipLargestSign * scale;
  for (const int step : kSteps) {
    if (common.empty() || later.signatures.empty() || least > std::max(common.width(), common.height())) break;
    const RipBox found = LargeFigures(before, after, common, scale * step, later).FindRedrawn(letters, least);
    if (!found.empty()) return found;
    least = kRipLargestSign * scale * step;
  }
  return {};
}
