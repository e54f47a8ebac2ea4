/*
 * Gives ideographs that were drawn one by one below each other a direction in which they form
 * lines. vnkPageTurnLetterColumns gathers the upright single ones in the order of the page's words
 * and counts those that stand right below the one before. With at least six such steps, and half
 * as many as there are letters, it moves all it gathered into the space that findDown finds or
 * adds.
 */
#include "corvan2/page/lines/lettercolumns.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"
#include "dkd/layout/dktlstyle.h"
#include "global/ichartype.h"

namespace {

bool isLetter(const VNKPage& page, const VNKWord& word) {
  return word.length == 1 && page.turns[word.turn].d > 0.999 && vnkIsIdeograph(vnkWordText(page, word).front());
}

// Letters of a line stand beside each other instead.
bool isBelow(const VNKWord& above, const VNKWord& next) {
  constexpr double kAside = 0.3, kNearest = 0.8, kFarthest = 1.6;  // ems
  const double size = above.size, drop = above.base - next.base;
  return std::abs(above.left + above.right - next.left - next.right) < 2 * kAside * size && drop > kNearest * size &&
         drop < kFarthest * size;
}

std::uint16_t findDown(VNKPage& page) {
  const auto runsDown = [](const DKMatrix& turn) { return turn.b < -0.999 && turn.c > 0.999; };
  const auto known = std::ranges::find_if(page.turns, runsDown);
  // Taken before push_back, which may invalidate the iterator; at the end it is the new entry's
  // index.
  const auto at = known - page.turns.begin();
  if (known == page.turns.end()) page.turns.push_back({0, -1, 1, 0, 0, 0});
  return static_cast<std::uint16_t>(at);
}

}  // namespace

void vnkPageTurnLetterColumns(VNKPage& page) {
  constexpr std::ptrdiff_t kFewest = 6;  // a name may stand so among other text
  std::vector<VNKWord*> letters;
  std::ptrdiff_t below = 0;
  for (VNKWord& word : page.words) {
    if (!isLetter(page, word)) continue;
    below += !letters.empty() && isBelow(*letters.back(), word);
    letters.push_back(&word);
  }
  if (below < kFewest || 2 * below < std::ssize(letters)) return;
  const std::uint16_t down = findDown(page);
  for (VNKWord* word : letters) {
    const Point pen = dkTLUprightGetPen(word->size, word->right - word->left);
    // A point (x, y) of the page becomes (-y, x). The old base is read here and the old left next,
    // each before it is overwritten.
    const double begin = -word->base - pen.x;
    word->base = word->left - pen.y;
    word->left = begin;
    word->right = begin + word->size;
    word->ascent = static_cast<float>(pen.x);
    word->descent = static_cast<float>(pen.x - word->size);
    word->turn = down;
    word->follows = false;
  }
}
