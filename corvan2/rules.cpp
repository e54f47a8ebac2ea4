/*
 * Sorts the visible paths and images of a page by size into lines across, upright lines and
 * pictures. Boxes are first carried into the upright space of the given turn, so "across" is meant
 * as the reader sees it.
 */
#include "corvan2/rules.h"

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

constexpr double kThin = 3.5, kShortestAcross = 40, kShortestUpright = 18;  // points
constexpr double kBackground = 0.6;                                         // of the page; more lies behind the text
constexpr std::size_t kMost = 4000;                                         // a map has more, and no columns

// A path with neither fill nor stroke paints nothing, and text is no obstacle.
bool isVisible(const DKVisual* visual) {
  if (visual->hidden) return false;
  if (visual->kind == DKVisualKind::Image) return true;
  const auto* path = static_cast<const DKPathObject*>(visual);
  return visual->kind == DKVisualKind::Path && (path->fill || path->stroke);
}

}  // namespace

VNKObstacles vnkPageFindObstacles(const VNKPage& page, std::uint16_t turn) {
  VNKObstacles found;
  DKMatrix upright;
  if (!calcInverseMatrix(upright, page.turns[turn])) return found;
  const double most = kBackground * rectArea(page.page->cropBox);
  const DKGroup* root = dkPageGetContent(page.page)->root;
  std::size_t count = 0;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (!isVisible(each)) continue;
    // Past the limit everything found so far is dropped, so callers get an empty result, not a
    // partial one.
    if (++count > kMost) return {};
    // The box of a path has room for the corners of thick lines.
    const bool path = each->kind == DKVisualKind::Path;
    const Rect own = path ? dkPathGetBounds(static_cast<const DKPathObject*>(each)->path) : each->bbox;
    const Rect box = rectFromQuad(dkQuadTransform(quadFromRect(own), upright));
    // A box 200 by 1 is a line across; one 30 by 1 is too short for that and too thin for a
    // picture, so it is left out.
    if (box.height() < kThin && box.width() > kShortestAcross)
      found.across.push_back(box);
    else if (box.width() < kThin && box.height() > kShortestUpright)
      found.upright.push_back(box);
    else if (box.height() > kThin && box.width() > kThin && rectArea(box) < most)
      found.pictures.push_back(box);
  }
  return found;
}
