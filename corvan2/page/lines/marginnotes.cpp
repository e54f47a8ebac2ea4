#include "corvan2/page/lines/marginnotes.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/linefacts.h"
#include "global/ichartype.h"

static constexpr std::size_t kMostWords = 3;  // of a name

// Dots that lead to numbers stand below each other anyway.
bool VNKMarginNotes::isWord(std::uint16_t turn, const VNKWord& word) const {
  return word.turn == turn && !word.blank && !vnkWordText(page_, word).starts_with(u'.');
}

const std::vector<double>& VNKMarginNotes::find(Edges& edges, std::uint16_t turn, double VNKWord::*side) const {
  const auto [known, fresh] = edges.try_emplace(turn);
  if (fresh) {
    for (const VNKWord& word : page_.words)
      if (isWord(turn, word)) known->second.push_back(word.*side);
    std::ranges::sort(known->second);
  }
  return known->second;
}

// Behind small text in the margin all lines begin at one place. So they do behind names as large as the text that
// explains them, a little farther off; signs may hang over the edge of that.
bool VNKMarginNotes::IsBefore(const VNKLine& note, const Next& text) const {
  constexpr double kSmaller = 0.8, kNear = 0.3, kFarther = 0.6, kSetRight = 0.62, kHangs = 0.2;  // times the size; ems
  constexpr double kSamePlace = 0.02;  // points: with more, words of any lines begin there by chance
  constexpr std::size_t kFewestLetters = 4;
  constexpr std::ptrdiff_t kFewestLines = 5, kMostNotes = 2;
  const double gap = text.left - note.right;
  const bool isSmall = note.size <= kSmaller * text.size;
  if (gap < (isSmall ? kNear : kFarther) * text.size ||
      !vnkIsAligned(note.base, text.base, std::max(note.size, text.size)) ||
      (!isSmall && note.words.size() > kMostWords) || vnkLineText(page_, note).size() < kFewestLetters)
    return false;
  const auto countIn = [](const std::vector<double>& places, double at, double same) {
    return std::ranges::upper_bound(places, at + same) - std::ranges::lower_bound(places, at - same);
  };
  const std::vector<double>& begins = find(begins_, text.turn, &VNKWord::left);
  const auto countAt = [&](double left, double same) { return countIn(begins, left, same); };
  if (isSmall) return countAt(text.left, kSamePlace) >= kFewestLines;
  // The words of a name stand nearer to each other than the cells of a row.
  if (vnkLineIsLabel(page_, note) || vnkLineGetWidestBlank(page_, note) > kFarther * text.size) return false;
  // Names that are set right end at one place. Some of them are as long as others. Blanks of program text are narrower.
  const auto ending = countIn(find(ends_, text.turn, &VNKWord::right), note.right, kSamePlace);
  const auto beginning = countAt(note.left, kVNKSamePlace);
  if (beginning > kMostNotes && (ending < kFewestLines || ending <= beginning || gap < kSetRight * text.size))
    return false;
  const double hangs = kHangs * text.size;
  const auto edges = std::ranges::subrange(std::ranges::lower_bound(begins, text.left - kSamePlace),
                                           std::ranges::upper_bound(begins, text.left + hangs));
  return std::ranges::any_of(edges, [&](double left) { return countAt(left, kSamePlace) >= kFewestLines; });
}

// Beyond the edge that the lines of the text share, and farther off than a word.
bool VNKMarginNotes::IsBehind(const VNKLine& text, const Next& note) const {
  constexpr std::size_t kFewestWords = 5;
  constexpr double kShortest = 15, kNarrowGap = 0.3,
                   kSameGap = 0.05;    // ems; the last word of a justified line is no note
  constexpr double kWithinWord = 0.1;  // ems; capitals of alike words stand below each other, too
  const double gap = note.left - text.right;
  if (gap > kWithinWord * text.size && isStacked(note)) return true;
  return text.words.size() >= kFewestWords && text.right - text.left > kShortest * text.size &&
         gap > kNarrowGap * text.size && gap > vnkLineGetWidestBlank(page_, text) + kSameGap * text.size &&
         isEdge(note.turn, text.right);
}

std::vector<Point> VNKMarginNotes::findStacked() const {
  constexpr double kAside = 0.15, kNearest = 0.8, kFarthest = 2.2;  // ems; words stand farther apart
  constexpr std::size_t kFewest = 4;
  std::vector<const VNKWord*> letters;
  for (const VNKWord& word : page_.words) {
    if (word.length != 1 || page_.turns[word.turn].d < 0.999) continue;
    const char32_t letter = vnkWordText(page_, word).front();
    if (vnkIsAlpha(letter) && !vnkIsLower(letter) && !vnkIsIdeograph(letter)) letters.push_back(&word);
  }
  if (letters.size() < kFewest) return {};
  std::ranges::sort(letters, std::ranges::greater(), &VNKWord::base);
  const auto isBelow = [](const VNKWord* above, const VNKWord* next) {
    const double aside = (above->left + above->right - next->left - next->right) / 2, drop = above->base - next->base;
    return std::abs(aside) < kAside * above->size && drop > kNearest * above->size && drop < kFarthest * above->size;
  };
  std::vector<Point> stacked;
  std::vector<bool> taken(letters.size());
  for (std::size_t first = 0; first < letters.size(); ++first) {
    if (taken[first]) continue;
    std::vector<const VNKWord*> stack{letters[first]};
    for (std::size_t i = first + 1; i < letters.size(); ++i)
      if (!taken[i] && isBelow(stack.back(), letters[i])) stack.push_back(letters[i]), taken[i] = true;
    if (stack.size() < kFewest) continue;
    for (const VNKWord* letter : stack) stacked.push_back({letter->left, letter->base});
  }
  return stacked;
}

bool VNKMarginNotes::isStacked(const Next& letter) const {
  if (!stacked_) stacked_ = findStacked();
  return std::ranges::any_of(*stacked_, [&letter](Point place) {
    return pointsNear(place, {letter.left, letter.base}, 0.01);
  });
}

// Whether many words end at a place, and hardly any runs over it.
bool VNKMarginNotes::isEdge(std::uint16_t turn, double at) const {
  constexpr std::ptrdiff_t kFewestLines = 5, kOneIn = 8;
  const std::vector<double>& all = find(ends_, turn, &VNKWord::right);
  const auto first = std::ranges::upper_bound(all, at - kVNKExactly);
  const auto ends = std::lower_bound(first, all.end(), at + kVNKExactly) - first;
  if (ends < kFewestLines) return false;
  const auto across = std::ranges::count_if(page_.words, [&](const VNKWord& word) {
    return word.left < at - 1 && word.right > at + 1 && isWord(turn, word);
  });
  return kOneIn * across < ends;
}

// A few words that end where another line does.
static bool endsLike(const VNKLine& line, const VNKLine& first) {
  return line.words.size() <= kMostWords && vnkIsAligned(line.right, first.right, line.size);
}

const std::vector<const VNKLine*>& VNKMarginNotes::findShort(std::uint16_t turn) const {
  const auto [known, fresh] = short_.try_emplace(turn);
  if (fresh) {
    for (const VNKLine& line : page_.lines)
      if (line.turn == turn && line.words.size() <= kMostWords) {
        known->second.push_back(&line);
        largest_ = std::max(largest_, static_cast<double>(line.size));
      }
    std::ranges::sort(known->second, {}, &VNKLine::right);
  }
  return known->second;
}

// Maps have thousands of frames, so each is compared with the lines that end near it only.
bool VNKMarginNotes::AreNames(const VNKGalley& galley) const {
  constexpr std::size_t kFewest = 3;
  const VNKLine& first = page_.lines[galley.lines.front()];
  if (!std::ranges::all_of(galley.lines, [&](std::uint32_t i) { return endsLike(page_.lines[i], first); }))
    return false;
  std::vector<double> begins;  // of all names there: one by itself tells nothing
  const std::vector<const VNKLine*>& all = findShort(first.turn);
  const double reach = kVNKAligned * largest_ + kVNKRounding;
  for (auto line = std::ranges::lower_bound(all, first.right - reach, {}, &VNKLine::right);
       line != all.end() && (*line)->right <= first.right + reach; ++line)
    if (endsLike(**line, first)) begins.push_back((*line)->left);
  std::ranges::sort(begins);
  std::ptrdiff_t alike = 0;  // some are as long as others by chance, and numbers mostly
  for (auto at = begins.begin(); at != begins.end(); ++at)
    alike = std::max(alike, std::upper_bound(at, begins.end(), *at + kVNKAligned * first.size) - at);
  return begins.size() >= kFewest && 2 * alike <= std::ssize(begins);
}
