#include "corvan2/flow/pagekinds.h"

#include <algorithm>
#include <memory>
#include <unordered_map>

#include "corvan2/page/floorplan.h"
#include "corvan2/page/surroundings.h"
#include "corvan2/page/vnkpage.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

bool vnkPageHasFields(const DKPage* page) {
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i)
    if (dkDictGetName(dkPageGetAnnot(page, i), DKN.Subtype) == DKN.Widget) return true;
  return false;
}

namespace {

// What kind of page it is. Asked for each letter that is typed, which changes nothing about it.
struct PageKinds {
  struct Known {
    std::weak_ptr<const void> life;  ///< of the page's objects
    bool unreadable = false, loose = false;
  };
  std::unordered_map<DKRef, Known> pages;
};

}  // namespace

// A diagram or a chart that has its page for itself, with its title.
static bool isDrawing(const VNKPage& page) {
  constexpr double kFew = 14, kMost = 0.8, kFills = 0.6;  // ems; of the lines; of the page
  const auto isShort = [](const VNKLine& line) { return line.right - line.left < kFew * line.size; };
  if (static_cast<double>(std::ranges::count_if(page.lines, isShort)) <= kMost * static_cast<double>(page.lines.size()))
    return false;
  VNKPage own = page;
  vnkPageFindBlocks(own, vnkPageLookAround(page, 0));
  return std::ranges::any_of(own.blocks, [&page](const VNKBlock& block) {
    return block.kind == VNKBlockKind::Picture && rectArea(block.box) > kFills * rectArea(page.page->cropBox);
  });
}

static const PageKinds::Known& kindOf(DKPage* page) {
  constexpr std::size_t kMost = 4;  // one letter in so many; signs of formulas often aren't read
  PageKinds::Known& known = dkDocCache<PageKinds>(page->doc).pages[page->ref];
  if (known.life.lock() != dkPageGetContent(page)->life) {
    const std::shared_ptr<const VNKPage> reading = vnkPageRead(page);
    known = {dkPageGetContent(page)->life, reading->unread * kMost > reading->letters.size(),
             reading->cards || vnkPageIsFloorPlan(*reading) || isDrawing(*reading)};
  }
  return known;
}

bool vnkPageKeepsPlaces(DKPage* page) {
  return vnkPageHasFields(page) || kindOf(page).unreadable;
}

bool vnkPageHasLooseTexts(DKPage* page) {
  return kindOf(page).loose;
}
