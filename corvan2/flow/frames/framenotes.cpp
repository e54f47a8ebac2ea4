/*
 * Finds the frame that a text object stands in, and lets a caller change its dictionary. A
 * VNKFrame is only an index into a story of the document, so it lasts no longer than that story.
 */
#include "corvan2/flow/frames/framenotes.h"

#include <algorithm>

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlstore.h"
#include "global/vnkerror.h"

VNKFrame vnkPageFindFrame(DKPage* page, const DKVisual* text) {
  std::vector<DKTLStory*> stories;
  // A page that can't be read counts as one without the frame, and its error is cleared.
  if (text->kind != DKVisualKind::Text || vnkPageBeginEdit(page, stories)) return vnkErrorClear(), VNKFrame();
  const DKTextLayout* layout = static_cast<const DKText*>(text)->layout;
  for (DKTLStory* story : stories) {
    const auto found = std::ranges::find_if(
        story->galleys, [&](const DKTLGalley& each) { return layout && each.stored && each.stored == layout->frame; });
    if (found != story->galleys.end()) return {story, static_cast<std::uint32_t>(found - story->galleys.begin())};
  }
  return {};
}

void vnkFrameNote(VNKFrame frame, const std::function<void(DKDict* notes)>& change) {
  change(dkTLGalleyOwnDict(frame.story->galleys[frame.galley]));
  dkTLStoreLayout(*frame.story, true);
}
