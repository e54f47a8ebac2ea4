#include "corvan2/flow/net/photofoot.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "corvan2/flow/net/framewhite.h"
#include "corvan2/flow/state/flowtext.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkvisual.h"

// The smallest picture behind the beginning of a text, but for those that cover the page, be it in strips.
static std::optional<Rect> findPhoto(const DKTLGalley& galley) {
  constexpr double kMost = 0.8;  // of the page
  const DKPage* page = galley.page;
  const Point begin{galley.box.left + 1, galley.top};
  std::optional<VNKDrawn> photo;
  for (const VNKDrawn& each : vnkPageFindDrawn(page))
    if (each.visual->kind == DKVisualKind::Image && rectHasPoint(each.box, begin) &&
        rectArea(each.box) < (photo ? rectArea(photo->box) : kMost * rectArea(page->cropBox)))
      photo = each;
  if (!photo || std::ranges::count(vnkPageFindBackdrops(page), photo->visual) > 0) return {};
  return photo->box;
}

double vnkGetRiseOnPhoto(const DKTLStory& story) {
  constexpr double kMore = 2;  // times the white below
  if (!story.flow || story.flow->first.empty()) return 0;
  const DKTLGalley& galley = story.galleys.front();
  const double foot = story.flow->first.back().y, by = foot - story.lines.back().y;
  if (story.galleys.size() > 1 || std::fabs(by) < kVNKSamePlace || galley.turn.a != 1 || galley.turn.d != 1) return 0;
  const std::optional<Rect> photo = findPhoto(galley);
  if (!photo || photo->bottom > foot) return 0;
  const double capitals = vnkGalleyGetCapitals(story, galley);
  double above = photo->top, lowest = foot;
  for (const Rect& text : vnkGalleyFindNeighbours(story, galley).texts) {
    const Point middle = rectCentre(text);
    if (!rectHasPoint(*photo, middle)) continue;
    if (text.left > galley.box.right || text.right < galley.box.left) return 0;  // the ground of a part of the page
    if (middle.y < capitals && middle.y > foot) continue;                        // its shadow
    if (middle.y > galley.top)
      above = std::min(above, text.bottom);
    else
      lowest = std::min(lowest, text.bottom);
  }
  const double free = above - capitals;
  // More text than white stands on a box with a title at its head.
  return free > by && free > kMore * (lowest - photo->bottom) && free > foot - lowest ? by : 0;
}
