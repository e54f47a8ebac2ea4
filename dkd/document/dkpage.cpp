#include "dkd/document/dkpage.h"

#include <algorithm>
#include <cmath>

#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

namespace {

constexpr double kLetterWidth = 612, kLetterHeight = 792;
constexpr int kDeepestTree = 64;

void loadBoxes(DKPage* page) {
  Rect& media = page->mediaBox;
  if (!dkArrayToRect(dkPageGetInherited(page, DKN.MediaBox).asArray(), media) || rectIsEmpty(media))
    media = {kLetterHeight, 0, 0, kLetterWidth};
  const auto within = [&](DKName key, const Rect& outer, bool inherited) {
    Rect box, common;
    const DKObj value = inherited ? dkPageGetInherited(page, key) : dkDictGet(page->dict, key);
    return dkArrayToRect(value.asArray(), box) && rectIntersect(common, box, outer) ? common : outer;
  };
  page->cropBox = within(DKN.CropBox, media, true);
  page->bleedBox = within(DKN.BleedBox, page->cropBox, false);
  page->trimBox = within(DKN.TrimBox, page->cropBox, false);
  page->quadSpace = quadSpaceMake(media.width(), media.height(), page->rotation);
}

std::unique_ptr<DKPage> loadPage(DKDoc* doc, const DKPageSlot& slot) {
  auto page = std::make_unique<DKPage>();
  page->doc = doc;
  page->ref = slot.ref;
  page->parent = slot.parent;
  page->dict = dkDocGetObj(doc, slot.ref).asDict();
  if (!page->dict) {  // only a page that was deleted from the file's objects gets here
    page->dict = dkDictCreate(doc, doc->pool);
    page->dict->ref = slot.ref;
  }
  const std::int64_t degrees = dkPageGetInherited(page.get(), DKN.Rotate).asInt();
  page->rotation = static_cast<int>(((degrees / 90) % 4 + 4) % 4);
  loadBoxes(page.get());
  page->resources = dkPageGetInherited(page.get(), DKN.Resources).asDict();
  if (!page->resources) page->resources = dkDictCreate(doc, doc->pool);
  return page;
}

}  // namespace

DKPageSlot::DKPageSlot() = default;
DKPageSlot::DKPageSlot(DKPageSlot&&) noexcept = default;
DKPageSlot& DKPageSlot::operator=(DKPageSlot&&) noexcept = default;
DKPageSlot::~DKPageSlot() = default;
DKPage::DKPage() = default;
DKPage::~DKPage() = default;

DKPage* dkDocGetPage(DKDoc* doc, int index) {
  if (!doc || index < 0 || index >= dkDocGetPageCount(doc)) return nullptr;
  DKPageSlot& slot = doc->pages[static_cast<std::size_t>(index)];
  if (!slot.page) slot.page = loadPage(doc, slot);
  return slot.page.get();
}

void dkPageRelease(DKDoc* doc, int index) {
  if (index < 0 || index >= dkDocGetPageCount(doc)) return;
  DKPageSlot& slot = doc->pages[static_cast<std::size_t>(index)];
  if (slot.page && !slot.page->changed) slot.page.reset();
}

int dkDocFindPage(const DKDoc* doc, DKRef ref) {
  const auto found = std::find_if(doc->pages.begin(), doc->pages.end(),
                                  [&](const DKPageSlot& slot) { return dkRefNumber(slot.ref) == dkRefNumber(ref); });
  return found == doc->pages.end() ? -1 : static_cast<int>(found - doc->pages.begin());
}

DKArray* dkRectToArray(DKDoc* doc, const Rect& rect) {
  DKArray* array = dkArrayCreate(doc, doc->pool, 4);
  for (const double edge : {rect.left, rect.bottom, rect.right, rect.top}) dkArrayAppend(array, DKObj(edge));
  return array;
}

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
  for (int depth = 0; value.isNull() && node && depth < kDeepestTree; ++depth) {
    value = dkDictGet(node, key);
    node = dkDictGetDict(node, DKN.Parent);
  }
  return value;
}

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
  dkDictPut(page->dict, key, DKObj(dkRectToArray(page->doc, box)));
  loadBoxes(page);
  page->doc->modified = true;
}
void dkPageSetMediaBox(DKPage* page, const Rect& box) {
  setBox(page, DKN.MediaBox, box);
}
void dkPageSetCropBox(DKPage* page, const Rect& box) {
  setBox(page, DKN.CropBox, box);
}

void dkPageSetRotation(DKPage* page, int quadrants) {
  page->rotation = (quadrants % 4 + 4) % 4;
  dkDictPut(page->dict, DKN.Rotate, DKObj(page->rotation * 90));
  loadBoxes(page);
  page->doc->modified = true;
}

DKPage* dkDocInsertBlankPage(DKDoc* doc, int index, double width, double height) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.Page));
  dkDictPut(dict, DKN.MediaBox, DKObj(dkRectToArray(doc, {height, 0, 0, width})));
  dkDictPut(dict, DKN.Resources, DKObj(dkDictCreate(doc, doc->pool)));
  DKPageSlot slot;
  slot.ref = dkDocAddObj(doc, DKObj(dict));
  index = std::clamp(index, 0, dkDocGetPageCount(doc));
  doc->pages.insert(doc->pages.begin() + index, std::move(slot));
  doc->pagesChanged = doc->modified = true;
  return dkDocGetPage(doc, index);
}

int dkDocDeletePages(DKDoc* doc, int first, int last) {
  if (first < 0 || last < first || last >= dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "No such pages");
  if (last - first + 1 == dkDocGetPageCount(doc))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "A document keeps at least one page");
  doc->pages.erase(doc->pages.begin() + first, doc->pages.begin() + last + 1);
  doc->pagesChanged = doc->modified = true;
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
  doc->pagesChanged = doc->modified = true;
  return 0;
}
