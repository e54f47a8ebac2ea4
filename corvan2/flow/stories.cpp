#include "corvan2/flow/stories.h"

#include <algorithm>

#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/columnflow.h"
#include "corvan2/flow/makeroom.h"
#include "corvan2/flow/rowflow.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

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

int vnkPageChangeStories(DKPage* page, const std::function<int(DKTLStory& story)>& each) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (std::size_t i = stories.size(); i-- > 0;) {
    if (const int error = each(*stories[i])) return error;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    i = std::min(i, stories.size());
  }
  return 0;
}

int vnkDocChangeStories(DKDoc* doc, VNKProgress* progress, const std::function<int(DKTLStory& story)>& each) {
  const VNKPagesRead read(doc);  // text flows over pages: they stay as long as a story needs them
  const int count = dkDocGetPageCount(doc);
  for (int i = 0; i < count; ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (page && dkPageIsEditable(page)) {
      if (const int error = vnkPageChangeStories(page, each)) return error;
    }
    read.Leave(i);
    if (progress && progress->Add(progress->total() / count)) return VNK_CANCEL;
  }
  return 0;
}
