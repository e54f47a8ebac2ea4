/*
 * Copies comments within a page, between documents and into a document of their own. Every copy
 * goes through addCopy, which leaves out the ties, copies the rest into the target document and
 * puts it on the page. Exporting and duplicating first make a holder, a document with one page of
 * the same size; pasting copies straight from the source page.
 */
#include "dkd/form/dkannotcopy.h"

#include <cmath>

#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

// What ties a comment to its page and to other comments stays behind; its window is made anew.
int addCopy(DKPage* page, DKDoc* source, const DKDict* annot, DKDict*& copy) {
  static const DKName kIRT = dkNameCreate("IRT"), kRT = dkNameCreate("RT"), kNM = dkNameCreate("NM"),
                      kStructParent = dkNameCreate("StructParent"), kOC = dkNameCreate("OC");
  // The ties are left out of a second dictionary, so the annotation itself keeps them.
  DKDict* own = dkDictCreate(source, source->pool);
  for (const DKDictEntry& entry : *annot) {
    bool tied = false;
    for (const DKName key : {DKN.P, DKN.Parent, DKN.Popup, kIRT, kRT, kNM, kStructParent, kOC})
      tied |= entry.key == key;
    if (!tied) dkDictPut(own, entry.key, entry.value);
  }
  copy = dkObjCopyToDoc(page->doc, source, DKObj(own)).asDict();
  if (!copy) return vnkErrorOr(VNK_INVALID_DATA);
  // The copying may already have given it a reference; only without one is it added as an object.
  if (!copy->ref && !dkDocAddObj(page->doc, DKObj(copy))) return vnkErrorOr(VNK_INVALID_DATA);
  dkDictPut(copy, DKN.P, DKObj::Ref(page->ref));
  return dkPageAddAnnot(page, copy);
}

bool hidesAnother(const DKPage* page, const DKDict* annot) {
  Rect own, other;
  if (!dkAnnotGetRect(annot, own)) return false;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* each = dkPageGetAnnot(page, i);
    // The distances across and down are added up: 0.4 and 0.5 hide the other, 0.6 and 0.6 don't.
    // Sizes don't matter.
    if (each && each != annot && dkDictGetName(each, DKN.Subtype) == dkDictGetName(annot, DKN.Subtype) &&
        dkAnnotGetRect(each, other) && std::abs(own.left - other.left) + std::abs(own.top - other.top) < 1)
      return true;
  }
  return false;
}

// A document whose only page has nothing but a copy of the comment; nullptr when that can't be made.
std::unique_ptr<DKDoc> holderOf(const DKPage* page, const DKDict* annot, DKDict*& copy) {
  std::unique_ptr<DKDoc> holder = dkDocCreate(page->cropBox.width(), page->cropBox.height());
  DKPage* only = holder ? dkDocGetPage(holder.get(), 0) : nullptr;
  // The copy belongs to the holder, so callers keep the holder as long as they use it.
  return only && addCopy(only, page->doc, annot, copy) == 0 ? std::move(holder) : nullptr;
}

}  // namespace

int dkAnnotItemExport(const DKPage* page, const DKDict* annot, const std::string& path) {
  DKDict* copy = nullptr;
  const std::unique_ptr<DKDoc> holder = holderOf(page, annot, copy);
  return holder ? dkPagesWriteFile({dkDocGetPage(holder.get(), 0)}, path) : vnkErrorOr(VNK_INVALID_DATA);
}

// By way of another document: else both would share their look, and a new colour of one would be that of the other.
int dkAnnotItemDuplicate(DKPage* page, const DKDict* annot, Point move, DKDict*& copy) {
  DKDict* held = nullptr;
  const std::unique_ptr<DKDoc> holder = holderOf(page, annot, held);
  if (!holder) return vnkErrorOr(VNK_INVALID_DATA);
  // Here `held` is the source, which is why the holder has to live until this is done.
  if (const int error = addCopy(page, holder.get(), held, copy)) return error;
  return dkAnnotItemMove(page, copy, move.x, move.y);
}

// When there are no comments, `bounds` stays as it was.
bool dkPageGetCommentBounds(const DKPage* page, Rect& bounds) {
  bool any = false;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    Rect rect;
    const DKDict* annot = dkPageGetAnnot(page, i);
    if (!dkAnnotIsComment(annot) || !dkAnnotGetRect(annot, rect)) continue;
    bounds = any ? rectUnion(bounds, rect) : rect;
    any = true;
  }
  return any;
}

int dkPagePasteComments(DKPage* page, DKPage* source, Point move, std::vector<DKDict*>& pasted) {
  constexpr double kStep = 12;  // points
  for (int i = 0; i < dkPageGetAnnotCount(source); ++i) {
    const DKDict* annot = dkPageGetAnnot(source, i);
    if (!dkAnnotIsComment(annot)) continue;
    DKDict* copy = nullptr;
    // On an error, those pasted before stay on the page and in `pasted`.
    if (const int error = addCopy(page, source->doc, annot, copy)) return error;
    if (const int error = dkAnnotItemMove(page, copy, move.x, move.y)) return error;
    // Tested anew after each step to the right and down, since the next place may be taken too: a
    // second paste at the same spot lands 12 points aside, a third one 24.
    while (hidesAnother(page, copy))
      if (const int error = dkAnnotItemMove(page, copy, kStep, -kStep)) return error;
    pasted.push_back(copy);
  }
  return 0;
}
