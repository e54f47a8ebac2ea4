// Lines and frames are there to write on, and letters are looked at one by one. What is left is drawn with a broad
// brush: bars, pictures, shadings.
#include <algorithm>
#include <cstdlib>

#include "rip/ripink.h"
#include "rip/ripsigns.h"

namespace {

constexpr int kContrast = 80;    // of 255: between paint and its ground
constexpr double kHidden = 0.7;  // of that
constexpr double kBroad = 3;     // points

// Knows the place and as much around it.
class Covered : RipInk {
 public:
  Covered(RipSurface& before, RipSurface& after, const RipBox& area, double scale)
      : RipInk(area, scale), before_(greysOf(before)), after_(greysOf(after)) {}

  RipBox Find(const RipBox& place) const {
    const RipBox box = within(place);
    if (box.empty()) return {};
    // A light box on a dark page is there to write in.
    const int ground = std::max(groundOf(before_, box), groundOf(before_, all()));
    const int broad = static_cast<int>(kBroad * scale_);
    std::vector<int> sides(before_.size());  // of the largest hidden square that ends at each pixel
    RipBox found;
    forEach(box, [&](int i) {
      const int paint = std::abs(before_[at(i)] - ground);
      if (!found.empty() || paint <= kContrast || std::abs(after_[at(i)] - before_[at(i)]) < kHidden * paint) return;
      const int x = i % width_, y = i / width_;
      sides[at(i)] =
          x > 0 && y > 0 ? 1 + std::min({sides[at(i - 1)], sides[at(i - width_)], sides[at(i - width_ - 1)]}) : 1;
      if (sides[at(i)] > broad) found = {x - broad, y - broad, x + 1, y + 1};
    });
    return found.empty() ? found : onPicture(found);
  }

 private:
  const Greys before_, after_;
};

}  // namespace

RipBox ripFindCovered(RipSurface& before, RipSurface& after, const RipBox& place, double scale) {
  const int across = place.width() / 2, down = place.height() / 2;
  const RipBox area =
      ripBoxIntersect({place.left - across, place.top - down, place.right + across, place.bottom + down},
                      ripBoxIntersect(before.box(), after.box()));
  return area.empty() ? RipBox() : Covered(before, after, area, scale).Find(place);
}
