#include "corvan2/page/tables/prose.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/textbands.h"
#include "corvan2/page/basics/vnkpage.h"

// Names in letters of one width fill theirs by chance.
VNKProse::VNKProse(const VNKPage& page, std::uint16_t turn) : words_(page.words.size()) {
  constexpr std::uint32_t kLeast = 3;
  constexpr std::uint32_t kLeastFull = 4;         // where lines are ragged, but none has room for the next word
  constexpr std::size_t kWords = 3;               // on a line; entries below each other have less
  constexpr double kNarrow = 10, kRagged = 0.25;  // ems; of the width
  for (const VNKGalley& galley : page.galleys) {
    if (galley.turn != turn) continue;
    for (const VNKPara& para : galley.paras) {
      if (para.end - para.first < kLeast || page.lines[galley.lines[para.first]].fixed) continue;
      double left = HUGE_VAL, right = -HUGE_VAL, shortest = HUGE_VAL, least = HUGE_VAL;
      std::size_t words = 0;
      for (std::uint32_t i = para.first; i < para.end; ++i) {
        const VNKLine& line = page.lines[galley.lines[i]];
        left = std::min(left, line.left);
        right = std::max(right, line.right);
        words += line.words.size();
        if (i + 1 == para.end) continue;
        shortest = std::min(shortest, line.right);
        least = std::min(least, line.right + line.blank + page.lines[galley.lines[i + 1]].firstWord);
      }
      const std::uint32_t lines = para.end - para.first;
      const bool full = lines >= kLeastFull && words >= kWords * lines && least > right;
      if (right - left < kNarrow * page.lines[galley.lines[para.first]].size ||
          (right - shortest > kRagged * (right - left) && !full))
        continue;
      const auto hasFigure = [&](std::uint32_t line) {  // beside it, as items of a bill have
        return std::ranges::any_of(page.words, [&](const VNKWord& word) {
          return word.turn == turn && word.left > right && !word.blank &&
                 vnkIsInRow(word.base, page.lines[line].base, word.size) && vnkIsNumber(vnkWordText(page, word));
        });
      };
      if (2 * std::count_if(galley.lines.begin() + para.first, galley.lines.begin() + para.end, hasFigure) > lines)
        continue;
      for (std::uint32_t i = para.first; i < para.end && !galley.cell; ++i)
        for (const std::uint32_t word : page.lines[galley.lines[i]].words) words_[word] = 1;
      const VNKLine &first = page.lines[galley.lines[para.first]], &last = page.lines[galley.lines[para.end - 1]];
      paragraphs_.push_back({first.base, left, last.base, right});
    }
  }
}

bool VNKProse::Leave(Rect& box) const {
  for (const Rect& para : paragraphs_) {
    const bool begins = para.top < box.top && para.top > box.bottom;
    const bool ends = para.bottom < box.top && para.bottom > box.bottom;
    if (begins == ends || para.left > box.right || para.right < box.left) continue;
    if (rectCentre(para).x < rectCentre(box).x)
      box.left = para.right;
    else
      box.right = para.left;
  }
  return box.left < box.right;
}
