/*
 * Makes page records from page dictionaries when they are asked for, and lets them go again
 * without losing changes. dkDocGetPage fills the document's slot through dkPageLoad; dkPageRelease
 * writes changed objects first and hands the change counts back to the slot, so that they outlive
 * the record. A DKPageWalk notes what was in memory when it began and brings the document back to
 * that, as far as pages may leave; dkDocForEachPage runs a job under one. The setters write into
 * the dictionary and read the boxes from it again.
 */
#include "dkd/document/dkpage.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkpageahead.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr double kLetterWidth = 612, kLetterHeight = 792;

// The order matters: the crop box is cut to the media box, and the other two to the crop box. A
// box that is missing, or has nothing in common with the outer one, becomes the outer one.
void loadBoxes(DKPage* page) {
  Rect& media = page->mediaBox;
  const auto read = [&](DKName key) {
    return dkArrayToRect(dkPageGetInherited(page, key).asArray(), media) && !rectIsEmpty(media);
  };
  if (!read(DKN.MediaBox) && !read(DKN.CropBox)) media = {kLetterHeight, 0, 0, kLetterWidth};
  const auto within = [&](DKName key, const Rect& outer, bool inherited) {
    Rect box, common;
    const DKObj value = inherited ? dkPageGetInherited(page, key) : dkDictGet(page->dict, key);
    return dkArrayToRect(value.asArray(), box) && rectIntersect(common, box, outer) ? common : outer;
  };
  page->cropBox = within(DKN.CropBox, media, true);
  page->bleedBox = within(DKN.BleedBox, page->cropBox, false);
  page->trimBox = within(DKN.TrimBox, page->cropBox, false);
}

}  // namespace

DKPageSlot::DKPageSlot() = default;
DKPageSlot::DKPageSlot(DKPageSlot&&) noexcept = default;
DKPageSlot& DKPageSlot::operator=(DKPageSlot&&) noexcept = default;
DKPageSlot::~DKPageSlot() = default;
DKPage::DKPage() = default;
DKPage::~DKPage() = default;

std::unique_ptr<DKPage> dkPageLoad(DKDoc* doc, DKRef ref, DKRef parent) {
  auto page = std::make_unique<DKPage>();
  page->doc = doc;
  page->ref = ref;
  page->parent = parent;
  page->dict = dkDocGetObj(doc, ref).asDict();
  if (!page->dict) {  // only a page that was deleted from the file's objects gets here
    page->dict = dkDictCreate(doc, doc->pool);
    page->dict->ref = ref;
  }
  const std::int64_t degrees = dkPageGetInherited(page.get(), DKN.Rotate).asInt();
  // Adding 4 makes negative turns positive: -90 gives -1, then 3; 450 gives 5, then 1. Angles
  // between quarters are cut towards 0, so 45 gives 0.
  page->rotation = static_cast<int>(((degrees / 90) % 4 + 4) % 4);
  loadBoxes(page.get());
  page->resources = dkPageGetInherited(page.get(), DKN.Resources).asDict();
  if (!page->resources) page->resources = dkDictCreate(doc, doc->pool);
  return page;
}

DKPage* dkDocGetPage(DKDoc* doc, int index) {
  if (!doc || index < 0 || index >= dkDocGetPageCount(doc)) return nullptr;
  DKPageSlot& slot = doc->pages[static_cast<std::size_t>(index)];
  if (!slot.page) {
    slot.page = dkPageLoad(doc, slot.ref, slot.parent);
    slot.page->changeCount = slot.changeCount;
    slot.page->savedChangeCount = slot.savedChangeCount;
  }
  return slot.page.get();
}

// More than a question: changed objects are written into the document here. When that fails, the
// error is cleared and the page simply stays. Without a page the answer is no.
static bool mayLeave(DKPage* page) {
  if (!page || (page->content && page->content->kept)) return false;
  return !page->changed || dkPageStreamModify(page) == 0 || (vnkErrorClear(), false);
}

void dkPageRelease(DKDoc* doc, int index) {
  if (index < 0 || index >= dkDocGetPageCount(doc)) return;
  DKPageSlot& slot = doc->pages[static_cast<std::size_t>(index)];
  DKPage* page = slot.page.get();
  if (!mayLeave(page)) return;
  slot.changeCount = page->changeCount;
  slot.savedChangeCount = page->savedChangeCount;
  slot.page.reset();
}

// Of one document; one can begin within another.
struct DKPageWalks {
  int count = 0;
  std::vector<int> ahead;  ///< pages that were read before their turn
};

// The index has to be in range. A page is noted for the walk only when its objects aren't in
// memory yet.
DKPage* dkDocGetPageAhead(DKDoc* doc, int index) {
  const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(index)];
  if (slot.page && slot.page->content) return slot.page.get();
  DKPageWalks& walks = dkDocCache<DKPageWalks>(doc);
  if (walks.count == 0) return nullptr;
  constexpr std::size_t kMost = 8;  // those before them have had their turn
  if (walks.ahead.size() == kMost) walks.ahead.erase(walks.ahead.begin());
  walks.ahead.push_back(index);
  return dkDocGetPage(doc, index);
}

// What was there at the start may be in use elsewhere and has to survive the walk, so each page's
// state is noted. The raised count lets dkDocGetPageAhead read pages.
DKPageWalk::DKPageWalk(DKDoc* doc, int stay) : doc_(doc), stay_(stay) {
  ++dkDocCache<DKPageWalks>(doc).count;
  for (const DKPageSlot& slot : doc->pages)
    held_.push_back(!slot.page ? Held::Nothing : slot.page->content ? Held::Objects : Held::Record);
}
DKPageWalk::~DKPageWalk() {
  for (std::size_t i = 0; i < held_.size(); ++i) release(static_cast<int>(i));
  --dkDocCache<DKPageWalks>(doc_).count;
}
void DKPageWalk::Leave(int page) const {
  // With `stay_` 2, leaving page 5 lets page 3 go and keeps 4 and 5. Near the beginning the number
  // is negative, which release ignores.
  release(page - stay_);
  // Those whose turn doesn't come.
  std::erase_if(dkDocCache<DKPageWalks>(doc_).ahead, [&](int ahead) {
    if (ahead < page - stay_) release(ahead);
    return ahead <= page - stay_;
  });
}
void DKPageWalk::release(int page) const {
  if (page < 0 || page >= std::min(static_cast<int>(held_.size()), dkDocGetPageCount(doc_))) return;
  const Held held = held_[static_cast<std::size_t>(page)];
  // mayLeave can clear the error state, and this also runs while a failed walk ends.
  const VNKErrorGuard guard;
  if (held == Held::Nothing) return dkPageRelease(doc_, page);
  DKPage* record = doc_->pages[static_cast<std::size_t>(page)].page.get();  // whoever asked for it may still use it
  if (held == Held::Record && mayLeave(record)) record->content.reset();
}

int dkDocForEachPage(DKDoc* doc, const std::vector<int>& pages, VNKProgress* progress,
                     const std::function<int(DKPage* page, int index)>& work, double share, int stay) {
  const double step = progress && !pages.empty() ? share * progress->total() / static_cast<double>(pages.size()) : 0;
  // Its destructor lets the pages go on each way out, errors and cancelling included.
  const DKPageWalk walk(doc, stay);
  for (const int index : pages) {
    DKPage* page = dkDocGetPage(doc, index);
    if (!page) continue;
    if (const int error = work(page, index)) return error;
    walk.Leave(index);
    if (progress && progress->Add(step)) return VNK_CANCEL;
  }
  return 0;
}

std::vector<int> dkDocGetAllPages(const DKDoc* doc) {
  std::vector<int> pages(doc->pages.size());
  std::iota(pages.begin(), pages.end(), 0);
  return pages;
}

int dkDocFindPage(const DKDoc* doc, DKRef ref) {
  // The table is made at the first search and used as long as it has entries, so whoever reorders
  // the pages has to empty it.
  if (doc->pageNumbers.empty()) {
    for (std::size_t i = 0; i < doc->pages.size(); ++i)
      doc->pageNumbers.emplace(dkRefNumber(doc->pages[i].ref), static_cast<int>(i));
  }
  const auto found = doc->pageNumbers.find(dkRefNumber(ref));
  return found == doc->pageNumbers.end() ? -1 : found->second;
}

DKArray* dkRectToArray(DKDoc* doc, const Rect& rect) {
  DKArray* array = dkArrayCreate(doc, doc->pool, 4);
  for (const double edge : {rect.left, rect.bottom, rect.right, rect.top}) dkArrayAppend(array, DKObj(edge));
  return array;
}

// `rect` is written only when all four numbers are there and below ten million in size; NaN fails
// that comparison too. Rect holds top, left, bottom, right, hence the changed order.
bool dkArrayToRect(const DKArray* array, Rect& rect) {
  double edges[4];
  if (dkArrayGetReals(array, edges, 4) != 4 ||
      !std::all_of(edges, edges + 4, [](double e) { return std::fabs(e) < 1e7; }))
    return false;
  rect = {edges[3], edges[0], edges[1], edges[2]};
  rectNormalise(rect);
  return true;
}

DKObj dkPageGetInherited(const DKPage* page, DKName key) {
  DKObj value = dkDictGet(page->dict, key);
  const DKDict* node = value.isNull() ? dkDocGetObj(page->doc, page->parent).asDict() : nullptr;
  const DKDict* seen = node;  // moves up from time to time, so that a circle comes back to it
  // `seen` moves at 64, 128, 256 and so on, which finds circles of any length. With 70 nodes
  // before a circle of 5, the mark set at 128 lies within it and is met again at step 133.
  for (std::size_t depth = 1, next = 64; value.isNull() && node; ++depth) {
    value = dkDictGet(node, key);
    node = dkDictGetDict(node, DKN.Parent);
    if (node == seen) break;
    if (depth == next) {
      seen = node;
      next *= 2;
    }
  }
  return value;
}

// For rotation 1, x becomes y - bottom and y becomes right - x. With a crop box of 612 by 792 at
// the origin, the lower right corner goes to 0, 0 and the lower left one to 0, 612, the top of the
// shown page.
DKMatrix dkPageGetMatrix(const DKPage* page) {
  const Rect& box = page->cropBox;
  switch (page->rotation) {
    case 1:
      return {0, -1, 1, 0, -box.bottom, box.right};
    case 2:
      return {-1, 0, 0, -1, box.right, box.top};
    case 3:
      return {0, 1, -1, 0, box.top, -box.left};
    default:
      return dkMatrixTranslation(-box.left, -box.bottom);
  }
}

double dkPageGetShownWidth(const DKPage* page) {
  return page->rotation & 1 ? page->cropBox.height() : page->cropBox.width();
}
double dkPageGetShownHeight(const DKPage* page) {
  return page->rotation & 1 ? page->cropBox.width() : page->cropBox.height();
}

// ---- Changing pages

static void setBox(DKPage* page, DKName key, const Rect& box) {
  // Goes into the page's own dictionary, so other pages keep the box that they inherit. The
  // remaining boxes may have to be cut anew.
  dkDictPut(page->dict, key, DKObj(dkRectToArray(page->doc, box)));
  loadBoxes(page);
  dkDocSetModified(page->doc);
}
void dkPageSetMediaBox(DKPage* page, const Rect& box) {
  setBox(page, DKN.MediaBox, box);
}
void dkPageSetCropBox(DKPage* page, const Rect& box) {
  setBox(page, DKN.CropBox, box);
}

// -1 becomes 3 and is stored as 270. Even 0 is written, as it has to override an inherited value.
void dkPageSetRotation(DKPage* page, int quadrants) {
  page->rotation = (quadrants % 4 + 4) % 4;
  dkDictPut(page->dict, DKN.Rotate, DKObj(page->rotation * 90));
  loadBoxes(page);
  dkDocSetModified(page->doc);
}
