// What is new is looked at as ink: letters, outlines and pictures of letters read alike. A new sign goes on with a word
// when it stands in its line, near it, and nothing is between them. Farther away only a line by itself does, in the
// same size and on the same base: then people see one row. The next line of a text is known by its size and its
// beginning, and nothing may squeeze in between two lines, or stand in a box that was left empty.
#include <algorithm>
#include <cstdlib>
#include <functional>

#include "global/vnkprogress.h"
#include "rip/ripink.h"
#include "rip/ripsigns.h"

namespace {

constexpr int kContrast = 80;       // of 255: between the page's ink and its ground
constexpr int kPale = 30;           // the same for new ink, which may be pale on purpose
constexpr double kLeast = 2.5;      // points
constexpr double kThin = 2;         // points: of lines to write on
constexpr double kLine = 5;         // times as long as thick
constexpr double kDots = 3;         // points between those of a dotted one
constexpr double kNear = 1.3;       // heights of a line, as the next ones
constexpr double kFar = 5;          // beyond that stands a column of its own
constexpr double kIndent = 0.5;     // between the beginnings of two lines
constexpr double kNextLine = 0.6;   // the same between two lines
constexpr double kLargestBox = 20;  // points: to be ticked
constexpr double kSmallest = 0.25;
constexpr double kTallest = 1.3;
constexpr double kInLine = 0.7;     // of a new sign's height
constexpr double kDivides = 1.5;    // times as high as the line
constexpr double kFullStop = 0.2;   // of the line's height
constexpr double kSameSize = 0.12;  // of a sign's height, as large or as far off the base

// A letter of the page, or something drawn that may be one.
struct Sign {
  RipBox ink, line;  // `line`: as high as its font
  bool awaits = false;
};

class Continued : RipInk {
 public:
  Continued(RipSurface& before, RipSurface& after, const RipBox& area, double scale, const RipLater& later, bool turned)
      : RipInk(area, scale, turned),
        progress_(later.progress),
        page_(inkOf(greysOf(before), kContrast)),
        signs_(page_) {
    dropLines(signs_);
    for (const RipBox& each : later.earlier) earlier_.push_back(within(each));
    findNew(greysOf(before), greysOf(after), later.placed);
  }

  RipBox Find(const std::vector<RipLetter>& letters) {
    if (new_.empty()) return {};
    for (const RipBox& added : new_)
      if (isInEarlier(added)) return onPicture(added);
    const std::vector<Sign> signs = signsOf(letters);
    std::ranges::sort(new_, {}, &RipBox::top);
    for (const Sign& sign : signs) {
      if (isStopped()) return {};
      // Neither higher nor lower than the next lines: there can be thousands of both.
      const int reach = 3 * std::max(sign.line.height(), 1);
      for (auto added = std::ranges::lower_bound(new_, sign.line.top - reach, {}, &RipBox::top);
           added != new_.end() && added->top < sign.line.bottom + reach; ++added)
        if (goesOn(sign, *added) || isTicked(sign, *added) || isNextLine(signs, sign, *added))
          return onPicture(sign.ink);
    }
    return {};
  }

 private:
  bool isStopped() const { return progress_ && progress_->PollStep(); }

  // People sign beside each other, and long strokes may reach over. Letters in somebody's frame read as his own.
  bool isInEarlier(const RipBox& added) const {
    return std::max(added.width(), added.height()) < kRipLargestSign * scale_ &&
           anyHas(earlier_, (added.left + added.right) / 2, (added.top + added.bottom) / 2);
  }

  static bool anyHas(const std::vector<RipBox>& boxes, int x, int y) {
    return std::ranges::any_of(
        boxes, [&](const RipBox& box) { return x >= box.left && x < box.right && y >= box.top && y < box.bottom; });
  }

  // A pen's strokes hang together with the letters that they cross, and are no signs between them.
  void findNew(const Greys& before, const Greys& after, const std::vector<RipBox>& placed) {
    shown_ = inkOf(after, kPale);
    dark_ = inkOf(after, kContrast);
    const auto isNew = [&](int i) { return std::abs(after[at(i)] - before[at(i)]) > kPale; };
    Mask left(shown_.size());
    for (const RipBox& each : placed) forEach(within(each), [&](int i) { left[at(i)] = shown_[at(i)]; });
    dropLines(left);
    for (int start = 0; start < width_ * height_; ++start) {
      if (!left[at(start)]) continue;
      std::vector<int> strokes = takeInk(left, start);
      std::erase_if(strokes, std::not_fn(isNew));
      const RipBox box = boundsOf(strokes);
      if (!box.empty()) marks_.push_back(box);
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
      if (!letter.open && !cell.empty() && letter.vertical == turned_)
        add({ink.empty() ? cell : ink, cell, letter.awaits});
    }
    for (int start = 0; start < width_ * height_ && !turned_; ++start) {
      if (!left[at(start)]) continue;
      const RipBox ink = boundsOf(takeInk(left, start));
      const int more = ink.height() / 5;
      const auto [least, most] = std::minmax({ink.width(), ink.height()});
      if (ink.height() > kLeast * scale_ && most < kRipLargestSign * scale_ && most < kLine * least)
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
    return !isDivided(between, behind) && !isOnLine(sign, added) && runsAlong(added);
  }

  // A small box or ring with nothing in it says no.
  bool isTicked(const Sign& box, const RipBox& added) const {
    const RipBox& ink = box.ink;
    const auto [least, most] = std::minmax({ink.width(), ink.height()});
    const int x = (added.left + added.right) / 2, y = (added.top + added.bottom) / 2;
    if (x < ink.left || x >= ink.right || y < ink.top || y >= ink.bottom || most > kLargestBox * scale_ ||
        least < kLeast * scale_ || 2 * most > 3 * least || added.width() > 2 * most || added.height() > 2 * most)
      return false;
    bool empty = true;
    const RipBox within{ink.left + least / 4, ink.top + least / 4, ink.right - least / 4, ink.bottom - least / 4};
    forEach(within, [&](int i) { empty &= !page_[at(i)]; });
    return empty;
  }

  // A line above or below the page's own, as close as these are, that begins where they do and is as large; or anything
  // that squeezes in between them.
  bool isNextLine(const std::vector<Sign>& signs, const Sign& sign, const RipBox& added) const {
    const int height = sign.line.height();
    const auto isAbove = [&](const Sign& each) {
      const int gap = added.top - each.line.bottom;
      return gap > -height / 4 && gap < kNextLine * height;
    };
    const auto isBelow = [&](const Sign& each) {
      const int gap = each.line.top - added.bottom;
      return gap > -height / 4 && gap < kNextLine * height;
    };
    const auto isOver = [&](const Sign& each) { return each.ink.left < added.right && added.left < each.ink.right; };
    const bool above = isAbove(sign);
    if ((!above && !isBelow(sign)) || added.height() < kSmallest * height || added.height() > kTallest * height ||
        isOnLine({}, added) || !runsAlong(added))
      return false;
    if (above && isOver(sign) &&
        std::ranges::any_of(signs, [&](const Sign& each) { return isOver(each) && isBelow(each); }))
      return true;
    if (std::abs(sign.ink.left - added.left) > kIndent * height) return false;
    std::vector<RipBox> page;
    for (const Sign& each : signs) page.push_back(each.ink);
    const int own = tallestOfLine(page, sign.ink, height), other = tallestOfLine(new_, added, height);
    return own > 0 && other > 0 && std::abs(own - other) <= std::max(1.0, kSameSize * own);
  }
  // Of the signs that stand behind the first one of a line; 0 when it isn't the first.
  static int tallestOfLine(const std::vector<RipBox>& signs, const RipBox& first, int height) {
    int tallest = 0;
    for (const RipBox& each : signs) {
      if (each.bottom <= first.top || each.top >= first.bottom || each.left > first.left + kFar * height) continue;
      if (each.left < first.left && each.right > first.left - 2 * height) return 0;
      if (each.left >= first.left) tallest = std::max(tallest, each.height());
    }
    return tallest;
  }

  // Letters stand closer to each other than lines do: what was written across the word doesn't go on with it. Some
  // letters touch, so those around it are asked, too.
  bool runsAlong(const RipBox& added) const {
    if (isStopped()) return false;
    int votes = 0, others = 0;
    for (const RipBox& each : new_) {
      if (std::max(gapAlong(each, added), gapAcross(each, added)) >= added.height()) continue;
      votes += directionOf(each);
      others += each != added;
    }
    return votes > 0 || others == 0;
  }
  static int gapAlong(const RipBox& a, const RipBox& b) { return std::max(a.left - b.right, b.left - a.right); }
  static int gapAcross(const RipBox& a, const RipBox& b) { return std::max(a.top - b.bottom, b.top - a.bottom); }
  int directionOf(const RipBox& added) const {
    int along = width_ + height_, across = along;
    for (const RipBox& each : marks_) {  // colons and hyphens stand between letters, too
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
      const bool other = each.bottom <= added.top || each.top >= added.bottom;
      return other && each.bottom > sign.line.top - height && each.top < sign.line.bottom + height;
    });
  }

  // By other signs of the page, by an upright line of its tables, or by a frame that is new: a bar alone is only one
  // more sign, and behind a full stop people read on. `behind` tells on which side of it the new sign stands.
  bool isDivided(const RipBox& between, bool behind) const {
    std::vector<int> pixels;
    forEach(between, [&](int i) {
      if (signs_[at(i)]) pixels.push_back(i);
    });
    const RipBox sign = boundsOf(pixels);
    bool divided = !sign.empty() && std::max(sign.width(), sign.height()) > kFullStop * between.height();
    const int least = static_cast<int>(kDivides * between.height()), middle = (between.top + between.bottom) / 2;
    for (int x = between.left; x < between.right && !divided; ++x) {
      const auto lineIn = [&](const Mask& ink) {
        int top = middle, bottom = middle;
        while (top > 0 && ink[at((top - 1) * width_ + x)]) --top;
        while (bottom < height_ && ink[at(bottom * width_ + x)]) ++bottom;
        return RipBox{x, top, x + 1, bottom};
      };
      const auto turnsIn = [&](int y) {
        const int end = behind ? x + least : x - least;
        if (std::min(x, end) < 0 || std::max(x, end) >= width_) return false;
        bool inked = true;
        for (int i = std::min(x, end); i < std::max(x, end); ++i) inked &= dark_[at(y * width_ + i)];
        return inked;
      };
      const RipBox line = lineIn(dark_);
      divided =
          lineIn(page_).height() > least || (line.height() > least && turnsIn(line.top) && turnsIn(line.bottom - 1));
    }
    return divided;
  }

  // One to write on: thin or dotted, with nothing else close above and below it, and not drawn under the word itself.
  bool isOnLine(const Sign& sign, const RipBox& added) const {
    const int size = std::max(sign.line.height(), added.height()), thin = static_cast<int>(kThin * scale_);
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
    // Longer than a letter, for these have thin strokes, too.
    const int least = std::max(added.width(), 2 * size);
    for (int y = added.bottom - size / 4; y < std::min(added.bottom + size * 3 / 4, height_); ++y)
      if (hasLine(added.left, std::min(added.left + least, width_), y) ||
          hasLine(std::max(added.right - least, 0), added.right, y))
        return sign.ink.empty() || !hasLine(sign.ink.left, sign.ink.right, y);
    return false;
  }

  VNKProgress* const progress_;
  const Mask page_;                            // all that is inked there
  Mask signs_;                                 // the same without lines
  Mask shown_;                                 // all that is inked now, however pale
  Mask dark_;                                  // the same without what is pale
  std::vector<RipBox> new_, marks_, earlier_;  // `marks_`: the new signs with dots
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
