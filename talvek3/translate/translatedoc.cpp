/*
 * Makes a translated copy of a document: it opens the source, drops the pages that aren't asked
 * for, has the rest translated in memory and saves that as the target. For pages side by side the
 * source is opened a second time, since the first copy has lost its old text by then. An error or
 * a cancel returns before the save begins.
 */
#include "talvek3/translate/translatedoc.h"

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/form/dkplaces.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkvistransform.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

// The page grows to the left, as it is shown, and the original goes there.
static int putBeside(DKPage* page, DKPage* original) {
  const double width = dkPageGetShownWidth(page);
  // The move to the left is meant as the page is shown, so it is converted to the page's own
  // coordinates first.
  const DKMatrix shift = dkPageFromShown(page, {1, 0, 0, 1, -width, 0});
  Rect box = page->cropBox;
  box = rectUnion(box, dkRectTransform(box, shift));
  dkPageSetMediaBox(page, rectUnion(page->mediaBox, box));
  dkPageSetCropBox(page, box);
  DKGroup* group = nullptr;
  return dkPagePlacePage(page, original, shift, group);
}

int dkTranslateToFile(const std::string& source, const std::string& target, Translator& translator,
                      const TransFileTask& task, VNKProgress& progress, TransDone& done) {
  std::unique_ptr<DKDoc> doc, original;
  if (const int error = dkDocOpen(source, {}, doc)) return error;
  TransFileTask own = task;
  if (task.last >= 0) {
    const int count = dkDocGetPageCount(doc.get());
    // Pages behind go first, so that `first` still counts from the old beginning. Of ten pages
    // with 2 to 4 wanted, 5 to 9 go, then 0 and 1, and the task becomes 0 to 2.
    if (task.last + 1 < count && dkDocDeletePages(doc.get(), task.last + 1, count - 1)) return vnkErrorCode();
    if (task.first > 0 && dkDocDeletePages(doc.get(), 0, task.first - 1)) return vnkErrorCode();
    own.last = task.last - task.first;
    own.first = 0;
  }
  if (const int error = dkTranslatePages(doc.get(), translator, own, progress, done)) return error;
  if (task.sideBySide) {
    if (const int error = dkDocOpen(source, {}, original)) return error;
    for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) {
      if (progress.CheckCancel()) return VNK_CANCEL;
      // Page 0 of the shortened copy was page `first` of the source.
      DKPage* before = dkDocGetPage(original.get(), i + task.first);
      DKPage* now = dkDocGetPage(doc.get(), i);
      if (!before || !now) return vnkErrorCode();
      if (const int error = putBeside(now, before)) return error;
    }
  }
  return dkDocSave(doc.get(), target, &progress);
}

std::string transProposeName(const std::string& name, const std::string& language) {
  return name + '-' + language;
}
