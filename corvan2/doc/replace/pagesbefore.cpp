/*
 * Remembers a page and the next one before an edit, and can bring them back. The constructor first
 * writes pending changes into the content stream, so the stream holds the state to return to.
 * PutBack drops the objects made from it and moves the annotations back. Pages and annotations are
 * kept as bare pointers, which must stay valid until then.
 */
#include "corvan2/doc/replace/pagesbefore.h"

#include <algorithm>

#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkplaces.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

VNKPagesBefore::VNKPagesBefore(DKPage* page) {
  const int first = dkDocFindPage(page->doc, page->ref);
  for (int i = first; i < std::min(first + 2, dkDocGetPageCount(page->doc)); ++i) {
    DKPage* each = dkDocGetPage(page->doc, i);
    if (!each) continue;
    // If writing fails, the stream is older than the objects. Such a page is marked and PutBack
    // leaves it alone, since reading it anew would lose earlier changes too.
    const bool written = !each->changed || dkPageStreamModify(each) == 0;
    if (!written) vnkErrorClear();
    Known& known = pages_.emplace_back(Known{each, written, each->changeCount, {}});
    for (int j = 0; j < dkPageGetAnnotCount(each); ++j) {
      Rect box;
      if (DKDict* annot = dkPageGetAnnot(each, j); annot && dkAnnotGetRect(annot, box))
        known.annots.emplace_back(annot, box);
    }
  }
}

void VNKPagesBefore::PutBack() const {
  for (const Known& known : pages_) {
    DKPage* page = known.page;
    if (!known.written || !page->changed || page->changeCount == known.changeCount) continue;
    page->content.reset();
    page->changed = false;
    for (const auto& [annot, before] : known.annots)
      if (Rect now; dkAnnotGetRect(annot, now) && (now.left != before.left || now.bottom != before.bottom))
        dkAnnotMove(annot, dkMatrixTranslation(before.left - now.left, before.bottom - now.bottom));
    dkPageCountChange(page);
  }
}
