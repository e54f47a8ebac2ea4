#include "corvan2/flow/stories.h"

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/columnflow.h"
#include "corvan2/flow/makeroom.h"
#include "corvan2/flow/rowflow.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"

int vnkChangeStory(DKTLStory& story, const std::function<int(DKTLStory&)>& edit, std::vector<DKTLDamage>* damage) {
  const VNKOtherStories others(story.pages.front().page->doc, &story);
  vnkFlowTakeBack(story);
  vnkRowsTakeBack(story);
  int error = edit(story);
  if (!error && !vnkFlowOn(story, error) && !vnkRowsFlowOn(story, error)) error = vnkShowStory(story);
  if (error) ++story.pages.front().changeCount;
  if (damage) *damage = dkTLTakeDamage(story);
  return error;
}
