/*
 * Estimates the white between two things that a page break has parted, from like things that stand
 * together on one page. The constructor compares the things of each page with each other and keeps
 * a look for each, with the white to its nearest neighbours. FindGap then gathers the whites of
 * looks like the two asked about and takes their middle value. Its indices are those of the
 * strip's things at construction, so none may be added, erased or moved in between.
 */
#include "corvan2/flow/tree/stripmargins.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/tree/nodeslike.h"

// Whether a small thing stands right before a text, as bullets do.
static bool isSignOf(const VNKStripThing& sign, const VNKStripThing& text) {
  constexpr double kWide = 1.5, kNear = 2;  // ems
  return sign.kind != VNKStripKind::Ground && sign.right - sign.left < kWide * text.size && sign.right <= text.left &&
         text.left - sign.right < kNear * text.size && sign.from < text.to && sign.to > text.from;
}

VNKStripMargins::VNKStripMargins(const VNKReadStrip& strip) : looks_(strip.things.size()) {
  const std::vector<VNKStripThing>& things = strip.things;
  // Things must be grouped by page, as each run of equal pages is measured by itself.
  for (std::size_t begin = 0, end = 0; begin < things.size(); begin = end) {
    while (end < things.size() && strip.items[end].page == strip.items[begin].page) ++end;
    for (std::size_t i = begin; i < end; ++i) {
      const VNKStripThing& thing = things[i];
      Look& look = looks_[i];
      if (thing.kind == VNKStripKind::Ground) continue;
      look.left = thing.left, look.right = thing.right, look.size = thing.size;
      look.text = thing.kind == VNKStripKind::Line;
      look.bold = look.text && vnkTextIsBold(*strip.items[i].node);
      std::optional<std::size_t> above, below;
      for (std::size_t j = begin; j < end; ++j) {
        const VNKStripThing& other = things[j];
        if (j == i) continue;
        look.marked |= look.text && isSignOf(other, thing);
        if (other.kind == VNKStripKind::Ground || other.left >= thing.right || other.right <= thing.left) continue;
        // The middle of the other decides, so a slight overlap still counts: with `from` at 100,
        // one from 90 to 104 is above, as 194 < 200. Its white of -4 becomes 0 below.
        if (other.from + other.to < 2 * thing.from && (!above || other.to > things[*above].to)) above = j;
        if (other.from + other.to > 2 * thing.to && (!below || other.from < things[*below].from)) below = j;
      }
      // Where the edge of a ground lies in the white, that isn't the margin of the two things
      // alone, and none is kept.
      const auto parts = [&](double from, double to) {
        return std::any_of(things.begin() + static_cast<std::ptrdiff_t>(begin),
                           things.begin() + static_cast<std::ptrdiff_t>(end), [=](const VNKStripThing& ground) {
                             const auto isThere = [=](double at) {
                               return at > from - kVNKStripSame && at < to + kVNKStripSame;
                             };
                             return ground.kind == VNKStripKind::Ground && (isThere(ground.from) || isThere(ground.to));
                           });
      };
      // A negative `para` is no paragraph, so two such things still count as different.
      const auto isOther = [&](std::size_t j) { return thing.para < 0 || things[j].para != thing.para; };
      if (above && isOther(*above) && !parts(things[*above].to, thing.from))
        look.above = std::max(thing.from - things[*above].to, 0.0), look.over = *above;
      if (below && isOther(*below) && !parts(thing.to, things[*below].from))
        look.below = std::max(things[*below].from - thing.to, 0.0);
    }
  }
}

bool VNKStripMargins::isLike(const Look& a, const Look& b) {
  constexpr double kSameSize = 0.1;  // points
  // The right edge of a line depends on its words, so only other things must share it.
  return a.text == b.text && a.bold == b.bold && a.marked == b.marked && std::fabs(a.size - b.size) < kSameSize &&
         vnkStripIsNear(a.left, b.left) && (a.text || vnkStripIsNear(a.right, b.right));
}

// More white than this is no margin.
static std::optional<double> findMiddle(std::vector<double>& whites) {
  constexpr double kMost = 60;  // points
  std::erase_if(whites, [](double white) { return white > kMost; });
  if (whites.empty()) return {};
  std::ranges::sort(whites);
  // Of an even number the upper one: 8 and 12 give 12.
  return whites[whites.size() / 2];
}

std::optional<double> VNKStripMargins::FindGap(std::size_t last, std::size_t next) const {
  std::vector<double> above, below, between;
  for (const Look& each : looks_) {
    if (each.below && isLike(each, looks_[last])) below.push_back(*each.below);
    if (!each.above || !isLike(each, looks_[next])) continue;
    above.push_back(*each.above);
    if (isLike(looks_[each.over], looks_[last])) between.push_back(*each.above);
  }
  // Pairs like both tell the gap itself; otherwise the larger margin wins, so 12 above and 8 below
  // give 12.
  if (const std::optional<double> known = findMiddle(between)) return known;
  const std::optional<double> over = findMiddle(above), under = findMiddle(below);
  return std::max(over, under);  // none is less than any
}
