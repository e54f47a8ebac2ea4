#include "corvan2/page/frames/answers.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/vnkpage.h"

static constexpr istrview kToWriteOn = u"____";

VNKAnswers::VNKAnswers(const VNKPage& page) : page_(page) {
  for (const VNKLine& line : page.lines)
    if (std::ranges::any_of(line.words, [&](std::uint32_t i) {
          return vnkWordText(page, page.words[i]).find(kToWriteOn) != istrview::npos;
        }))
      asking_.push_back(&line);
}

const VNKLine* VNKAnswers::findAsking(const VNKLine& line) const {
  constexpr double kBelow = 0.2, kAbove = 0.7;  // ems from the baseline of the underscores
  const auto found = std::ranges::find_if(asking_, [&line](const VNKLine* other) {
    const double up = line.base - other->base;
    return other != &line && other->turn == line.turn && line.left > other->left && line.right < other->right &&
           up > -kBelow * line.size && up < kAbove * line.size;
  });
  return found == asking_.end() ? nullptr : *found;
}

bool VNKAnswers::Has(const VNKLine& line) const {
  return findAsking(line) != nullptr;
}

double VNKAnswers::FindEnd(const VNKLine& line) const {
  const VNKLine* asking = findAsking(line);
  double end = HUGE_VAL;
  if (!asking) return end;
  for (const std::uint32_t i : asking->words) {
    const VNKWord& word = page_.words[i];
    if (word.right > line.left && vnkWordText(page_, word).ends_with(kToWriteOn)) end = std::min(end, word.right);
  }
  return end;
}
