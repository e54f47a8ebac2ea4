/*
 * Looks for a layout in which nodes can come or go, and applies it on request. The constructor
 * tries the strip of pages first, then the page by itself, and keeps the moves and what goes from
 * its last attempt. Move then uses these, so it belongs after a constructor that found a sound
 * layout. The caller's Find runs anew for each attempt and has to fill in its nodes each time.
 */
#include "corvan2/flow/tree/nodechange.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/state/knownstories.h"
#include "corvan2/flow/state/pagekinds.h"
#include "corvan2/flow/tree/moveobjects.h"
#include "corvan2/flow/tree/overlays.h"
#include "corvan2/flow/tree/stripmoves.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkpage.h"

VNKNodeChange::VNKNodeChange(DKPage* page, Point at, const DKVisual* text, bool tight, const Find& find)
    : page_(page), at_(at), text_(text) {
  // findOnPages runs with growing or other numbers of pages as vnkStripFind asks, and each run
  // replaces the strip.
  flows_ = vnkDocHasStrip(page->doc) && !vnkPageIsSlide(*vnkPageRead(page)) &&
           vnkStripFind([&](int pages) { return findOnPages(find, pages); });
  sound_ = flows_ || findOnPage(find, tight);
}

VNKStripFound VNKNodeChange::findOnPages(const Find& find, int pages) {
  constexpr double kSame = 0.5;  // points
  strip_ = std::make_unique<VNKPageStrip>(page_, pages, text_);
  if (!strip_->Learn()) return VNKStripFound::Nothing;
  const VNKPageTree& tree = strip_->pages().GetEdited();
  moves_.emplace(tree, strip_->pages().FootOf(strip_->pages().edited));
  Nodes nodes{*moves_, {}, {}};
  if (!find(tree, nodes) || !moves_->IsSound(nodes.gone)) return VNKStripFound::Nothing;
  gone_ = std::move(nodes.gone);
  strip_->Cut(*moves_, gone_, nodes.line ? std::vector{*nodes.line} : std::vector<VNKStripLine>());
  if (strip_->LeavesCover()) return VNKStripFound::Nothing;
  // Open asks for another try, while Nothing rules this one out.
  if (strip_->IsOpen()) return VNKStripFound::Open;
  if (nodes.line) {  // it has to stay on its page
    const auto line =
        std::ranges::find_if(strip_->items(), [](const VNKStripItem& item) { return item.line.has_value(); });
    const auto place = static_cast<std::size_t>(line - strip_->items().begin());
    // The new text may shift by half a point at most: a base of 300.4 for 300 will do, 301 won't.
    if (strip_->things()[place].page != strip_->pages().edited ||
        std::fabs(strip_->GetBase(place) - nodes.line->base) > kSame)
      return VNKStripFound::Nothing;
  }
  return vnkStripCanMove(*strip_, gone_) ? VNKStripFound::Places : VNKStripFound::Nothing;
}

bool VNKNodeChange::findOnPage(const Find& find, bool tight) {
  // A strip left over from the tries above has the page's tree already, which will do unless it
  // lacks the text.
  if (strip_ && (!text_ || strip_->pages().GetEdited().Find(text_))) {
    const bool sound = findOnTree(find, tight);
    if (text_ || found_) return sound;
  }
  if (!strip_) {
    alone_ = std::make_unique<VNKLonePage>(vnkPageReadAlone(page_));
    if (findOnTree(find, tight)) return true;
    // With nothing fixed on the page, there is no menu or foot that another reading could set
    // free.
    if (alone_->tree.fixed.empty()) return false;
  }
  // Menus that all pages have change on their own, and the foot of an only page makes room when nothing else does.
  strip_ = nullptr;
  std::optional<VNKPageTree> overlay = vnkPageReadOverlay(page_, at_);
  alone_ =
      std::make_unique<VNKLonePage>(VNKLonePage{overlay ? std::move(*overlay) : vnkPageMakeTree(page_), -HUGE_VAL});
  return findOnTree(find, tight);
}

bool VNKNodeChange::findOnTree(const Find& find, bool tight) {
  const VNKPageTree& tree = strip_ ? strip_->pages().GetEdited() : alone_->tree;
  const double feet = !tight ? HUGE_VAL : strip_ ? strip_->pages().feetTop : alone_->feetTop;
  // What follows would have to come back, as it does on no turned page.
  const auto goesOn = [&](const DKVisual* each) {
    return page_->rotation == 0 && strip_->pages().GoesOn(*tree.Find(each));
  };
  // The second round, only for tight changes, starts from new moves and squeezes them.
  for (const bool squeeze : {false, true}) {
    moves_.emplace(tree);
    if (squeeze) moves_->Squeeze();
    Nodes nodes{*moves_, {}, {}};
    if (!find(tree, nodes)) return false;
    gone_ = std::move(nodes.gone);
    // The strip is tested first, for goesOn needs it.
    if (strip_ && std::ranges::any_of(gone_, goesOn)) return false;
    const bool sound = moves_->IsSound(gone_), fits = moves_->Fits(feet);
    // Set before the result is known, so that IsFound can tell a lack of room from nothing to
    // change.
    found_ = true;
    if (sound && fits) return true;
    if (!tight) return false;
  }
  return false;
}

void VNKNodeChange::Move() const {
  if (!flows_) return vnkFramesFollow(vnkPageMoveNodes(page_, *moves_, {}, [](const Rect&, bool) {}), {});
  const VNKStripMoved moved = vnkStripMove(*strip_, gone_, [](DKPage*, const Rect&, bool) {});
  // Heads are copied once the strip has moved, as this needs to know what went where.
  vnkStripCopyHeads(*strip_, moved);
  vnkFramesFollow(moved.moved, {});
}
