// What an edit does to its pages that nobody wanted, whatever has moved there: text that can't be seen, letters on
// others, lines through them.
#pragma once

#include <vector>

#include "corvan2/flow/net/pageharm.h"
#include "dkd/object/dkobj.h"

struct DKPage;
struct DKTLStory;

/// Letters of a page that have no room, that lie on others, and those that lines go through. Watermarks and accents
/// always did. Maps aren't looked at.
VNKHarm vnkPageCountHarm(DKPage* page);

/// Whether letters lie on others, or lines go through them, since somebody edits this story.
bool vnkStoryHarmsPages(const DKTLStory& story);

/// Stands around an edit.
class VNKPageGuard {
 public:
  /// Unless an edit `begins`, it only looks at what the last one did.
  explicit VNKPageGuard(const DKTLStory& story, bool begins = true);
  /// What is worse now than before the first one of several edits, on the pages that were in memory.
  VNKHarm Look(const DKTLStory& story) const;

 private:
  std::vector<DKRef> pages_;
};
