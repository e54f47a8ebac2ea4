#include "dkd/document/dkpagetree.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/content/dkresources.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"

namespace {

constexpr std::size_t kMostMissing = 1000, kMostRepeated = 10'000;
constexpr std::size_t kKidsOfNode = 32;  // pages below one node of a rebuilt tree

// Blank pages that stand for some whose objects the file has lost.
struct LostPages {
  std::size_t count = 0;
};

class TreeWalk {
 public:
  explicit TreeWalk(DKDoc* doc) : doc_(doc) {}

  // Some trees are lists: each node holds a page and the next node.
  void Tree(const DKObj& root) {
    open_.push_back({root, 0});
    while (!open_.empty()) {
      const Open next = open_.back();
      open_.pop_back();
      next.pagesBefore < 0 ? Node(next.value, next.parent) : CheckCount(next);
    }
  }

  /// Whether a node tells another number of pages than it has, or a page or node another parent than the one that lists
  /// it: other readers then show too few pages, or look in the wrong place for what a page inherits.
  bool isWrong() const { return wrong_; }

  // Pages whose objects are lost are blank ones, so that all others keep their numbers. Lists of which a page was
  // deleted without care have the same gaps, but count only what is there.
  void FillGaps(std::int64_t count) {
    const std::size_t found = doc_->pages.size();
    if (found == 0 || missing_.size() > kMostMissing) return;
    if (count < static_cast<std::int64_t>(found + missing_.size())) return;
    dkDocCache<LostPages>(doc_).count = missing_.size();
    for (; !missing_.empty(); missing_.pop_back()) {
      const std::size_t at = missing_.back();
      dkDocInsertPageLike(doc_, static_cast<int>(at), dkDocGetPage(doc_, static_cast<int>(std::min(at, found - 1))));
    }
  }

  // A page that no tree lists: the file is damaged, but the page may be sound.
  void Stray() {
    for (std::uint32_t number = 1; number < doc_->xref.entries.size(); ++number) {
      if (doc_->xref.entries[number].kind == DKXRefEntry::Free) continue;
      const DKRef ref = dkRefMake(number, doc_->xref.entries[number].generation);
      const DKObj value = dkDocGetObj(doc_, ref);
      if (value.type != DKType::Dict || !dkDictGet(value.dict, DKN.Type).isName(DKN.Page)) continue;
      const DKObj* parent = dkDictFind(value.dict, DKN.Parent);
      Page(ref, parent && parent->type == DKType::Ref ? parent->ref : 0);
    }
  }

 private:
  // A node still to be looked at, or one whose kids have all been.
  struct Open {
    DKObj value;
    DKRef parent;
    std::int64_t pagesBefore = -1;  // the node's kids, when they have been
  };

  void CheckCount(const Open& node) {
    const auto count = static_cast<std::int64_t>(doc_->pages.size()) - node.pagesBefore;
    wrong_ |= dkDictGetInt(node.value.dict, DKN.Count, -1) != count;
  }

  void Node(const DKObj& value, DKRef parent) {
    const DKObj node = dkDocResolve(doc_, value);
    if (node.isNull() && parent) missing_.push_back(doc_->pages.size());
    if (node.type != DKType::Dict) return;
    if (node.dict == dkDictGetDict(doc_->xref.trailer, DKN.Encrypt)) {  // it is no page, and is written otherwise
      doc_->pagesChanged = true;
      return;
    }
    DKRef ref = node.dict->ref ? node.dict->ref : value.type == DKType::Ref ? value.ref : 0;
    if (!ref) ref = dkDocAddObj(doc_, node);  // pages are always indirect objects
    const DKArray* kids = dkDictGetArray(node.dict, DKN.Kids);
    const bool isPage = !kids || dkDictGet(node.dict, DKN.Type).isName(DKN.Page);
    if (!seen_.insert(dkRefNumber(ref)).second) {
      doc_->pagesChanged = true;  // other readers stumble over circles
      // A page that is listed twice is there twice, but each has to be an object of its own.
      if (isPage && ++repeated_ <= kMostRepeated)
        Page(dkDocAddObj(doc_, DKObj(dkDictCopy(doc_, doc_->pool, node.dict))), parent);
      return;
    }
    if (parent) {
      const DKDict* told = dkDictGetDict(node.dict, DKN.Parent);
      wrong_ |= !told || told->ref != parent;
    }
    if (!isPage) {
      open_.push_back({node, ref, static_cast<std::int64_t>(doc_->pages.size())});
      for (std::uint32_t i = kids->count; i-- > 0;) open_.push_back({kids->items[i], ref});
      return;
    }
    // A damaged list may have shrunk to its only kid.
    if (const DKObj* only = dkDictFind(node.dict, DKN.Kids); only && dkDictGet(node.dict, DKN.Kids).asDict()) {
      open_.push_back({*only, ref});
      doc_->pagesChanged = true;
      return;
    }
    Page(ref, parent);
  }

  void Page(DKRef ref, DKRef parent) {
    DKPageSlot slot;
    slot.ref = ref;
    slot.parent = parent;
    doc_->pages.push_back(std::move(slot));
  }

  DKDoc* doc_;
  std::vector<Open> open_;  // the next one last
  bool wrong_ = false;
  std::unordered_set<std::uint32_t> seen_;
  std::vector<std::size_t> missing_;  // how many pages stand before each one
  std::size_t repeated_ = 0;
};

DKRef makeNode(DKDoc* doc, const std::vector<DKRef>& kids, std::size_t count) {
  DKDict* node = dkDictCreate(doc, doc->pool);
  DKArray* list = dkArrayCreate(doc, doc->pool, static_cast<std::uint32_t>(kids.size()));
  for (const DKRef kid : kids) dkArrayAppend(list, DKObj::Ref(kid));
  dkDictPut(node, DKN.Type, DKObj(DKN.Pages));
  dkDictPut(node, DKN.Kids, DKObj(list));
  dkDictPut(node, DKN.Count, DKObj(static_cast<std::int64_t>(count)));
  const DKRef ref = dkDocAddObj(doc, DKObj(node));
  for (const DKRef kid : kids) dkDictPut(dkDocGetObj(doc, kid).asDict(), DKN.Parent, DKObj::Ref(ref));
  return ref;
}

}  // namespace

int dkDocCountLostPages(DKDoc* doc) {
  if (!doc->xref.repaired) return 0;
  const auto isMissing = [doc](const DKObj& part) {
    return part.type == DKType::Ref && dkDocResolve(doc, part).isNull();
  };
  const auto isLost = [&](const DKPageSlot& slot) {
    const DKObj* contents = dkDictFind(dkDocGetObj(doc, slot.ref).asDict(), DKN.Contents);
    if (!contents) return false;
    const DKArray* parts = dkDocResolve(doc, *contents).asArray();
    return isMissing(*contents) || (parts && std::any_of(parts->begin(), parts->end(), isMissing));
  };
  const auto white = static_cast<std::size_t>(std::ranges::count_if(doc->pages, isLost));
  return static_cast<int>(white + dkDocCache<LostPages>(doc).count);
}

int dkDocLoadPages(DKDoc* doc) {
  doc->pages.clear();
  doc->pageNumbers.clear();
  TreeWalk walk(doc);
  if (const DKObj* root = dkDictFind(doc->catalog, DKN.Pages)) {
    walk.Tree(*root);
    walk.FillGaps(dkDictGetInt(dkDictGetDict(doc->catalog, DKN.Pages), DKN.Count));
    // What was signed stays as it is: another tree behind it would look like other pages.
    if (walk.isWrong() && !dkDocIsSigned(doc)) doc->pagesChanged = true;
  }
  if (doc->pages.empty()) {
    walk.Stray();
    doc->pagesChanged = !doc->pages.empty();
  }
  // A page may not be the root of the tree.
  if (doc->pages.size() == 1 && doc->pages[0].parent == 0) doc->pagesChanged = true;
  return doc->pages.empty() ? vnkErrorSet(VNK_NO_SUCH_OBJECT, "The document has no pages") : 0;
}

void dkDocRebuildPageTree(DKDoc* doc) {
  if (!doc->pagesChanged) return;
  // What pages inherit has to stand in them before their old parents go.
  std::vector<std::pair<DKRef, std::size_t>> level;
  for (std::size_t i = 0; i < doc->pages.size(); ++i) {
    DKPage* page = dkDocGetPage(doc, static_cast<int>(i));
    DKDict* resources = dkPageGetWholeResources(page);
    if (resources->count && resources != dkDictGetDict(page->dict, DKN.Resources))
      dkDictPut(page->dict, DKN.Resources, resources->ref ? DKObj::Ref(resources->ref) : DKObj(resources));
    for (const DKName key : {DKN.MediaBox, DKN.CropBox, DKN.Rotate}) {
      const DKObj value = dkPageGetInherited(page, key);
      if (!dkDictFind(page->dict, key) && !value.isNull()) dkDictPut(page->dict, key, value);
    }
    level.emplace_back(doc->pages[i].ref, 1);
  }
  bool ofPages = true;
  do {
    std::vector<std::pair<DKRef, std::size_t>> above;
    for (std::size_t i = 0; i < level.size(); i += kKidsOfNode) {
      std::vector<DKRef> kids;
      std::size_t count = 0;
      for (std::size_t j = i; j < std::min(level.size(), i + kKidsOfNode); ++j) {
        kids.push_back(level[j].first);
        count += level[j].second;
      }
      const DKRef node = makeNode(doc, kids, count);
      for (std::size_t j = i; ofPages && j < i + kids.size(); ++j)
        doc->pages[j].parent = doc->pages[j].page->parent = node;
      above.emplace_back(node, count);
    }
    level = std::move(above);
    ofPages = false;
  } while (level.size() > 1);
  dkDictPut(doc->catalog, DKN.Pages, DKObj::Ref(level[0].first));
  doc->pagesChanged = false;
}
