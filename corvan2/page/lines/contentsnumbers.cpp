/*
 * Finds the page numbers to which rows of dots lead, and answers whether a line is one or a text
 * has such dots behind it. ReadRow notes the numbers of each row and the longest run of dots;
 * FindChapters then drops them all if no run was long enough, or else adds numbers without dots
 * that align with them. Has relies on what these two gathered, while AreLeaders reads only the
 * page.
 */
#include "corvan2/page/lines/contentsnumbers.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

static bool isPageNumber(istrview text) {
  constexpr std::size_t kLongest = 6;
  return text.size() <= kLongest && text.find_first_not_of(u"0123456789ivxlc") == istrview::npos;
}

void VNKContentsNumbers::ReadRow(std::span<const std::uint32_t> lines) {
  constexpr std::size_t kFewDots = 3;
  std::vector<const VNKWord*> words;
  for (const std::uint32_t line : lines)
    for (const std::uint32_t i : page_.lines[line].words)
      if (!page_.words[i].blank) words.push_back(&page_.words[i]);
  // The pieces of a row may come in any order, but dots count only for what stands directly to
  // their right.
  std::ranges::sort(words, {}, &VNKWord::left);
  std::size_t dots = 0;
  for (const VNKWord* word : words) {
    const istrview text = vnkWordText(page_, *word);
    if (dots >= kFewDots && isPageNumber(text)) {
      numbers_.push_back({word->turn, word->right, word->base});
      mostDots_ = std::max(mostDots_, dots);
    }
    // The run grows over several words of dots, and any other word ends it: "Intro", "..", "..",
    // "7" gives 0, 2, 4, so that 7 is noted with 4 dots.
    dots = text.find_first_not_of(u'.') == istrview::npos ? dots + text.size() : 0;
  }
}

void VNKContentsNumbers::FindChapters(std::span<const std::uint32_t> lines) {
  constexpr double kNearest = 3;  // ems
  // Three dots are enough to note a number, but without a run of four somewhere on the page they
  // count as ellipses.
  if (mostDots_ < kDots) numbers_.clear();
  if (numbers_.empty()) return;
  const auto look = [&](std::uint32_t i) {
    const VNKLine& line = page_.lines[i];
    if (line.words.size() == 1 && isPageNumber(vnkWordText(page_, page_.words[line.words.front()])) && !Has(line) &&
        isNear(line, kNearest * line.size))
      numbers_.push_back({line.turn, line.right, line.base});
  };
  // Each number found is added at once and so vouches for the next one within three ems. Going
  // down and then up reaches chapters on both sides of a dotted row; Has keeps a number from being
  // added twice.
  std::ranges::for_each(lines, look);
  std::for_each(lines.rbegin(), lines.rend(), look);
}

bool VNKContentsNumbers::isNear(const VNKLine& line, double near) const {
  return std::ranges::any_of(numbers_, [&](const Number& each) {
    return each.turn == line.turn && vnkIsSamePlace(each.right, line.right) && std::abs(each.base - line.base) < near;
  });
}

bool VNKContentsNumbers::Has(const VNKLine& line) const {
  return line.words.size() == 1 && isNear(line, kVNKAligned * line.size);
}

// 0 where there is anything else.
std::size_t VNKContentsNumbers::countDots(const VNKLine& line) const {
  const istr text = vnkLineText(page_, line);
  return text.find_first_not_of(u". ") == istr::npos ? static_cast<std::size_t>(std::ranges::count(text, u'.')) : 0;
}

bool VNKContentsNumbers::AreLeaders(const VNKLine& text, std::span<const std::uint32_t> behind) const {
  std::size_t dots = 0;
  for (const std::uint32_t i : behind) {
    const std::size_t more = countDots(page_.lines[i]);
    if (more == 0) break;
    dots += more;
  }
  // This also covers an empty `behind`, whose front is read next.
  if (dots == 0 || countDots(text) > 0) return false;
  // The brace behind several rows is higher than they are.
  const VNKLine& next = page_.lines[behind.front()];
  const auto isBetween = [&](const VNKWord& word) {
    return word.turn == text.turn && !word.blank && word.left > text.right - 1 && word.right < next.left + 1 &&
           word.base < text.base + word.size && word.base + word.size > text.base;
  };
  if (std::ranges::any_of(page_.words, isBetween)) return false;
  const istr own = vnkLineText(page_, text);
  // For a text of blanks alone this is npos, and end + 1 wraps to 0, so that counting starts at
  // its first letter. "Intro .." with ".." behind it has 2 + 2 dots, just enough.
  const std::size_t end = own.find_last_not_of(u". ");
  return dots + static_cast<std::size_t>(
                    std::count(own.begin() + static_cast<std::ptrdiff_t>(end + 1), own.end(), u'.')) >=
         kDots;
}
