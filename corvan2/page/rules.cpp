#include "corvan2/page/rules.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"

namespace {

constexpr double kThin = 3.5, kShortestRule = 40, kLowestWall = 25;  // points
constexpr double kBackground = 0.6;                                  // of the page; more lies behind the text
constexpr std::size_t kMost = 4000;                                  // a map has more, and no columns

}  // namespace

bool vnkGetDrawnBox(const DKPage* page, const DKVisual* visual, Rect& box) {
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  const bool paints = path ? path->fill || path->stroke : visual->kind == DKVisualKind::Image;
  Rect seen;
  if (!paints || dkVisIsExcluded(visual) || dkVisIsHidden(page, visual) || !dkVisGetVisibleRect(page, visual, seen))
    return false;
  // The box of a path has room for the corners of thick lines.
  const Rect own = path ? dkPathGetBounds(path->path) : visual->bbox;
  box = {std::min(own.top, seen.top), std::max(own.left, seen.left), std::max(own.bottom, seen.bottom),
         std::min(own.right, seen.right)};
  return box.top >= box.bottom && box.right >= box.left;
}

bool vnkGetFormBox(const DKPage* page, const DKVisual* form, Rect& box) {
  const auto* group = static_cast<const DKGroup*>(form);
  bool any = false, drawn = false;
  for (const DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) {
    Rect seen;
    if (each->kind == DKVisualKind::Group || !vnkGetSeenBox(page, each, seen)) continue;
    drawn |= each->kind != DKVisualKind::Text;
    box = any ? rectUnion(box, seen) : seen;
    any = true;
  }
  return drawn;
}

bool vnkGetSeenBox(const DKPage* page, const DKVisual* visual, Rect& box) {
  if (dkVisIsForm(visual)) return vnkGetFormBox(page, visual, box);
  if (visual->kind != DKVisualKind::Text && visual->kind != DKVisualKind::Shading)
    return vnkGetDrawnBox(page, visual, box);
  return dkVisGetVisibleRect(page, visual, box) &&
         (visual->kind == DKVisualKind::Shading || rectIntersect(box, Rect(box), visual->bbox));
}

VNKObstacles vnkPageFindObstacles(const VNKPage& page, std::uint16_t turn) {
  VNKObstacles found;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[turn])) return found;
  const double most = kBackground * rectArea(page.page->cropBox);
  const DKGroup* root = dkPageGetContent(page.page)->root;
  std::size_t count = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect seen;
    // Text flows around the boxes of redacted words as it did around these.
    if (std::find(page.redacted.begin(), page.redacted.end(), each) != page.redacted.end()) continue;
    if (!vnkGetDrawnBox(page.page, each, seen)) continue;
    if (++count > kMost) return {};
    const Rect box = dkRectTransform(seen, upright);
    if (box.height() < kThin && box.width() > kShortestRule)
      found.rules.push_back(box);
    else if (box.width() < kThin && box.height() > kLowestWall)
      found.walls.push_back(box);
    else if (box.height() > kThin && box.width() > kThin && rectArea(box) < most)
      found.pictures.push_back(box);
  }
  return found;
}
