/*
 * Fits the boxes of white grounds without a stroke to the items that directly follow and lie
 * within them.
 */
#include "corvan2/page/columns/blockitems.h"

#include <optional>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/visual/dkcolourlike.h"

void vnkFitWhiteGrounds(std::span<VNKBlockItem> items) {
  constexpr double kTouches = 1;  // points
  for (std::size_t i = 0; i < items.size(); ++i) {
    VNKBlockItem& ground = items[i];
    const auto* path = ground.visual && ground.visual->kind == DKVisualKind::Path
                           ? static_cast<const DKPathObject*>(ground.visual)
                           : nullptr;
    if (!path || !path->fill || path->stroke || ground.box.height() < kVNKRuleThin ||
        !dkColourIsWhite(path->gstate->fill))
      continue;
    std::optional<Rect> drawn;
    // The first item that reaches outside ends the run, even if later ones lie inside. A ground
    // within counts with its full box, since its own turn comes later.
    for (std::size_t on = i + 1; on < items.size() && rectInsideTol(items[on].box, ground.box, kTouches); ++on)
      drawn = drawn ? rectUnion(*drawn, items[on].box) : items[on].box;
    if (drawn) ground.box = *drawn;
  }
}
