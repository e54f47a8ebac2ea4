/*
 * Writes the objects in a fixed order: changed pages, then grown fonts, then the page tree. A
 * cancel or an error ends it early, and the pages written until then stay written.
 */
#include "dkd/document/dkdocsettle.h"

#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkpagetree.h"
#include "dkd/font/dkfontembed.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

int dkDocSettle(DKDoc* doc, VNKProgress* progress) {
  for (const DKPageSlot& slot : doc->pages) {
    if (!slot.page || !slot.page->changed) continue;
    if (progress && progress->CheckCancel()) return VNK_CANCEL;
    if (const int error = dkPageStreamModify(slot.page.get())) return error;
  }
  if (const int error = dkDocWriteGrownFonts(doc)) return error;
  dkDocRebuildPageTree(doc);
  return 0;
}
