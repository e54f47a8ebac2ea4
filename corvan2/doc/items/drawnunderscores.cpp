/*
 * Finds short thin lines drawn in the white gaps of a text, and tells for each such gap what it
 * reads as: underscores, with blanks where room is left. findShortRules gathers the candidates of
 * the page once; vnkPageFindUnderscores then tries them against the lines of the stories. The
 * result is keyed by story pointer and letter, so it is of use only while the stories live.
 */
#include "corvan2/doc/items/drawnunderscores.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/rules.h"
#include "dkd/layout/dktlplace.h"

namespace {

// Those that meet end to end underline a text, piece by piece.
std::vector<Rect> findShortRules(const DKPage* page) {
  constexpr double kLeast = 1.5, kMost = 9, kThin = 1, kMeets = 0.3;  // points
  constexpr std::size_t kMostDrawn = 3000;                            // more are a drawing
  std::vector<Rect> rules;
  // One more than the limit is asked for, to tell a page that reaches it from one that goes
  // beyond.
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page, kLeast, kMostDrawn + 1);
  if (drawn.size() > kMostDrawn) return rules;
  // Pieces from 10 to 14 and from 14.2 to 18 at one height are 0.2 apart, so both drop out.
  const auto meets = [](const Rect& one, const Rect& other) {
    return std::fabs(one.bottom - other.bottom) < kMeets &&
           std::min(std::fabs(one.right - other.left), std::fabs(other.right - one.left)) < kMeets;
  };
  for (const VNKDrawn& each : drawn)
    if (each.box.height() < kThin && each.box.width() < kMost &&
        std::ranges::none_of(drawn, [&](const VNKDrawn& other) { return meets(each.box, other.box); }))
      rules.push_back(each.box);
  std::ranges::sort(rules, {}, &Rect::left);
  return rules;
}

}  // namespace

VNKUnderscores vnkPageFindUnderscores(const DKPage* page, const std::vector<DKTLStory*>& stories) {
  // At 10 points: 2 to 7 wide, the middle from 3.5 below the baseline to 1 above.
  constexpr double kShort = 0.2, kLong = 0.7, kLow = -0.35, kHigh = 0.1;  // ems; the latter from the baseline
  constexpr double kBlank = 0.2;                                          // ems that stay white beside one
  VNKUnderscores found;
  const std::vector<Rect> rules = findShortRules(page);
  for (const DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      DKMatrix upright;
      if (rules.empty() || galley.page != page || line.flags & DKTL_LINE_OVERSET ||
          !calcInverseMatrix(upright, galley.turn))
        continue;
      const double size = line.size;
      std::vector<Rect> own;
      for (const Rect& rule : rules) {
        const Rect box = dkRectTransform(rule, upright);
        const double up = rectCentre(box).y - line.y;
        if (up > kLow * size && up < kHigh * size && box.width() > kShort * size && box.width() < kLong * size)
          own.push_back(box);
      }
      for (std::uint32_t at = line.first; at < line.end && !own.empty(); ++at) {
        if (!(story->chars[at].flags & (DKTL_GAP | DKTL_BLANK))) continue;
        const DKTLExtent white = dkTLLineGetExtent(*story, line, at, at + 1);
        istr text;
        double end = white.left;
        for (const Rect& rule : own) {
          const double middle = rectCentre(rule).x;
          if (middle < white.left || middle > white.right) continue;
          // At size 10, a gap from 50 to 70 with a line from 55 to 60 gives " _ ": 5 and 10 points
          // stay white, more than 2.
          if (rule.left - end > kBlank * size) text += u' ';
          text += u'_';
          end = rule.right;
        }
        if (text.empty()) continue;
        if (white.right - end > kBlank * size) text += u' ';
        found[{story, at}] = text;
      }
    }
  }
  return found;
}
