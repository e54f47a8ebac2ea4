/*
 * Walks the page's drawing tree in drawing order and gathers what has been drawn so far. Each
 * plain white rectangle is held against that list, and one that covers nothing seen is put on a
 * second list. After the walk that list goes to the back in a single call, so the tree doesn't
 * change while it is being walked.
 */
#include "corvan2/flow/columns/whitegrounds.h"

#include <algorithm>
#include <vector>

#include "corvan2/page/basics/rules.h"
#include "dkd/visual/dkcolourlike.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisual.h"
#include "global/vnkerror.h"

namespace {

constexpr double kTouches = 1;  // points

bool isWhiteGround(const DKVisual* visual) {
  const auto* path = visual->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(visual) : nullptr;
  // A stroke or a soft mask would show, and a rectangle no thicker than kVNKRuleThin either way
  // counts as a rule, not as a ground.
  return path && path->fill && !path->stroke && !path->gstate->softMask && dkColourIsWhite(path->gstate->fill) &&
         dkPathIsRectangle(path->path) && path->bbox.height() > kVNKRuleThin && path->bbox.width() > kVNKRuleThin;
}

bool isInForm(const DKVisual* visual) {
  for (const DKVisual* each = visual->parent; each; each = each->parent)
    if (dkVisIsForm(each)) return true;
  return false;
}

// Fonts say that their letters reach farther than they do.
bool lieUnder(const DKPage* page, const DKVisual* visual, const Rect& ground) {
  Rect inner = ground, seen;
  // The ground shrinks by a point on each side, so neighbours that merely touch it don't count:
  // one from 100 to 200 is tested as 101 to 199.
  rectGrow(inner, -kTouches, -kTouches);
  if (!rectOverlap(visual->bbox, inner) || !vnkGetSeenBox(page, visual, seen)) return false;
  // For text the box of its ink replaces the seen box; without ink there is nothing to hide.
  if (visual->kind == DKVisualKind::Text && !dkTextGetInk(static_cast<const DKText*>(visual), seen)) return false;
  return rectOverlap(seen, inner);
}

}  // namespace

void vnkPageSinkWhiteGrounds(DKPage* page) {
  constexpr std::size_t kMost = 100, kMostBeneath = 5000;
  std::vector<const DKVisual*> beneath;
  std::vector<DKVisual*> sinking;
  std::size_t grounds = 0;
  DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    if (!isWhiteGround(each)) {
      beneath.push_back(each);
      // Grounds found before either limit still sink, for each was held against all that was drawn
      // before it.
      if (beneath.size() > kMostBeneath) break;
      continue;
    }
    // White grounds never enter `beneath`, since white upon white hides nothing.
    if (beneath.empty() || isInForm(each)) continue;
    if (++grounds > kMost) break;
    if (std::ranges::none_of(beneath, [&](const DKVisual* other) { return lieUnder(page, other, each->bbox); }))
      sinking.push_back(each);
  }
  if (!sinking.empty() && dkVisListSendToBack(page, sinking)) vnkErrorClear();
}
