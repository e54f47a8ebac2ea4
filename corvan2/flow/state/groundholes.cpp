/*
 * Widens the clip around a cell's ground to the full rectangle of that ground, if the pieces of
 * the clip and the filled rectangles painted later leave no gap in it. Every test comes before the
 * one change, so a ground that fails any of them keeps its clip as it was.
 */
#include "corvan2/flow/state/groundholes.h"

#include <algorithm>
#include <cstddef>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"

void vnkGroundFillHoles(DKPage* page, DKPathObject* ground) {
  constexpr double kTouches = 0.5;  // points
  DKGroup* clip = ground->parent;
  if (!ground->fill || ground->next || clip->first != ground || clip->type != DKGroup::Type::Clip || clip->clipTexts ||
      !dkPathIsRectangle(ground->path))
    return;
  const std::vector<Rect> seen = dkPathComputeBBoxes(clip->path);
  const Rect box = dkPathGetBounds(ground->path);
  if (seen.size() < 2 || !rectInsideTol(clip->bbox, box, kTouches)) return;
  std::vector<Rect> covered = seen;
  // Only siblings after the clip count, for they are painted over it.
  for (const DKVisual* each = clip->next; each; each = each->next) {
    if (each->kind != DKVisualKind::Path) continue;
    const auto* path = static_cast<const DKPathObject*>(each);
    const Rect own = dkPathGetBounds(path->path);
    if (path->fill && dkPathIsRectangle(path->path) && rectInsideTol(own, box, kTouches)) covered.push_back(own);
  }
  // Between the edges of all of these, each place is covered or not.
  std::vector<double> across{box.left, box.right}, down{box.bottom, box.top};
  for (const Rect& each : covered) {
    across.insert(across.end(), {each.left, each.right});
    down.insert(down.end(), {each.bottom, each.top});
  }
  std::ranges::sort(across);
  std::ranges::sort(down);
  // With a ground from 0 to 100, clip pieces at 0 to 10 and 90 to 100 and a fill from 10 to 90,
  // the strips have their middles at 5, 50 and 95, and each is covered. Edges that occur twice
  // give strips without width, which are passed over.
  for (std::size_t i = 1; i < across.size(); ++i)
    for (std::size_t j = 1; j < down.size(); ++j) {
      const Point middle{(across[i - 1] + across[i]) / 2, (down[j - 1] + down[j]) / 2};
      const bool wide = across[i] - across[i - 1] > kTouches && down[j] - down[j - 1] > kTouches;
      if (wide && std::ranges::none_of(covered, [&middle](const Rect& each) { return rectHasPoint(each, middle); }))
        return;
    }
  clip->path =
      dkPathCreate(dkPageGetContent(page)->pool, {DKPath::Move, DKPath::Line, DKPath::Line, DKPath::Line},
                   {{box.left, box.bottom}, {box.right, box.bottom}, {box.right, box.top}, {box.left, box.top}});
  dkVisUpdateBounds(clip);
}
