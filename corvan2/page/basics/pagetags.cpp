#include "corvan2/page/basics/pagetags.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

VNKPageTags vnkPageReadTags(DKPage* page) {
  VNKPageTags tags;
  if (!dkDictGetDict(page->doc->catalog, DKN.StructTreeRoot)) return tags;
  const DKObj number = dkDictGet(page->dict, dkNameCreate("StructParents"));
  if (number.type != DKType::Int || number.integer < 0 || number.integer > INT32_MAX) return tags;
  const DKGroup* root = dkPageGetContent(page)->root;
  std::vector<const DKDict*> open, elements;  // nullptr for marks that are no part of the structure
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Mark) {
      const auto* mark = static_cast<const DKMark*>(each);
      if (mark->type == DKMark::End && !open.empty()) {
        if (open.back()) elements.pop_back();
        open.pop_back();
      }
      if (mark->type != DKMark::Begin && mark->type != DKMark::BeginWithProperties) continue;
      const DKObj id = dkDictGet(dkDocResolve(page->doc, mark->properties).asDict(), DKN.MCID);
      const int own = dkTagLeafGetMCID(id);
      open.push_back(own < 0 ? nullptr : dkDocFindTagElem(page->doc, static_cast<int>(number.integer), own));
      if (open.back()) elements.push_back(open.back());
    } else if ((each->kind == DKVisualKind::Text || each->kind == DKVisualKind::Image) && !elements.empty()) {
      tags[each] = elements;
    }
  }
  return tags;
}

static constexpr int kDeepest = 100;

static bool isBlock(DKDoc* doc, const DKDict* element) {
  static const std::vector<DKName> kBlocks = [] {
    std::vector<DKName> names;
    for (const char* name : {"P", "H1", "H2", "H3", "H4", "H5", "H6", "LI", "TD", "TH", "BlockQuote", "Caption"})
      names.push_back(dkNameCreate(name));
    return names;
  }();
  return std::ranges::any_of(kBlocks, [&](DKName name) { return dkTagIs(doc, element, name); });
}

const DKDict* vnkTagFindBlock(DKDoc* doc, const DKDict* element) {
  for (int i = 0; element && i < kDeepest; ++i, element = dkDictGetDict(element, DKN.P))
    if (isBlock(doc, element)) return element;
  return nullptr;
}

bool vnkTagsAreBeside(DKDoc* doc, const DKDict* text, const DKDict* next) {
  static const DKName kItem = dkNameCreate("LI");
  const DKDict *own = vnkTagFindBlock(doc, text), *other = vnkTagFindBlock(doc, next);
  const auto isItem = [&](const DKDict* block) { return block && dkTagIs(doc, block, kItem); };
  return own != other && !isItem(own) && !isItem(other);
}
