#include "corvan2/page/basics/pagetags.h"

#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"

std::unordered_map<const DKVisual*, std::vector<const DKDict*>> vnkPageReadTags(DKPage* page) {
  std::unordered_map<const DKVisual*, std::vector<const DKDict*>> tags;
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
