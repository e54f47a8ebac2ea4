/*
 * Takes the marked content of a range of pages out of the structure tree, from the leaves up. The
 * tree of numbers gives the elements that the pages and their annotations lead to, and these first
 * lose the kids that lie on the pages. Elements left without kids are then dropped from their
 * parents, round by round, until no further parent runs empty. Pages are told apart by the
 * addresses of their dictionaries.
 */
#include "dkd/document/dktagpages.h"

#include <unordered_set>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"

namespace {

// Structures can be flat, with all paragraphs of a book in one element, so each list of children is gone through once.
template <class Goes>
bool dropKids(DKDict* element, const Goes& goes) {
  const DKObj kids = dkDictGet(element, DKN.K);
  if (kids.type != DKType::Array) {
    if (!goes(kids)) return false;
    dkDictRemove(element, DKN.K);
    return true;
  }
  // Entries that stay move to the front as they are stored. When the second of four kids goes, the
  // others keep their order and the count becomes 3.
  std::uint32_t kept = 0;
  for (std::uint32_t i = 0; i < kids.array->count; ++i)
    if (!goes(dkArrayGet(kids.array, i))) kids.array->items[kept++] = kids.array->items[i];
  kids.array->count = kept;
  return kept == 0;
}

class TagRemover {
 public:
  TagRemover(DKDoc* doc, DKDict* root, int first, int last)
      : root_(root), numbers_(dkDictGetDict(root, DKN.ParentTree)) {
    for (int i = first; i <= last; ++i)
      if (const DKDict* page = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(i)].ref).asDict())
        pages_.insert(page);
  }

  // The tree of numbers leads from a page, its forms and comments to their elements, so no others are looked at.
  void Run() {
    for (const DKDict* page : pages_) {
      addElementsOf(page, DKN.StructParents);
      const DKArray* annots = dkDictGetArray(page, DKN.Annots);
      for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i)
        addElementsOf(dkArrayGet(annots, i).asDict(), DKN.StructParent);
    }
    for (DKDict* element : elements_) {
      const bool empty = dropKids(element, [&](const DKObj& kid) { return isGone(kid, element); });
      // Kids without a Pg of their own are judged by the element's, so it may go only after them.
      if (pages_.contains(dkDictGetDict(element, DKN.Pg))) dkDictRemove(element, DKN.Pg);
      if (empty) remove(element);
    }
    // remove() fills parents_ again during a round, so each round goes through a set that was
    // moved out.
    while (!parents_.empty()) {
      for (DKDict* parent : std::exchange(parents_, {}))
        if (dropKids(parent, [this](const DKObj& kid) { return empty_.contains(kid.asDict()); })) remove(parent);
    }
  }

 private:
  void addElementsOf(const DKDict* owner, DKName key) {
    const DKObj number = dkDictGet(owner, key);
    if (!number.isNumber()) return;
    const DKObj found = dkNumTreeGet(numbers_, number.asInt());
    if (found.type == DKType::Dict) elements_.insert(found.dict);
    for (std::uint32_t i = 0; i < dkArrayGetCount(found.asArray()); ++i)
      if (DKDict* element = dkArrayGet(found.array, i).asDict()) elements_.insert(element);
    dkNumTreeRemove(numbers_, number.asInt());
  }

  bool isGone(const DKObj& kid, const DKDict* element) const {
    const bool leaf = dkTagLeafGetMCID(kid) >= 0 || dkDictGet(kid.asDict(), DKN.Type).isName(DKN.OBJR);
    // An element is kept here even if it ran empty, as the rounds in Run() drop it later.
    if (!leaf) return kid.isNull();
    const DKDict* own = dkDictGetDict(kid.asDict(), DKN.Pg);
    return pages_.contains(own ? own : dkDictGetDict(element, DKN.Pg));
  }

  // Its parent lets it go later, with all others.
  void remove(DKDict* element) {
    DKDict* parent = dkDictGetDict(element, DKN.P);
    // An element is inserted only once, so the rounds end even where parents form a circle.
    if (parent && element != root_ && empty_.insert(element).second) parents_.insert(parent);
  }

  DKDict *root_, *numbers_;
  std::unordered_set<const DKDict*> pages_, empty_;
  std::unordered_set<DKDict*> elements_, parents_;
};

}  // namespace

void dkDocDeleteTagsOnPages(DKDoc* doc, int first, int last) {
  if (DKDict* root = dkDictGetDict(doc->catalog, DKN.StructTreeRoot)) TagRemover(doc, root, first, last).Run();
}
