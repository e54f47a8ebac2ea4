// Letters are known from the page's text. On scans, and where letters are drawn, ink that hangs together is a sign.
//
// A sign is lost when it hardly stands out from its ground any more, and another one when strokes were added to it or
// taken away. Figures can be changed without being touched, by others beside them.
#include "rip/ripsigns.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

#include "rip/ripink.h"

namespace {

constexpr double kLeast = 2.5;         // points: dots are there to write on
constexpr double kLine = 5;            // times as long as thick: "1" and "-" are shorter
constexpr double kAllAlong = 0.9;      // of its sides
constexpr int kContrast = 80;          // of 255: between ink and its ground
constexpr int kFaint = 12;             // the same for letters, which are known to be there
constexpr double kLegible = 0.3;       // of its contrast
constexpr double kReshaped = 0.12;     // of its place
constexpr double kBeside = 0.85;       // of a figure's height: nearer signs belong to its number
constexpr double kLargestFigure = 24;  // points: of those that are not known to be one

class Signs : RipInk {
 public:
  Signs(RipSurface& before, RipSurface& after, const RipBox& area, double scale, const RipLater& later)
      : RipInk(area, scale), before_(greysOf(before)), after_(greysOf(after)), ink_(inkOf(before_, kContrast)) {
    for (const RipBox& each : later.signatures) signatures_.push_back(within(each));
    for (const RipBox& each : later.boxes) boxes_.push_back(within(each));
    for (const RipBox& each : later.unknown) unknown_.push_back(within(each));
    dropLines(ink_);
  }

  RipBox FindOther(const std::vector<RipLetter>& letters) {
    std::vector<bool> left = ink_;
    for (const RipLetter& letter : letters) {
      const RipBox cell = within(letter.cell), sign = inkOfLetter(cell);
      forEach(cell, [&](int i) { left[at(i)] = false; });
      const bool ticked = letter.figure && anyMeets(boxes_, sign) && !isBox(sign);
      if (!letter.open && !sign.empty() &&
          (isOther(sign, letter.figure, letter.vertical) || (ticked && isReshaped(sign, true))))
        return onPicture(sign);
    }
    for (int start = 0; start < width_ * height_; ++start) {
      if (!left[at(start)]) continue;
      const std::vector<int> pixels = takeInk(left, start);
      const RipBox box = boundsOf(pixels);
      if (std::max(box.width(), box.height()) >= kRipLargestSign * scale_) {
        if (const RipBox part = findLostPart(pixels); !part.empty()) return onPicture(part);
      } else if (isSign(box) && isOther(box, box.height() < kLargestFigure * scale_, false)) {
        return onPicture(box);
      }
    }
    return {};
  }

 private:
  static bool anyMeets(const std::vector<RipBox>& boxes, const RipBox& box) {
    return std::ranges::any_of(boxes, [&](const RipBox& each) { return !ripBoxIntersect(each, box).empty(); });
  }
  static bool anyHas(const std::vector<RipBox>& boxes, int x, int y) { return anyMeets(boxes, {x, y, x + 1, y + 1}); }

  // ---- Ink

  // Notes the ink in the cell of a letter, however pale that is, and gives its bounds.
  RipBox inkOfLetter(const RipBox& cell) {
    if (cell.empty()) return {};
    const int ground = groundOf(before_, cell);
    int most = 0;
    forEach(cell, [&](int i) { most = std::max(most, std::abs(before_[at(i)] - ground)); });
    std::vector<int> pixels;
    forEach(cell, [&](int i) {
      ink_[at(i)] = most > kFaint && std::abs(before_[at(i)] - ground) > most / 2;
      if (ink_[at(i)]) pixels.push_back(i);
    });
    return boundsOf(pixels);
  }

  // ---- Signs

  static bool isLine(const RipBox& box) {
    const auto [least, most] = std::minmax({box.width(), box.height()});
    return most >= kLine * least;
  }
  bool isSign(const RipBox& box) const {
    return std::max(box.width(), box.height()) > kLeast * scale_ && !isLine(box) && !isBox(box);
  }
  // To be ticked: it has ink all along its sides, and little within.
  bool isBox(const RipBox& box) const {
    int sides = 0, all = 0;
    forEach(box, [&](int i) {
      const int x = i % width_, y = i / width_;
      all += ink_[at(i)];
      sides += ink_[at(i)] * ((x == box.left || x == box.right - 1) + (y == box.top || y == box.bottom - 1));
    });
    return sides > kAllAlong * 2 * (box.width() + box.height()) && all < box.width() * box.height() / 2;
  }

  bool isOther(const RipBox& box, bool figure, bool vertical) {
    return isLost(box) || (anyMeets(signatures_, box) && isReshaped(box, figure)) ||
           (figure && isContinued(box, vertical));
  }

  // How dark the ink of a sign is, and what lies between it.
  struct Tones {
    double ink = 0, ground = 0;
    double contrast() const { return std::fabs(ink - ground); }
  };
  Tones tonesOf(const Greys& greys, const RipBox& box) const {
    double sums[2] = {}, counts[2] = {};
    // A line through a dash leaves hardly any ground close to it.
    const auto around = [this](int size) { return std::max(1, static_cast<int>(kLeast * scale_ - size + 1) / 2); };
    const int across = around(box.width()), down = around(box.height());
    forEach({std::max(box.left - across, 0), std::max(box.top - down, 0), std::min(box.right + across, width_),
             std::min(box.bottom + down, height_)},
            [&](int i) {
              sums[ink_[at(i)]] += greys[at(i)];
              counts[ink_[at(i)]] += 1;
            });
    return counts[0] && counts[1] ? Tones{sums[1] / counts[1], sums[0] / counts[0]} : Tones();
  }

  bool isLost(const RipBox& box) const {
    // What was dark stays dark: another picture can have as much contrast.
    const Tones old = tonesOf(before_, box), now = tonesOf(after_, box);
    const double contrast = old.ink < old.ground ? now.ground - now.ink : now.ink - now.ground;
    return anyMeets(unknown_, box) || contrast < kLegible * old.contrast();
  }

  // Photos, charts and large letters are looked at piece by piece.
  RipBox findLostPart(const std::vector<int>& pixels) const {
    const int size = static_cast<int>(kRipLargestSign * scale_ / 2);
    std::map<std::pair<int, int>, std::vector<int>> parts;
    for (const int i : pixels) parts[{i / width_ / size, i % width_ / size}].push_back(i);
    for (const auto& [place, inked] : parts)
      if (const RipBox box = boundsOf(inked); isSign(box) && isLost(box)) return box;
    return {};
  }

  // An 8 can be made a 3, and a 1 a 4. The sign may get paler, or lie on a tinted ground. A pen that runs through a
  // letter goes on behind it; figures are too easily changed for that.
  bool isReshaped(const RipBox& box, bool figure) {
    const Tones old = tonesOf(before_, box), now = tonesOf(after_, box);
    if (old.contrast() == 0) return false;
    const double factor = (now.ink - now.ground) / (old.ink - old.ground);
    double changed = 0;
    forEach(box, [&](int i) {
      changed += std::fabs(after_[at(i)] - (now.ground + (before_[at(i)] - old.ground) * factor));
    });
    if (changed < kReshaped * now.contrast() * box.width() * box.height()) return false;
    return figure || !isCrossed(box);
  }
  bool isCrossed(const RipBox& box) {
    if (pens_.empty()) findPens();
    bool crossed = false;
    forEach(box, [&](int i) { crossed |= pens_[at(i)]; });
    return crossed;
  }
  // Their strokes hang together with the letters that they cross.
  void findPens() {
    Mask ink = inkOf(after_, kContrast);
    const auto isNew = [&](int i) { return std::abs(after_[at(i)] - before_[at(i)]) > kContrast / 2; };
    for (int i = 0; i < width_ * height_; ++i) ink[at(i)] = ink[at(i)] && (isNew(i) || ink_[at(i)]);
    dropLines(ink);  // these strike words out
    pens_.resize(ink.size());
    for (int start = 0; start < width_ * height_; ++start) {
      if (!ink[at(start)]) continue;
      const std::vector<int> pixels = takeInk(ink, start);
      std::vector<int> strokes;
      std::ranges::copy_if(pixels, std::back_inserter(strokes), isNew);
      const RipBox box = boundsOf(strokes);
      if (std::max(box.width(), box.height()) > kRipLargestSign * scale_)
        for (const int i : pixels) pens_[at(i)] = true;
    }
  }

  // Whether something new stands directly before or behind a figure: noughts, a sign, a point.
  bool isContinued(const RipBox& box, bool vertical) const {
    const int size = vertical ? box.width() : box.height(), gap = std::max(1, static_cast<int>(size * kBeside));
    RipBox before = box, behind = box;
    if (vertical) {
      before = {box.left, box.top - gap, box.right, box.top};
      behind = {box.left, box.bottom, box.right, box.bottom + gap};
    } else {
      before = {box.left - gap, box.top, box.left, box.bottom};
      behind = {box.right, box.top, box.right + gap, box.bottom};
    }
    for (RipBox side : {before, behind}) {
      side = ripBoxIntersect(side, {0, 0, width_, height_});
      if (anyMeets(unknown_, side)) return true;
      int added = 0;
      forEach(side, [&](int i) { added += isAdded(i) && !isInLine(i, 2 * size); });
      if (added > scale_) return true;
    }
    return false;
  }
  bool isAdded(int i) const {
    return std::abs(after_[at(i)] - before_[at(i)]) > kContrast / 2 && anyHas(signatures_, i % width_, i / width_);
  }
  // Frames and lines to sign on are longer than figures, and blocks larger.
  bool isInLine(int i, int longest) const {
    const auto run = [&](int step, int back, int on) {
      int length = 1;
      for (int k = 1; k <= back && length <= longest && isAdded(i - k * step); ++k) ++length;
      for (int k = 1; k <= on && length <= longest && isAdded(i + k * step); ++k) ++length;
      return length > longest;
    };
    const int x = i % width_, y = i / width_;
    return run(1, x, width_ - 1 - x) || run(width_, y, height_ - 1 - y);
  }

  std::vector<RipBox> signatures_, boxes_, unknown_;
  const Greys before_, after_;
  Mask ink_;
  Mask pens_;  // what hangs together over more than a sign in the second picture; empty until somebody asks
};

}  // namespace

RipBox ripFindOtherSign(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                        const std::vector<RipLetter>& letters, const RipLater& later) {
  const RipBox common = ripBoxIntersect(area, ripBoxIntersect(before.box(), after.box()));
  return common.empty() ? RipBox() : Signs(before, after, common, scale, later).FindOther(letters);
}
