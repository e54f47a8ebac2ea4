/*
 * Finds page numbers of contents and keeps each as a place: its turn, right edge and base. ReadRow
 * collects those behind dots, row by row. FindChapters then adds lone numbers aligned with these,
 * and Has compares places without reading the text, so its answers are complete only after both.
 */
#include "corvan2/page/contentsnumbers.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/vnkpage.h"

// An empty text passes, and so does a word like "civil"; so callers also ask for dots before it or
// a number near it.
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
  std::ranges::sort(words, {}, &VNKWord::left);
  std::size_t dots = 0;
  for (const VNKWord* word : words) {
    const istrview text = vnkWordText(page_, *word);
    if (dots >= kFewDots && isPageNumber(text)) {
      numbers_.push_back({word->turn, word->right, word->base});
      mostDots_ = std::max(mostDots_, dots);
    }
    // Dots may come as one word or several: "." and ".." make 3, and any other text starts again
    // from 0.
    dots = text.find_first_not_of(u'.') == istrview::npos ? dots + text.size() : 0;
  }
}

void VNKContentsNumbers::FindChapters(std::span<const std::uint32_t> lines) {
  constexpr double kNearest = 3;  // ems
  // A number behind 3 dots stays only if some other row had at least 4.
  if (mostDots_ < kDots) numbers_.clear();
  if (numbers_.empty()) return;
  const auto look = [&](std::uint32_t i) {
    const VNKLine& line = page_.lines[i];
    if (line.words.size() == 1 && isPageNumber(vnkWordText(page_, page_.words[line.words.front()])) && !Has(line) &&
        isNear(line, kNearest * line.size))
      numbers_.push_back({line.turn, line.right, line.base});
  };
  // Each number found can lead to the next. At size 10, with dots only at base 650, the way down
  // finds 675, and the way up finds 700.
  std::ranges::for_each(lines, look);
  std::for_each(lines.rbegin(), lines.rend(), look);
}

bool VNKContentsNumbers::isNear(const VNKLine& line, double near) const {
  constexpr double kSameEdge = 0.5;  // points
  return std::ranges::any_of(numbers_, [&](const Number& each) {
    return each.turn == line.turn && std::abs(each.right - line.right) < kSameEdge &&
           std::abs(each.base - line.base) < near;
  });
}

bool VNKContentsNumbers::Has(const VNKLine& line) const {
  constexpr double kSameBase = 0.1;  // ems
  return line.words.size() == 1 && isNear(line, kSameBase * line.size);
}
