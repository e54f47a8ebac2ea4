/*
 * Changes which pages a document has and in what order. The pages are slots in a vector; each
 * change edits the vector, moves the page labels along, and then marks the page tree for
 * rebuilding and drops the lookup by object number. Deleting first takes away what hangs on the
 * pages, such as fields, beads and tags, while their indexes still hold. Pages from other
 * documents are imported as copies before any slot is made. Writing pages to a file uses the same
 * import into a new document, which also gets the source's protection and options.
 */
#include "dkd/document/dkdocpages.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "dkd/content/dkresources.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkmetadata.h"
#include "dkd/document/dkpagelabels.h"
#include "dkd/document/dktagpages.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/security/dksecurity.h"
#include "global/gstr.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

// Those that are blank again, after text had gone on to them.
struct PagesApart {
  // The slots own their pages, so a page that was set apart stays alive at the same address until
  // it is put back or the document ends.
  std::vector<DKPageSlot> slots;
};

// Has to follow a change of the order or number of pages. Without it dkDocFindPage could answer
// from old page numbers, and a save would keep the old tree.
void pagesMoved(DKDoc* doc) {
  doc->pagesChanged = true;
  doc->pageNumbers.clear();
  dkDocSetModified(doc);
}

// The index has to lie between 0 and the page count. The slots get just their references; the page
// objects are made when they are first asked for.
void insertPages(DKDoc* doc, int index, const std::vector<DKRef>& refs) {
  std::vector<DKPageSlot> slots(refs.size());
  for (std::size_t i = 0; i < refs.size(); ++i) slots[i].ref = refs[i];
  doc->pages.insert(doc->pages.begin() + index, std::make_move_iterator(slots.begin()),
                    std::make_move_iterator(slots.end()));
  dkDocLabelsInserted(doc, index, static_cast<int>(refs.size()));
}

void removeFieldsOfPages(DKDoc* doc, int first, int last) {
  // Widgets are gathered over the whole range and removed in one go, so that no list of
  // annotations changes while it is read.
  std::unordered_set<const DKDict*> widgets;
  for (int i = first; i <= last; ++i) {
    const DKArray* annots = dkDictGetArray(dkDocGetPage(doc, i)->dict, DKN.Annots);
    for (std::uint32_t j = 0; j < dkArrayGetCount(annots); ++j) {
      const DKDict* annot = dkArrayGet(annots, j).asDict();
      if (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget)) widgets.insert(annot);
    }
  }
  if (!widgets.empty()) dkFormRemoveWidgets(doc, widgets);
}

void addDrawings(const DKPage* page, std::unordered_set<DKRef>& drawings) {
  for (const DKName category : {DKN.XObject, DKN.Pattern}) {
    const DKDict* entries = dkDictGetDict(page->resources, category);
    for (std::uint32_t i = 0; entries && i < entries->count; ++i) {
      // Only references are gathered, since they are what tells that two pages share an object. A
      // drawing that stands directly in the list has none.
      if (entries->entries[i].value.type == DKType::Ref) drawings.insert(entries->entries[i].value.ref);
    }
  }
}

// Where pages share a list of resources, those that stay would keep the pictures of the deleted ones in the file.
void dropDrawings(DKDoc* doc, const std::unordered_set<DKRef>& deleted) {
  // Runs after the deleted slots are gone, so every page seen here is one that stays. Without
  // deleted drawings no page is even loaded.
  for (int i = 0; !deleted.empty() && i < dkDocGetPageCount(doc); ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (page->changed) continue;  // it gets new resources when it is written
    std::unordered_set<DKRef> drawings;
    addDrawings(page, drawings);
    // A page is left alone unless its list names a drawing that a deleted page listed too. If
    // pages 1 and 2 share a list with pictures A and B and page 2 is deleted, page 1 gets a list
    // of what it uses itself, say A.
    if (std::ranges::none_of(drawings, [&](DKRef each) { return deleted.contains(each); })) continue;
    DKDict* used = dkPageGetUsedResources(page, doc->pool);
    if (used == page->resources) continue;
    dkDictPut(page->dict, DKN.Resources, DKObj(used));
    // The page in memory has to follow its dictionary, or it would go on with the shared list.
    page->resources = used;
  }
}

}  // namespace

DKPage* dkDocInsertBlankPage(DKDoc* doc, int index, double width, double height) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.Page));
  // The rectangle begins with its top and ends with its right side, hence the height first and the
  // width last.
  dkDictPut(dict, DKN.MediaBox, DKObj(dkRectToArray(doc, {height, 0, 0, width})));
  dkDictPut(dict, DKN.Resources, DKObj(dkDictCreate(doc, doc->pool)));
  // An index out of range goes to the nearest end: 99 in a document of 3 pages appends at 3.
  index = std::clamp(index, 0, dkDocGetPageCount(doc));
  insertPages(doc, index, {dkDocAddObj(doc, DKObj(dict))});
  pagesMoved(doc);
  return dkDocGetPage(doc, index);
}

DKPage* dkDocInsertPageLike(DKDoc* doc, int index, const DKPage* model) {
  // The size of 1 by 1 is replaced at once by the boxes of the model. Its content is not copied.
  // The model may be a page of the same document, as inserting moves slots but not the pages they
  // own.
  DKPage* page = dkDocInsertBlankPage(doc, index, 1, 1);
  dkPageSetMediaBox(page, model->mediaBox);
  dkPageSetCropBox(page, model->cropBox);
  if (model->rotation) dkPageSetRotation(page, model->rotation);
  return page;
}

int dkDocDeletePages(DKDoc* doc, int first, int last) {
  if (first < 0 || last < first || last >= dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "No such pages");
  if (last - first + 1 == dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "A document keeps at least one page");
  // These three find their pages by index, so they have to run before the slots are erased.
  removeFieldsOfPages(doc, first, last);
  dkDocDeleteBeadsOnPages(doc, first, last);
  dkDocDeleteTagsOnPages(doc, first, last);
  // A save knows a page without a place in the tree by its type, and leaves it out.
  std::unordered_set<DKRef> drawings;
  for (int i = first; i <= last; ++i) {
    dkDictPut(dkDocGetPage(doc, i)->dict, DKN.Type, DKObj(DKN.Page));
    addDrawings(dkDocGetPage(doc, i), drawings);
  }
  doc->pages.erase(doc->pages.begin() + first, doc->pages.begin() + last + 1);
  dropDrawings(doc, drawings);
  dkDocLabelsDeleted(doc, first, last);
  pagesMoved(doc);
  return 0;
}

void dkDocSetPageApart(DKPage* page) {
  DKDoc* doc = page->doc;
  // A page that is not in the list, for example because it was set apart before, is left as it is.
  // Unlike in dkDocDeletePages, its fields, beads and tags stay, so that it can come back.
  const int index = dkDocFindPage(doc, page->ref);
  if (index < 0) return;
  const auto slot = doc->pages.begin() + index;
  dkDictPut(page->dict, DKN.Type, DKObj(DKN.Page));
  dkDocCache<PagesApart>(doc).slots.push_back(std::move(*slot));
  doc->pages.erase(slot);
  dkDocLabelsDeleted(doc, index, index);
  pagesMoved(doc);
}

void dkDocPutPageBack(DKPage* page, int index) {
  DKDoc* doc = page->doc;
  std::vector<DKPageSlot>& apart = dkDocCache<PagesApart>(doc).slots;
  // Found by the address of the page, which stays the same while the slot moves between the two
  // lists. A page that was not set apart changes nothing.
  const auto slot = std::ranges::find_if(apart, [page](const DKPageSlot& each) { return each.page.get() == page; });
  if (slot == apart.end()) return;
  doc->pages.insert(doc->pages.begin() + std::clamp(index, 0, dkDocGetPageCount(doc)), std::move(*slot));
  apart.erase(slot);
  dkDocLabelsInserted(doc, index, 1);
  pagesMoved(doc);
}

int dkDocMovePages(DKDoc* doc, int first, int last, int target) {
  const int count = dkDocGetPageCount(doc);
  // `target` is a gap in the old numbering: the pages go before the page that has this number now,
  // and the page count means the end. A gap inside the moved range is refused.
  if (first < 0 || last < first || last >= count || target < 0 || target > count || (target > first && target <= last))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Pages cannot be moved there");
  const auto begin = doc->pages.begin();
  if (target <= first)
    std::rotate(begin + target, begin + first, begin + last + 1);
  else
    std::rotate(begin + first, begin + last + 1, begin + target);
  dkDocLabelsMoved(doc, first, last, target);
  pagesMoved(doc);
  return 0;
}

static int pageRange(DKDoc* doc, int first, int last, std::vector<DKPage*>& pages) {
  if (first < 0 || last < first || last >= dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Document only has %d pages", dkDocGetPageCount(doc));
  for (int i = first; i <= last; ++i) pages.push_back(dkDocGetPage(doc, i));
  return 0;
}

int dkDocInsertPages(DKDoc* doc, int index, DKDoc* source, int first, int last, VNKProgress* progress) {
  std::vector<DKPage*> pages;
  const int error = pageRange(source, first, last, pages);
  return error ? error : dkDocInsertPages(doc, index, pages, progress);
}

int dkDocInsertPages(DKDoc* doc, int index, const std::vector<DKPage*>& pages, VNKProgress* progress) {
  if (index < 0 || index > dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Invalid page number to insert new page");
  // Has to come before the next line, which takes the source from the first page. The pages should
  // therefore all be from one document.
  if (pages.empty()) return 0;
  DKDoc* source = pages[0]->doc;
  std::vector<DKRef> copies;
  // Comes before any slot is inserted, so a failed import leaves the list of pages as it was.
  if (const int error = dkDocImportPages(doc, pages, copies, progress)) return error;
  insertPages(doc, index, copies);
  std::string folder, name;
  splitPath(source->path, folder, name);
  // The title for the copied bookmarks is made of the translated words and the file name without
  // its folder, such as "Bookmarks from report.pdf".
  dkDocCopyBookmarks(doc, source, pages, utf8toistr(dkGStrLookup("Bookmarks from")) + u" " + utf8toistr(name));
  pagesMoved(doc);
  return 0;
}

int dkPagesWriteFile(const std::vector<DKPage*>& pages, const std::string& path, VNKProgress* progress) {
  if (pages.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "No pages to write");
  DKDoc* source = pages[0]->doc;
  const std::unique_ptr<DKDoc> made = dkDocCreate(1, 1);
  std::vector<DKRef> copies;
  if (const int error = dkDocImportPages(made.get(), pages, copies, progress)) return error;
  // Drops the blank page of the new document directly, because dkDocDeletePages would not delete
  // the only one.
  made->pages.clear();
  insertPages(made.get(), 0, copies);
  dkDocCopyPageLabels(made.get(), 0, pages);
  made->version = source->version;
  if (source->security) {
    // The key depends on the file's ID.
    made->security = std::make_unique<DKSecurity>(*source->security);
    made->id[0] = source->id[0];
    const DKObj encrypt(dkDictGetDict(source->xref.trailer, DKN.Encrypt));
    dkDictPut(made->xref.trailer, DKN.Encrypt, dkObjCopyToDoc(made.get(), source, encrypt));
  }
  dkDocWriteOptions(made.get(), dkDocReadOptions(source));
  if (const istr creator = dkDocGetInfo(source, "Creator"); !creator.empty())
    dkDocSetInfo(made.get(), "Creator", creator);
  // Pages of a file for archives are one too, in the same colours. Nothing tells their structure, though.
  if (DKArchiveClaim claim = dkDocGetArchiveClaim(source); claim.part) {
    // The claim is lowered to what holds without structure: part 2 with 'A' becomes 'U', part 1
    // with 'A' becomes 'B', and 'B' stays 'B'.
    claim.conformance = claim.part == 1 || claim.conformance == 'B' ? 'B' : 'U';
    if (const DKObj* intents = dkDictFind(source->catalog, DKN.OutputIntents))
      dkDictPut(made->catalog, DKN.OutputIntents, dkObjCopyToDoc(made.get(), source, *intents));
    dkDocMakeArchiveMetadata(made.get(), claim);
  }
  DKSaveOptions options;
  const auto isPacked = [](const DKXRefEntry& entry) { return entry.kind == DKXRefEntry::InStream; };
  // One object packed in a stream is enough to show that the source uses that form, and the new
  // file is then written in it too.
  if (std::any_of(source->xref.entries.begin(), source->xref.entries.end(), isPacked))
    options.form = DKSaveOptions::Form::Stream;
  return dkDocSave(made.get(), path, progress, options);
}
