/*
 * Finds lists that stand side by side under larger titles, and tells which list a point or a box
 * belongs to. The constructor does the searching: titles that begin at the same place make a list,
 * and whatever runs over the white between lists ends them. The other methods only read the
 * begins, the top, the bottom and the levels of titles it leaves behind. Lists count from 1, and 0
 * is none.
 */
#include "corvan2/page/tables/listsbeside.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "global/vnkmiddle.h"

static constexpr double kBefore = 3;  // points of white before a list

// The height of the first thin line below `top` that runs over the white before a list, as the rows of a table have.
// Its cells may have a piece each.
static double findLineOver(const VNKPage& page, double top, double begin) {
  constexpr double kOver = 30, kTouch = 1;  // points at either side; between pieces
  std::vector<Rect> rules = vnkPageFindRules(page.page);
  std::erase_if(rules, [top](const Rect& rule) { return rule.top > top || rule.height() > rule.width(); });
  std::ranges::sort(rules, {}, &Rect::left);
  double highest = -HUGE_VAL;
  for (const Rect& first : rules) {
    // For a list that begins at 300, pieces from 100 to 200 and from 200.5 to 400 make one line:
    // it begins before 270 and ends behind 330. Sorting by the left lets one pass join them.
    if (first.top < highest || first.left > begin - kOver) continue;
    double right = first.right;
    for (const Rect& each : rules)
      if (vnkIsNear(each.top, first.top) && each.left < right + kTouch) right = std::max(right, each.right);
    if (right > begin + kOver) highest = first.top;
  }
  return highest;
}

VNKListsBeside::VNKListsBeside(const VNKPage& page, std::uint16_t turn) {
  constexpr double kTitle = 1.2, kLargest = 2.2;    // times the size of the page's text
  constexpr std::size_t kTitles = 2, kMost = 5000;  // of each list; words: a map has more
  // Without begins Find returns 0 for any point, so leaving early means no lists.
  if (page.words.size() > kMost) return;
  std::vector<double> sizes;
  for (const VNKWord& word : page.words)
    if (word.turn == turn && !word.blank && word.size > 0) sizes.push_back(word.size);
  if (sizes.empty()) return;
  const double size = vnkGetMiddle(sizes);
  const auto isTitle = [&](const VNKWord& word) {
    return word.turn == turn && !word.blank && word.size > kTitle * size && word.size < kLargest * size;
  };
  std::map<long, std::vector<const VNKWord*>> titles;  // by where they begin
  for (const VNKWord& word : page.words) {
    const auto standsBefore = [&](const VNKWord& other) {
      return &other != &word && isTitle(other) && vnkIsNear(other.base, word.base) && other.left < word.left &&
             other.right > word.left - word.size;
    };
    // Only the first word of a title tells where it begins; the others have a title word less than
    // their own size before them.
    if (isTitle(word) && std::ranges::none_of(page.words, standsBefore))
      titles[std::lround(word.left / kVNKNear)].push_back(&word);
  }
  top_ = -HUGE_VAL;
  for (const auto& [place, words] : titles) {
    if (words.size() < kTitles) continue;
    // The map goes from left to right, so the begins are sorted, as Find needs them.
    begins_.push_back(words.front()->left);
    for (const VNKWord* word : words) top_ = std::max(top_, word->base + word->size);
  }
  // They end where something runs over the white between them.
  bottom_ = -HUGE_VAL;
  // The highest word that crosses the white ends the lists. The first list has no other before it,
  // so it is left out.
  for (std::size_t i = 1; i < begins_.size(); ++i)
    for (const VNKWord& word : page.words)
      if (word.turn == turn && !word.blank && word.base < top_ && word.left < begins_[i] - kBefore &&
          word.right > begins_[i] - kBefore)
        bottom_ = std::max(bottom_, word.base);
  std::vector<double> bases;
  for (const auto& [place, words] : titles)
    if (words.size() >= kTitles)
      for (const VNKWord* word : words) {
        // A title at the height of an earlier one makes a level. Three of them add it twice, which
        // doesn't matter to a search for the highest.
        if (std::ranges::any_of(bases, [word](double base) { return vnkIsNear(base, word->base); }))
          levels_.push_back(word->base + word->size);
        bases.push_back(word->base);
      }
  const double lowest = bases.empty() ? top_ : std::ranges::min(bases);
  // Lines are looked for below the lowest title only, so that one drawn between titles doesn't end
  // the lists.
  if (begins_.size() > 1 && dkMatrixIsIdentity(page.turns[turn]))
    bottom_ = std::max(bottom_, findLineOver(page, lowest, begins_.back()));
  std::size_t within = 0;
  for (const auto& [place, words] : titles)
    if (words.size() >= kTitles)
      within += std::ranges::all_of(words, [this](const VNKWord* word) { return word->base > bottom_; });
  // One list with a title at or below the bottom is enough to give up all of them.
  if (begins_.size() < 2 || within < begins_.size()) begins_.clear();
}

int VNKListsBeside::Find(Point begin) const {
  if (begins_.empty() || begin.y > top_ || begin.y <= bottom_) return 0;
  // With begins at 50 and 300, 299.5 is in list 2 thanks to the point added, and 20 still counts
  // to list 1.
  const auto next = std::ranges::upper_bound(begins_, begin.x + 1);
  return std::max(static_cast<int>(next - begins_.begin()), 1);
}

double VNKListsBeside::FindLevelTitles(double below) const {
  double highest = -HUGE_VAL;
  if (count() > 0)
    for (const double level : levels_)
      if (level < below) highest = std::max(highest, level);
  return highest;
}

void VNKListsBeside::KeepOwn(int list, Rect& box) const {
  // With begins at 50 and 300, list 1 is cut at 297 on its right and list 2 on its left. The outer
  // sides stay open, and list 0 changes nothing.
  if (list > 1) box.left = std::max(box.left, begins_[static_cast<std::size_t>(list) - 1] - kBefore);
  if (list > 0 && list < count()) box.right = std::min(box.right, begins_[static_cast<std::size_t>(list)] - kBefore);
}

bool VNKListsBeside::AreApart(Point own, const Rect& box) const {
  constexpr double kOver = 3.5;  // points that lines may run over their list
  const int list = Find(own), other = Find({box.left, box.bottom});
  // A box that reaches into the next list isn't apart. If that begins at 300, a right side at 302
  // still counts as list 1, but one at 304 doesn't.
  return list > 0 && other > 0 && list != other && Find({box.right - kOver, box.bottom}) == other;
}
