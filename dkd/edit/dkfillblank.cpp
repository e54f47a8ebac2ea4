#include "dkd/edit/dkfillblank.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktabs.h"
#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlstyle.h"

namespace {

// The signs that are left of a blank, behind what was typed on it.
struct Blank {
  std::uint32_t first, end;
  double typed;  ///< points
};

// Letters on a blank, and the blanks between them.
bool isTyped(const DKTLChar& c) {
  return c.flags & DKTL_TYPED && !(c.flags & (DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB | DKTL_LABEL));
}

// So many stay, whatever is typed: what is deleted again has a place to bring them back to.
std::uint32_t fewestLeft(const DKTLChar& sign) {
  constexpr std::uint32_t kUnderscores = 1, kDots = 4;
  return sign.unit == u'_' ? kUnderscores : kDots;
}

double widthOf(const DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  double width = 0;
  for (; first < end; ++first) width += dkTLCharWidth(story, story.chars[first]);
  return width;
}

std::optional<Blank> findBlank(const DKTLStory& story, std::uint32_t at) {
  std::uint32_t first = at;
  while (first < dkTLStoryEnd(story) && isTyped(story.chars[first])) ++first;
  const std::uint32_t end = dkTLSignsEnd(story, first);
  if (end == first) return {};
  double typed = 0, signs = widthOf(story, first, end);
  for (std::uint32_t i = first; i-- > 0;) {
    const bool letter = isTyped(story.chars[i]);
    if (!letter && dkTLSignsEnd(story, i) < end) break;
    (letter ? typed : signs) += dkTLCharWidth(story, story.chars[i]);
  }
  // A full stop behind typed words is none, nor is what joins two parts of a name.
  const double fewest = (dkTLFewestSigns(story.chars[first]) - 0.5) * static_cast<double>(story.chars[first].advance);
  const bool filled = end - first >= fewestLeft(story.chars[first]) && signs + typed > fewest &&
                      signs + dkTLParaMissingLetters(story, dkTLParaOf(story, first)) > fewest;
  return signs > fewest || filled ? std::optional(Blank{first, end, typed}) : std::nullopt;
}

// How much of what was typed on a blank was longer than that. The letters that its paragraph lacks tell how long all of
// its blanks were.
double findExcess(const DKTLStory& story, const Blank& blank) {
  if (blank.end - blank.first > fewestLeft(story.chars[blank.first])) return 0;
  const std::uint32_t para = dkTLParaOf(story, blank.first);
  double missing = dkTLParaMissingLetters(story, para);
  for (std::uint32_t i = dkTLParaStart(story, para); i < story.paras[para].end; ++i) {
    const std::uint32_t end = dkTLSignsEnd(story, i);
    if (end == i) continue;
    const std::optional<Blank> other = findBlank(story, i);
    if (other && other->first != blank.first) missing -= other->typed;
    i = end - 1;
  }
  const double excess = blank.typed - missing;
  return missing > 0 && excess > story.chars[blank.first].advance ? excess : 0;
}

// The signs lie a little over each other where no whole number of them is as long.
void setWidth(DKTLSelection& range, const Blank& blank, double width) {
  constexpr double kSame = 0.01;
  DKTLStory& story = *range.story;
  const std::uint32_t count = blank.end - blank.first;
  DKTLChar like = story.chars[blank.first + (count > 2 ? 1 : 0)];
  if (count <= 2) like.adjust = 0;
  like.flags &= static_cast<std::uint16_t>(~DKTL_ENDED_LINE);
  const double step = dkTLCharWidth(story, like), unit = dkTLStyleUnit(story.styles[like.style]);
  if (!(step > 0) || unit == 0) return;
  if (count > 1) width -= dkTLCharWidth(story, story.chars[blank.end - 1]) - step;  // what follows may stand apart
  const auto wanted = std::max(static_cast<std::uint32_t>(std::max(std::ceil(width / step - kSame), 1.0)),
                               std::min(fewestLeft(like), count));
  const std::uint32_t last = blank.end - 1;
  if (wanted < count)
    dkTLReplaceChars(range, last - (count - wanted), last, {});
  else if (wanted > count)
    dkTLReplaceChars(range, count > 1 ? last : blank.end, count > 1 ? last : blank.end,
                     std::vector<DKTLChar>(wanted - count, like));
  // They are no letters that somebody has put in or joined, which would stand as these do elsewhere: the blank is its
  // author's, also when the file is read again.
  for (std::uint32_t i = blank.first; i < blank.first + wanted; ++i) {
    DKTLChar& sign = story.chars[i];
    sign.flags &= static_cast<std::uint16_t>(~DKTL_BESIDE);
    if (i + 1 < blank.first + wanted) sign.adjust = like.adjust;
  }
  if (wanted > 1) story.chars[blank.first].adjust += std::min(wanted * step - width, step) / unit * 1000;
}

}  // namespace

void dkTLBlankGrow(DKTLSelection& range) {
  const DKTLStory& story = *range.story;
  const std::optional<Blank> blank = findBlank(story, range.end());
  if (!blank) return;
  const double more = widthOf(story, range.begin(), range.end()) - findExcess(story, *blank);
  if (more > 0) setWidth(range, *blank, widthOf(story, blank->first, blank->end) + more);
}

void dkTLBlankShrink(DKTLSelection& at, std::uint32_t first, std::uint32_t end) {
  const DKTLStory& story = *at.story;
  const std::optional<Blank> blank = findBlank(story, end);
  if (!blank) return;
  // Who types such signs wants a longer one.
  const auto isSign = [&](const DKTLChar& c) { return c.unit == story.chars[blank->first].unit; };
  if (std::all_of(story.chars.begin() + first, story.chars.begin() + end, isSign)) return;
  setWidth(at, *blank, widthOf(story, blank->first, blank->end) - widthOf(story, first, end));
}
