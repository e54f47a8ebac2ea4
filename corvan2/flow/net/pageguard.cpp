#include "corvan2/flow/net/pageguard.h"

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <unordered_set>

#include "corvan2/flow/net/torndrawings.h"
#include "corvan2/flow/state/pagekinds.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dktlstory.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

// What is known of a page, for each key asks again.
struct KnownPages {
  struct Known {
    std::weak_ptr<const void> life;  ///< of the page's objects
    std::uint32_t changeCount = 0;
    bool dense = false;  ///< to look at it takes longer than people wait for a key
    std::unordered_set<const DKText*> watermarks;
    VNKHarm now, first;            ///< and before its text was edited
    std::uint32_t firstCount = 0;  ///< the page's changes then
    VNKDrawingsBefore drawings;    ///< likewise
    std::weak_ptr<const void> by;  ///< the life of the story that is edited
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

// Whether the page has changed since it was looked at.
static bool look(DKPage* page, KnownPages::Known& known) {
  const std::shared_ptr<const void> life = dkPageGetContent(page)->life;
  const bool fresh = known.life.lock() != life;
  if (!fresh && known.changeCount == page->changeCount) return false;
  if (fresh) known.drawings = {};  // their addresses may come again
  known.life = life;
  known.changeCount = page->changeCount;
  known.dense &= !fresh;
  known.now = {};
  known.dense = known.dense || vnkPageIsMap(page);
  if (known.dense) return true;
  int looks = 3'000'000;
  if (fresh) known.watermarks = vnkPageFindWatermarks(page, looks);
  const VNKHarm harm = vnkPageLookForHarm(page, known.watermarks, looks);
  known.dense = looks <= 0;
  if (!known.dense) known.now = harm;
  return true;
}

VNKHarm vnkPageCountHarm(DKPage* page) {
  KnownPages::Known& known = dkDocCache<KnownPages>(page->doc).pages[page->ref];
  look(page, known);
  return known.now;
}

VNKPageGuard::VNKPageGuard(const DKTLStory& story, bool begins) {
  constexpr int kBehind = 2;  // pages that its text pushes others to
  DKDoc* doc = story.pages.front().page->doc;
  auto& pages = dkDocCache<KnownPages>(doc).pages;
  const int first = dkDocFindPage(doc, story.pages.front().page->ref),
            last = dkDocFindPage(doc, story.pages.back().page->ref);
  for (int i = first; i >= 0 && i <= std::min(last + kBehind, dkDocGetPageCount(doc) - 1); ++i) {
    const DKPageSlot& slot = doc->pages[static_cast<std::size_t>(i)];
    DKPage* page = slot.page.get();
    if (!page || !page->content) {
      if (begins) pages_.push_back(slot.ref);  // the text may push others there
      continue;
    }
    KnownPages::Known& known = pages[page->ref];
    const bool changed = look(page, known);
    const bool own = known.by.lock() == story.life;
    // What one letter after the other does is one edit.
    if (begins && (!own || changed)) {
      known.first = known.now;
      known.firstCount = page->changeCount;
      known.drawings = known.dense ? VNKDrawingsBefore() : VNKDrawingsBefore(page);
    }
    if (begins) known.by = story.life;
    if (begins || own) pages_.push_back(page->ref);
  }
}

VNKHarm VNKPageGuard::Look(const DKTLStory& story) const {
  constexpr int VNKHarm::*kKinds[] = {&VNKHarm::hidden, &VNKHarm::lying,   &VNKHarm::crossed,
                                      &VNKHarm::unseen, &VNKHarm::covered, &VNKHarm::pressed};
  VNKHarm harm;
  std::unordered_set<const DKVisual*> marks;
  for (const DKTLMark& mark : story.marks) marks.insert(mark.path);
  DKDoc* doc = story.pages.front().page->doc;
  auto& pages = dkDocCache<KnownPages>(doc).pages;
  for (const DKRef ref : pages_) {
    const int number = dkDocFindPage(doc, ref);
    DKPage* page = number < 0 ? nullptr : doc->pages[static_cast<std::size_t>(number)].page.get();
    if (!page || !page->content) continue;
    KnownPages::Known& known = pages[ref];
    look(page, known);
    if (known.by.lock() != story.life) {  // the edit has read it, and nothing was hidden before
      known.by = story.life;
      known.first = known.now;
      known.first.hidden = 0;
      known.firstCount = page->changeCount;
    }
    // What was wrong before may have moved to the next page, as letters do that are set into each other.
    for (int VNKHarm::*kind : kKinds) harm.*kind += known.now.*kind - known.first.*kind;
    if (known.firstCount == page->changeCount || known.dense) continue;
    harm.torn += known.drawings.CountTorn(page, marks);
  }
  for (int VNKHarm::*kind : kKinds) harm.*kind = std::max(harm.*kind, 0);
  return harm;
}

bool vnkStoryHarmsPages(const DKTLStory& story) {
  return VNKPageGuard(story, false).Look(story).Any();
}
