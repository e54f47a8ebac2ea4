/*
 * Finds the border of a diagram box around a short text, judged by the lines that end at it.
 * vnkStoryFindTiedBox looks for the smallest path around the text, then asks vnkBoxIsTied for
 * level and upright lines at its edges and hasArrow for slanted ones beside it. Without such
 * lines, or with another text in the box, there is no result.
 */
#include "corvan2/flow/state/drawnboxes.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/state/flowtext.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"

bool vnkBoxIsTied(const Rect& box, const std::vector<VNKDrawn>& drawn) {
  return std::ranges::any_of(drawn, [&box](const VNKDrawn& each) {
    // A line at a side has to lie within the box's height and be lower than half of it, one above
    // or below within its width and narrower than a quarter: at a box 100 wide, less than 25.
    const Rect& line = each.box;
    const bool beside = line.bottom > box.bottom && line.top < box.top &&
                        line.height()<box.height() / 2, over = line.left> box.left && line.right < box.right &&
                        line.width() < box.width() / 4;
    return (beside && (vnkIsNear(line.right, box.left) || vnkIsNear(line.left, box.right))) ||
           (over && (vnkIsNear(line.bottom, box.top) || vnkIsNear(line.top, box.bottom)));
  });
}

// One line, or the outline of an arrow.
static bool isSlanted(const VNKDrawn& drawn) {
  constexpr double kLeast = 3;                     // points
  constexpr std::uint32_t kLine = 2, kArrow = 20;  // operators
  if (drawn.visual->kind != DKVisualKind::Path || std::min(drawn.box.width(), drawn.box.height()) < kLeast)
    return false;
  const std::uint32_t count = static_cast<const DKPathObject*>(drawn.visual)->path.opCount;
  return count == kLine || (count <= kArrow && !vnkVisualIsRuled(drawn.visual));
}

// It may end a little before its box. Level lines do that by chance.
static bool hasArrow(const Rect& box, const std::vector<VNKDrawn>& drawn, double near) {
  return std::ranges::any_of(drawn, [&box, near](const VNKDrawn& each) {
    return isSlanted(each) && rectOverlapY(each.box, box) &&
           (std::fabs(each.box.right - box.left) < near || std::fabs(each.box.left - box.right) < near);
  });
}

std::optional<Rect> vnkStoryFindTiedBox(const DKTLStory& story, const std::vector<Rect>& texts) {
  constexpr double kCapitals = 0.7, kHigh = 8, kNear = 2.5;  // ems
  constexpr std::size_t kMostLines = 3;
  const DKTLGalley& galley = story.galleys.front();
  if (!story.flow || story.flow->first.empty() || story.flow->first.size() > kMostLines || galley.ruled ||
      !dkMatrixIsIdentity(galley.turn) || vnkPageHasFields(galley.page))
    return {};
  const VNKFlowMark &head = story.flow->first.front(), &last = story.flow->first.back();
  const double middle = rectCentre(galley.box).x, high = kHigh * head.size;
  // It has no width, so text wider than its box still counts as in it: with size 10 and baselines
  // at 500 and 488, only the middle from 507 down to 488 is tested.
  const Rect text{head.y + kCapitals * head.size, middle, last.y, middle};
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(galley.page);
  const VNKDrawn* box = nullptr;
  for (const VNKDrawn& each : drawn)
    if (each.visual->kind == DKVisualKind::Path && each.box.height() < high && rectInside(text, each.box) &&
        (!box || rectArea(each.box) < rectArea(box->box)))
      box = &each;
  const auto isInBox = [&](const Rect& other) { return rectHasPoint(box->box, rectCentre(other)); };
  if (!box || std::ranges::any_of(texts, isInBox) ||
      !(vnkBoxIsTied(box->box, drawn) || hasArrow(box->box, drawn, kNear * head.size)))
    return {};
  const auto* border = static_cast<const DKPathObject*>(box->visual);
  const double thick = border->stroke ? border->gstate->lineWidth * std::hypot(border->pen.c, border->pen.d) / 2 : 0;
  return Rect{box->box.top - thick, box->box.left + thick, box->box.bottom + thick, box->box.right - thick};
}
