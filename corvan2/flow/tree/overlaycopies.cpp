/*
 * Repeats on other pages of a browser's document what changes in a menu or other overlay that they
 * all show. The object has to be made before the change: it pairs each thing of the overlay with
 * its copy and keeps boxes, letters and links as they were. Follow, called after the change,
 * compares the page with these and brings the copies and their links up to date.
 */
#include "corvan2/flow/tree/overlaycopies.h"

#include <algorithm>
#include <array>

#include "corvan2/flow/tree/overlays.h"
#include "corvan2/page/tree/nodeslike.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvismove.h"
#include "global/vnkerror.h"

namespace {

using Things = std::vector<DKVisual*>;

// All that a page draws, in that order.
Things findThings(DKPage* page) {
  Things things;
  DKGroup* root = dkPageGetContent(page)->root;
  // Groups and marks draw nothing themselves, but the walk goes into them.
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind != DKVisualKind::Group && each->kind != DKVisualKind::Mark) things.push_back(each);
  return things;
}

}  // namespace

VNKOverlayCopies::VNKOverlayCopies(DKPage* page, Point at) : page_(page) {
  DKDoc* doc = page->doc;
  const int count = dkDocGetPageCount(doc);
  // Without copies, Follow has nothing to do.
  if (count < 2 || !vnkDocIsFromBrowser(doc)) return;
  const Things own = findThings(page);
  const DKVisual* text = vnkPageFindNearest(page, at);
  const int number = dkDocFindPage(doc, page->ref);
  // Its neighbour tells whether others are worth a look.
  for (int i = 0; text && i < count; ++i) {
    // Goes back from the page before this one, then on from this one: for page 3 the order is 2,
    // 1, 0, 3, 4.
    DKPage* other = dkDocGetPage(doc, i < number ? number - 1 - i : i);
    if (!other) {
      vnkErrorClear();
      continue;
    }
    if (other == page || !dkPageIsEditable(other)) continue;
    const auto overlays = vnkPagesFindOverlays(std::array{page, other});
    if (!overlays[0].contains(text)) {
      if (copies_.empty()) return;
      continue;
    }
    Things theirs = findThings(other);
    std::erase_if(theirs, [&overlays](const DKVisual* each) { return !overlays[1].contains(each); });
    Copy copy{other, {}, {}, {}};
    // Both lists are in drawing order, so the first thing of the overlay here belongs to the first
    // one there, and so on.
    for (const DKVisual* each : own)
      if (const std::size_t place = copy.twins.size(); !overlays[0].contains(each))
        copy.remains.insert(each);
      else if (place < theirs.size())
        copy.twins.push_back({each, theirs[place], each->bbox, vnkVisualGetLetters(each)});
    const auto isTwin = [](const Twin& twin) { return vnkIsPrintedAt(twin.box, twin.copy->bbox); };
    // A page where a twin is missing or lies elsewhere is left alone, for the pairs can't be
    // relied on.
    if (copy.twins.size() != overlays[0].size() || !std::ranges::all_of(copy.twins, isTwin)) continue;
    // There is at least one twin, as the overlay has the text.
    copy.box = copy.twins.front().box;
    for (const Twin& twin : copy.twins) copy.box = rectUnion(copy.box, twin.box);
    copies_.push_back(std::move(copy));
  }
  for (int i = 0; Any() && i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    if (Rect box; annot && dkAnnotGetRect(annot, box)) links_.emplace_back(annot, box);
  }
}

// Stops at the first error. Pages before that one have their changes by then.
int VNKOverlayCopies::Follow(std::vector<DKTLDamage>* damage) const {
  for (const Copy& copy : copies_) {
    if (const int error = follow(copy)) return error;
    if (const int error = followLinks(copy.page)) return error;
    if (damage) damage->push_back({copy.page, copy.page->cropBox, true});
  }
  return 0;
}

// What is as it was stays, so that all is drawn in the same order.
int VNKOverlayCopies::follow(const Copy& copy) const {
  constexpr double kLonger = 60;  // points
  Things now = findThings(page_);
  std::erase_if(now, [&copy](const DKVisual* each) { return copy.remains.contains(each); });
  // What else has come to the page is no part of a menu.
  Rect room = copy.box;
  // A menu from 700 to 780 may grow down to 640. Anything new beyond that leaves the whole copy as
  // it is.
  room.bottom -= kLonger;
  if (std::ranges::any_of(now, [&](const DKVisual* each) { return !rectInsideTol(each->bbox, room, 1); })) return 0;
  DKVisual* above = copy.twins.front().copy;
  for (DKVisual* each : now) {
    const auto twin = std::ranges::find(copy.twins, each, &Twin::own);
    const bool known = twin != copy.twins.end();
    if (known) above = twin->copy;
    // Place and letters are the same, so the copy stays and only marks where the next one goes.
    if (known && vnkIsPrintedAt(twin->box, each->bbox) && twin->letters == vnkVisualGetLetters(each)) continue;
    DKVisual* made = dkVisCopySeen(page_, copy.page, each);
    DKGroup* group = above->parent ? above->parent : dkPageGetContent(copy.page)->root;
    if (const int error = dkVisInsertAfter(copy.page, group, above, made)) return error;
    // The old copy goes only now, since the new one was put behind it.
    if (known)
      if (const int error = dkPageRemoveVisObject(copy.page, twin->copy)) return error;
    above = made;
  }
  // Twins that are no longer on the page were deleted there. Their pointers are only compared,
  // never followed.
  for (const Twin& twin : copy.twins)
    if (std::ranges::find(now, twin.own) == now.end())
      if (const int error = dkPageRemoveVisObject(copy.page, twin.copy)) return error;
  return 0;
}

// Links lie at one place on all pages, too.
int VNKOverlayCopies::followLinks(DKPage* page) const {
  for (const auto& [link, was] : links_) {
    const bool gone = dkPageFindAnnot(page_, link) < 0;
    Rect now{};
    // A link that is gone must not be read, so its old box has to do.
    if (!gone && (!dkAnnotGetRect(link, now) || vnkIsPrintedAt(was, now))) continue;
    for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
      DKDict* annot = dkPageGetAnnot(page, i);
      Rect box;
      if (!annot || !dkAnnotGetRect(annot, box) || !vnkIsPrintedAt(box, was)) continue;
      // The copy is moved by the change of its left and top edges, say 12 down, and keeps its
      // size.
      if (!gone)
        dkAnnotMove(annot, dkMatrixTranslation(now.left - was.left, now.top - was.top));
      else if (const int error = dkPageDeleteAnnot(page, i))
        return error;
      // One link there answers to one here, so the search ends with the first match.
      break;
    }
  }
  return 0;
}
