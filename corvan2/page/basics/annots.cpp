/*
 * Reads and writes link annotations, whose kind follows from the type of their action: a name in
 * kAreas makes an area, and other link annotations count as links. An alteration reads the present
 * setup first and then writes what differs, or the target or extent in any case when the action is
 * replaced. Questions about one page go through a cache that the document holds, of pages with
 * areas that reach beyond them. Altering and creating reset it, and the next question fills it
 * again.
 */
#include "corvan2/page/basics/annots.h"

#include <algorithm>
#include <set>

#include "dkd/form/dkannotborder.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kIgnoreBorders = 1;  // a bit of an action's flags

constexpr struct {
  VNKAnnotKind kind;
  const char* name;
} kAreas[] = {{VNKAnnotKind::Image, "Velno Image Box"}, {VNKAnnotKind::Table, "Velno Table Box"},
              {VNKAnnotKind::Crop, "Velno Crop Box"},   {VNKAnnotKind::Area, "Velno Area Box"},
              {VNKAnnotKind::Zone, "Velno Zone Box"},   {VNKAnnotKind::Order, "Velno Order Box"}};

const char* actionFor(const VNKAnnotSetup& setup) {
  if (const char* area = vnkAnnotKindName(setup.kind)) return area;
  return setup.link.kind == DKLink::URI ? "URI" : setup.link.kind == DKLink::File ? "Launch" : "GoTo";
}

// Numbers are compared exactly, and left and top count even where hasLeft or hasTop is false; at
// worst the same destination is written again.
bool sameDest(const DKDest& a, const DKDest& b) {
  return a.page == b.page && a.fit == b.fit && rectEqual(a.view, b.view) && a.hasLeft == b.hasLeft &&
         a.hasTop == b.hasTop && a.left == b.left && a.top == b.top && a.zoom == b.zoom;
}

// The caller has put the action in place already. With isNew the target is written even if it
// equals the old one, for the new action doesn't hold it yet.
int alterLink(DKDict* annot, const VNKAnnotSetup& setup, const VNKAnnotSetup& now, bool isNew) {
  const DKLink& link = setup.link;
  if (link.kind == DKLink::Place)
    return isNew || !sameDest(link.dest, now.link.dest) ? dkAnnotSetDest(annot, link.dest) : 0;
  if (link.kind == DKLink::URI) return isNew || link.target != now.link.target ? dkAnnotSetURL(annot, link.target) : 0;
  if (isNew || link.target != now.link.target) {
    if (const int error = dkAnnotSetActionFile(annot, link.target)) return error;
  }
  if (setup.newWindow != now.newWindow) dkAnnotSetNewWindow(dkDictGetDict(annot, DKN.A), setup.newWindow);
  return 0;
}

int alterArea(DKDict* annot, const VNKAnnotSetup& setup, const VNKAnnotSetup& now, bool isNew) {
  int flags = 0;
  if (const int error = dkLinkGetActionFlags(annot, flags)) return error;
  if (setup.ignoresBorders != now.ignoresBorders || isNew) {
    // Other bits stay as they were read: flags of 6 become 7 when borders are ignored, and 6 again
    // when they are not.
    flags = setup.ignoresBorders ? flags | kIgnoreBorders : flags & ~kIgnoreBorders;
    if (const int error = dkLinkSetActionFlags(annot, flags)) return error;
  }
  if (setup.pages != now.pages || isNew) {
    if (const int error = dkLinkSetActionEnd(annot, setup.pages)) return error;
  }
  if (setup.label != now.label) dkAnnotSetIID(annot, setup.label);
  return 0;
}

// Pages on which areas begin that hold for more of them; some of these may be gone.
struct LongAreas {
  int pages = -1;  ///< that the document had; new when that or an area changes
  std::set<int> begins;
};

}  // namespace

const char* vnkAnnotKindName(VNKAnnotKind kind) {
  // Link is not in the table, so the search ends at its end and gives nullptr, by which actionFor
  // tells links from areas.
  const auto* area = std::ranges::find(kAreas, kind, [](const auto& each) { return each.kind; });
  return area == std::end(kAreas) ? nullptr : area->name;
}

std::optional<VNKAnnotKind> vnkAnnotGetKind(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) != DKN.Link) return {};
  const DKName action = dkDictGetName(dkDictGetDict(annot, DKN.A), DKN.S);
  const auto* area =
      std::ranges::find_if(kAreas, [&](const auto& each) { return action && action->view() == each.name; });
  return area == std::end(kAreas) ? VNKAnnotKind::Link : area->kind;
}

VNKAnnotSetup vnkAnnotGetSetup(const DKDict* annot) {
  VNKAnnotSetup setup;
  const DKDict* action = dkDictGetDict(annot, DKN.A);
  setup.kind = vnkAnnotGetKind(annot).value_or(VNKAnnotKind::Link);
  setup.visible = dkAnnotGetBorder(annot).width > 0;
  setup.link = dkDictReadLink(annot->doc, annot);
  setup.newWindow = dkAnnotGetNewWindow(action);
  // Clamped while still 64 bits wide, so the cast can't overflow: a missing, zero or negative End
  // gives 1, and one that is too large gives kToEnd.
  setup.pages = static_cast<int>(
      std::clamp<std::int64_t>(dkDictGetInt(action, dkNameCreate("End"), 1), 1, VNKAnnotSetup::kToEnd));
  setup.label = dkAnnotGetIID(annot);
  setup.ignoresBorders = dkDictGetInt(action, DKN.Flags) & kIgnoreBorders;
  return setup;
}

bool vnkAnnotIsActive(const DKDict* annot) {
  constexpr VNKAnnotKind kActive[] = {VNKAnnotKind::Link, VNKAnnotKind::Crop, VNKAnnotKind::Image, VNKAnnotKind::Table};
  const std::optional<VNKAnnotKind> kind = vnkAnnotGetKind(annot);
  return kind && std::ranges::find(kActive, *kind) != std::end(kActive) && dkAnnotIsLinkLike(annot) &&
         dkAnnotGetActionType(annot)->view() != "GoToR";
}

int vnkAnnotAlter(DKDict* annot, const VNKAnnotSetup& setup) {
  // Must be read before the action is replaced below, or there would be nothing left to compare
  // with.
  const VNKAnnotSetup now = vnkAnnotGetSetup(annot);
  dkDocCache<LongAreas>(annot->doc).pages = -1;
  const DKDict* action = dkDictGetDict(annot, DKN.A);
  // A link may have a destination and no action, which counts as GoTo. If it is to lead to the
  // same place, it gets no action; if to another, moved is true and it gets one before alterLink
  // writes the destination.
  const DKName type = action ? dkDictGetName(action, DKN.S) : dkNameCreate("GoTo");
  const bool isNew = !type || type->view() != actionFor(setup);
  const bool moved = !action && setup.link.kind == DKLink::Place && !sameDest(setup.link.dest, now.link.dest);
  if (isNew || moved) dkAnnotAddAction(annot, actionFor(setup));
  if (setup.visible != now.visible) {
    dkDictRemove(annot, DKN.BS);  // readers would follow this one
    dkAnnotSetBorderWidth(annot, setup.visible ? 1 : 0);
  }
  const auto alter = setup.kind == VNKAnnotKind::Link ? alterLink : alterArea;
  return alter(annot, setup, now, isNew);
}

DKDict* vnkAnnotCreate(DKPage* page, const Rect& rect, const VNKAnnotSetup& setup) {
  DKDict* annot = dkDocCreateLinkAnnot(page->doc, rect);
  dkDocCache<LongAreas>(page->doc).pages = -1;
  dkAnnotAddAction(annot, actionFor(setup));
  dkAnnotSetBorderWidth(annot, setup.visible ? 1 : 0);
  const auto alter = setup.kind == VNKAnnotKind::Link ? alterLink : alterArea;
  // The page gets the annotation last, when its action is complete. If either step fails, the
  // object is deleted from the document again.
  if (!alter(annot, setup, {}, true) && !dkPageAddAnnot(page, annot)) return annot;
  dkXRefDeleteObj(page->doc, annot->ref);
  return nullptr;
}

// Pages are only opened for their annotations, since there can be thousands of them.
static void readAnnots(DKDoc* doc, int number, std::vector<VNKAnnot>& areas) {
  const DKDict* page = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(number)].ref).asDict();
  const DKArray* annots = dkDictGetArray(page, DKN.Annots);
  for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
    DKDict* annot = dkArrayGet(annots, i).asDict();
    Rect rect;
    const std::optional<VNKAnnotKind> kind = vnkAnnotGetKind(annot);
    // Annotations that aren't links have no kind and are passed over here together with plain
    // links.
    if (kind.value_or(VNKAnnotKind::Link) == VNKAnnotKind::Link || !dkAnnotGetRect(annot, rect)) continue;
    // Cut to the pages that are left: on page 7 of 10, counted from 0, kToEnd gives 3 and the last
    // page is 9. This also keeps the sum below from overflowing.
    const int count = std::min(vnkAnnotGetSetup(annot).pages, dkDocGetPageCount(doc) - number);
    areas.push_back({annot, number, number + count - 1, rect});
  }
}

std::vector<VNKAnnot> vnkDocReadAnnots(DKDoc* doc) {
  std::vector<VNKAnnot> areas;
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) readAnnots(doc, i, areas);
  return areas;
}

std::vector<VNKAnnot> vnkPageReadAnnots(DKDoc* doc, int page) {
  if (page < 0) return {};  // Undo has taken it out, and somebody still reads it
  LongAreas& known = dkDocCache<LongAreas>(doc);
  // A count of -1 never matches, so a reset cache is filled anew, as it is when pages were added
  // or removed.
  if (known.pages != dkDocGetPageCount(doc)) {
    known = {dkDocGetPageCount(doc), {}};
    for (const VNKAnnot& each : vnkDocReadAnnots(doc))
      if (each.last > each.first) known.begins.insert(each.first);
  }
  std::vector<VNKAnnot> areas;
  // The set is sorted, so this can stop at the page itself, whose areas are read below; going
  // further would list them twice. An area on page 2 that holds for 3 pages is kept for page 4 and
  // dropped for page 5.
  for (auto at = known.begins.begin(); at != known.begins.end() && *at < page; ++at) readAnnots(doc, *at, areas);
  std::erase_if(areas, [page](const VNKAnnot& each) { return each.last < page; });
  readAnnots(doc, page, areas);
  return areas;
}
