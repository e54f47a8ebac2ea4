/*
 * Keeps each article as a ring of dictionaries: N leads to the next bead, V to the one before, F
 * from the thread to its first bead, and B on a page lists the beads there. Inserting, extending
 * and deleting read the ring into a vector and end in closeRing, which writes links and page lists
 * to match it. Deleting goes through keepBeads, which drops the thread when no bead is left.
 * Thread numbers are places in the catalog's array, so they shift when a thread goes.
 */
#include "dkd/form/dkthread.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

const DKName kThreads = dkNameCreate("Threads"), kKeywords = dkNameCreate("Keywords");

// Damaged files name anything as an article or a part, and what is deleted must not be a page.
DKDict* asKind(DKDict* dict, const char* kind) {
  const DKName type = dkDictGetName(dict, DKN.Type);
  if (!dict || (type && type->view() != kind)) return nullptr;
  return dict->ref && dkDocFindPage(dict->doc, dict->ref) >= 0 ? nullptr : dict;
}

// Changes only what differs, so that a step for Undo and a small save hold no more than was touched.
void putRef(DKDict* dict, DKName key, DKRef ref) {
  const DKObj* now = dkDictFind(dict, key);
  if (now && now->type == DKType::Ref && now->ref == ref) return;
  dkDictPut(dict, key, DKObj::Ref(ref));
  dkDocSetModified(dict->doc);
}

// The page of each bead, -1 where there is none. One that names no page stands on that of the next one that does.
std::vector<int> pagesOf(const DKDoc* doc, const std::vector<DKDict*>& beads) {
  std::vector<int> pages(beads.size(), -1);
  int next = -1;
  // Goes round backwards twice, so that beads at the end can take their page from the front. With
  // three beads of which only the first names a page, say 4, the first round leaves -1 for the
  // other two and the second gives them 4. A P that finds no page sets `next` to -1 again, also
  // for beads before it that have no P.
  for (std::size_t i = beads.size() * 2; i-- > 0;) {
    const DKObj* page = dkDictFind(beads[i % beads.size()], DKN.P);
    if (page) next = page->type == DKType::Ref ? dkDocFindPage(doc, page->ref) : -1;
    pages[i % beads.size()] = next;
  }
  return pages;
}

// Many programs forget the lists, which readers need to find an article under the mouse.
void listOnPages(DKDoc* doc, const std::vector<DKDict*>& beads) {
  std::unordered_map<int, std::unordered_set<DKRef>> listed;
  const std::vector<int> pages = pagesOf(doc, beads);
  for (std::size_t i = 0; i < beads.size(); ++i) {
    if (pages[i] < 0) continue;
    DKDict* page = dkDocGetPage(doc, pages[i])->dict;
    const auto [known, isNew] = listed.try_emplace(pages[i]);
    const DKArray* list = dkDictGetArray(page, DKN.B);
    for (std::uint32_t j = 0; isNew && j < dkArrayGetCount(list); ++j) {
      if (list->items[j].type == DKType::Ref) known->second.insert(list->items[j].ref);
    }
    if (!known->second.insert(beads[i]->ref).second) continue;
    dkArrayAppend(dkDictMakeArray(page, DKN.B), DKObj::Ref(beads[i]->ref));
    dkDocSetModified(doc);
  }
}

void unlist(DKDict* page, const DKDict* bead) {
  DKArray* list = dkDictGetArray(page, DKN.B);
  // Backwards, as deleting moves later entries down; a bead that is listed twice loses both
  // entries.
  for (std::uint32_t i = dkArrayGetCount(list); i-- > 0;) {
    if (list->items[i].type == DKType::Ref && list->items[i].ref == bead->ref) dkArrayDelete(list, i);
  }
  if (list && !list->count) dkDictRemove(page, DKN.B);
}

// Links the beads in the order of the vector, which must not be empty. A single bead becomes its
// own neighbour, as (0 + 1) % 1 is 0.
void closeRing(DKDoc* doc, DKDict* thread, const std::vector<DKDict*>& beads) {
  for (std::size_t i = 0; i < beads.size(); ++i) {
    DKDict *bead = beads[i], *next = beads[(i + 1) % beads.size()];
    putRef(bead, DKN.N, next->ref);
    putRef(next, DKN.V, bead->ref);
  }
  putRef(thread, DKN.F, beads.front()->ref);
  if (thread->ref) putRef(beads.front(), DKN.T, thread->ref);  // only the first one has to name it
  listOnPages(doc, beads);
}

// The thread becomes an object of its own, since the array and the T of its beads refer to it. It
// has no F until closeRing sets it, so callers must go on to that.
DKDict* addThread(DKDoc* doc) {
  DKDict* thread = dkDictCreate(doc, doc->pool);
  const DKRef ref = dkDocAddObj(doc, DKObj(thread));
  dkThreadSetiInfo(thread, DKN.Title, u"Untitled");
  DKArray* threads = dkDictGetArray(doc->catalog, kThreads);
  if (!threads) {
    threads = dkArrayCreate(doc, doc->pool, 5);
    dkDictPut(doc->catalog, kThreads, DKObj::Ref(dkDocAddObj(doc, DKObj(threads))));
  }
  dkArrayAppend(threads, DKObj::Ref(ref));
  return thread;
}

// Compares what the entries lead to, not their references, so a thread that is listed twice loses
// both entries. One that stands directly in the array has no object to delete.
void removeThread(DKDoc* doc, const DKDict* thread) {
  DKArray* threads = dkDictGetArray(doc->catalog, kThreads);
  for (std::uint32_t i = dkArrayGetCount(threads); i-- > 0;) {
    if (dkArrayGet(threads, i).asDict() == thread) dkArrayDelete(threads, i);
  }
  if (thread->ref) dkXRefDeleteObj(doc, thread->ref);
}

// The neighbours are joined before the others go. Returns how many went.
int keepBeads(DKDoc* doc, DKDict* thread, const std::vector<DKDict*>& beads, const std::vector<bool>& goes) {
  std::vector<DKDict*> kept;
  for (std::size_t i = 0; i < beads.size(); ++i) {
    if (!goes[i]) kept.push_back(beads[i]);
  }
  if (kept.size() == beads.size()) return 0;
  // Must come before any bead is deleted: one without a page of its own takes that of a later
  // bead, which may go too.
  const std::vector<int> pages = pagesOf(doc, beads);
  kept.empty() ? removeThread(doc, thread) : closeRing(doc, thread, kept);
  for (std::size_t i = 0; i < beads.size(); ++i) {
    if (!goes[i]) continue;
    if (pages[i] >= 0) unlist(dkDocGetPage(doc, pages[i])->dict, beads[i]);
    dkXRefDeleteObj(doc, beads[i]->ref);
  }
  dkDocSetModified(doc);
  return static_cast<int>(beads.size() - kept.size());
}

}  // namespace

// ---- What a document has

int dkDocGetThreadCount(const DKDoc* doc) {
  return static_cast<int>(dkArrayGetCount(dkDictGetArray(doc->catalog, kThreads)));
}

DKDict* dkDocGetThread(const DKDoc* doc, int index) {
  if (index >= 0 && index < dkDocGetThreadCount(doc))
    return asKind(dkArrayGet(dkDictGetArray(doc->catalog, kThreads), static_cast<std::size_t>(index)).asDict(),
                  "Thread");
  vnkErrorSet(VNK_OUT_OF_RANGE, "Array index out of bounds");
  return nullptr;
}

std::vector<DKDict*> dkThreadGetBeads(const DKDict* thread) {
  std::vector<DKDict*> beads;
  std::unordered_set<const DKDict*> seen;
  const auto follow = [](const DKDict* from, DKName key) { return asKind(dkDictGetDict(from, key), "Bead"); };
  // Ends where the ring closes, at a bead seen before, or at what is no bead or has no reference.
  // If A leads to B, B to C and C back to B, the result is A, B, C, and the next closeRing makes C
  // lead to A.
  for (DKDict* each = follow(thread, DKN.F); each && each->ref && seen.insert(each).second; each = follow(each, DKN.N))
    beads.push_back(each);
  return beads;
}

std::vector<DKBeadPlace> dkDocGetBeads(DKDoc* doc) {
  std::vector<DKBeadPlace> places;
  std::unordered_set<const DKDict*> seen;  // a ring can lead into that of another thread
  for (int i = 0; i < dkDocGetThreadCount(doc); ++i) {
    DKDict* thread = dkDocGetThread(doc, i);
    if (!thread || !seen.insert(thread).second) continue;
    const std::vector<DKDict*> beads = dkThreadGetBeads(thread);
    const std::vector<int> pages = pagesOf(doc, beads);
    // The place keeps j, the number in the whole ring, so beads that are left out here still count
    // and the number fits dkThreadDeleteBeads. A bead that two threads share goes to the first.
    for (std::size_t j = 0; j < beads.size(); ++j) {
      Rect rect;
      if (pages[j] >= 0 && dkAnnotGetRect(beads[j], rect) && seen.insert(beads[j]).second)
        places.push_back({thread, beads[j], i, static_cast<int>(j), pages[j], rect});
    }
  }
  return places;
}

istr dkThreadGetiInfo(const DKDict* thread, DKName key) {
  return dkString2ichar(dkDictGet(dkDictGetDict(thread, DKN.I), key).asString());
}

void dkThreadSetiInfo(DKDict* thread, DKName key, istrview text) {
  dkDictSetText(dkDictMakeDict(thread, DKN.I), key, text);
}

// ---- Changes

static DKDict* createBead(const DKDict* thread, DKDoc* doc, DKRef page, const Rect& rect) {
  // closeRing links beads by `ref`, so this one has to be an object before it joins a ring. Its N
  // and V are left to closeRing.
  DKDict* bead = dkDictCreate(doc, doc->pool);
  dkDocAddObj(doc, DKObj(bead));
  dkDictPut(bead, DKN.P, DKObj::Ref(page));
  if (thread->ref) dkDictPut(bead, DKN.T, DKObj::Ref(thread->ref));
  dkDictPut(bead, DKN.R, DKObj(dkRectToArray(doc, rect)));
  return bead;
}

DKDict* dkThreadInsertBead(DKDict* thread, DKPage* page, const Rect& rect, const DKDict* after) {
  if (!thread) thread = addThread(page->doc);
  std::vector<DKDict*> beads = dkThreadGetBeads(thread);
  DKDict* bead = createBead(thread, page->doc, page->dict->ref, rect);
  // Without `after`, or with one from elsewhere, `place` is the end and the bead goes there. With
  // A, B, C and `after` A the order becomes A, new, B, C.
  const auto place = std::ranges::find(beads, after);
  beads.insert(place == beads.end() ? place : place + 1, bead);
  closeRing(page->doc, thread, beads);
  return bead;
}

int dkThreadExtendToPages(DKDoc* doc, DKDict* thread, const DKDict* bead, int lastPage) {
  std::vector<DKDict*> beads = dkThreadGetBeads(thread);
  const auto place = std::ranges::find(beads, bead);
  Rect rect;
  if (place == beads.end() || !dkAnnotGetRect(bead, rect))
    return vnkErrorSet(VNK_NOT_AVAILABLE, "Bead not part of thread");
  const int first = pagesOf(doc, beads)[static_cast<std::size_t>(place - beads.begin())];
  if (first < 0) return vnkErrorSet(VNK_MISSING_KEY, "No Page reference in article");
  std::vector<DKDict*> copies;
  // With the bead on page 2 of a document with six pages, counted from 0, a `lastPage` of 9 gives
  // copies on 3, 4 and 5.
  for (int page = first + 1; page <= std::min(lastPage, dkDocGetPageCount(doc) - 1); ++page)
    copies.push_back(createBead(thread, doc, dkDocGetPage(doc, page)->dict->ref, rect));
  beads.insert(place + 1, copies.begin(), copies.end());
  closeRing(doc, thread, beads);
  return 0;
}

int dkThreadDeleteBeads(DKDoc* doc, DKDict* thread, int first, int last) {
  const std::vector<DKDict*> beads = dkThreadGetBeads(thread);
  const int count = static_cast<int>(beads.size());
  // With 3 beads, 0 to 2 are allowed. A thread without beads takes only 0 to 0, which removes it
  // as a whole.
  if (first < 0 || last < first || (count ? last >= count : last > 0))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Only %d beads in thread", count);
  std::vector<bool> goes(beads.size());
  for (int i = first; i <= last && i < count; ++i) goes[static_cast<std::size_t>(i)] = true;
  if (!count) removeThread(doc, thread);  // a damaged one that leads nowhere
  keepBeads(doc, thread, beads, goes);
  return 0;
}

int dkThreadDeleteBeadsOnPages(DKDoc* doc, DKDict* thread, int firstPage, int lastPage) {
  const std::vector<DKDict*> beads = dkThreadGetBeads(thread);
  const std::vector<int> pages = pagesOf(doc, beads);
  std::vector<bool> goes(beads.size());
  std::transform(pages.begin(), pages.end(), goes.begin(),
                 [=](int page) { return page >= firstPage && page <= lastPage; });
  return keepBeads(doc, thread, beads, goes);
}

void dkDocDeleteBeadsOnPages(DKDoc* doc, int firstPage, int lastPage) {
  // From the last one down, since a thread that loses all its beads leaves the array and moves
  // only those that have been dealt with.
  for (int i = dkDocGetThreadCount(doc); i-- > 0;) {
    if (DKDict* thread = dkDocGetThread(doc, i)) dkThreadDeleteBeadsOnPages(doc, thread, firstPage, lastPage);
  }
}

// `copies` needs an entry for each of `pages`, and these must come from one document, as only that
// of the first is asked for beads.
void dkDocImportThreads(DKDoc* doc, const std::vector<DKPage*>& pages, const std::vector<DKRef>& copies) {
  if (pages.empty() || dkDocGetThreadCount(pages[0]->doc) == 0) return;
  std::unordered_map<int, DKRef> copyOf;
  for (std::size_t i = 0; i < pages.size(); ++i) copyOf.emplace(dkDocFindPage(pages[i]->doc, pages[i]->ref), copies[i]);
  std::map<int, std::vector<DKBeadPlace>> threads;
  for (const DKBeadPlace& bead : dkDocGetBeads(pages[0]->doc))
    if (copyOf.contains(bead.page)) threads[bead.threadIndex].push_back(bead);
  for (const auto& [index, places] : threads) {
    DKDict* thread = addThread(doc);
    for (const DKName key : {DKN.Title, DKN.Subject, DKN.Author, kKeywords})
      if (const istr text = dkThreadGetiInfo(places[0].thread, key); !text.empty()) dkThreadSetiInfo(thread, key, text);
    std::vector<DKDict*> beads;
    for (const DKBeadPlace& place : places) {
      const DKRef page = copyOf[place.page];
      beads.push_back(createBead(thread, doc, page, place.rect));
      // A copy without a place in `doc` has no page number, so listOnPages would pass it over; its
      // list is filled here. Where it has a place, listOnPages finds the bead listed and adds
      // nothing.
      dkArrayAppend(dkDictMakeArray(dkDocGetObj(doc, page).asDict(), DKN.B), DKObj::Ref(beads.back()->ref));
    }
    closeRing(doc, thread, beads);
  }
}
