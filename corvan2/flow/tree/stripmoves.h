// Brings all things of a strip to the pages on which it has them now.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "corvan2/flow/tree/pagestrip.h"

struct VNKStripMoved {
  std::vector<DKPage*> pages;                        ///< of the strip
  std::vector<DKPage*> made;                         ///< the new ones among them
  std::unordered_map<const DKVisual*, Point> moved;  ///< on their pages, and how far
  std::unordered_set<const DKVisual*> gone;          ///< from their pages
  std::unordered_set<DKPage*> reached;               ///< by texts of others
};

/// Whether each thing that goes to another page can. Nothing else fails.
bool vnkStripCanMove(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own);

/// `own` texts stay, for somebody else moves them.
VNKStripMoved vnkStripMove(const VNKPageStrip& strip, const std::unordered_set<const DKVisual*>& own,
                           const std::function<void(DKPage* page, const Rect& area, bool annots)>& damage);
/// Gives new pages their heads and feet. Asked once `own` texts have their places, too: what runs over the foot of a
/// page would hide that.
void vnkStripCopyHeads(const VNKPageStrip& strip, const VNKStripMoved& moved);
