#include "corvan2/page/tables/cardtexts.h"

#include <algorithm>
#include <cmath>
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

// How many lines stand in a box; none where white parts one of them.
std::size_t countLines(const std::vector<const VNKWord*>& words, const Rect& box) {
  constexpr double kWhite = 1.6;  // ems; a tick stands a little before its text
  std::map<long, std::vector<std::pair<double, double>>> lines;
  double size = 0;
  for (const VNKWord* word : words) {
    if (!rectHasPoint(box, {(word->left + word->right) / 2, word->base})) continue;
    if (word->left < box.left || word->right > box.right) return 0;
    lines[std::lround(word->base)].emplace_back(word->left, word->right);
    size = std::max(size, word->size);
  }
  for (auto& [base, line] : lines) {
    std::ranges::sort(line);
    for (std::size_t i = 1; i < line.size(); ++i)
      if (line[i].first - line[i - 1].second > kWhite * size) return 0;
  }
  return lines.size();
}

}  // namespace

std::vector<Rect> vnkPageFindCardTexts(const VNKPage& page, std::uint16_t turn) {
  constexpr double kHigh = 36, kWide = 60, kMost = 0.5;  // points; of the page
  constexpr std::size_t kMostBoxes = 200, kLines = 3;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[turn])) return {};
  std::vector<Rect> boxes;
  for (const VNKDrawn& each : vnkPageFindDrawn(page.page, kHigh)) {
    const Rect box = dkRectTransform(each.box, upright);
    if (box.height() > kHigh && box.width() > kWide && rectArea(box) < kMost * rectArea(page.page->cropBox))
      boxes.push_back(box);
  }
  std::vector<Rect> found;
  if (boxes.size() > kMostBoxes) return found;
  std::vector<const VNKWord*> words;
  for (const VNKWord& word : page.words)
    if (word.turn == turn && !word.blank) words.push_back(&word);
  const auto hasBeside = [&boxes](const Rect& box) {
    return std::ranges::any_of(boxes, [&box](const Rect& other) { return areBeside(box, other); });
  };
  std::vector<std::pair<Rect, std::size_t>> cards;  // with their lines
  for (const Rect& box : boxes)
    if (hasBeside(box)) cards.emplace_back(box, countLines(words, box));
  for (const auto& [box, own] : cards) {
    std::size_t most = own;
    bool plain = own > 0;
    for (const auto& [other, lines] : cards)
      if (areBeside(box, other)) plain &= lines > 0, most = std::max(most, lines);
    if (plain && most >= kLines) found.push_back(box);
  }
  return found;
}
