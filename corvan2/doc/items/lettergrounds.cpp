/*
 * Finds the coloured ground behind single words and keeps it as ranges of characters for each
 * story. Begin has to run for each page before At is asked: it drops the last page's ranges, takes
 * those of highlight annotations, then offers each plainly filled path to `place`, which looks for
 * the line of text that fits it. At searches the ranges from the last to the first, so a drawn
 * ground wins over a highlight on the same letters.
 */
#include "corvan2/doc/items/lettergrounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>

#include "corvan2/doc/items/grounds.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkvisual.h"

namespace {

// Characters without ink. They don't count when a ground is measured against its letters, or a
// blank at the end of a line would make the words seem wider.
constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB | DKTL_LINE_BREAK | DKTL_PARA_END;

float brightness(const DKRGB& colour) {
  // The weights add up to 1, so black gives 0 and white 1.
  return 0.3F * colour.r + 0.59F * colour.g + 0.11F * colour.b;
}

// Who blacks words out wants nobody to read them.
bool canBeRead(const DKTLStory& story, std::uint32_t at, const DKRGB& ground) {
  constexpr float kLeast = 0.2F;
  const DKGState* state = story.styles[story.chars[at].style].gstate;
  return state && !state->fill.isPattern() && std::fabs(brightness(state->fill.rgb()) - brightness(ground)) > kLeast;
}

// Boxes, pills and circles reach the middle of each side of their box, unlike the triangle around a "!".
bool isGround(const DKPathObject& path) {
  constexpr double kInside = 0.05;  // of its width and height
  const Rect box = dkPathGetBounds(path.path);
  const DKPolygon shape = dkPathFlatten(path.path, true);
  const Point middle = rectCentre(box), off{kInside * box.width(), kInside * box.height()};
  // At half its height a triangle that stands on its base begins a quarter of the width from the
  // left, so the point at 0.05 is outside of it. A circle holds all four.
  return std::ranges::all_of(std::array{Point{box.left + off.x, middle.y}, Point{box.right - off.x, middle.y},
                                        Point{middle.x, box.bottom + off.y}, Point{middle.x, box.top - off.y}},
                             [&](Point at) { return dkPolygonContainsPoint(shape, at, path.evenOdd); });
}

}  // namespace

void VNKLetterGrounds::Begin(DKPage* page, const std::vector<DKTLStory*>& stories) {
  constexpr double kLeast = 6;         // points
  constexpr std::size_t kMost = 2000;  // more are a drawing
  ranges_.clear();
  boxes_.clear();
  for (DKTLStory* story : stories)
    for (const DKTLUnder& each : dkTLGetUnder(*story))
      if (dkDictGetName(each.annot, DKN.Subtype) == dkNameCreate("Highlight"))
        for (const auto [first, end] : each.chars)
          ranges_[story].push_back({first, end, dkAnnotGetColour(each.annot).value_or(DKRGB{1, 1, 0})});
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(page, kLeast, kMost + 1);
  // The highlights found above stay, even where too much is drawn to look for grounds.
  if (drawn.size() > kMost) return;
  for (const auto& [visual, box, said] : drawn) {
    if (visual->kind != DKVisualKind::Path || std::min(box.width(), box.height()) < kLeast) continue;
    const DKGState& state = *visual->gstate;
    const auto& path = *static_cast<const DKPathObject*>(visual);
    // With a pattern or a soft mask there is no single colour to tell.
    if (!path.fill || state.fill.isPattern() || state.softMask) continue;
    const DKRGB colour = vnkGetOnPaper(state.fill.rgb(), state.fillAlpha);
    if (!vnkIsWhite(colour) && isGround(path)) place(page, box, colour, stories);
  }
}

// A ground is no higher than its line, and hardly wider than its words. Those of cells and notes have more white.
void VNKLetterGrounds::place(const DKPage* page, const Rect& box, const DKRGB& colour,
                             const std::vector<DKTLStory*>& stories) {
  constexpr double kLow = 0.8, kHigh = 2.5, kBeside = 1.3;  // sizes of its letters; the last one on each side
  constexpr double kMiddle = 0.35, kOff = 0.5;              // from the baseline to the middle of letters; from there
  for (const DKTLStory* story : stories) {
    for (const DKTLLine& line : story->lines) {
      const DKTLGalley& galley = story->galleys[line.galley];
      DKMatrix upright;
      // The inverse of the galley's turn brings the box to where the line runs from left to right,
      // so turned text is measured in the same way. Without an inverse the line can't be compared.
      if (galley.page != page || line.flags & DKTL_LINE_OVERSET || !calcInverseMatrix(upright, galley.turn)) continue;
      const Rect ground = dkRectTransform(box, upright);
      const double size = line.size;
      // For letters of size 10 the middle of the ground has to be within 5 points of a place 3.5
      // above the baseline, and its height between 8 and 25.
      if (std::fabs(rectCentre(ground).y - line.y - kMiddle * size) > kOff * size || ground.height() < kLow * size ||
          ground.height() > kHigh * size || ground.right < line.x)
        continue;
      // Begins inside out, so that `first` is still not below `end` when no letter is found.
      Range range{line.end, line.first, colour};
      double left = HUGE_VAL, right = -HUGE_VAL;
      for (std::uint32_t at = line.first; at < line.end; ++at) {
        if (story->chars[at].flags & kWhite) continue;
        const DKTLExtent letter = dkTLLineGetExtent(*story, line, at, at + 1);
        const double middle = (letter.left + letter.right) / 2;
        // The middle of a letter decides, so one that the edge of the ground just touches stays
        // out.
        if (middle < ground.left || middle > ground.right) continue;
        left = std::min(left, letter.left);
        right = std::max(right, letter.right);
        range = {std::min(range.first, at), at + 1, colour};
      }
      // At size 10 the ground may go 13 points beyond the words on each side, and letters may
      // stick out by one point.
      if (range.first >= range.end || left - ground.left > kBeside * size || ground.right - right > kBeside * size ||
          left < ground.left - 1 || right > ground.right + 1 || !canBeRead(*story, range.first, colour))
        continue;
      ranges_[story].push_back(range);
      boxes_.push_back(box);
      // A ground belongs to the first line that fits, so it is not given to a second one.
      return;
    }
  }
}

std::optional<DKRGB> VNKLetterGrounds::At(const DKTLStory& story, std::uint32_t at) const {
  const auto ranges = ranges_.find(&story);
  if (ranges == ranges_.end()) return {};
  for (const Range& range : std::views::reverse(ranges->second))
    if (at >= range.first && at < range.end) return range.colour;
  return {};
}
