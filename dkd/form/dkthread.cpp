#include "dkd/form/dkthread.h"

#include <unordered_set>
#include <vector>

#include "dkd/object/dknames.h"

namespace {

const DKName kThreads = dkNameCreate("Threads"), kT = dkNameCreate("T");

// In damaged files the ring may be broken, or lead into itself without coming back to the first bead.
std::vector<DKDict*> beadsOf(const DKDict* thread) {
  std::vector<DKDict*> beads;
  std::unordered_set<const DKDict*> seen;
  DKDict* each = dkDictGetDict(thread, DKN.F);
  for (; each && each->ref && seen.insert(each).second; each = dkDictGetDict(each, DKN.N)) beads.push_back(each);
  return beads;
}

void closeRing(DKDict* thread, const std::vector<DKDict*>& beads) {
  for (std::size_t i = 0; i < beads.size(); ++i) {
    DKDict *bead = beads[i], *next = beads[(i + 1) % beads.size()];
    dkDictPut(bead, DKN.N, DKObj::Ref(next->ref));
    dkDictPut(next, DKN.V, DKObj::Ref(bead->ref));
  }
  dkDictPut(thread, DKN.F, DKObj::Ref(beads.front()->ref));
  if (thread->ref) dkDictPut(beads.front(), kT, DKObj::Ref(thread->ref));  // only the first one has to name it
}

void removeThread(DKDoc* doc, const DKDict* thread) {
  DKArray* threads = dkDictGetArray(doc->catalog, kThreads);
  for (std::uint32_t i = dkArrayGetCount(threads); i-- > 0;) {
    if (dkArrayGet(threads, i).asDict() == thread) dkArrayDelete(threads, i);
  }
}

}  // namespace

void dkThreadDeleteBeadsOnPages(DKDoc* doc, DKDict* thread, int firstPage, int lastPage) {
  std::unordered_set<const DKDict*> pages, there;
  for (int i = firstPage; i <= lastPage; ++i) {
    const DKDict* page = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(i)].ref).asDict();
    pages.insert(page);
    const DKArray* listed = dkDictGetArray(page, DKN.B);
    for (std::uint32_t j = 0; j < dkArrayGetCount(listed); ++j) there.insert(dkArrayGet(listed, j).asDict());
  }
  const std::vector<DKDict*> beads = beadsOf(thread);
  std::vector<DKDict*> kept;
  for (DKDict* bead : beads) {
    const DKDict* page = dkDictGetDict(bead, DKN.P);
    if (page ? !pages.contains(page) : !there.contains(bead)) kept.push_back(bead);
  }
  if (kept.size() == beads.size()) return;
  kept.empty() ? removeThread(doc, thread) : closeRing(thread, kept);
}

void dkDocDeleteBeadsOnPages(DKDoc* doc, int firstPage, int lastPage) {
  const DKArray* threads = dkDictGetArray(doc->catalog, kThreads);
  for (std::uint32_t i = dkArrayGetCount(threads); i-- > 0;) {
    if (DKDict* thread = dkArrayGet(threads, i).asDict()) dkThreadDeleteBeadsOnPages(doc, thread, firstPage, lastPage);
  }
}
