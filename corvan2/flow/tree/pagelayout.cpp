/*
 * Lays out one page anew, either as the head of a strip of pages or alone, and that choice is made
 * once, in the constructor. Callers enter their changes in moves(), ask IsSound, and call Apply
 * only after a yes, as Apply uses the set of gone things and the cut that IsSound left behind.
 */
#include "corvan2/flow/tree/pagelayout.h"

#include <algorithm>

#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/stripmoves.h"
#include "dkd/document/dkpage.h"

std::unique_ptr<VNKPageStrip> VNKPageLayout::readStrip(DKPage* page) {
  constexpr int kBehind = 6;  // pages; text that runs on farther is left to those who move lines
  if (dkDocGetPageCount(page->doc) < 2) return nullptr;
  auto strip = std::make_unique<VNKPageStrip>(page, kBehind);
  return strip->Learn() ? std::move(strip) : nullptr;
}

// The order of the members matters: tree() reads `strip_` and `tree_`, so both have to be there
// before `moves_`.
VNKPageLayout::VNKPageLayout(DKPage* page)
    : page_(page),
      strip_(readStrip(page)),
      tree_(strip_ ? VNKPageTree() : vnkPageMakeTree(page)),
      moves_(tree(), strip_ ? std::optional(strip_->foot()) : std::nullopt) {}

bool VNKPageLayout::IsSound(const std::unordered_set<const DKVisual*>& gone, const std::vector<VNKStripLine>& lines) {
  gone_ = gone;
  if (!moves_.IsSound(gone_)) return false;
  if (!strip_) {
    const bool last = dkDocFindPage(page_->doc, page_->ref) + 1 == dkDocGetPageCount(page_->doc);
    return lines.empty() ? last || !moves_.IsFull() : moves_.Fits();  // else text comes back from the next page
  }
  strip_->Cut(moves_, gone_, lines);
  // These ask about the new cut, so Cut has to run first.
  if (strip_->IsOpen() || strip_->LeavesCover() || !vnkStripCanMove(*strip_, gone_)) return false;
  for (std::size_t i = 0; i < strip_->items().size(); ++i)
    if (strip_->items()[i].line && strip_->things()[i].page != 0) return false;
  return true;
}

void VNKPageLayout::Apply() {
  if (strip_)
    vnkStripMove(*strip_, gone_, [](DKPage*, const Rect&, bool) {});
  else
    vnkPageMoveNodes(page_, moves_, {}, [](const Rect&, bool) {});
}
