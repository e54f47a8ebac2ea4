#include "dkd/form/dkbookmark.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/document/dkcopy.h"
#include "dkd/file/dkxref.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr int kDeepest = 64;
constexpr std::size_t kMost = 1'000'000;
const DKName kLast = dkNameCreate("Last");

DKDict* outlinesOf(const DKDoc* doc) {
  return dkDictGetDict(doc->catalog, DKN.Outlines);
}

// Items point to each other by reference; a direct one, which only broken files have, gets an object of its own.
DKObj linkTo(DKDoc* doc, DKDict* item) {
  return DKObj::Ref(item->ref ? item->ref : dkDocAddObj(doc, DKObj(item)));
}

void setLink(DKDoc* doc, DKDict* dict, DKName key, DKDict* item) {
  if (item)
    dkDictPut(dict, key, linkTo(doc, item));
  else
    dkDictRemove(dict, key);
}

using Seen = std::unordered_set<const DKDict*>;

void readLevel(DKDict* first, int level, Seen& seen, std::vector<DKBookmark>& list) {
  for (DKDict* item = first; item && seen.size() < kMost; item = dkDictGetDict(item, DKN.Next)) {
    if (!seen.insert(item).second) return;
    list.push_back(
        {item, level, dkString2ichar(dkDictGet(item, DKN.Title).asString()), dkDictGetInt(item, DKN.Count) > 0});
    if (level < kDeepest) readLevel(dkDictGetDict(item, DKN.First), level + 1, seen, list);
  }
}

// Counts what is shown below a dictionary while it is open, and writes that with the sign of its state. Where a file
// says nothing of it, it is closed.
std::int64_t recount(DKDict* parent, int depth, Seen& seen) {
  std::int64_t shown = 0;
  DKDict* last = nullptr;
  for (DKDict* item = dkDictGetDict(parent, DKN.First); item && seen.insert(item).second;
       item = dkDictGetDict(item, DKN.Next)) {
    const bool closed = dkDictGetInt(item, DKN.Count) <= 0;
    const std::int64_t below = depth < kDeepest ? recount(item, depth + 1, seen) : 0;
    if (below)
      dkDictPut(item, DKN.Count, DKObj(closed ? -below : below));
    else
      dkDictRemove(item, DKN.Count);
    shown += 1 + (closed ? 0 : below);
    last = item;
  }
  if (last) dkDictPut(parent, kLast, DKObj::Ref(last->ref));
  return shown;
}

// After each edit: the counts, and no outline where there are no bookmarks.
void finish(DKDoc* doc) {
  DKDict* outlines = outlinesOf(doc);
  if (!dkDictGetDict(outlines, DKN.First)) {
    dkDictRemove(doc->catalog, DKN.Outlines);
  } else {
    Seen seen;
    dkDictPut(outlines, DKN.Count, DKObj(recount(outlines, 0, seen)));
  }
  dkDocSetModified(doc);
}

void unlink(DKDoc* doc, DKDict* item) {
  DKDict* parent = dkDictGetDict(item, DKN.Parent);
  DKDict *previous = dkDictGetDict(item, DKN.Prev), *next = dkDictGetDict(item, DKN.Next);
  if (!parent) parent = outlinesOf(doc);
  if (previous)
    setLink(doc, previous, DKN.Next, next);
  else
    setLink(doc, parent, DKN.First, next);
  if (next)
    setLink(doc, next, DKN.Prev, previous);
  else
    setLink(doc, parent, kLast, previous);
}

void linkBehind(DKDoc* doc, DKDict* item, DKDict* parent, DKDict* previous) {
  // Without a known last one, as in broken outlines, the item comes first and hides none of the others.
  DKDict* next = dkDictGetDict(previous ? previous : parent, previous ? DKN.Next : DKN.First);
  if (!previous && !next) dkDictPut(parent, DKN.Count, DKObj(1));  // it is open, and shows what it has got
  setLink(doc, item, DKN.Parent, parent);
  setLink(doc, item, DKN.Prev, previous);
  setLink(doc, item, DKN.Next, next);
  setLink(doc, previous ? previous : parent, previous ? DKN.Next : DKN.First, item);
  setLink(doc, next ? next : parent, next ? DKN.Prev : kLast, item);
}

// Broken outlines may not name their last item.
DKDict* lastItem(const DKDict* outlines) {
  DKDict* last = dkDictGetDict(outlines, kLast);
  if (last) return last;
  Seen seen;
  for (DKDict* each = dkDictGetDict(outlines, DKN.First); each && seen.insert(each).second;
       each = dkDictGetDict(each, DKN.Next))
    last = each;
  return last;
}

DKDict* makeOutlines(DKDoc* doc) {
  if (DKDict* outlines = outlinesOf(doc)) return outlines;
  DKDict* outlines = dkDictCreate(doc, doc->pool);
  dkDictPut(outlines, DKN.Type, DKObj(DKN.Outlines));
  setLink(doc, doc->catalog, DKN.Outlines, outlines);
  return outlines;
}

// Copies bookmarks level by level. One whose page was not taken over stays only for those below it.
class BookmarkCopy {
 public:
  BookmarkCopy(DKDoc* target, DKDoc* source, const std::vector<DKPage*>& pages) : target_(target), source_(source) {
    for (const DKPage* page : pages) pages_.insert(dkRefNumber(page->ref));
  }

  /// Hangs the copies below `parent`. False when there are none.
  bool Level(const DKDict* first, DKDict* parent, int depth = 0) {
    DKDict* last = nullptr;
    for (const DKDict* item = first; item && depth < kDeepest && seen_.size() < kMost;
         item = dkDictGetDict(item, DKN.Next)) {
      if (!seen_.insert(item).second) break;
      DKDict* copy = dkDictCreate(target_, target_->pool);
      const DKRef ref = dkDocAddObj(target_, DKObj(copy));
      const bool hasKids = Level(dkDictGetDict(item, DKN.First), copy, depth + 1);
      if (!hasKids && !LeadsSomewhere(item)) {
        dkXRefDeleteObj(target_, ref);
        continue;
      }
      for (const DKName key : {DKN.Title, DKN.Dest, DKN.A, DKN.C, DKN.F}) Copy(item, key, copy);
      if (hasKids) dkDictPut(copy, DKN.Count, DKObj(-1));  // closed
      linkBehind(target_, copy, parent, last);
      last = copy;
    }
    return last;
  }

 private:
  bool LeadsSomewhere(const DKDict* item) {
    const DKDict* action = dkDictGetDict(item, DKN.A);
    // A title by itself stays; one above others goes with them.
    if (!action && !dkDictFind(item, DKN.Dest)) return !dkDictGetDict(item, DKN.First);
    if (action && !dkDictGet(action, DKN.S).isName(kGoTo)) return true;  // an address, a script
    const DKArray* dest = dkDocFindDest(source_, action ? dkDictGet(action, DKN.D) : dkDictGet(item, DKN.Dest));
    if (!dest) return true;  // its name leads nowhere in the source either
    return dkArrayGetCount(dest) && dest->items[0].type == DKType::Ref && pages_.count(dkRefNumber(dest->items[0].ref));
  }

  void Copy(const DKDict* item, DKName key, DKDict* copy) {
    const DKObj* value = dkDictFind(item, key);
    if (!value) return;
    // The names of destinations stay behind.
    const DKObj own = key == DKN.Dest ? DKObj(dkDocFindDest(source_, *value)) : *value;
    const DKObj made = dkObjCopyToDoc(target_, source_, own);
    if (!made.isNull()) dkDictPut(copy, key, made);
  }

  inline static const DKName kGoTo = dkNameCreate("GoTo");
  DKDoc *target_, *source_;
  std::unordered_set<std::uint32_t> pages_;
  Seen seen_;
};

}  // namespace

std::vector<DKBookmark> dkDocGetBookmarks(DKDoc* doc) {
  std::vector<DKBookmark> list;
  Seen seen;
  readLevel(dkDictGetDict(outlinesOf(doc), DKN.First), 0, seen, list);
  return list;
}

DKLink dkBookmarkGetLink(DKDoc* doc, const DKDict* item) {
  return dkDictReadLink(doc, item);
}

// A new one that nothing leads to yet; nullptr when the document has no such place.
static DKDict* createItem(DKDoc* doc, istrview title, const DKDest& dest) {
  DKArray* place = dkDestToArray(doc, dest);
  if (!place) return nullptr;
  DKDict* item = dkDictCreate(doc, doc->pool);
  dkDocAddObj(doc, DKObj(item));
  dkDictPut(item, DKN.Title, DKObj(dkStringCreateText(doc->pool, title)));
  dkDictPut(item, DKN.Dest, DKObj(place));
  return item;
}

DKDict* dkBookmarkAdd(DKDoc* doc, DKDict* after, istrview title, const DKDest& dest) {
  DKDict* item = createItem(doc, title, dest);
  if (!item) return nullptr;
  DKDict* outlines = makeOutlines(doc);
  DKDict* parent = after ? dkDictGetDict(after, DKN.Parent) : nullptr;
  linkBehind(doc, item, parent ? parent : outlines, after ? after : dkDictGetDict(outlines, kLast));
  finish(doc);
  return item;
}

void dkDocAddBookmarks(DKDoc* doc, const std::vector<DKNewBookmark>& bookmarks) {
  if (bookmarks.empty()) return;
  std::vector<DKDict*> above{makeOutlines(doc)};  // the last one of each level, and what holds the top one
  for (const DKNewBookmark& each : bookmarks) {
    DKDict* item = createItem(doc, each.title, each.dest);
    if (!item) {
      vnkErrorClear();
      continue;
    }
    const auto level = static_cast<std::size_t>(std::clamp(each.level, 0, kDeepest - 1));
    above.resize(std::min(level + 1, above.size()));
    linkBehind(doc, item, above.back(), above.size() == 1 ? lastItem(above[0]) : dkDictGetDict(above.back(), kLast));
    above.push_back(item);
  }
  finish(doc);
}

void dkBookmarkSetTitle(DKDoc* doc, DKDict* item, istrview title) {
  dkDictPut(item, DKN.Title, DKObj(dkStringCreateText(doc->pool, title)));
  dkDocSetModified(doc);
}

void dkBookmarkDelete(DKDoc* doc, DKDict* item) {
  unlink(doc, item);
  finish(doc);
}

int dkBookmarkMove(DKDoc* doc, DKDict* item, DKDict* target, DKBookmarkPlace place) {
  Seen above;
  for (DKDict* each = target; each && above.insert(each).second; each = dkDictGetDict(each, DKN.Parent)) {
    if (each == item) return vnkErrorSet(VNK_INVALID_ARGUMENT, "A bookmark cannot go below itself");
  }
  unlink(doc, item);
  const bool below = place == DKBookmarkPlace::Below;
  DKDict* parent = below ? target : dkDictGetDict(target, DKN.Parent);
  DKDict* previous = below                              ? dkDictGetDict(target, kLast)
                     : place == DKBookmarkPlace::Behind ? target
                                                        : dkDictGetDict(target, DKN.Prev);
  linkBehind(doc, item, parent ? parent : makeOutlines(doc), previous);
  finish(doc);
  return 0;
}

void dkDocCopyBookmarks(DKDoc* doc, DKDoc* source, const std::vector<DKPage*>& pages, istrview title) {
  const DKDict* first = dkDictGetDict(outlinesOf(source), DKN.First);
  if (!first) return;
  DKDict* heading = dkDictCreate(doc, doc->pool);
  const DKRef ref = dkDocAddObj(doc, DKObj(heading));
  if (!BookmarkCopy(doc, source, pages).Level(first, heading)) return dkXRefDeleteObj(doc, ref);
  dkDictPut(heading, DKN.Title, DKObj(dkStringCreateText(doc->pool, title)));
  DKArray* place = dkArrayCreate(doc, doc->pool, 2);
  dkArrayAppend(place, dkObjCopyToDoc(doc, source, DKObj::Ref(pages.front()->ref)));
  dkArrayAppend(place, DKObj(DKN.Fit));
  dkDictPut(heading, DKN.Dest, DKObj(place));
  dkDictPut(heading, DKN.Count, DKObj(-1));
  DKDict* outlines = makeOutlines(doc);
  linkBehind(doc, heading, outlines, lastItem(outlines));
  finish(doc);
}
