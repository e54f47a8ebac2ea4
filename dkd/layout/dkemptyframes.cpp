/*
 * Keeps account of text frames that hold no lines, in an array in the dictionary of their page, so
 * that a chain of frames does not lose its empty members. Entries come from two sides: from the
 * marks in a page's content that the page counts as empty, and from a laid out story, which
 * replaces its own entries. Reading goes the other way: from the last frame of a story it follows
 * the numbers of the next ones, over pages if need be, and adds each as a galley. Numbers tie all
 * this together, and 0 means that there is no next frame.
 */
#include "dkd/layout/dkemptyframes.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "dkd/document/dkframenumbers.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkscan.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

namespace {

// Bounds both the entries taken from one page's content and the steps along one chain.
constexpr int kMostFrames = 200;
constexpr double kLargest = 14400;  // units that a frame may measure

const DKName kEmptyFrames = dkNameCreate("EmptyFrames"), kQuad = dkNameCreate("Quad"), kStory = dkNameCreate("Story"),
             kNextID = dkNameCreate("NextID"), kNextPage = dkNameCreate("NextPg"), kNumbers = dkNameCreate("GIDArray"),
             kGalley = dkNameCreate("Galley");

const DKDict* findFrame(const DKPage* page, std::int64_t id) {
  const DKArray* frames = page ? dkDictGetArray(page->dict, kEmptyFrames) : nullptr;
  // The number 0 never matches, so an entry without a number cannot be found by mistake.
  for (std::uint32_t i = 0; id && i < dkArrayGetCount(frames); ++i) {
    const DKDict* frame = dkArrayGet(frames, i).asDict();
    if (dkDictGetInt(frame, DKN.ID) == id) return frame;
  }
  return nullptr;
}

DKDict* makeFrame(const DKTLStory& story, std::size_t number) {
  const DKTLGalley& galley = story.galleys[number];
  DKDoc* doc = galley.page->doc;
  DKDict* dict = dkDictCreate(doc, doc->pool);
  DKArray* quad = dkArrayCreate(doc, doc->pool, 8);
  // The box is upright, but the file gets its corners in the space of the page; readBox undoes
  // this with the same turn. Rounding keeps three decimals: 72.12345 becomes 72.123.
  for (const Point& p : dkQuadTransform(quadFromRect(galley.box), galley.turn).p) {
    dkArrayAppend(quad, DKObj(std::round(p.x * 1000) / 1000));
    dkArrayAppend(quad, DKObj(std::round(p.y * 1000) / 1000));
  }
  dkDictPut(dict, DKN.ID, DKObj(galley.id));
  // The number of the first frame names the story, by which dkTLStoreEmptyFrames knows its entries
  // again.
  dkDictPut(dict, kStory, DKObj(story.galleys.front().id));
  dkDictPut(dict, kQuad, DKObj(quad));
  if (number + 1 == story.galleys.size()) return dict;
  const DKTLGalley& next = story.galleys[number + 1];
  dkDictPut(dict, kNextID, DKObj(next.id));
  // Written only when the page changes; dkTLReadEmptyFrames takes a missing one as the same page.
  if (next.page != galley.page) dkDictPut(dict, kNextPage, DKObj::Ref(next.page->ref));
  return dict;
}

// In the upright space of a frame that is turned like this one.
bool readBox(const DKDict* frame, const DKMatrix& turn, Rect& box) {
  double values[8];
  DKMatrix upright;
  if (dkArrayGetReals(dkDictGetArray(frame, kQuad), values, 8) != 8 || !calcInverseMatrix(upright, turn)) return false;
  Quad quad;
  for (int i = 0; i < 4; ++i) quad.p[i] = {values[2 * i], values[2 * i + 1]};
  box = rectFromQuad(dkQuadTransform(quad, upright));
  // Boxes without extent or beyond the limit are refused, so the caller ends the chain there.
  return box.width() > 0 && box.width() <= kLargest && box.height() > 0 && box.height() <= kLargest;
}

// Whether a page counts a frame among its own; `sign` is -1 for an empty one.
bool counts(const DKDict* page, std::int64_t id, int sign) {
  // The sign tells the two kinds apart: frame 12 is listed as 12 when it has text and as -12 when
  // it is empty.
  const DKArray* numbers = dkDictGetArray(page, kNumbers);
  return numbers && std::any_of(numbers->begin(), numbers->end(), [&](const DKObj& each) {
           return each.type == DKType::Int && each.integer == sign * id;
         });
}

// As its page lists it, from the dictionary that the content has.
DKDict* makeListed(DKPage* page, const DKDict* point, std::int64_t id, std::int64_t shift) {
  DKDoc* doc = page->doc;
  DKDict* frame = dkDictCreate(doc, doc->pool);
  DKArray* quad = dkArrayCreate(doc, doc->pool, 8);
  double values[8];
  // The numbers are copied into an array of the document, because the dictionary they come from is
  // read into a chain that lasts for one round only.
  if (dkArrayGetReals(dkDictGetArray(point, kQuad), values, 8) != 8) return nullptr;
  for (const double value : values) dkArrayAppend(quad, DKObj(value));
  dkDictPut(frame, DKN.ID, DKObj(id));
  dkDictPut(frame, kQuad, DKObj(quad));
  const std::int64_t next = dkDictGetInt(point, kNextID);
  // A next number that is missing or out of range makes this the last frame of its chain.
  if (next <= 0 || next > INT32_MAX) return frame;
  // Content and page may number differently by a fixed shift: with a shift of 100, a next frame 5
  // in the content is 105 for the pages.
  dkDictPut(frame, kNextID, DKObj(next + shift));
  // The content gives the next number but no page, so the other pages are searched for one that
  // counts it, filled or empty. The first wins. If none does, the entry names no page, which
  // stands for the same one.
  for (const DKPageSlot& slot : doc->pages) {
    const DKDict* other = dkDocGetObj(doc, slot.ref).asDict();
    if (slot.ref == page->ref || (!counts(other, next + shift, 1) && !counts(other, next + shift, -1))) continue;
    dkDictPut(frame, kNextPage, DKObj::Ref(slot.ref));
    break;
  }
  return frame;
}

}  // namespace

void dkPageListEmptyFrames(DKPage* page, const std::function<bool(std::int64_t)>& hasText) {
  constexpr std::string_view kPoint = "/VelnoObject";
  const DKArray* numbers = dkDictGetArray(page->dict, kNumbers);
  const auto isEmpty = [](const DKObj& each) { return each.type == DKType::Int && each.integer < 0; };
  std::string program;
  // The program is fetched last, so pages that count no empty frame cost no more than a look at
  // their numbers.
  if (!numbers || std::none_of(numbers->begin(), numbers->end(), isEmpty) || !dkPageGetProgram(page, program)) return;
  const std::int64_t shift = dkPageGetFrameShift(page->dict);
  int found = 0;
  for (std::size_t at = program.find(kPoint); at != std::string::npos && found < kMostFrames;
       at = program.find(kPoint, at + 1)) {
    VNKChain scratch;
    DKScanner scanner(std::string_view(program).substr(at + kPoint.size()));
    scanner.SetTarget(page->doc, scratch);
    DKObj point;
    // The searched words may also stand before something else or before a broken value; such
    // places are skipped and the search goes on behind them.
    if (!scanner.Value(point, false) || dkDictGetName(point.asDict(), DKN.Type) != kGalley) continue;
    const std::int64_t own = dkDictGetInt(point.asDict(), DKN.ID), id = own + shift;
    // `own` is the number in the content, `id` the one that the page uses; hasText is asked with
    // the former. The page must count the frame as empty, and findFrame keeps a second call from
    // listing it twice.
    if (own <= 0 || own > INT32_MAX || !counts(page->dict, id, -1) || hasText(own) || findFrame(page, id)) continue;
    if (DKDict* frame = makeListed(page, point.asDict(), id, shift)) {
      dkArrayAppend(dkDictMakeArray(page->dict, kEmptyFrames), DKObj(frame));
      dkDocReserveGID(page->doc, id);
      ++found;
    }
  }
}

bool dkPageHasEmptyFrame(const DKPage* page, std::int64_t id) {
  return findFrame(page, id) != nullptr;
}

// The story's old entries are dropped and written anew from its present layout, so a repeated call
// gives the same list. Entries of other stories stay, in their order.
void dkTLStoreEmptyFrames(const DKTLStory& story) {
  std::vector<bool> filled(story.galleys.size());
  for (const DKTLLine& line : story.lines) filled[line.galley] = true;
  std::set<std::int64_t> ids;
  for (const DKTLGalley& galley : story.galleys) ids.insert(galley.id);
  for (const DKTLPageSeen& seen : story.pages) {
    const DKArray* before = dkDictGetArray(seen.page->dict, kEmptyFrames);
    DKArray* now = dkArrayCreate(seen.page->doc, seen.page->doc->pool);
    bool changed = false;
    for (std::uint32_t i = 0; i < dkArrayGetCount(before); ++i) {
      const DKDict* frame = dkArrayGet(before, i).asDict();
      // Entries from makeListed name no story and are known by their own number alone. The story's
      // number is compared with all its frames, so an entry still matches when a different frame
      // has become the first.
      const bool own = ids.contains(dkDictGetInt(frame, DKN.ID)) || ids.contains(dkDictGetInt(frame, kStory));
      if (!own) dkArrayAppend(now, before->items[i]);
      changed |= own;
    }
    // The first frame is never listed, even when it is empty: reading begins at a galley that the
    // story already has.
    for (std::size_t i = 1; i < story.galleys.size(); ++i) {
      if (filled[i] || story.galleys[i].page != seen.page) continue;
      dkArrayAppend(now, DKObj(makeFrame(story, i)));
      changed = true;
    }
    // Pages without an entry to drop or to add keep their dictionary untouched.
    if (!changed) continue;
    now->count ? dkDictPut(seen.page->dict, kEmptyFrames, DKObj(now))
               : void(dkDictRemove(seen.page->dict, kEmptyFrames));
  }
}

// Needs at least one galley. Frames are appended one by one, and whatever ends the chain early
// leaves those already added in place.
void dkTLReadEmptyFrames(DKTLStory& story) {
  const DKTextFrame* last = story.galleys.back().stored;
  if (!last || !last->next) return;
  DKDoc* doc = story.galleys.back().page->doc;
  std::int64_t id = last->next;
  DKRef place = last->nextPage;
  for (int i = 0; id && i < kMostFrames; ++i) {
    // Without a page reference the frame is on the page of the galley added last, which moves
    // along with the chain.
    DKPage* page = place ? dkDocGetPage(doc, dkDocFindPage(doc, place)) : story.galleys.back().page;
    const DKDict* frame = findFrame(page, id);
    DKTLGalley galley;
    if (!frame || !readBox(frame, story.galleys.back().turn, galley.box)) return;
    // A chain that leads back to itself, such as 7, 8, 7, ends here, and no frame is added twice.
    if (std::ranges::any_of(story.galleys, [id](const DKTLGalley& each) { return each.id == id; })) return;
    galley.page = page;
    // The file holds only corners, so a frame takes the turn of the one before it, the same that
    // readBox used for its box.
    galley.turn = story.galleys.back().turn;
    galley.id = id;
    galley.lowest = galley.box.bottom;
    dkTLPutGalley(story, galley);
    id = dkDictGetInt(frame, kNextID);
    const DKObj* next = dkDictFind(frame, kNextPage);
    place = next && next->type == DKType::Ref ? next->ref : 0;
  }
}
