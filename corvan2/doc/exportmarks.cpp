#include "corvan2/doc/exportmarks.h"

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkchanges.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

static const DKName kLastMark = dkNameCreate("LastMarkForExport");

static int setMark(DKTLStory& story, std::size_t galley, int mark) {
  return vnkChangeStory(story, [&](DKTLStory&) {
    dkTLGalleySetMark(story.galleys[galley], mark);
    story.edited = true;
    dkTLSetChanged(story);
    return 0;
  });
}

std::vector<VNKMarkedBox> vnkPageGetMarked(DKPage* page) {
  const VNKErrorGuard guard;
  std::vector<VNKMarkedBox> marked;
  std::vector<DKTLStory*> stories;
  if (vnkPageBeginEdit(page, stories)) return marked;
  for (const DKTLStory* story : stories) {
    for (const DKTLGalley& galley : story->galleys)
      if (const int mark = galley.page == page ? dkTLGalleyGetMark(galley) : 0)
        marked.push_back({dkQuadTransform(quadFromRect(galley.box), galley.turn), mark});
  }
  return marked;
}

int vnkPageToggleMark(DKPage* page, Point point) {
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  for (DKTLStory* story : stories) {
    for (std::size_t i = 0; i < story->galleys.size(); ++i) {
      const DKTLGalley& galley = story->galleys[i];
      if (galley.page != page || !quadContainsPoint(dkQuadTransform(quadFromRect(galley.box), galley.turn), point))
        continue;
      if (dkTLGalleyGetMark(galley)) return setMark(*story, i, 0);
      DKDict* own = dkDocGetPrivateDict(page->doc, true);
      const int mark = static_cast<int>(dkDictGetInt(own, kLastMark)) + 1;
      dkDictPut(own, kLastMark, DKObj(mark));
      return setMark(*story, i, mark);
    }
  }
  return vnkErrorSet(VNK_DOES_NOT_EXIST, "There is no text here");
}

int vnkDocRemoveMarks(DKDoc* doc, VNKProgress* progress, int& count) {
  if (!dkDictGetInt(dkDocGetPrivateDict(doc, false), kLastMark)) return 0;
  const auto remove = [&count](DKPage* page, int) {
    std::vector<DKTLStory*> stories;
    if (vnkPageBeginEdit(page, stories)) return vnkErrorClear(), 0;
    for (DKTLStory* story : stories) {
      for (std::size_t galley = 0; galley < story->galleys.size(); ++galley) {
        if (!dkTLGalleyGetMark(story->galleys[galley])) continue;
        ++count;
        if (const int error = setMark(*story, galley, 0)) return error;
      }
    }
    return 0;
  };
  if (const int error = dkDocForEachPage(doc, dkDocGetAllPages(doc), progress, remove, 0, kPagesOfStory)) return error;
  dkDictRemove(dkDocGetPrivateDict(doc, true), kLastMark);
  return 0;
}
