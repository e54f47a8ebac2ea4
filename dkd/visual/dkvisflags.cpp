/*
 * The hidden, locked and excluded marks are bools in each object, and one on a group counts for
 * its whole subtree, so reading asks the object and then its parents up to the root. Hiding and
 * locking go through one path, which first hands marks of outer groups down when a single object
 * is to lose its own. Hidden marks outlive a new reading of the document as lists of places per
 * page, which wait in a document cache until the page is read. Locking is also reported as a
 * change of the page, hiding isn't.
 */
#include "dkd/visual/dkvisflags.h"

#include <algorithm>
#include <unordered_map>

#include "dkd/document/dkpage.h"
#include "dkd/form/dklayer.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisplaces.h"
#include "dkd/visual/dkvisquery.h"

namespace {

using Flag = bool DKVisual::*;

bool has(const DKVisual* visual, Flag flag) {
  for (; visual; visual = visual->parent) {
    if (visual->*flag) return true;
  }
  return false;
}

// Switching on marks a group alone, because has() finds it from below. Switching off clears the
// whole subtree, since objects may have marks of their own. A clip passes either on to its objects
// and stays unmarked.
void set(DKVisual* visual, Flag flag, bool on) {
  DKGroup* group = asGroup(visual);
  const bool clip = group && group->type == DKGroup::Type::Clip;
  visual->*flag = on && !clip;
  if (!group || (on && !clip)) return;
  for (DKVisual* each = group->first; each; each = each->next) set(each, flag, on);
}

// The mark of a group goes over to its objects, so that one of them can lose it.
void handDown(DKGroup* group, Flag flag) {
  if (!group) return;
  // Outer groups go first. With a mark on A, B in A and c in B, it moves from A to B and then from
  // B to c. The other way round B would get it after its turn and still cover c.
  handDown(group->parent, flag);
  if (!(group->*flag)) return;
  group->*flag = false;
  for (DKVisual* each = group->first; each; each = each->next) set(each, flag, true);
}

void change(DKVisual* visual, Flag flag, bool on) {
  // Switching on needs none of this: a mark further out already covers the object.
  if (!on) handDown(visual->parent, flag);
  set(visual, flag, on);
}

/// What is to be hidden in pages that were not read yet.
struct HiddenAgain {
  // By the page's reference; an entry goes away once its page has been restored.
  std::unordered_map<DKRef, std::vector<std::uint32_t>> places;
};

}  // namespace

// ---- Hidden

bool dkVisIsHidden(const DKPage* page, const DKVisual* visual) {
  return has(visual, &DKVisual::hidden) || (visual->layer && !dkLayerChainIsVisible(page->doc, visual->layer));
}

void dkVisSetHidden(DKPage* page, DKVisual* visual, bool hidden) {
  change(visual, &DKVisual::hidden, hidden);
  // Set on showing too, as it only says that the page is worth looking through.
  // dkDocGetHiddenObjects then asks each object.
  dkPageGetContent(page)->kept = true;
}

void dkPageShowAll(DKPage* page) {
  DKPageContent* content = dkPageGetContent(page);
  set(content->root, &DKVisual::hidden, false);
  content->kept = false;
}

std::vector<DKHiddenObjects> dkDocGetHiddenObjects(DKDoc* doc) {
  std::vector<DKHiddenObjects> hidden;
  const HiddenAgain& again = dkDocCache<HiddenAgain>(doc);
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(i)];
    DKHiddenObjects found{i, {}};
    // A page that wasn't read since the last dkDocSetHiddenObjects still has its places waiting.
    // They are passed on, so that a second reload doesn't lose them.
    if (const auto waiting = again.places.find(slot.ref); waiting != again.places.end()) found.places = waiting->second;
    if (slot.page && slot.page->content && slot.page->content->kept) {
      dkPageForEachPlace(slot.page.get(), [&](const DKVisual* visual, const DKVisPlace& place) {
        if (visual->hidden) found.places.push_back(place.first);
      });
    }
    if (!found.places.empty()) hidden.push_back(std::move(found));
  }
  return hidden;
}

void dkDocSetHiddenObjects(DKDoc* doc, const std::vector<DKHiddenObjects>& hidden) {
  for (const DKHiddenObjects& each : hidden) {
    // The document read anew may have fewer pages.
    if (each.page < 0 || each.page >= dkDocGetPageCount(doc)) continue;
    dkDocCache<HiddenAgain>(doc).places[doc->pages[static_cast<std::size_t>(each.page)].ref] = each.places;
  }
}

void dkPageRestoreHidden(DKPage* page) {
  auto& waiting = dkDocCache<HiddenAgain>(page->doc).places;
  const auto found = waiting.find(page->ref);
  if (found == waiting.end()) return;
  // Moved out before the entry is erased, which would destroy the list.
  const std::vector<std::uint32_t> places = std::move(found->second);
  waiting.erase(found);
  dkPageForEachPlace(page, [&](DKVisual* visual, const DKVisPlace& place) {
    // The search needs the places in ascending order.
    if (std::binary_search(places.begin(), places.end(), place.first)) visual->hidden = true;
  });
  page->content->kept = true;
}

// ---- Locked

bool dkVisIsLocked(const DKVisual* visual) {
  return has(visual, &DKVisual::locked);
}

void dkVisSetLocked(DKPage* page, DKVisual* visual, bool locked) {
  change(visual, &DKVisual::locked, locked);
  // Unlocking never clears this. It means that there may be locks, and without it
  // dkPageHasLockedObjects spares itself the walk.
  dkPageGetContent(page)->locks |= locked;
  dkVisSetChanged(page, visual);
}

bool dkPageHasLockedObjects(DKPage* page) {
  const DKPageContent* content = dkPageGetContent(page);
  const DKGroup* root = content->root;
  for (const DKVisual* each = content->locks ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root)) {
    if (each->locked) return true;
  }
  return false;
}

std::vector<DKVisual*> dkPageUnlockAll(DKPage* page) {
  // Gathered before the first is unlocked: unlocking a group clears the marks in it, and objects
  // locked by themselves in there would be missing from the result.
  std::vector<DKVisual*> unlocked;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (!each->locked) continue;
    if (each->kind != DKVisualKind::Mark) unlocked.push_back(each);
  }
  for (DKVisual* each : unlocked) dkVisSetLocked(page, each, false);
  return unlocked;
}

// ---- Excluded

bool dkVisIsExcluded(const DKVisual* visual) {
  return has(visual, &DKVisual::excluded);
}

bool dkPageObjectIsPickable(const DKPage* page, const DKVisual* visual) {
  // The page isn't read for this; without complete content nothing can be picked.
  return dkVisIsSelectable(visual) && !dkVisIsHidden(page, visual) && !dkVisIsLocked(visual) &&
         !dkVisIsExcluded(visual) && page->content && page->content->complete;
}

static void addPickable(const DKPage* page, const DKGroup* group, std::vector<DKVisual*>& objects) {
  for (DKVisual* each = group->first; each; each = each->next) {
    // Only clips are entered. Any other group that can't be picked, such as a locked one, keeps
    // its objects out as well.
    if (dkPageObjectIsPickable(page, each))
      objects.push_back(each);
    else if (each->kind == DKVisualKind::Group && static_cast<DKGroup*>(each)->type == DKGroup::Type::Clip)
      addPickable(page, static_cast<DKGroup*>(each), objects);
  }
}

std::vector<DKVisual*> dkPageGetPickable(DKPage* page) {
  std::vector<DKVisual*> objects;
  addPickable(page, dkPageGetContent(page)->root, objects);
  return objects;
}
