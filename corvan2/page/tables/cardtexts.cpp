#include "corvan2/page/tables/cardtexts.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <utility>

#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/document/dkpage.h"

namespace {

constexpr double kSame = 1.5;  // points; borders may be thicker than those beside them

bool areBeside(const Rect& a, const Rect& b) {
  return std::fabs(a.top - b.top) < kSame && std::fabs(a.bottom - b.bottom) < kSame &&
         (a.left > b.right + kSame || b.left > a.right + kSame);  // cells touch each other
}

struct Card {
  Rect box;
  std::size_t lines = 0;  ///< none where a text sticks out
  bool columns = false;   ///< white parts some of them
  bool titled = false;    ///< but not the first one

  /// Columns of a table have a name each, and cards one title.
  bool HasOwnText() const { return lines > 0 && (!columns || titled); }
};

Card readCard(const std::vector<const VNKWord*>& words, const Rect& box) {
  constexpr double kWhite = 1.6;  // ems; a tick stands a little before its text
  std::map<long, std::vector<std::pair<double, double>>, std::greater<>> lines;
  double size = 0;
  for (const VNKWord* word : words) {
    if (!rectHasPoint(box, {(word->left + word->right) / 2, word->base})) continue;
    if (word->left < box.left || word->right > box.right) return {box};
    lines[std::lround(word->base)].emplace_back(word->left, word->right);
    size = std::max(size, word->size);
  }
  Card card{box, lines.size()};
  for (auto& [base, line] : lines) {
    std::ranges::sort(line);
    const auto isApart = [&](const auto& one, const auto& next) { return next.first - one.second > kWhite * size; };
    const bool parted = std::ranges::adjacent_find(line, isApart) != line.end();
    card.columns |= parted;
    if (base == lines.begin()->first) card.titled = !parted;
  }
  return card;
}

}  // namespace

std::vector<Rect> vnkPageFindCardTexts(const VNKPage& page, std::uint16_t turn) {
  constexpr double kHigh = 36, kWide = 60, kMost = 0.5;  // points; of the page
  constexpr std::size_t kMostBoxes = 200, kLines = 3;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[turn])) return {};
  std::vector<Rect> boxes;
  const auto add = [&](const Rect& box) {
    if (box.height() > kHigh && box.width() > kWide && rectArea(box) < kMost * rectArea(page.page->cropBox))
      boxes.push_back(box);
  };
  for (const VNKDrawn& each : vnkPageFindDrawn(page.page, kHigh)) add(dkRectTransform(each.box, upright));
  for (const Rect& frame : vnkPageGetObstacles(page, turn).frames) add(frame);  // whose sides are drawn one by one
  std::vector<Rect> found;
  if (boxes.size() > kMostBoxes) return found;
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words)
    if (word.turn == turn && !word.blank) words.push_back(&word);
  const auto hasBeside = [&boxes](const Rect& box) {
    return std::ranges::any_of(boxes, [&box](const Rect& other) { return areBeside(box, other); });
  };
  std::vector<Card> cards;
  for (const Rect& box : boxes)
    if (hasBeside(box)) cards.push_back(readCard(words, box));
  for (const Card& card : cards) {
    std::size_t most = card.lines;
    bool own = card.HasOwnText() && !card.columns;
    for (const Card& other : cards)
      if (areBeside(card.box, other.box)) own &= other.HasOwnText(), most = std::max(most, other.lines);
    if (own && most >= kLines) found.push_back(card.box);
  }
  return found;
}
