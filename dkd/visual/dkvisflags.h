// What is hidden, locked or left out among page objects.
//
// The mark of a group holds for all that is in it. A clip has none of its own: it is its objects that are marked.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

// ---- Hidden: neither drawn nor selected while the document is open, but saved like all others

bool dkVisIsHidden(const DKPage* page, const DKVisual* visual);  ///< by itself, or on a layer that is off
void dkVisSetHidden(DKPage* page, DKVisual* visual, bool hidden);

/// Shows all hidden objects of a page.
void dkPageShowAll(DKPage* page);

/// The hidden objects of a page by their place in drawing order, see dkvisplaces.h.
struct DKHiddenObjects {
  int page;
  std::vector<std::uint32_t> places;
  bool operator==(const DKHiddenObjects&) const = default;
};
/// For a document that is read anew, as after a save: what was hidden in the old one can be hidden again.
std::vector<DKHiddenObjects> dkDocGetHiddenObjects(DKDoc* doc);
void dkDocSetHiddenObjects(DKDoc* doc, const std::vector<DKHiddenObjects>& hidden);
/// Marks what has to be hidden again in a page whose objects were just read.
void dkPageRestoreHidden(DKPage* page);

// ---- Locked: seen, but neither selected nor changed; the file remembers it

bool dkVisIsLocked(const DKVisual* visual);
void dkVisSetLocked(DKPage* page, DKVisual* visual, bool locked);
bool dkPageHasLockedObjects(DKPage* page);
/// Unlocks everything and gives what was locked.
std::vector<DKVisual*> dkPageUnlockAll(DKPage* page);

// ---- Excluded: neither drawn nor written, for as long as one operation wants only some of the objects

bool dkVisIsExcluded(const DKVisual* visual);

/// Something that the user can select: seen, not locked, and not a mere clip or mark.
bool dkPageObjectIsPickable(const DKPage* page, const DKVisual* visual);
/// All of these in drawing order. What is in a group goes with it.
std::vector<DKVisual*> dkPageGetPickable(DKPage* page);
