#include "corvan2/flow/stories.h"

#include <algorithm>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/columnflow.h"
#include "corvan2/flow/makeroom.h"
#include "corvan2/flow/rowflow.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"
#include "global/vnkerror.h"

int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit, std::vector<DKTLDamage>* damage) {
  const auto isGone = [](const DKTLPageSeen& seen) { return seen.life.expired(); };
  if (std::any_of(story.pages.begin(), story.pages.end(), isGone))
    return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The page has changed");
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  vnkFlowTakeBack(story);
  vnkRowsTakeBack(story);
  int error = edit(story);
  if (!error && !vnkFlowOn(story, error) && !vnkRowsFlowOn(story, error)) error = vnkShowStory(story);
  if (error) ++story.pages.front().changeCount;
  if (damage) *damage = dkTLTakeDamage(story);
  return error;
}
