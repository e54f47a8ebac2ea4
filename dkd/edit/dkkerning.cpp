#include "dkd/edit/dkkerning.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>
#include <vector>

#include "dkd/layout/dktlbefore.h"
#include "dkd/layout/dktlplace.h"
#include "global/ichartype.h"
#include "global/vnkmiddle.h"

namespace {

bool isLetter(const DKTLChar& c) {
  return !(c.flags & (DKTL_GAP | DKTL_BLANK | DKTL_PARA_END | DKTL_LINE_BREAK | DKTL_TAB | DKTL_LABEL)) &&
         c.code != kNoCode;
}

// What stands in the file itself, and isn't only read as a blank.
bool hasSign(const DKTLChar& c) {
  return isLetter(c) || (c.flags & DKTL_BLANK && c.code != kNoCode);
}

// What the space between all letters of a text does to this one, as an adjustment. Some programs give it to the blank
// before a word and the first letter alone, and take it back behind that.
double takenBySpace(const DKTLStory& story, const DKTLChar& c) {
  const DKTLStyle& style = story.styles[c.style];
  return style.size == 0 ? 0 : 1000 * style.charSpace / style.size;
}

// The distance that most pairs of a kind have in the file.
template <typename Kind>
std::optional<double> findUsual(const DKTLStory& story, std::uint32_t at, const Kind& isOne) {
  constexpr std::uint32_t kReach = 5000;  // characters before and behind it
  constexpr double kMost = 500;           // more is the room of something else, such as redacted words
  constexpr double kNearest = 200;        // nearer ones lie on each other, such as a blank that another line has again
  const auto isOwn = [](const DKTLChar& c) { return !(c.flags & (DKTL_TYPED | DKTL_BESIDE)); };
  std::vector<double> found;
  const std::uint32_t begin = at - std::min(at, kReach),
                      end = std::min<std::uint32_t>(at + kReach, static_cast<std::uint32_t>(story.chars.size() - 1));
  for (std::uint32_t i = begin; i < end; ++i) {
    const DKTLChar &one = story.chars[i], &other = story.chars[i + 1];
    const double adjust = one.adjust - takenBySpace(story, one);
    if (isOwn(one) && isOwn(other) && std::fabs(one.adjust) < kMost && adjust < kNearest &&
        !(one.flags & DKTL_ENDED_LINE) && isOne(one, other))
      found.push_back(adjust);
  }
  if (found.empty()) return {};
  return vnkGetMiddle(std::move(found)) + takenBySpace(story, story.chars[at]);
}

std::optional<double> findPair(const DKTLStory& story, std::uint32_t at) {
  const DKTLChar &left = story.chars[at], &right = story.chars[at + 1];
  const DKFont* font = story.styles[left.style].font;
  return findUsual(story, at, [&](const DKTLChar& one, const DKTLChar& other) {
    return one.code == left.code && other.code == right.code && hasSign(other) &&
           story.styles[one.style].font == font && story.styles[other.style].font == font;
  });
}

// Between Chinese letters and others, such as the figures of a date, many programs leave white without a blank.
bool isBorder(const DKTLChar& left, const DKTLChar& right) {
  const auto isWord = [](const DKTLChar& c) { return isLetter(c) && vnkIsAlnum(c.unit); };
  return isWord(left) && isWord(right) && vnkIsIdeograph(left.unit) != vnkIsIdeograph(right.unit);
}
std::optional<double> findBorder(const DKTLStory& story, std::uint32_t at) {
  const bool begins = vnkIsIdeograph(story.chars[at].unit);
  return findUsual(story, at, [begins](const DKTLChar& one, const DKTLChar& other) {
    return isBorder(one, other) && vnkIsIdeograph(one.unit) == begins;
  });
}

bool areTogether(const DKTLStory& story, std::uint32_t at) {
  const DKTLChar &left = story.chars[at], &right = story.chars[at + 1];
  return hasSign(left) && hasSign(right) && story.styles[left.style].font == story.styles[right.style].font;
}

}  // namespace

// Programs write wide letters either way. Kerning differs from letter to letter: then there is no usual distance.
std::optional<double> dkTLFindUsualAdjust(const DKTLStory& story, std::uint32_t first, std::uint32_t end, bool blanks) {
  constexpr double kSame = 12, kMost = 0.6;
  constexpr std::size_t kFew = 8;  // distances: these may well be kerning
  std::vector<double> all;
  for (std::uint32_t i = first; i + 1 < end; ++i) {
    const DKTLChar& c = story.chars[i];
    const bool counts =
        blanks ? c.flags & DKTL_BLANK && c.code != kNoCode : isLetter(c) && isLetter(story.chars[i + 1]);
    if (counts) all.push_back(c.adjust);
  }
  if (all.empty()) return 0;
  const double usual = vnkGetMiddle(all);
  const auto like = std::count_if(all.begin(), all.end(), [&](double each) { return std::fabs(each - usual) < kSame; });
  if (all.size() < 3) return 0;
  if (static_cast<double>(like) < kMost * static_cast<double>(all.size()))
    return all.size() < kFew ? std::optional<double>(0) : std::nullopt;
  return std::fabs(usual) < kSame ? 0 : usual;
}

void dkTLKernTyped(DKTLStory& story, std::uint32_t first, std::uint32_t end, double wide) {
  if (end == first) return;
  // Letters that are set wide all have the same, but for the last one of a text.
  const auto findWide = [&]() -> double {
    for (std::uint32_t i = first; i > 1 && i + 2 > first; --i) {
      const DKTLChar &one = story.chars[i - 1], &other = story.chars[i - 2];
      if (isBorder(other, one)) return 0;
      if (isLetter(one) && isLetter(other) && std::fabs(one.adjust - other.adjust) < 1) return one.adjust;
    }
    return 0;
  };
  constexpr std::uint32_t kEnough = 12;  // letters; in fewer it may well be kerning
  const std::uint32_t para = dkTLParaStart(story, dkTLParaOf(story, first)), from = first - (first > 0 ? 1 : 0);
  const double parted = first > 0 && isLetter(story.chars[from]) ? story.chars[from].adjust : 0;
  double usual = findWide();
  if (usual == 0 && first > para + kEnough) usual = dkTLFindUsualAdjust(story, para, first, false).value_or(0);
  if (usual == 0) usual = wide;
  std::map<std::tuple<const DKFont*, std::uint32_t, std::uint32_t>, std::optional<double>>
      pairs;  // pasted text has many
  const auto distanceOf = [&](std::uint32_t at) {
    const DKTLChar &left = story.chars[at], &right = story.chars[at + 1];
    const auto [known, fresh] = pairs.try_emplace({story.styles[left.style].font, left.code, right.code});
    if (fresh) known->second = findPair(story, at);
    return known->second;
  };
  std::map<bool, std::optional<double>> borders;  // likewise, by whether a Chinese letter comes first
  for (std::uint32_t i = from; i < end && i + 1 < story.chars.size(); ++i) {
    if (isBorder(story.chars[i], story.chars[i + 1])) {
      const auto [known, fresh] = borders.try_emplace(vnkIsIdeograph(story.chars[i].unit));
      if (fresh) known->second = findBorder(story, i);
      story.chars[i].adjust = known->second.value_or(i + 1 == end ? parted : 0);
      continue;
    }
    if (!areTogether(story, i)) {  // a letter that the font lacks is as far from the others
      if (wide != 0 && isLetter(story.chars[i]) && isLetter(story.chars[i + 1])) story.chars[i].adjust = wide;
      continue;
    }
    // The last one keeps what the letters had that were parted, for when they come together again. A blank that was
    // there stays as wide.
    const double white = i < first ? story.chars[i].adjust : 0;
    const double otherwise = i + 1 == end && parted != 0 ? parted : isLetter(story.chars[i]) ? usual : white;
    story.chars[i].adjust = distanceOf(i).value_or(otherwise);
  }
}

void dkTLKernJoined(DKTLStory& story, std::uint32_t letter, double otherwise) {
  if (!isLetter(story.chars[letter])) return;
  const std::uint32_t para = dkTLParaOf(story, letter);
  const std::span<const DKTLChar> original = dkTLParaGetOriginal(story, para);
  if (!original.empty())
    story.chars[letter].adjust = original[letter - dkTLParaStart(story, para)].adjust;
  else if (isBorder(story.chars[letter], story.chars[letter + 1]))
    story.chars[letter].adjust = findBorder(story, letter).value_or(otherwise);
  else
    story.chars[letter].adjust = areTogether(story, letter) ? findPair(story, letter).value_or(otherwise) : otherwise;
}
