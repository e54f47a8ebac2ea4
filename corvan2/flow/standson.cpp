#include "corvan2/flow/standson.h"

#include <algorithm>

#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

// A soft one is painted before its ground, and reaches around it.
static bool isShadow(const DKVisual* visual, const Rect& box, const Rect& ground) {
  constexpr double kSoft = 60;  // points that it is wider
  return visual->gstate->softMask && rectInside(ground, box) && box.width() < ground.width() + kSoft &&
         box.height() < ground.height() + kSoft;
}

// Browsers draw the border of a picture line by line.
static std::vector<DKVisual*> findBorder(const DKPage* page, const DKVisual* picture) {
  constexpr double kAround = 4, kSame = 1;  // points
  Rect box, border;
  std::vector<DKVisual*> lines;
  if (!vnkGetDrawnBox(page, picture, box)) return {};
  for (const auto& [line, place, said] : vnkPageFindDrawn(page, std::min(box.width(), box.height()) - kSame)) {
    const bool isSide = place.width() > box.width() - kSame || place.height() > box.height() - kSame;
    if (line->kind != DKVisualKind::Path || !isSide || !rectHasPointTol(box, {place.left, place.bottom}, kAround) ||
        !rectHasPointTol(box, {place.right, place.top}, kAround))
      continue;
    border = lines.empty() ? place : rectUnion(border, place);
    lines.push_back(line);
  }
  return !lines.empty() && rectInsideTol(box, border, kSame) ? lines : std::vector<DKVisual*>();
}

std::vector<DKVisual*> vnkPageFindStandingOn(DKPage* page, const DKVisual* ground) {
  if (ground->kind == DKVisualKind::Image) return findBorder(page, ground);
  constexpr double kMost = 0.5;  // of the page; what is larger lies behind its text
  constexpr double kBorder = 2;  // points that one may stick out
  Rect box;
  if (ground->kind != DKVisualKind::Path || !static_cast<const DKPathObject*>(ground)->fill ||
      !vnkGetDrawnBox(page, ground, box) || rectArea(box) > kMost * rectArea(page->cropBox))
    return {};
  std::vector<DKVisual*> texts, drawn;
  const DKGroup* root = dkPageGetContent(page)->root;
  bool above = false;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect seen;
    above |= each == ground;
    if (each == ground || each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark || each->excluded ||
        !vnkGetSeenBox(page, each, seen))
      continue;
    if (above && rectInsideTol(seen, box, kBorder))
      (each->kind == DKVisualKind::Text ? texts : drawn).push_back(each);
    else if (!above && isShadow(each, seen, box))
      drawn.push_back(each);
  }
  // A text that goes on beside the ground stays whole, where it is.
  std::vector<DKVisual*> found;
  for (const VNKTextBox& text : vnkPageFindTextBoxes(page, texts))
    found.insert(found.end(), text.objects.begin(), text.objects.end());
  if (found.empty()) return {};
  std::erase_if(drawn, [&found](DKVisual* each) { return std::ranges::find(found, each) != found.end(); });
  found.insert(found.end(), drawn.begin(), drawn.end());
  return found;
}
