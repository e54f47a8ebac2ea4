/*
 * Tells apart the white between the things of a strip: blank lines, the usual distance of
 * paragraphs, and the white in rows and around buttons. Depths grow downwards, and a thing has the
 * same number as its item. vnkStripFindSpacing finds the usual line height and spacing, on which
 * the search for blank lines and the gap between two pages build, so it has to run before them.
 * What is found goes into the things as blanks, insets or a common paragraph, or is returned as a
 * distance.
 */
#include "corvan2/flow/tree/stripwhite.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>

#include "corvan2/flow/tree/stripparagraphs.h"
#include "corvan2/page/tree/nodeslike.h"

namespace {

constexpr double kSameSize = 0.1;  // points

// The numbers of all things of a page, which stand behind each other.
auto findThingsOn(const VNKReadStrip& strip, int page) {
  const auto own = std::ranges::equal_range(strip.items, page, {}, &VNKStripItem::page);
  const auto first = static_cast<std::size_t>(own.begin() - strip.items.begin());
  return std::views::iota(first, first + own.size());
}

// Whether a single line has larger letters than most text.
bool isHeading(const VNKReadStrip& strip, std::size_t i) {
  constexpr double kLarger = 1.2;
  const VNKStripThing& thing = strip.things[i];
  return thing.kind == VNKStripKind::Line && thing.to - thing.from > kLarger * strip.line;
}

}  // namespace

void vnkStripFindSpacing(VNKReadStrip& strip) {
  constexpr double kExact = 0.1;      // points
  std::map<long, int> heights, gaps;  // in tenths of points
  const auto mostOf = [](const std::map<long, int>& counts) {
    const auto most = std::ranges::max_element(counts, {}, [](const auto& each) { return each.second; });
    return most == counts.end() ? 0 : static_cast<double>(most->first) / 10;
  };
  for (const VNKStripThing& thing : strip.things)
    if (thing.kind == VNKStripKind::Line) ++heights[std::lround(10 * (thing.to - thing.from))];
  strip.line = mostOf(heights);
  for (std::size_t i = 0; i + 1 < strip.things.size(); ++i) {
    const VNKStripThing &one = strip.things[i], &other = strip.things[i + 1];
    if (one.kind != VNKStripKind::Line || other.kind != VNKStripKind::Line || one.para == other.para) continue;
    const double gap = other.from - one.to, lines = std::round(gap / strip.line);
    if (strip.items[i].page != strip.items[i + 1].page || std::fabs(other.size - one.size) > kExact || gap < -kExact)
      continue;
    // Gaps of whole lines are blank lines and don't count as spacing. With lines of 12 points, 24
    // is left out, while 8 rounds to one line but is 4 away from it and counts. A gap of 0 counts
    // too, so paragraphs that mostly touch give no spacing.
    if (lines < 1 || std::fabs(gap - lines * strip.line) > kExact) ++gaps[std::lround(10 * gap)];
  }
  strip.spacing = std::max(mostOf(gaps), 0.0);
}

// Takes the white above each thing from top to bottom, subtracts what its kind has anyway, and
// makes blank lines of the rest if that is at least 0.85 of a line.
void vnkStripFindBlankLines(VNKReadStrip& strip) {
  if (strip.typeset) return;
  std::vector<VNKStripThing>& things = strip.things;
  constexpr double kLeast = 0.85, kPart = 0.1;  // of a line
  std::vector<std::size_t> order;
  for (std::size_t i = 0; i < things.size(); ++i)
    if (things[i].kind != VNKStripKind::Ground) order.push_back(i);
  std::ranges::stable_sort(order, {}, [&things](std::size_t i) { return things[i].from; });
  struct White {
    std::size_t thing, above;
    double high;
  };
  std::vector<White> whites;
  std::optional<std::size_t> above;
  for (const std::size_t i : order) {
    if (above) whites.push_back({i, *above, things[i].from - things[*above].to});
    // The lowest reach so far counts, not the last thing: a short line beside a high picture must
    // not make the white below them look higher.
    if (!above || things[i].to > things[*above].to) above = i;
  }
  const auto isBehindText = [&things](const White& white) { return things[white.above].kind == VNKStripKind::Line; };
  const auto isBelowPicture = [&things](const White& white) {
    const VNKStripThing& above = things[white.above];
    return above.kind == VNKStripKind::Whole && above.to - above.from > kVNKNodeThin;
  };
  double behindText = HUGE_VAL, behindOthers = HUGE_VAL;  // above titles
  double belowPictures = HUGE_VAL;                        // all of them have that
  for (const White& white : whites) {
    // Titles that touch what is above them would bring the least white down to about 0, and the
    // usual white above the other titles would then count as blank lines.
    if (white.high < kVNKStripSame) continue;
    double& least = isBehindText(white) ? behindText : behindOthers;
    if (things[white.thing].title) least = std::min(least, white.high);
    if (isBelowPicture(white)) belowPictures = std::min(belowPictures, white.high);
  }
  // Blank lines between them stand apart from the text above as all paragraphs do.
  const bool blankAboveTitles = behindText < HUGE_VAL && behindText > behindOthers + kVNKStripSame;
  const double aboveTitles = blankAboveTitles ? 0 : std::min(behindText, behindOthers);
  for (const White& white : whites) {
    VNKStripThing& thing = things[white.thing];
    const double own = thing.title             ? aboveTitles
                       : isBehindText(white)   ? strip.spacing
                       : isBelowPicture(white) ? belowPictures
                                               : 0;
    const double blank = thing.inset > kLeast * strip.line ? thing.inset : white.high - own;
    if (blank < kLeast * strip.line) continue;
    // They would stand at the head of this page.
    const int page = strip.items[white.thing].page;
    // The first blank line begins at thing.from - blank. If it would end below the foot of the
    // page before, the white comes from the change of pages. White from an inset is kept, as it
    // belongs to the thing itself.
    if (strip.items[white.above].page < page && thing.inset < kLeast * strip.line &&
        thing.from - blank + strip.line > strip.pages[page - 1].begin + strip.pages.HeightOf(page - 1))
      continue;
    const bool isInBox = std::ranges::any_of(things, [&](const VNKStripThing& ground) {
      return ground.kind == VNKStripKind::Ground && ground.from < thing.from - white.high + kVNKStripSame &&
             ground.to > thing.from;
    });
    if (isInBox) continue;
    thing.blank = blank;
    // Each blank line brings its own spacing: with lines of 12, spacing of 6 and white of 36,
    // blank is 30, and (30 + 6) / 18 gives 2. The added tenth keeps a quotient just below 2 from
    // being cut down to 1.
    thing.blanks = std::max(static_cast<int>((blank + strip.spacing) / (strip.line + strip.spacing) + kPart), 1);
    thing.line = strip.line;
    // Headings keep with the next line, also a blank one.
    VNKStripThing& title = things[white.above];
    // A heading 18 high with white of 24 below it and lines of 12 gets 18 + 18 = 36, which is half
    // a line more than to the middle of the white.
    if (isHeading(strip, white.above)) title.keeps = title.to - title.from + (white.high + strip.line) / 2;
  }
}

// Whether something stands between two lines, or a box begins or ends there.
static bool isParted(const VNKReadStrip& strip, const VNKStripThing& above, const VNKStripThing& below) {
  const auto isBetween = [&](double height) {
    return height > above.to - kVNKStripSame && height < below.from + kVNKStripSame;
  };
  return std::ranges::any_of(strip.things, [&](const VNKStripThing& each) {
    if (each.left > below.right || each.right < below.left) return false;
    return each.kind == VNKStripKind::Ground ? isBetween(each.from) || isBetween(each.to)
                                             : isBetween((each.from + each.to) / 2);
  });
}

// A line may begin in one text and end in another, so it is looked up by its beginning and stored
// by its end. It joins the paragraph of the line it finds, also where no blank lines are between
// them. The stored pointers need strip.things to keep its size meanwhile.
void vnkStripFindBlankLinesWithin(VNKReadStrip& strip) {
  constexpr double kPart = 0.15;                   // of a line
  std::map<const DKDict*, VNKStripThing*> lastOf;  // the last line of each text
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& thing = strip.things[i];
    if (thing.kind != VNKStripKind::Line || !strip.items[i].begins) continue;
    auto above = lastOf.find(vnkStripFindText(strip, strip.items[i], false));
    const double line = thing.to - thing.from;
    if (above != lastOf.end() && thing.from > above->second->to + line / 2 && isParted(strip, *above->second, thing))
      above = lastOf.end();
    const double white = above == lastOf.end() ? 0 : (thing.from - above->second->to) / line;
    // White has to be close to a whole number of lines: with lines of 12, a gap of 25 is 2.08 and
    // gives 2 blank lines, while 18 is 1.5 and gives none.
    if (white > 1 - kPart && std::fabs(white - std::round(white)) < kPart) {
      thing.begins = false;  // they have room on the page above, or go along
      thing.blank = white * line;
      thing.blanks = static_cast<int>(std::lround(white));
      thing.line = line;
    }
    if (above != lastOf.end()) thing.para = above->second->para;
    lastOf[vnkStripFindText(strip, strip.items[i], true)] = &thing;
  }
}

// The white above texts of a page that stand below their like as one does below another: so do the items below the name
// of an employer, whatever stands beside both.
static std::vector<double> findLikeGaps(const VNKReadStrip& strip, std::size_t last, std::size_t next) {
  const std::vector<VNKStripThing>& things = strip.things;
  const std::vector<VNKStripItem>& items = strip.items;
  const auto isLike = [&](std::size_t i, std::size_t other) {
    return things[i].kind == VNKStripKind::Line && std::fabs(things[i].size - things[other].size) < kSameSize &&
           vnkStripIsNear(things[i].left, things[other].left) &&
           (strip.pages.browser || items[other].node->kind != VNKNodeKind::Text ||
            vnkTextIsBold(*items[i].node) == vnkTextIsBold(*items[other].node));
  };
  std::vector<double> gaps, near;
  for (std::size_t i = 0; i < things.size(); ++i) {
    if (i == next || !isLike(i, next)) continue;
    std::optional<std::size_t> above;
    // Goes back over the page and keeps the lowest thing that ends above this one, wherever it
    // stands across the page. The white counts if that thing is like the last one, so anything
    // else between the two drops the pair.
    for (std::size_t j = i; j-- > 0 && items[j].page == items[i].page;)
      if (things[j].kind != VNKStripKind::Ground && things[j].to < things[i].from + kVNKStripSame &&
          (!above || things[j].to > things[*above].to))
        above = j;
    if (above && things[*above].para != things[i].para && isLike(*above, last))
      (items[i].page == items[last].page || items[i].page == items[next].page ? near : gaps)
          .push_back(things[i].from - things[*above].to);
  }
  return near.empty() ? gaps : near;
}

// A line that a cut has parted from the others of its paragraph tells nothing of their distance: they do. How far its
// end is from where the next one begins.
static double findPitch(const VNKReadStrip& strip, std::size_t last, std::size_t next) {
  const std::vector<VNKStripThing>& things = strip.things;
  const auto baseOf = [&things](std::size_t i) { return things[i].from + things[i].up; };
  const auto pitchOf = [&](std::size_t line, bool behind) -> std::optional<double> {
    // For the first thing, line - 1 wraps around to the largest number, which the test against the
    // size catches.
    const std::size_t other = behind ? line + 1 : line - 1;
    if (other >= things.size() || things[other].para != things[line].para ||
        strip.items[other].page != strip.items[line].page)
      return {};
    const double pitch = std::fabs(baseOf(other) - baseOf(line));
    return pitch > things[line].size / 2 ? std::optional(pitch) : std::nullopt;
  };
  const std::optional<double> before = pitchOf(last, false), behind = pitchOf(next, true);
  if (strip.pages.browser || before.has_value() == behind.has_value()) return 0;
  // The pitch without what lies below the base of one line and above that of the other: a pitch of
  // 14 with 3 below and 9 above leaves white of 2.
  return before.value_or(behind.value_or(0)) - things[next].up - (things[last].to - baseOf(last));
}

// A title has no less white above it than that.
static double findWhiteBelow(const VNKReadStrip& strip, std::size_t title) {
  const VNKStripThing& above = strip.things[title];
  for (std::size_t i = title + 1; i < strip.things.size() && strip.items[i].page == strip.items[title].page; ++i)
    if (strip.things[i].kind != VNKStripKind::Ground && strip.things[i].from > above.to - kVNKStripSame)
      return strip.things[i].from - above.to;
  return 0;
}

// Estimates the white between the last thing of one page and the next thing on another from
// neighbours that share a page. Pairs alike in size and left edge come first, then pairs of both
// text sizes, then those where just the lower size fits.
double vnkStripFindGap(const VNKReadStrip& strip, std::size_t last, std::size_t next) {
  const std::vector<VNKStripThing>& things = strip.things;
  const std::vector<VNKStripItem>& items = strip.items;
  if (vnkStripIsOneText(strip, last, next)) return findPitch(strip, last, next);
  // A line that ends a row on one page begins the next one on the other.
  const VNKStripThing &above = things[last], &below = things[next];
  if (vnkStripIsRule(above) && vnkStripIsRule(below)) return kVNKStripSame / 2;
  const auto sizeOf = [&items](std::size_t i) {
    // In quarters of a point, so that 10 and 10.1 are one size but 10.25 is another. What is no
    // text has size 0.
    return items[i].node->kind == VNKNodeKind::Text ? std::lround(4 * items[i].node->size) : 0;
  };
  std::vector<double> gaps, any;
  double spacing = strip.spacing;  // below paragraphs like the last one
  for (std::size_t i = 0; i + 1 < things.size(); ++i) {
    const VNKStripThing &one = things[i], &other = things[i + 1];
    if (one.kind == VNKStripKind::Ground || other.kind == VNKStripKind::Ground || one.para == other.para) continue;
    if (items[i].page != items[i + 1].page || other.from < one.to - kVNKStripSame) continue;
    if (sizeOf(i) == sizeOf(last) && sizeOf(i + 1) == sizeOf(last)) spacing = std::min(spacing, other.from - one.to);
    if (sizeOf(i + 1) == sizeOf(next)) any.push_back(other.from - one.to);
    if (sizeOf(i + 1) == sizeOf(next) && sizeOf(i) == sizeOf(last)) gaps.push_back(other.from - one.to);
  }
  std::vector<double> like = findLikeGaps(strip, last, next);
  std::vector<double>& known = !like.empty() ? like : gaps.empty() ? any : gaps;
  if (known.empty()) return 0.5 * strip.leading * 10;
  std::ranges::sort(known);
  // White of several blank lines tells nothing.
  const auto several = std::ranges::upper_bound(known, strip.line + 2 * strip.spacing + kVNKStripSame);
  // With lines of 12 and spacing of 6 the limit is a little over 24. If even the least known white
  // is above it, the least distance between paragraphs as large as the last one stands in.
  // Otherwise what is above the limit goes: 6, 6, 8 and 42 leave 6 as the middle, where 42 would
  // have made it 8.
  if (!strip.pages.browser && several == known.begin() && above.kind == VNKStripKind::Line && !below.title)
    return std::max(spacing, 0.0);
  if (!strip.pages.browser && several != known.begin()) known.erase(several, known.end());
  const double usual = known[known.size() / 2];
  return below.title ? std::max(usual, findWhiteBelow(strip, next)) : usual;
}

// Finds how far below its rule a row begins, from the first lines of paragraphs with the size and
// left edge of this text. Returns the middle one of these distances, or nothing where none of them
// has a rule near above.
std::optional<double> vnkStripFindWhiteInRow(const VNKReadStrip& strip, std::size_t text) {
  constexpr double kFar = 3;  // ems
  const VNKStripThing& next = strip.things[text];
  std::vector<double> whites;
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    const VNKStripThing& line = strip.things[i];
    const bool goesOn = i > 0 && strip.things[i - 1].para == line.para;
    if (line.kind != VNKStripKind::Line || goesOn || std::fabs(line.size - next.size) > kSameSize ||
        !vnkStripIsNear(line.left, next.left))
      continue;
    // Without a rule above the line this stays at minus infinity, so the white becomes infinite
    // and fails the test of 3 ems.
    double rule = -HUGE_VAL, first = line.from;  // of its row: texts may stand in the middle of their cells
    const auto page = findThingsOn(strip, strip.items[i].page);
    for (const std::size_t j : page)
      if (const VNKStripThing& each = strip.things[j]; vnkStripIsRule(each) && each.to < line.from + kVNKStripSame &&
                                                       each.left < line.right && each.right > line.left)
        rule = std::max(rule, each.to);
    for (const std::size_t j : page)
      if (const VNKStripThing& each = strip.things[j];
          each.kind == VNKStripKind::Line && each.from > rule - kVNKStripSame)
        first = std::min(first, each.from);
    // With a rule that ends at 100, a line at 118 in the middle of its cell and another line of
    // the row at 104, the white is 4 and not 18.
    const double white = first - rule;
    if (white < kFar * line.size) whites.push_back(white);
  }
  if (whites.empty()) return {};
  std::ranges::nth_element(whites, whites.begin() + static_cast<std::ptrdiff_t>(whites.size() / 2));
  return whites[whites.size() / 2];
}

void vnkStripFindWhiteOfRows(VNKReadStrip& strip) {
  const auto hasWhite = [&strip](const VNKStripThing& line, double white) {
    return std::ranges::none_of(strip.things, [&](const VNKStripThing& each) {
      return each.kind != VNKStripKind::Ground && each.from < line.from - kVNKStripSame &&
             each.to > line.from - white + kVNKStripSame && each.left < line.right && each.right > line.left;
    });
  };
  const auto isAligned = [](const VNKStripThing& one, const VNKStripThing& other) {
    return vnkStripIsNear(one.left, other.left) || vnkStripIsNear(one.right, other.right) ||
           vnkStripIsNear(one.left + one.right, other.left + other.right);
  };
  // Goes through a copy, or a line that just got its inset would hand it on to lines that are
  // aligned with it but not with the first one.
  for (const VNKStripThing& head : std::vector(strip.things)) {
    if (head.kind != VNKStripKind::Line || head.inset < kVNKStripSame) continue;
    for (VNKStripThing& each : strip.things)
      if (each.kind == VNKStripKind::Line && each.inset == 0 && !each.begins && isAligned(each, head) &&
          std::fabs(each.size - head.size) < kSameSize && hasWhite(each, head.inset))
        each.inset = head.inset;
  }
}

// Halves the white between a button and what is above it, and gives the lower half to the button
// as its inset. The inset of its text is measured from the same height, so that both stay
// together.
void vnkStripFindWhiteOfButtons(VNKReadStrip& strip) {
  constexpr double kMost = 30, kLine = 2.5, kWhite = 4;  // points; times the size of its text
  // A wide one with its text at the left is a paragraph, whose white goes.
  const auto isButton = [](const VNKStripThing& box, const VNKStripThing& text) {
    // For text of 10 points, the box has to be less than 25 high and end less than 40 to the right
    // of the text, with the middles of both at nearly the same height.
    return box.kind == VNKStripKind::Whole && text.kind == VNKStripKind::Line && text.left > box.left &&
           text.right < box.right && box.right - text.right < kWhite * text.size &&
           std::fabs(text.from + text.to - box.from - box.to) < 2 * kVNKStripSame && box.to - box.from > kVNKNodeThin &&
           box.to - box.from < kLine * text.size;
  };
  // Words with a ground of their own, such as names in program text, don't make their line higher.
  const auto isWithinText = [](const VNKStripThing& box, const VNKStripThing& text, const VNKStripThing& other) {
    return other.kind == VNKStripKind::Line && other.para == text.para && other.from < box.to && other.to > box.from &&
           std::max(box.left - other.right, other.left - box.right) < text.size &&
           (other.right < box.left + kVNKStripSame || other.left > box.right - kVNKStripSame);
  };
  for (std::size_t i = 0; i < strip.things.size(); ++i) {
    VNKStripThing& text = strip.things[i];
    if (text.kind != VNKStripKind::Line) continue;
    const auto around = findThingsOn(strip, strip.items[i].page);
    for (const std::size_t button : around) {
      VNKStripThing& box = strip.things[button];
      if (text.inset > 0 || text.begins || !isButton(box, text) ||
          std::ranges::any_of(around, [&](std::size_t j) { return isWithinText(box, text, strip.things[j]); }))
        continue;
      double above = -HUGE_VAL;
      for (const std::size_t j : around)
        if (strip.things[j].to < box.from + kVNKStripSame) above = std::max(above, strip.things[j].to);
      // With nothing above it the distance is infinite, so a button that stands first on its page
      // gets no inset here.
      if (box.from - above > kMost) continue;
      // With the thing above ending at 100, the box at 110 and its text at 114, begin is 105 and
      // the insets are 5 and 9. The thing above may reach slightly into the box, and an inset must
      // not get negative then.
      const double begin = (std::min(box.from, text.from) + above) / 2;
      box.inset = std::max(box.from - begin, 0.0), text.inset = std::max(text.from - begin, 0.0);
    }
  }
}
