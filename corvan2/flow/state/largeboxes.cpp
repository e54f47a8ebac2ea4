#include "corvan2/flow/state/largeboxes.h"

#include <algorithm>
#include <utility>

#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisual.h"

// It has white around it, and more of that below: what goes around a whole page belongs to the paper.
static bool endsWithText(const Rect& box, const Rect& paper) {
  constexpr double kEdge = 5, kLeastBelow = 20;  // points
  const double above = paper.top - box.top, below = box.bottom - paper.bottom;
  return std::min({above, box.left - paper.left, paper.right - box.right}) > kEdge && below > above + kLeastBelow;
}

void vnkFlowAddLargeBoxes(const DKMatrix& upright, VNKFlowSheet& sheet) {
  constexpr double kLarge = 0.5;      // of the height of the paper
  constexpr double kNearlyAll = 0.8;  // of its width, that the column takes up
  if (sheet.ends) return;
  for (const VNKDrawn& drawn : vnkPageFindDrawn(sheet.page, kLarge * sheet.paper.height())) {
    const Rect box = dkRectTransform(drawn.box, upright);
    if (drawn.visual->kind != DKVisualKind::Path || box.height() < kLarge * sheet.paper.height() ||
        !endsWithText(box, sheet.paper))
      continue;
    const auto has = [&drawn](const VNKFlowItem& item) {
      return std::ranges::find(item.objects, drawn.visual) != item.objects.end();
    };
    const auto column = std::ranges::find_if(sheet.columns, [&](const VNKFlowColumn& each) {
      return each.running && each.box.width() > kNearlyAll * box.width() && rectOverlap(each.box, box);
    });
    if (column == sheet.columns.end() || std::ranges::any_of(column->items, has)) continue;
    VNKFlowItem item;
    item.objects = {drawn.visual};
    item.box = box;
    item.ReadOn(sheet.page);
    column->items.push_back(std::move(item));
  }
}
