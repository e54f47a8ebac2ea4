#include "corvan2/flow/frames/showstory.h"

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/state/knownstories.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotfollow.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"

int vnkShowStory(DKTLStory& story) {
  while (story.openBehind && !story.keepsPages && story.galleys.back().overset) {
    if (const int error = vnkStoryAddPages(story)) return error;
  }
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  if (story.onlyWithRoom && story.galleys.back().overset)
    return vnkErrorSet(VNK_NOT_IN_SCOPE, "The page has no room for this text");
  return dkTLShow(story);
}

void vnkStoryNoteShown(DKTLStory& story) {
  dkTLNoteFollowers(story);
  for (DKTLPageSeen& seen : story.pages) seen.changeCount = seen.page->changeCount;
}
