#include "dkd/document/dkdocpages.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/document/dkcopy.h"
#include "dkd/file/dksave.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr std::size_t kMostBookmarks = 1'000'000;
const DKName kGoTo = dkNameCreate("GoTo"), kLast = dkNameCreate("Last");

void pagesMoved(DKDoc* doc) {
  doc->pagesChanged = true;
  doc->pageNumbers.clear();
  dkDocSetModified(doc);
}

void insertPage(DKDoc* doc, int index, DKRef ref) {
  DKPageSlot slot;
  slot.ref = ref;
  doc->pages.insert(doc->pages.begin() + index, std::move(slot));
}

// Takes the fields whose widgets lie on deleted pages out of a list of fields. A field that has no other goes too.
void removeFields(DKArray* fields, const std::unordered_set<const DKDict*>& widgets, int depth) {
  for (std::uint32_t i = dkArrayGetCount(fields); i-- > 0;) {
    const DKDict* field = dkArrayGet(fields, i).asDict();
    DKArray* kids = dkDictGetArray(field, DKN.Kids);
    const bool hadKids = kids && kids->count;
    if (hadKids && depth < 64) removeFields(kids, widgets, depth + 1);
    if (widgets.count(field) || (hadKids && kids->count == 0)) dkArrayDelete(fields, i);
  }
}

void removeFieldsOfPages(DKDoc* doc, int first, int last) {
  DKArray* fields = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.AcroForm), DKN.Fields);
  if (!fields) return;
  std::unordered_set<const DKDict*> widgets;
  for (int i = first; i <= last; ++i) {
    const DKArray* annots = dkDictGetArray(dkDocGetPage(doc, i)->dict, DKN.Annots);
    for (std::uint32_t j = 0; j < dkArrayGetCount(annots); ++j) {
      const DKDict* annot = dkArrayGet(annots, j).asDict();
      if (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget)) widgets.insert(annot);
    }
  }
  if (!widgets.empty()) removeFields(fields, widgets, 0);
}

// ---- Bookmarks of inserted pages

// Copies bookmarks level by level. One whose page was not taken over stays only for those below it.
class BookmarkCopy {
 public:
  BookmarkCopy(DKDoc* target, DKDoc* source, const std::unordered_set<std::uint32_t>& pages)
      : target_(target), source_(source), pages_(pages) {}

  /// Hangs the copies below `parent`. Gives their number.
  std::int64_t Level(const DKDict* first, DKDict* parent, int depth = 0) {
    std::int64_t count = 0;
    DKDict* last = nullptr;
    for (const DKDict* item = first; item && depth < 64 && seen_.size() < kMostBookmarks;
         item = dkDictGetDict(item, DKN.Next)) {
      if (!seen_.insert(item).second) break;
      DKDict* copy = dkDictCreate(target_, target_->pool);
      const DKRef ref = dkDocAddObj(target_, DKObj(copy));
      const std::int64_t below = Level(dkDictGetDict(item, DKN.First), copy, depth + 1);
      if (!below && !LeadsToPage(item)) {
        dkXRefDeleteObj(target_, ref);
        continue;
      }
      for (const DKName key : {DKN.Title, DKN.Dest, DKN.A, DKN.C, DKN.F}) Copy(item, key, copy);
      if (below) dkDictPut(copy, DKN.Count, DKObj(-below));
      Append(parent, last, copy);
      last = copy;
      ++count;
    }
    return count;
  }

  static void Append(DKDict* parent, DKDict* last, DKDict* item) {
    dkDictPut(item, DKN.Parent, DKObj::Ref(parent->ref));
    if (last) {
      dkDictPut(last, DKN.Next, DKObj::Ref(item->ref));
      dkDictPut(item, DKN.Prev, DKObj::Ref(last->ref));
    } else {
      dkDictPut(parent, DKN.First, DKObj::Ref(item->ref));
    }
    dkDictPut(parent, kLast, DKObj::Ref(item->ref));
  }

 private:
  DKArray* Dest(const DKDict* item) {
    const DKDict* action = dkDictGetDict(item, DKN.A);
    if (!action) return dkDocFindDest(source_, dkDictGet(item, DKN.Dest));
    return dkDictGet(action, DKN.S).isName(kGoTo) ? dkDocFindDest(source_, dkDictGet(action, DKN.D)) : nullptr;
  }

  bool LeadsToPage(const DKDict* item) {
    const DKArray* dest = Dest(item);
    if (!dest) return dkDictFind(item, DKN.A);  // an address, a script
    return dest->count && dest->items[0].type == DKType::Ref && pages_.count(dkRefNumber(dest->items[0].ref));
  }

  void Copy(const DKDict* item, DKName key, DKDict* copy) {
    const DKObj* value = dkDictFind(item, key);
    if (!value) return;
    const DKObj own = key == DKN.Dest ? DKObj(Dest(item)) : *value;
    const DKObj made = dkObjCopyToDoc(target_, source_, own);
    if (!made.isNull()) dkDictPut(copy, key, made);
  }

  DKDoc *target_, *source_;
  const std::unordered_set<std::uint32_t>& pages_;
  std::unordered_set<const DKDict*> seen_;
};

// Broken outlines may not name their last item.
DKDict* lastItem(const DKDict* outlines) {
  DKDict* last = dkDictGetDict(outlines, kLast);
  if (last) return last;
  std::unordered_set<const DKDict*> seen;
  for (DKDict* each = dkDictGetDict(outlines, DKN.First); each && seen.insert(each).second;
       each = dkDictGetDict(each, DKN.Next))
    last = each;
  return last;
}

void copyBookmarks(DKDoc* doc, DKDoc* source, int first, int last) {
  const DKDict* from = dkDictGetDict(dkDictGetDict(source->catalog, DKN.Outlines), DKN.First);
  if (!from) return;
  std::unordered_set<std::uint32_t> pages;
  for (int i = first; i <= last; ++i) pages.insert(dkRefNumber(source->pages[static_cast<std::size_t>(i)].ref));
  DKDict* heading = dkDictCreate(doc, doc->pool);
  const DKRef ref = dkDocAddObj(doc, DKObj(heading));
  const std::int64_t below = BookmarkCopy(doc, source, pages).Level(from, heading);
  if (!below) return dkXRefDeleteObj(doc, ref);
  std::string folder, name;
  splitPath(source->path, folder, name);
  dkDictPut(heading, DKN.Title, DKObj(dkStringCreateText(doc->pool, u"Bookmarks from " + utf8toistr(name))));
  dkDictPut(heading, DKN.Count, DKObj(-below));
  DKDict* outlines = dkDictGetDict(doc->catalog, DKN.Outlines);
  if (!outlines) {
    outlines = dkDictCreate(doc, doc->pool);
    dkDictPut(outlines, DKN.Type, DKObj(DKN.Outlines));
    dkDictPut(doc->catalog, DKN.Outlines, DKObj::Ref(dkDocAddObj(doc, DKObj(outlines))));
  } else if (!outlines->ref) {
    dkDictPut(doc->catalog, DKN.Outlines, DKObj::Ref(dkDocAddObj(doc, DKObj(outlines))));
  }
  BookmarkCopy::Append(outlines, lastItem(outlines), heading);

  dkDictPut(outlines, DKN.Count, DKObj(std::max<std::int64_t>(dkDictGetInt(outlines, DKN.Count), 0) + 1));
}

}  // namespace

DKPage* dkDocInsertBlankPage(DKDoc* doc, int index, double width, double height) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.Page));
  dkDictPut(dict, DKN.MediaBox, DKObj(dkRectToArray(doc, {height, 0, 0, width})));
  dkDictPut(dict, DKN.Resources, DKObj(dkDictCreate(doc, doc->pool)));
  index = std::clamp(index, 0, dkDocGetPageCount(doc));
  insertPage(doc, index, dkDocAddObj(doc, DKObj(dict)));
  pagesMoved(doc);
  return dkDocGetPage(doc, index);
}

DKPage* dkDocInsertPageLike(DKDoc* doc, int index, const DKPage* model) {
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
  removeFieldsOfPages(doc, first, last);
  // A save knows a page without a place in the tree by its type, and leaves it out.
  for (int i = first; i <= last; ++i) dkDictPut(dkDocGetPage(doc, i)->dict, DKN.Type, DKObj(DKN.Page));
  doc->pages.erase(doc->pages.begin() + first, doc->pages.begin() + last + 1);
  pagesMoved(doc);
  return 0;
}

int dkDocMovePages(DKDoc* doc, int first, int last, int target) {
  const int count = dkDocGetPageCount(doc);
  if (first < 0 || last < first || last >= count || target < 0 || target > count || (target > first && target <= last))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Pages cannot be moved there");
  const auto begin = doc->pages.begin();
  if (target < first)
    std::rotate(begin + target, begin + first, begin + last + 1);
  else
    std::rotate(begin + first, begin + last + 1, begin + target);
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
  if (index < 0 || index > dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Invalid page number to insert new page");
  std::vector<DKPage*> pages;
  std::vector<DKRef> copies;
  if (const int error = pageRange(source, first, last, pages)) return error;
  if (const int error = dkDocImportPages(doc, pages, copies, progress)) return error;
  for (std::size_t i = 0; i < copies.size(); ++i) insertPage(doc, index + static_cast<int>(i), copies[i]);
  copyBookmarks(doc, source, first, last);
  pagesMoved(doc);
  return 0;
}

int dkPagesWriteFile(const std::vector<DKPage*>& pages, const std::string& path, VNKProgress* progress) {
  if (pages.empty()) return vnkErrorSet(VNK_OUT_OF_RANGE, "No pages to write");
  DKDoc* source = pages[0]->doc;
  const std::unique_ptr<DKDoc> made = dkDocCreate(1, 1);
  std::vector<DKRef> copies;
  if (const int error = dkDocImportPages(made.get(), pages, copies, progress)) return error;
  made->pages.clear();
  for (const DKRef copy : copies) insertPage(made.get(), dkDocGetPageCount(made.get()), copy);
  made->version = source->version;
  if (source->security) {
    // The key depends on the file's ID.
    made->security = std::make_unique<DKSecurity>(*source->security);
    made->id[0] = source->id[0];
    const DKObj encrypt(dkDictGetDict(source->xref.trailer, DKN.Encrypt));
    dkDictPut(made->xref.trailer, DKN.Encrypt, dkObjCopyToDoc(made.get(), source, encrypt));
  }
  if (const istr creator = dkDocGetInfo(source, "Creator"); !creator.empty())
    dkDocSetInfo(made.get(), "Creator", creator);
  DKSaveOptions options;
  const auto isPacked = [](const DKXRefEntry& entry) { return entry.kind == DKXRefEntry::InStream; };
  if (std::any_of(source->xref.entries.begin(), source->xref.entries.end(), isPacked))
    options.form = DKSaveOptions::Form::Stream;
  return dkDocSave(made.get(), path, progress, options);
}

int dkDocExtractPages(DKDoc* doc, const std::string& path, int first, int last, VNKProgress* progress) {
  std::vector<DKPage*> pages;
  if (const int error = pageRange(doc, first, last, pages)) return error;
  return dkPagesWriteFile(pages, path, progress);
}

int dkDocRewriteFile(const std::string& path, const std::string& outPath) {
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(path, {}, doc)) return error;
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) dkPageSetChanged(dkDocGetPage(doc.get(), i));
  return dkDocSave(doc.get(), outPath);
}
