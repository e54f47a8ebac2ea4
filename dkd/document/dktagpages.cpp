#include "dkd/document/dktagpages.h"

#include <set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"

namespace {

constexpr int kDeepest = 1000;

class TagRemover {
 public:
  TagRemover(DKDoc* doc, DKDict* root, int first, int last)
      : root_(root), numbers_(dkDictGetDict(root, DKN.ParentTree)) {
    for (int i = first; i <= last; ++i) pages_.insert(dkDocGetPage(doc, i)->dict);
  }

  // The tree of numbers leads from a page, its forms and comments to their elements, so no others are looked at.
  void Run() {
    for (const DKDict* page : pages_) {
      removeOf(page, DKN.StructParents);
      const DKArray* annots = dkDictGetArray(page, DKN.Annots);
      for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i)
        removeOf(dkArrayGet(annots, i).asDict(), DKN.StructParent);
    }
  }

 private:
  void removeOf(const DKDict* owner, DKName key) {
    const DKObj number = dkDictGet(owner, key);
    if (!number.isNumber()) return;
    const DKObj found = dkNumTreeGet(numbers_, number.asInt());
    std::set<DKDict*> elements;
    if (found.type == DKType::Dict) elements.insert(found.dict);
    for (std::uint32_t i = 0; i < dkArrayGetCount(found.asArray()); ++i) {
      if (DKDict* element = dkArrayGet(found.array, i).asDict()) elements.insert(element);
    }
    for (DKDict* element : elements) clean(element, 0);
    dkNumTreeRemove(numbers_, number.asInt());
  }

  bool isGone(const DKObj& kid, const DKDict* element) const {
    const bool leaf = dkTagLeafGetMCID(kid) >= 0 || dkDictGet(kid.asDict(), DKN.Type).isName(DKN.OBJR);
    if (!leaf) return kid.isNull();
    const DKDict* own = dkDictGetDict(kid.asDict(), DKN.Pg);
    return pages_.contains(own ? own : dkDictGetDict(element, DKN.Pg));
  }

  void clean(DKDict* element, int depth) {
    const DKObj kids = dkDictGet(element, DKN.K);
    bool empty = kids.type != DKType::Array && isGone(kids, element);
    if (kids.type == DKType::Array) {
      for (std::uint32_t i = kids.array->count; i-- > 0;) {
        if (isGone(dkArrayGet(kids.array, i), element)) dkArrayDelete(kids.array, i);
      }
      empty = kids.array->count == 0;
    }
    if (pages_.contains(dkDictGetDict(element, DKN.Pg))) dkDictRemove(element, DKN.Pg);
    if (empty) remove(element, depth);
  }

  void remove(DKDict* element, int depth) {
    DKDict* parent = dkDictGetDict(element, DKN.P);
    if (!parent || element == root_ || depth > kDeepest) return;
    const DKObj siblings = dkDictGet(parent, DKN.K);
    dkDictRemove(element, DKN.K);
    if (siblings.type == DKType::Dict && siblings.dict == element) dkDictRemove(parent, DKN.K);
    for (std::uint32_t i = dkArrayGetCount(siblings.asArray()); i-- > 0;) {
      if (dkArrayGet(siblings.array, i).asDict() == element) dkArrayDelete(siblings.array, i);
    }
    if (parent != root_ && (siblings.type != DKType::Array || siblings.array->count == 0)) remove(parent, depth + 1);
  }

  DKDict *root_, *numbers_;
  std::set<const DKDict*> pages_;
};

}  // namespace

void dkDocDeleteTagsOnPages(DKDoc* doc, int first, int last) {
  if (DKDict* root = dkDictGetDict(doc->catalog, DKN.StructTreeRoot)) TagRemover(doc, root, first, last).Run();
}
