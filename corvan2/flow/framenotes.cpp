#include "corvan2/flow/framenotes.h"

#include <algorithm>
#include <unordered_set>

#include "corvan2/flow/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstore.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

static const DKName kMark = dkNameCreate("MarkForExport"), kFrames = dkNameCreate("GIDArray");

VNKFrame vnkPageFindFrame(DKPage* page, Point point, double reach) {
  std::vector<DKTLStory*> stories;
  DKTLPlace place;
  if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), VNKFrame();
  DKTLStory* story = dkTLFindNearest(stories, page, point, reach, place);
  if (!story) return {};
  return {story, story->lines[dkTLLineOf(*story, place)].galley};
}

VNKFrame vnkPageFindFrame(DKPage* page, const DKVisual* text) {
  std::vector<DKTLStory*> stories;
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

std::int64_t vnkFrameGetMark(VNKFrame frame) {
  return dkDictGetInt(frame.GetNotes(), kMark);
}

std::int64_t vnkStoryGetMark(const DKTLStory& story) {
  for (const DKTLGalley& each : story.galleys) {
    if (const std::int64_t mark = dkDictGetInt(each.dict, kMark)) return mark;
  }
  return 0;
}

void vnkFrameMark(VNKFrame frame, std::int64_t number) {
  vnkFrameNote(frame, [number](DKDict* notes) {
    number ? void(dkDictPut(notes, kMark, DKObj(number))) : void(dkDictRemove(notes, kMark));
  });
}

// Each once, whatever stands in it.
template <class Each>
static void forEachMarked(DKPage* page, const Each& each) {
  std::unordered_set<DKTextFrame*> seen;
  const DKPageContent* content = dkPageGetContent(page);
  for (DKVisual* visual = content->root->first; visual; visual = dkVisGetNextInTree(visual, content->root)) {
    const DKTextLayout* layout = visual->kind == DKVisualKind::Text ? static_cast<DKText*>(visual)->layout : nullptr;
    DKTextFrame* frame = layout ? layout->frame : nullptr;
    if (frame && dkDictGetInt(frame->others, kMark) && seen.insert(frame).second) each(*frame, visual);
  }
}

std::vector<VNKMarkedFrame> vnkPageGetMarkedFrames(DKPage* page) {
  std::vector<VNKMarkedFrame> marked;
  forEachMarked(page, [&](const DKTextFrame& frame, DKVisual*) {
    marked.push_back({dkDictGetInt(frame.others, kMark), frame.quad});
  });
  std::ranges::sort(marked, {}, &VNKMarkedFrame::number);
  return marked;
}

// Only pages that have stored frames can have marks.
int vnkDocUnmarkFrames(DKDoc* doc, VNKProgress* progress) {
  std::vector<int> pages = dkDocGetAllPages(doc);
  std::erase_if(pages, [doc](int index) {
    const DKPage* page = dkDocGetPage(doc, index);
    return !page || (!dkDictGetArray(page->dict, kFrames) && !page->content);
  });
  return dkDocForEachPage(doc, pages, progress, [](DKPage* page, int) {
    forEachMarked(page, [page](DKTextFrame& frame, DKVisual* text) {
      DKDict* notes = dkDictCopy(page->doc, page->doc->pool, frame.others);
      dkDictRemove(notes, kMark);
      frame.others = notes;
      dkVisSetChanged(page, text);
    });
    return 0;
  });
}
