#include "corvan2/flow/frames/showstory.h"

#include <utility>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/state/knownstories.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dkborder.h"
#include "global/vnkerror.h"

// Grounds and borders go with their texts.
static void fitBorders(DKTLStory& story) {
  const DKGroup* last = nullptr;
  for (std::size_t i = 0; i < story.homes.size(); ++i) {
    Rect area;
    if (std::exchange(last, story.homes[i]->parent) == story.homes[i]->parent) continue;
    if (dkVisFitBorder(story.homePages[i], story.homes[i], area)) dkTLAddDamage(story, story.homePages[i], area);
  }
}

int vnkShowStory(DKTLStory& story) {
  while (story.openBehind && !story.keepsPages && story.galleys.back().overset) {
    if (const int error = vnkStoryAddPages(story)) return error;
  }
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  if (story.onlyWithRoom && story.galleys.back().overset)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text");
  if (const int error = dkTLShow(story)) return error;
  fitBorders(story);
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
  return 0;
}
