#include "corvan2/page/basics/pagetags.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dktag.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvistags.h"

VNKPageTags vnkPageReadTags(DKPage* page) {
  VNKPageTags tags;
  if (!dkDictGetDict(page->doc->catalog, DKN.StructTreeRoot)) return tags;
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
      open.push_back(own < 0 ? nullptr : dkDocFindTagElem(page->doc, dkVisGetTagNumber(page, each), own));
      if (open.back()) elements.push_back(open.back());
    } else if (each->kind != DKVisualKind::Group && !elements.empty()) {
      tags[each] = elements;
    }
  }
  return tags;
}

static constexpr int kDeepest = 100;

const VNKTagOrder& vnkDocGetTagOrder(DKDoc* doc) {
  struct Known {
    VNKTagOrder order;
  };
  VNKTagOrder& order = dkDocCache<Known>(doc).order;
  if (!order.empty()) return order;
  std::vector<const DKDict*> next{nullptr};  // the root
  while (!next.empty()) {
    const DKDict* element = next.back();
    next.pop_back();
    if (!order.try_emplace(element, static_cast<int>(order.size())).second) continue;
    const std::vector<DKObj> kids = dkTagGetKids(doc, element);
    for (std::size_t i = kids.size(); i-- > 0;)
      if (dkTagLeafGetMCID(kids[i]) < 0 && kids[i].asDict()) next.push_back(kids[i].asDict());
  }
  return order;
}

// How many boxes stand beside each other in an element, each with texts or boxes of its own; 0 where text does.
static std::size_t countBoxes(DKDoc* doc, const DKDict* row) {
  const auto isElement = [](const DKObj& kid) { return dkTagLeafGetMCID(kid) < 0 && kid.asDict(); };
  std::size_t boxes = 0;
  for (const DKObj& kid : dkTagGetKids(doc, row)) {
    if (!isElement(kid)) continue;
    if (std::ranges::none_of(dkTagGetKids(doc, kid.asDict()), isElement)) return 0;
    ++boxes;
  }
  return boxes;
}

// Whether an element without a name has rows, and several of them have so many boxes.
static bool hasRows(DKDoc* doc, const DKDict* table, std::size_t boxes) {
  struct Known {
    std::map<std::pair<const DKDict*, std::size_t>, bool> tables;
  };
  const auto [known, isNew] = dkDocCache<Known>(doc).tables.try_emplace({table, boxes}, false);
  if (!isNew) return known->second;
  int rows = 0;
  for (const DKObj& kid : dkTagGetKids(doc, table)) {
    if (dkTagLeafGetMCID(kid) < 0 && kid.asDict()) rows += countBoxes(doc, kid.asDict()) == boxes;
    if (rows > 1) break;
  }
  return known->second = rows > 1;
}

static bool isUnnamedCell(DKDoc* doc, const DKDict* element) {
  static const DKName kUnnamed = dkNameCreate("NonStruct");
  const DKDict* row = dkDictGetDict(element, DKN.P);
  const DKDict* table = row ? dkDictGetDict(row, DKN.P) : nullptr;
  if (!table || dkTagGetName(element) != kUnnamed || dkTagGetName(row) != kUnnamed || dkTagGetName(table) != kUnnamed)
    return false;
  const std::size_t boxes = countBoxes(doc, row);
  return boxes > 1 && hasRows(doc, table, boxes);
}

static bool isBlock(DKDoc* doc, const DKDict* element) {
  static const std::vector<DKName> kBlocks = [] {
    std::vector<DKName> names;
    for (const char* name : {"P", "H1", "H2", "H3", "H4", "H5", "H6", "LI", "TD", "TH", "BlockQuote", "Caption"})
      names.push_back(dkNameCreate(name));
    return names;
  }();
  return std::ranges::any_of(kBlocks, [&](DKName name) { return dkTagIs(doc, element, name); }) ||
         isUnnamedCell(doc, element);
}

bool vnkTagIsWithinLines(DKName tag) {
  constexpr std::string_view kTags[] = {"Link", "Strong", "Em", "Span", "Code"};
  return tag && std::ranges::find(kTags, tag->view()) != std::end(kTags);
}

const DKDict* vnkTagFindBox(const DKDict* words) {
  const DKDict* box = dkDictGetDict(words, DKN.P);
  while (box && vnkTagIsWithinLines(dkTagGetName(box))) box = dkDictGetDict(box, DKN.P);
  return box;
}

const DKDict* vnkTagFindItem(DKDoc* doc, const DKDict* words) {
  static const DKName kItem = dkNameCreate("LI"), kLabel = dkNameCreate("Lbl");
  const DKDict* item = words ? dkDictGetDict(words, DKN.P) : nullptr;
  if (!item || !dkTagIs(doc, item, kItem)) return nullptr;
  const auto isLabel = [doc](const DKObj& kid) { return kid.asDict() && dkTagIs(doc, kid.asDict(), kLabel); };
  return std::ranges::any_of(dkTagGetKids(doc, item), isLabel) ? item : nullptr;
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

bool vnkTagFindCell(DKDoc* doc, const DKDict* element, DKTagTable& found) {
  if (dkTagFindTable(doc, element, found)) return true;
  found = {};
  for (int i = 0; element && i < kDeepest; ++i, element = dkDictGetDict(element, DKN.P))
    if (isUnnamedCell(doc, element)) {
      found.cell = element;
      found.row = dkDictGetDict(element, DKN.P);
      found.table = dkDictGetDict(found.row, DKN.P);
      return true;
    }
  return false;
}
