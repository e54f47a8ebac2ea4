/*
 * Moves the areas that text runs around along with the text behind an edited paragraph. Carry does
 * so by comparing the lines before and after the edit, Settle replaces that by the moves of the
 * pictures in the tree, and PutBack restores the first places. These are saved on construction,
 * and the story must keep at least as many frames as it had then.
 */
#include "corvan2/flow/tree/carriedpictures.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "corvan2/flow/tree/treemoves.h"
#include "dkd/layout/dkbidi.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dkrunaround.h"

namespace {

using Marks = std::vector<VNKFlowMark>;

// The places in which paragraphs begin, and how many letters each has.
std::vector<std::pair<std::size_t, std::size_t>> findParagraphs(const Marks& lines) {
  std::vector<std::pair<std::size_t, std::size_t>> found;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    if (lines[i].begins || found.empty()) found.emplace_back(i, 0);
    found.back().second += lines[i].length;
  }
  return found;
}

// Where the first paragraph behind the edited one begins, before and now.
std::optional<std::pair<std::size_t, std::size_t>> findNext(const Marks& before, const Marks& now) {
  const auto old = findParagraphs(before), paras = findParagraphs(now);
  // Paragraphs are matched from the end by their number of letters. Lengths of 50, 80, 40 before
  // and 50, 95, 40 now share the last one, so the third paragraph is the next. Nothing is found if
  // the last one differs.
  std::size_t same = 0;
  while (same + 1 < std::min(old.size(), paras.size()) &&
         old[old.size() - 1 - same].second == paras[paras.size() - 1 - same].second)
    ++same;
  if (same == 0) return {};
  return std::pair(old[old.size() - same].first, paras[paras.size() - same].first);
}

void lower(Rect& place, double by) {
  place.top -= by;
  place.bottom -= by;
}

}  // namespace

VNKCarriedPictures::VNKCarriedPictures(DKTLStory& story, const std::vector<VNKFlowMark>& before)
    : story_(story), before_(before) {
  for (const DKTLGalley& galley : story.galleys) places_.push_back(galley.around);
}

void VNKCarriedPictures::Carry() {
  constexpr int kMostPasses = 4;
  constexpr double kSame = 0.05;  // points
  // Setting the lines anew may shift the text again, so this repeats until the areas stay, with a
  // limit in case they never do.
  for (int pass = 0; pass < kMostPasses; ++pass) {
    const Marks now = vnkFlowGetMarks(story_);
    const auto next = findNext(before_, now);
    if (!next || next->first == 0) return;
    const VNKFlowMark &was = before_[next->first], &is = now[next->second], &last = before_[next->first - 1];
    // Heights in different frames give no distance.
    if (was.galley != is.galley || was.galley != last.galley) return;
    std::vector<Rect>& around = story_.galleys[was.galley].around;
    if (around.size() != places_[was.galley].size()) return;  // the edit has given it others
    const double down = was.y - is.y, foot = last.y + kMiddleOfLetters * last.size;
    bool moved = false;
    for (std::size_t i = 0; i < around.size(); ++i) {
      const Rect& first = places_[was.galley][i];
      // Only what is still missing: if the text went down by 24 and the area by 10 so far, 14
      // remain.
      const double more = down - (first.top - around[i].top);
      // Areas that begin above the middle of the edited paragraph's last line stay where they are.
      if (first.top > foot || std::fabs(more) < kSame) continue;
      lower(around[i], more);
      moved = true;
    }
    if (!moved) return;
    carried_ = true;
    dkTLReflowFrames(story_);
  }
}

void VNKCarriedPictures::Settle(const VNKTreeMoves& moves) {
  for (std::size_t i = 0; i < places_.size(); ++i) {
    DKTLGalley& galley = story_.galleys[i];
    if (galley.around.size() != places_[i].size()) continue;
    galley.around = places_[i];
    // Areas without a picture under them keep their first place.
    for (Rect& place : galley.around)
      if (const VNKNode* picture = moves.FindUnder(dkTLGalleyFromLeft(galley, place))) lower(place, moves.Of(*picture));
  }
}

// Tells whether anything had been carried; a second call does nothing.
bool VNKCarriedPictures::PutBack() {
  for (std::size_t i = 0; carried_ && i < places_.size(); ++i) story_.galleys[i].around = places_[i];
  return std::exchange(carried_, false);
}

// Goes by the state before the edit: whether some area begins below a line of this frame.
bool VNKCarriedPictures::Has(std::uint32_t galley) const {
  return std::ranges::any_of(places_[galley], [&](const Rect& place) {
    return std::ranges::any_of(before_, [&](const VNKFlowMark& line) {
      return line.galley == galley && line.y + kMiddleOfLetters * line.size < place.top;
    });
  });
}
