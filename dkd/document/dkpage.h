// Page records: made when a page is first asked for, kept until somebody lets go of them or the document closes.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "global/quad.h"

struct DKPageContent;
class VNKProgress;

struct DKPage {
  DKPage();
  ~DKPage();
  DKPage(const DKPage&) = delete;
  DKPage& operator=(const DKPage&) = delete;

  DKDoc* doc = nullptr;
  DKRef ref = 0;
  DKRef parent = 0;  ///< the node of the page tree that it inherits from
  DKDict* dict = nullptr;
  DKDict* resources = nullptr;  ///< the page's own or inherited; never nullptr
  Rect mediaBox, cropBox;       ///< the crop box lies within the media box
  Rect bleedBox, trimBox;       ///< within the crop box; equal to it when not given
  int rotation = 0;             ///< quadrants clockwise, 0 to 3
  bool changed = false;         ///< its objects say something else than its content stream
  std::uint32_t changeCount = 0, savedChangeCount = 0;

  /// The page's objects, read when they are first asked for; see dkd/visual/dkpagecontent.h.
  std::unique_ptr<DKPageContent> content;
};

inline int dkDocGetPageCount(const DKDoc* doc) {
  return static_cast<int>(doc->pages.size());
}

/// The page record, which belongs to the document; nullptr for an index out of range.
DKPage* dkDocGetPage(DKDoc* doc, int index);

/// The record of a page by its reference; `parent` is the node that it inherits from, or 0.
std::unique_ptr<DKPage> dkPageLoad(DKDoc* doc, DKRef ref, DKRef parent);

/// Lets go of a page's record with all its objects. Those that were changed are written into the document first. A page
/// stays when it can't be written, or has hidden objects, which nothing else remembers.
void dkPageRelease(DKDoc* doc, int index);

/// For those who go through a document: pages whose objects weren't in memory at first leave it again when `stay`
/// others have come behind them, and the last ones with this object.
class DKPageWalk {
 public:
  explicit DKPageWalk(DKDoc* doc, int stay = 0);
  ~DKPageWalk();
  DKPageWalk(const DKPageWalk&) = delete;
  DKPageWalk& operator=(const DKPageWalk&) = delete;

  void Leave(int page) const;  ///< for the next one

 private:
  void release(int page) const;

  enum class Held : std::uint8_t { Nothing, Record, Objects };

  DKDoc* doc_;
  const int stay_;
  std::vector<Held> held_;  ///< at first
};

/// Gives these pages to `work`, one after the other, and lets them go as DKPageWalk does. Ends at the first error that
/// `work` returns, or when the user stops it (VNK_CANCEL), and returns that; else 0. `progress` may be nullptr; the job
/// is this share of its length.
int dkDocForEachPage(DKDoc* doc, const std::vector<int>& pages, VNKProgress* progress,
                     const std::function<int(DKPage* page, int index)>& work, double share = 1, int stay = 0);
/// The numbers of all pages.
std::vector<int> dkDocGetAllPages(const DKDoc* doc);

/// The page's index, -1 when it is none of the document's.
int dkDocFindPage(const DKDoc* doc, DKRef ref);

/// A box as a PDF array: left, bottom, right, top.
DKArray* dkRectToArray(DKDoc* doc, const Rect& rect);
/// False when the value is no box; the rectangle is normalised.
bool dkArrayToRect(const DKArray* array, Rect& rect);

/// The value of a page attribute, inherited where the page does not have it itself.
DKObj dkPageGetInherited(const DKPage* page, DKName key);

/// From page space to the page as it is shown, with its crop box's lower left corner at the origin; 1 unit a point.
DKMatrix dkPageGetMatrix(const DKPage* page);
double dkPageGetShownWidth(const DKPage* page);
double dkPageGetShownHeight(const DKPage* page);

// ---- Changing pages

void dkPageSetMediaBox(DKPage* page, const Rect& box);
void dkPageSetCropBox(DKPage* page, const Rect& box);
void dkPageSetRotation(DKPage* page, int quadrants);

/// Counts a change of the page that leaves its content stream as it is in the file.
inline void dkPageCountChange(DKPage* page) {
  if (page->doc->modifyLocked) return;
  ++page->changeCount;
  dkDocSetModified(page->doc);
}
/// The page's objects were changed.
inline void dkPageSetChanged(DKPage* page) {
  if (page->doc->modifyLocked) return;
  page->changed = true;
  dkPageCountChange(page);
}
/// Since it was opened or saved.
inline bool dkPageIsChanged(const DKPage* page) {
  return page->changeCount != page->savedChangeCount;
}

// The same for pages that may have no record.
inline bool dkPageSlotIsChanged(const DKPageSlot& slot) {
  return slot.page ? dkPageIsChanged(slot.page.get()) : slot.changeCount != slot.savedChangeCount;
}
inline std::uint32_t dkPageSlotGetChangeCount(const DKPageSlot& slot) {
  return slot.page ? slot.page->changeCount : slot.changeCount;
}
