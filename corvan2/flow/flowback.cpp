/*
 * Works out how many bands from the top of the next column can return to the foot of this one, and
 * how far they move. The way comes first, either from a band whose place they take or from the
 * white usual above such bands elsewhere. Then the count grows band by band as long as they fit,
 * and the last sound cut wins. Heights grow upwards, so a negative way leads down.
 */
#include "corvan2/flow/flowback.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "corvan2/flow/flowstate.h"
#include "dkd/layout/dktlstory.h"

namespace {

constexpr double kSameSize = 0.1;    // points
constexpr double kTitleWhite = 0.8;  // lines above what begins a column, where nothing like it stands below other text

// How much white is above things like this one elsewhere: set alike, best below something that is alike too.
double findWhiteAbove(const VNKColumnFlow& state, const VNKFlowBand& above, const VNKFlowBand& band, double left,
                      const std::vector<VNKFlowFilled>& others) {
  const auto isAlike = [](const VNKFlowBand& a, const VNKFlowBand& b) {
    return a.plain == b.plain && a.bold == b.bold && (!a.plain || std::fabs(a.size - b.size) < kSameSize);
  };
  // False sorts before true, so the best matches come first: those below a band like `above`, then
  // those with the same indent, then by white.
  std::vector<std::tuple<bool, bool, double>> found;
  for (const VNKFlowFilled& each : others) {
    const std::vector<VNKFlowBand> bands = vnkFlowFindBands(each.rows);
    for (std::size_t i = 1; i < bands.size(); ++i) {
      // Plain bands that run on and table rows after row 0 would give the white within a paragraph
      // or a table.
      if (!isAlike(bands[i], band) || (band.plain && !bands[i].begins) || bands[i].tableRow > 0) continue;
      const bool indented = std::fabs(bands[i].box.left - each.column.left - left) > kFlowSameLeft;
      found.emplace_back(!isAlike(bands[i - 1], above), indented, bands[i - 1].WhiteTo(bands[i]));
    }
  }
  if (found.empty()) {
    const bool title = !band.plain || band.size > above.size + kSameSize || band.bold;
    return state.WhiteBetweenLines() + (title ? kTitleWhite * state.leading : 0);
  }
  std::ranges::sort(found);
  const auto behind = std::ranges::find_if(found, [&](const auto& each) {
    return std::get<0>(each) != std::get<0>(found[0]) || std::get<1>(each) != std::get<1>(found[0]);
  });
  // Takes the middle of the best group alone, so one odd gap does no harm: whites of 4, 6 and 20
  // give index 3 / 2 = 1, which is 6. An even group gives the upper of its two middle ones.
  return std::get<2>(found[static_cast<std::size_t>(behind - found.begin()) / 2]);
}

}  // namespace

double vnkFlowGetWay(const VNKFlowBand& band, const VNKFlowBand& head) {
  constexpr double kAboveBase = 0.8;  // of the size of letters
  if (!band.plain || !head.plain) return head.box.top - band.box.top;
  // Aligns the tops of letters, not the baselines. A band of size 10 at 300 and a head of size 20
  // at 700 give 700 + 8 - 300 = 408; both tops are then at 716.
  return head.base + kAboveBase * (head.size - band.size) - band.base;
}

VNKFlowBack vnkFlowFindBack(const DKTLStory& story, const VNKFlowFilled& column, const VNKFlowBand* head,
                            const VNKFlowFilled& next, const std::vector<VNKFlowFilled>& known) {
  const VNKColumnFlow& state = *story.flow;
  std::vector<VNKFlowBand> bands = vnkFlowFindBands(next.rows);
  const std::vector<std::size_t> ends = vnkFlowFindBlockEnds(bands, state.WhiteBetweenLines());
  const bool runsOn = bands.front().plain && (next.column.comesOn || !bands.front().begins);
  // vnkFlowJudgeCut gets these bands below and must see the first one as running on too.
  if (runsOn) bands.front().begins = false;
  VNKFlowBack back;
  // Only within a sentence text is known to pass what stands above it.
  const auto isAtHead = [](const VNKFlowItem& item) { return item.placed == VNKFlowPlaced::Head; };
  if (!runsOn && std::ranges::any_of(next.column.items, isAtHead)) return back;
  double end = 0;  // of what stands there
  if (head) {
    end = head->box.top;
    back.up = vnkFlowGetWay(bands.front(), *head);
  } else {
    // Without a head, `column` must have rows, as `next` must in any case: front() and back() need
    // a band.
    const VNKFlowBand above = vnkFlowFindBands(column.rows).back();
    const double left = bands.front().box.left - next.column.left;
    end = above.lowest;
    // With `end` at 200, the band's top at 700 and a white of 14, the way is -514, and the top
    // comes to 186.
    back.up = end - bands.front().box.top -
              (runsOn ? state.WhiteBetweenLines() : findWhiteAbove(state, above, bands.front(), left, known));
  }
  const double white = vnkFlowGetWhite(column.column), foot = column.column.bottom + std::min(white, 0.0);
  for (std::size_t i = 1; i <= bands.size(); ++i) {
    const double lowest = bands[i - 1].lowest + back.up;
    if (lowest < foot - column.column.spare) break;
    // An unsound cut doesn't end the search, since a later one may be sound. Taking all bands
    // leaves no cut to judge.
    if (i < bands.size() &&
        vnkFlowJudgeCut(story, next.rows, bands, ends, i, next.column.box.width()) != VNKFlowCut::Sound)
      continue;
    // What begins anew must reach deeper below `end` than the column's white plus kFlowSpare at
    // the first sound cut, or nothing returns.
    if (back.bands == 0 && !runsOn && end - lowest < white + kFlowSpare) break;
    back.bands = i;
  }
  return back;
}
