// What is new is looked at as ink: letters, outlines and pictures of letters read alike. A new sign goes on with a word
// when it stands in its line, near it, and nothing is between them. Farther away only a line by itself does, in the
// same size and on the same base: then people see one row.
#include <algorithm>
#include <cstdlib>
#include <functional>

#include "rip/ripink.h"
#include "rip/ripsigns.h"

namespace {

constexpr int kContrast = 80;   // of 255: between the page's ink and its ground
constexpr int kPale = 30;       // the same for new ink, which may be pale on purpose
constexpr double kLeast = 2.5;  // points
constexpr double kThin = 2;     // points: of lines to write on
constexpr double kDots = 3;     // points between those of a dotted one
constexpr double kNear = 1.3;   // heights of a line, as the next ones
constexpr double kFar = 8;
constexpr double kSmallest = 0.25;
constexpr double kTallest = 1.3;
constexpr double kInLine = 0.7;     // of a new sign's height
constexpr double kDivides = 1.5;    // times as high as the line
constexpr double kSameSize = 0.12;  // of a sign's height, as large or as far off the base

// A letter of the page, or something drawn that may be one.
struct Sign {
  RipBox ink, line;  // `line`: as high as its font
  bool awaits = false;
};

class Continued : RipInk {
 public:
  Continued(RipSurface& before, RipSurface& after, const RipBox& area, double scale, const RipLater& later, bool turned)
      : RipInk(area, scale, turned), page_(inkOf(greysOf(before), kContrast)), signs_(page_) {
    dropLines(signs_);
    for (const RipBox& each : later.earlier) earlier_.push_back(within(each));
    findNew(greysOf(before), greysOf(after), later.placed);
  }

  RipBox Find(const std::vector<RipLetter>& letters) {
    if (new_.empty()) return {};
    for (const Sign& sign : signsOf(letters))
      for (const RipBox& added : new_)
        if (goesOn(sign, added)) return onPicture(sign.ink);
    return {};
  }

 private:
  static bool anyHas(const std::vector<RipBox>& boxes, int x, int y) {
    return std::ranges::any_of(
        boxes, [&](const RipBox& box) { return x >= box.left && x < box.right && y >= box.top && y < box.bottom; });
  }

  // A pen's strokes hang together with the letters that they cross, and are no signs between them.
  void findNew(const Greys& before, const Greys& after, const std::vector<RipBox>& placed) {
    shown_ = inkOf(after, kPale);
    const auto isNew = [&](int i) { return std::abs(after[at(i)] - before[at(i)]) > kPale; };
    Mask left(shown_.size());
    for (const RipBox& each : placed) forEach(within(each), [&](int i) { left[at(i)] = shown_[at(i)]; });
    dropLines(left);
    for (int start = 0; start < width_ * height_; ++start) {
      if (!left[at(start)]) continue;
      std::vector<int> strokes = takeInk(left, start);
      std::erase_if(strokes, std::not_fn(isNew));
      const RipBox box = boundsOf(strokes);
      if (std::max(box.width(), box.height()) > kLeast * scale_) new_.push_back(box);
    }
  }

  std::vector<Sign> signsOf(const std::vector<RipLetter>& letters) const {
    std::vector<Sign> signs;
    Mask left = signs_;
    const auto add = [&](const Sign& sign) {
      if (!anyHas(earlier_, (sign.ink.left + sign.ink.right) / 2, (sign.ink.top + sign.ink.bottom) / 2))
        signs.push_back(sign);
    };
    for (const RipLetter& letter : letters) {
      const RipBox cell = within(letter.cell);
      std::vector<int> pixels;
      forEach(cell, [&](int i) {
        if (left[at(i)]) pixels.push_back(i);
        left[at(i)] = false;
      });
      const RipBox ink = boundsOf(pixels);
      if (!cell.empty() && letter.vertical == turned_) add({ink.empty() ? cell : ink, cell, letter.awaits});
    }
    for (int start = 0; start < width_ * height_ && !turned_; ++start) {
      if (!left[at(start)]) continue;
      const RipBox ink = boundsOf(takeInk(left, start));
      const int more = ink.height() / 5;
      if (ink.height() > kLeast * scale_ && std::max(ink.width(), ink.height()) < kRipLargestSign * scale_)
        add({ink, {ink.left, ink.top - more, ink.right, ink.bottom + more}});
    }
    return signs;
  }

  bool goesOn(const Sign& sign, const RipBox& added) const {
    const RipBox& line = sign.line;
    const bool behind = added.left >= sign.ink.right - 1;
    const int gap = behind ? added.left - sign.ink.right : sign.ink.left - added.right;
    if (gap < -1 || gap > kFar * line.height() || (behind && sign.awaits)) return false;
    const int common = std::min(line.bottom, added.bottom) - std::max(line.top, added.top);
    if (common < kInLine * added.height() || added.height() < kSmallest * line.height() ||
        added.height() > kTallest * line.height())
      return false;
    if (gap > kNear * line.height() && !isOfOneRow(sign, added)) return false;
    const RipBox between = behind ? RipBox{sign.ink.right, line.top, added.left, line.bottom}
                                  : RipBox{added.right, line.top, sign.ink.left, line.bottom};
    return !isDivided(between) && !isOnLine(sign, added) && runsAlong(added);
  }

  // Letters stand closer to each other than lines do: what was written across the word doesn't go on with it. Some
  // letters touch, so those around it are asked, too.
  bool runsAlong(const RipBox& added) const {
    int votes = 0;
    for (const RipBox& each : new_)
      if (std::max(gapAlong(each, added), gapAcross(each, added)) < added.height()) votes += directionOf(each);
    return votes >= 0;
  }
  static int gapAlong(const RipBox& a, const RipBox& b) { return std::max(a.left - b.right, b.left - a.right); }
  static int gapAcross(const RipBox& a, const RipBox& b) { return std::max(a.top - b.bottom, b.top - a.bottom); }
  int directionOf(const RipBox& added) const {
    int along = width_ + height_, across = along;
    for (const RipBox& each : new_) {
      if (each == added) continue;
      const int x = gapAlong(each, added), y = gapAcross(each, added);
      if (y < 0) along = std::min(along, std::max(x, 0));
      if (x < 0) across = std::min(across, std::max(y, 0));
    }
    return (along < across) - (along > across);
  }

  // With nothing else that is new above or below it.
  bool isOfOneRow(const Sign& sign, const RipBox& added) const {
    const double size = sign.ink.height(), most = std::max(1.0, kSameSize * size);
    if (std::abs(added.height() - size) > most || std::abs(added.bottom - sign.ink.bottom) > most) return false;
    const int height = sign.line.height();
    return std::ranges::none_of(new_, [&](const RipBox& each) {
      const bool other = each.bottom <= sign.line.top || each.top >= sign.line.bottom;
      return other && each.bottom > sign.line.top - height && each.top < sign.line.bottom + height;
    });
  }

  // By other signs of the page, or by an upright line of a table or a frame.
  bool isDivided(const RipBox& between) const {
    bool divided = false;
    forEach(between, [&](int i) { divided |= signs_[at(i)]; });
    const int least = static_cast<int>(kDivides * between.height());
    for (int x = between.left; x < between.right && !divided; ++x) {
      const int middle = (between.top + between.bottom) / 2;
      int top = middle, bottom = middle;
      while (top > 0 && shown_[at((top - 1) * width_ + x)]) --top;
      while (bottom < height_ && shown_[at(bottom * width_ + x)]) ++bottom;
      divided = bottom - top > least;
    }
    return divided;
  }

  // One to write on: thin or dotted, with nothing else close above and below it, and not drawn under the word itself.
  bool isOnLine(const Sign& sign, const RipBox& added) const {
    const int size = sign.line.height(), thin = static_cast<int>(kThin * scale_);
    const auto isInked = [&](int x, int y) { return y >= 0 && y < height_ && page_[at(y * width_ + x)]; };
    const auto isLine = [&](int x, int y) {
      return isInked(x, y) && !isInked(x, y - thin - 1) && !isInked(x, y + thin + 1);
    };
    const auto hasLine = [&](int left, int right, int y) {
      int last = left;
      for (int x = left; x < right; ++x) {
        if (isLine(x, y)) last = x;
        if (x - last > kDots * scale_) return false;
      }
      return last > left;
    };
    for (int y = added.bottom - size / 4; y < std::min(added.bottom + size * 3 / 4, height_); ++y)
      if (hasLine(added.left, added.right, y)) return !hasLine(sign.ink.left, sign.ink.right, y);
    return false;
  }

  const Mask page_;  // all that is inked there
  Mask signs_;       // the same without lines
  Mask shown_;       // all that is inked now
  std::vector<RipBox> new_, earlier_;
};

}  // namespace

RipBox ripFindContinued(RipSurface& before, RipSurface& after, const RipBox& area, double scale,
                        const std::vector<RipLetter>& letters, const RipLater& later) {
  const RipBox common = ripBoxIntersect(area, ripBoxIntersect(before.box(), after.box()));
  if (common.empty() || later.placed.empty()) return {};
  const RipBox found = Continued(before, after, common, scale, later, false).Find(letters);
  if (!found.empty() || std::ranges::none_of(letters, &RipLetter::vertical)) return found;
  return Continued(before, after, common, scale, later, true).Find(letters);
}
