/*
 * Remembers how paragraphs stood before they were first edited, so that text that reads the same
 * again, or nearly so, can get back its old line ends, line distances and characters.
 * dkTLParaTouch takes the copy and has to run while characters and lines are still the old ones.
 * The lookups don't go by paragraph number: they compare the text of today with the copies and
 * take the first that fits. The notes hang on the story and are made when something is first
 * written to them; without them the lookups find nothing.
 */
#include "dkd/layout/dktlbefore.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <utility>

#include "dkd/font/dkfontcodes.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"
#include "dkd/visual/dktextchars.h"
#include "global/icharorder.h"

namespace {

constexpr double kSameWidth = 0.01;
constexpr std::uint16_t kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;

// A paragraph as the file has it.
struct OriginalPara {
  // The lookups read the first one's home to learn the page, so they count on at least one being
  // there.
  std::vector<DKTLChar> chars;
  // Counted from the paragraph's start, they still hold when text before it grows or shrinks.
  std::vector<std::uint32_t> ends;  ///< of its lines, from its start
  std::uint32_t galley;             ///< its first frame
  std::vector<double> widths;       ///< of its frames
  DKTLParaProps props;
  std::vector<DKTLPush> pushes;  ///< of its lines
  // 0 for the first line and for one that begins another frame, where there is no line above to
  // measure from.
  std::vector<double> drops;     ///< of its lines: how far each stands below the one before
};

}  // namespace

struct DKTLBefore {
  std::vector<OriginalPara> paras;
  // Just one is kept: the next deletion that is noted takes its place.
  std::optional<std::pair<std::uint32_t, DKTLChar>> gone;  ///< what was deleted last, and where
  std::map<std::uint16_t, std::uint16_t> standIns;         ///< styles with another font, and those that lacked letters
};

static DKTLBefore& beforeOf(DKTLStory& story) {
  if (!story.before) story.before = std::make_shared<DKTLBefore>();
  return *story.before;
}

// Copies the notes themselves and not just the pointer, so that what is noted for one story later
// doesn't turn up in the other.
std::shared_ptr<DKTLBefore> dkTLBeforeCopy(const DKTLStory& story) {
  return story.before ? std::make_shared<DKTLBefore>(*story.before) : nullptr;
}

// A view into the notes, empty when there are none. Noting another paragraph may move them, so it
// shouldn't be held across dkTLParaTouch.
static std::span<const OriginalPara> parasOf(const DKTLStory& story) {
  return story.before ? std::span<const OriginalPara>(story.before->paras) : std::span<const OriginalPara>();
}

// Flags that say nothing about the kind of character, such as DKTL_TYPED, don't count, nor does
// the advance. A letter that was deleted and typed again can thus pass for the old one.
bool dkTLCharIsSame(const DKTLChar& a, const DKTLChar& b) {
  constexpr std::uint16_t kKind = kEnd | DKTL_SOFT_HYPHEN | DKTL_TAB | DKTL_GAP;
  // Letters that join have several codes; which one it was follows from those around it.
  const bool sameLetter = a.level % 2 && b.level % 2 && a.unit == b.unit;
  // A code is the same only with the same length.
  const bool sameCode = a.code == b.code && a.length == b.length;
  return (sameCode || sameLetter) && a.style == b.style && (a.flags & kKind) == (b.flags & kKind);
}
// Leading is left out, as it doesn't change where lines break; dkTLParaFindLines looks at it on
// its own.
bool dkTLHaveSameEdges(const DKTLParaProps& a, const DKTLParaProps& b) {
  const auto same = [](double one, double other) { return std::fabs(one - other) < kSameWidth; };
  const auto sameTabs = [&] {
    // With one list missing this is true only if the other is missing too; a list without stops is
    // not the same as none.
    if (!a.tabs || !b.tabs) return a.tabs == b.tabs;
    return std::equal(a.tabs->begin(), a.tabs->end(), b.tabs->begin(), b.tabs->end(),
                      [&](const DKTLTab& one, const DKTLTab& other) {
                        return one.kind == other.kind && one.leader == other.leader && same(one.at, other.at);
                      });
  };
  return a.align == b.align && a.lastLine == b.lastLine && a.hyphenate == b.hyphenate && same(a.start, b.start) &&
         same(a.first, b.first) && same(a.end, b.end) && same(a.width, b.width) && sameTabs();
}

// The letters of its author, see DKTLParaBefore.
static double measureLetters(const DKTLStory& story, std::uint32_t para) {
  // Typed letters are left out, so the sum shrinks when old letters go but doesn't grow when new
  // ones come.
  constexpr std::uint16_t kNoLetter =
      kEnd | DKTL_TAB | DKTL_GAP | DKTL_BLANK | DKTL_SOFT_HYPHEN | DKTL_LABEL | DKTL_TYPED;
  double width = 0;
  for (std::uint32_t i = dkTLParaStart(story, para); i < story.paras[para].end; ++i)
    if (!(story.chars[i].flags & kNoLetter)) width += static_cast<double>(story.chars[i].advance);
  return width;
}

// Above zero when letters are gone: with 200 noted and 188 left it gives 12. It means something
// only where a width was noted.
double dkTLParaMissingLetters(const DKTLStory& story, std::uint32_t para) {
  return story.paras[para].before.letters - measureLetters(story, para);
}

bool dkTLParaHasAllLetters(const DKTLStory& story, std::uint32_t para) {
  constexpr double kSame = 1;  // points; files round widths
  return std::fabs(dkTLParaMissingLetters(story, para)) < kSame;
}

// Whether the paragraph can still be taken as its author set it: same alignment, same room, the
// old letters there and none typed. The room may differ by less than 0.2.
bool dkTLParaIsAuthored(const DKTLStory& story, std::uint32_t para) {
  constexpr double kSameRoom = 0.2;
  const DKTLPara& its = story.paras[para];
  const auto begin = story.chars.begin() + dkTLParaStart(story, para), end = story.chars.begin() + its.end;
  // Has to be looked for apart from the widths, because measureLetters skips typed letters and
  // wouldn't notice them. Typed blanks, and characters without a code length, do no harm.
  const auto isTyped = [](const DKTLChar& c) {
    return c.flags & DKTL_TYPED && c.length > 0 && !(c.flags & DKTL_BLANK);
  };
  return its.before.letters > 0 && its.props.hyphenate && its.before.align == its.props.align &&
         std::fabs(its.before.room - dkTLParaGetWidth(story, para)) < kSameRoom && std::none_of(begin, end, isTyped) &&
         dkTLParaHasAllLetters(story, para);
}

// Pictures beside a paragraph may go away: then its lines of today tell nothing.
static DKTLParaBefore noteBefore(const DKTLStory& story, std::uint32_t para, std::span<const DKTLPush> pushes) {
  const auto isPushed = [](const DKTLPush& push) { return push.left != 0 || push.right != 0; };
  // The empty note leaves the paragraph without a width of letters, and dkTLParaIsAuthored then
  // says no.
  if (std::ranges::any_of(pushes, isPushed)) return {};
  return {measureLetters(story, para), dkTLParaGetWidth(story, para), story.paras[para].props.align};
}

// To be called before a paragraph is changed: it copies the characters, and the lines have to
// belong to them still.
void dkTLParaTouch(DKTLStory& story, std::uint32_t para) {
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end;
  // Sets the mark and asks for it in one step. A second copy would take text that was already
  // edited for the original.
  if (std::exchange(story.paras[para].edited, true)) return;
  const auto begin = story.chars.begin();
  const std::uint32_t head = dkTLLineOf(story, {first, false}), galley = story.lines[head].galley;
  OriginalPara original{{begin + first, begin + end}, {}, galley, {}, story.paras[para].props, {}, {}};
  const DKTLLine* above = nullptr;
  for (std::size_t i = head; i < story.lines.size() && story.lines[i].end <= end; ++i) {
    const DKTLLine& line = story.lines[i];
    // y grows upwards: a line at 686 below one at 700 has a drop of 14.
    original.drops.push_back(above && above->galley == line.galley ? above->y - line.y : 0);
    above = &line;
    original.ends.push_back(line.end - first);
    original.pushes.push_back(line.push);
    // True once for each new frame in a row: with lines in frames 3, 3 and 4, the first and the
    // third add a width.
    if (line.galley == galley + original.widths.size())
      original.widths.push_back(story.galleys[line.galley].box.width());
  }
  // A note that is already there stays, as it may tell of an earlier state than the lines of
  // today.
  if (story.paras[para].before.letters == 0) story.paras[para].before = noteBefore(story, para, original.pushes);
  beforeOf(story).paras.push_back(std::move(original));
}

static bool arePushedAlike(const std::vector<DKTLPush>& before,
                           const std::function<DKTLPush(std::size_t line)>& pushOf) {
  for (std::size_t i = 0; i < before.size(); ++i) {
    const DKTLPush now = pushOf(i);
    // Both sides add up: 0.006 on the left and 0.006 on the right are too much together.
    if (std::fabs(now.left - before[i].left) + std::fabs(now.right - before[i].right) > kSameWidth) return false;
  }
  return true;
}

// Whether the frames in which some characters stand are as wide as those where they were.
static bool isInSuchFrames(const DKTLStory& story, const OriginalPara& original, std::uint32_t first,
                           std::uint32_t end) {
  const std::uint32_t from = story.lines[dkTLLineOf(story, {first, false})].galley,
                      to = story.lines[dkTLLineOf(story, {end - 1, false})].galley;
  for (std::uint32_t i = from; i <= to && !original.widths.empty(); ++i) {
    // Frames before or behind the old ones are measured against the nearest of them. With old
    // frames 4 and 5, frame 3 is compared with the first width and frame 9 with the second. Taking
    // the larger number first keeps the unsigned difference from wrapping.
    const std::size_t was =
        std::min<std::size_t>(std::max(i, original.galley) - original.galley, original.widths.size() - 1);
    if (std::fabs(original.widths[was] - story.galleys[i].box.width()) >= kSameWidth) return false;
  }
  return true;
}

// Where the lines of a paragraph end that has the characters [first, end) now: as they did, where it reads as it did,
// or has one word in the place of another that was as wide. Else nowhere.
static std::vector<std::uint32_t> endsAsIn(const OriginalPara& original, const DKTLStory& story, std::uint32_t first,
                                           std::uint32_t end) {
  constexpr double kAsWide = 0.12;  // of the size
  const std::span<const DKTLChar> was = original.chars, now(story.chars.data() + first, end - first);
  // What differs is enclosed from both sides. Two changes far apart count as one stretch that
  // reaches from the first to the last.
  const auto [from, other] = std::ranges::mismatch(was, now, dkTLCharIsSame);
  if (from == was.end() && other == now.end()) return original.ends;
  // Goes backwards only as far as the first difference, so that repeated letters can't be counted
  // both at the front and at the back.
  const auto [to, otherTo] =
      std::ranges::mismatch(std::ranges::subrange(from, was.end()) | std::views::reverse,
                            std::ranges::subrange(other, now.end()) | std::views::reverse, dkTLCharIsSame);
  const auto widthOf = [&story](auto begin, auto behind) {
    double width = 0;
    for (; begin != behind; ++begin) width += dkTLCharWidth(story, *begin);
    return width;
  };
  // Text was only added or only taken away, so nothing stands in the place of anything. Behind
  // this check `other` is a character that can be read for its style.
  if (from == to.base() || other == otherTo.base()) return {};
  const double size = dkTLStyleGetSize(story.styles[other->style]);
  // At a size of 10 the two may differ by 1.2 at most.
  if (std::fabs(widthOf(from, to.base()) - widthOf(other, otherTo.base())) > kAsWide * size) return {};
  const auto begin = static_cast<std::uint32_t>(from - was.begin()),
             behind = static_cast<std::uint32_t>(to.base() - was.begin());
  std::vector<std::uint32_t> ends = original.ends;
  for (std::uint32_t& each : ends) {
    // A line ended within the old stretch, and nothing tells where that would be in the new one.
    if (each > begin && each < behind) return {};
    // If the stretch [2, 5) now has four characters, ends at 6 and 9 become 7 and 10, while one at
    // 2 stays. Where the text got shorter the unsigned difference wraps, and the addition wraps it
    // back.
    if (each >= behind) each += static_cast<std::uint32_t>(now.size() - was.size());
  }
  return ends;
}

// Looks through the copies of other paragraphs too, and the text, the pushes, the frames and the
// edges must all fit. An empty result means that lines have to be broken anew.
DKTLLinesBefore dkTLParaFindLines(const DKTLStory& story, std::uint32_t para,
                                  const std::function<DKTLPush(std::size_t line)>& pushOf) {
  constexpr double kSameLeading = 0.01;
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end;
  for (const OriginalPara& original : parasOf(story)) {
    std::vector<std::uint32_t> ends = endsAsIn(original, story, first, end);
    if (!ends.empty() && arePushedAlike(original.pushes, pushOf) && isInSuchFrames(story, original, first, end) &&
        dkTLHaveSameEdges(original.props, story.paras[para].props)) {
      // Another leading leaves the line ends as they were but not their distances, so only the
      // ends are given back.
      const bool apart = std::fabs(original.props.leading - story.paras[para].props.leading) > kSameLeading;
      return {std::move(ends), apart ? std::vector<double>() : original.drops};
    }
  }
  return {};
}

// Nothing when the text reads otherwise now.
static std::vector<DKTLParted> findParted(const DKTLStory& story, const OriginalPara& original, std::uint32_t first,
                                          std::uint32_t end, const DKTLAlike& alike) {
  std::vector<DKTLParted> parted;
  std::uint32_t at = first;
  for (const DKTLChar& before : original.chars) {
    if (at < end && story.chars[at].unit == before.unit && !(before.flags & DKTL_LIGATURE)) {
      ++at;
      continue;
    }
    // What shows no letters is no ligature: it was deleted.
    const istr sign =
        before.code == kNoCode ? istr() : dkTextOfCode(story.styles[before.style].font, before.code, before.length);
    if (sign.empty()) return {};
    const std::uint32_t begin = at;
    // The ligature still stands there as one character, so it isn't parted.
    if (at < end && dkTLCharGetStr(story, at) == sign) {
      ++at;
      continue;
    }
    for (const ichar letter : istrSpellOut(sign)) {
      // Each letter must be there in a style that `alike` accepts; one that isn't rules out the
      // whole copy.
      if (at == end || story.chars[at].unit != letter || !alike(story.chars[at].style, before.style)) return {};
      ++at;
    }
    parted.push_back({begin, at, before});
  }
  // Letters left over mean that text was added behind, and then the copy doesn't fit either.
  return at == end ? parted : std::vector<DKTLParted>();
}

std::vector<DKTLParted> dkTLParaFindParted(const DKTLStory& story, std::uint32_t para, const DKTLAlike& alike) {
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end;
  const DKPage* page = story.homePages[story.chars[first].home];
  for (const OriginalPara& original : parasOf(story)) {
    // Parting a ligature makes more characters, so a copy that is as long or longer can't be the
    // one.
    if (original.chars.size() >= end - first || story.homePages[original.chars[0].home] != page) continue;
    std::vector<DKTLParted> parted = findParted(story, original, first, end, alike);
    if (!parted.empty()) return parted;
  }
  return {};
}

// Compares units only, so a copy fits even where styles or codes have changed since. The view
// points into the notes.
std::span<const DKTLChar> dkTLParaGetOriginal(const DKTLStory& story, std::uint32_t para) {
  const std::uint32_t first = dkTLParaStart(story, para), end = story.paras[para].end;
  const auto begin = story.chars.begin() + first;
  const std::span<const OriginalPara> paras = parasOf(story);
  const auto isLike = [&](const OriginalPara& each) {
    return each.chars.size() == end - first && story.homePages[each.chars[0].home] == story.homePages[begin->home] &&
           std::equal(each.chars.begin(), each.chars.end(), begin,
                      [](const DKTLChar& a, const DKTLChar& b) { return a.unit == b.unit; });
  };
  // Others may have the same words.
  auto original = std::find_if(paras.begin(), paras.end(), [&](const OriginalPara& each) {
    // A copy whose first character has the same home goes first; only without one will any other
    // with these words on the page do.
    return each.chars[0].home == begin->home && isLike(each);
  });
  if (original == paras.end()) original = std::find_if(paras.begin(), paras.end(), isLike);
  return original == paras.end() ? std::span<const DKTLChar>() : original->chars;
}

// Puts the old characters back, with their codes, styles and flags, where the text reads as it
// did. Without a copy the view is empty and nothing happens.
void dkTLParaRestoreChars(DKTLStory& story, std::uint32_t para, const DKTLAlike& alike) {
  const std::uint32_t first = dkTLParaStart(story, para);
  const std::span<const DKTLChar> original = dkTLParaGetOriginal(story, para);
  for (std::uint32_t i = first; i < first + original.size(); ++i) {
    const DKTLChar& before = original[i - first];
    const std::uint32_t home = story.chars[i].home;
    // Another paragraph may have the same words, on a page whose memory goes before this one's.
    if (story.homePages[home] != story.homePages[before.home]) continue;
    // A character that was given other looks since keeps them, while those around it are restored.
    if (!alike(story.chars[i].style, before.style)) continue;
    story.chars[i] = before;
    // The copy may come from elsewhere on the page, so the character's own home is put back over
    // the one that came along.
    story.chars[i].home = home;
  }
}

// ---- The looks of letters that aren't there

void dkTLNoteGone(DKTLStory& story, std::uint32_t at, const DKTLChar& looks) {
  beforeOf(story).gone = {at, looks};
}

// Found only at the very place that was noted. The pointer leads into the notes and is good until
// the next deletion is noted or this one forgotten.
const DKTLChar* dkTLFindGone(const DKTLStory& story, std::uint32_t at) {
  const bool known = story.before && story.before->gone && story.before->gone->first == at;
  return known ? &story.before->gone->second : nullptr;
}

void dkTLForgetGone(DKTLStory& story) {
  if (story.before) story.before->gone.reset();
}

void dkTLNoteStandIn(DKTLStory& story, std::uint16_t style, std::uint16_t of) {
  beforeOf(story).standIns[style] = of;
}

std::uint16_t dkTLStyleAround(const DKTLStory& story, std::uint16_t style) {
  if (!story.before) return style;
  const auto found = story.before->standIns.find(style);
  return found == story.before->standIns.end() ? style : found->second;
}
