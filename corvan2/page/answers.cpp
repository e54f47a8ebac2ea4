/*
 * Collects lines with four underscores in a row when built, and keeps pointers to them, so the
 * page's lines must stay where they are.
 */
#include "corvan2/page/answers.h"

#include <algorithm>

#include "corvan2/page/vnkpage.h"

VNKAnswers::VNKAnswers(const VNKPage& page) {
  constexpr istrview kToWriteOn = u"____";
  for (const VNKLine& line : page.lines)
    if (std::ranges::any_of(line.words, [&](std::uint32_t i) {
          return vnkWordText(page, page.words[i]).find(kToWriteOn) != istrview::npos;
        }))
      asking_.push_back(&line);
}

bool VNKAnswers::Has(const VNKLine& line) const {
  constexpr double kBelow = 0.2, kAbove = 0.7;  // ems from the baseline of the underscores
  return std::ranges::any_of(asking_, [&line](const VNKLine* other) {
    // For a line of size 10, this must lie above -2 and below 7.
    const double up = line.base - other->base;
    return other != &line && other->turn == line.turn && line.left > other->left && line.right < other->right &&
           up > -kBelow * line.size && up < kAbove * line.size;
  });
}
