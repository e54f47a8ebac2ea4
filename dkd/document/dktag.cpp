/*
 * Answers questions about the structure tree of a document, and ties new content on a page to an
 * element of it. Readers start from the root in the catalog or from a given element, go down
 * through K or up through P, and put up with missing parts by giving null, -1 or nothing. Tags are
 * compared through the role map, so a custom tag counts as the standard one it leads to. Looking
 * up the element of some content goes through a cached copy of the parent tree, which adding
 * content drops when it puts in a new entry.
 */
#include "dkd/document/dktag.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"

namespace {

const DKName kClassMap = dkNameCreate("ClassMap"), kTagName = dkNameCreate("TagName"),
             kStructElem = dkNameCreate("StructElem"), kTable = dkNameCreate("Table"), kRow = dkNameCreate("TR"),
             kCell = dkNameCreate("TD"), kHeadingCell = dkNameCreate("TH");

// Role maps and parent links come from the file and may run in circles, so walks along them stop
// after this many steps.
constexpr int kDeepest = 1000, kLongestChain = 32;

// Read when it is first asked for.
struct ParentTree {
  bool loaded = false;
  std::unordered_map<std::int64_t, DKObj> entries;
};

const DKDict* treeRoot(DKDoc* doc) {
  return dkDictGetDict(doc->catalog, DKN.StructTreeRoot);
}

// Calls `visit` for the value, or for each item when it is an array, until that gives true.
template <class Visit>
bool anyOf(const DKObj& value, Visit visit) {
  // A null value by itself is skipped, but null items of an array do reach `visit`. A visitor that
  // has to see every item gives false throughout.
  const DKArray* array = value.asArray();
  if (!array) return !value.isNull() && visit(value);
  for (std::uint32_t i = 0; i < array->count; ++i) {
    if (visit(dkArrayGet(array, i))) return true;
  }
  return false;
}

// Whether a tag is the wanted one, or is mapped to it in one or more steps.
bool means(DKDoc* doc, DKName tag, DKName wanted) {
  // The tag is compared before it is mapped: with "Cell" mapped to "Entry" and that to "TD", the
  // third round finds "TD".
  for (int steps = 0; tag && steps < kLongestChain; ++steps) {
    if (tag == wanted) return true;
    tag = dkTagGetRole(doc, tag);
  }
  return false;
}

bool findAttribute(const DKObj& objects, DKName owner, DKName key, DKObj& found) {
  return anyOf(objects, [&](const DKObj& object) {
    const DKDict* dict = object.asDict();  // revision numbers stand between the dictionaries
    if (!dict || !dkDictGet(dict, DKN.O).isName(owner)) return false;
    // An object of the right owner may lack the key; `found` is then null and the search goes on
    // with the next one.
    found = dkDictGet(dict, key);
    return !found.isNull();
  });
}

}  // namespace

std::vector<DKName> dkDocGetTagNames(DKDoc* doc) {
  std::unordered_set<DKName> names;
  std::unordered_set<const DKDict*> seen;
  std::vector<const DKDict*> open{treeRoot(doc)};
  while (!open.empty()) {
    const DKDict* element = open.back();
    open.pop_back();
    // Elements that are reached twice, or that contain themselves, are taken once, or the walk
    // might not end. Kids that are no dictionaries end here as nullptr.
    if (!element || !seen.insert(element).second) continue;
    if (const DKName name = dkTagGetName(element)) names.insert(name);
    anyOf(dkDictGet(element, DKN.K), [&](const DKObj& kid) {
      if (dkTagLeafGetMCID(kid) < 0 && !dkDictGet(kid.asDict(), DKN.Type).isName(DKN.OBJR))
        open.push_back(kid.asDict());
      return false;
    });
  }
  std::vector<DKName> sorted(names.begin(), names.end());
  // The set has no useful order, so sorting by the text gives the same list each time.
  std::sort(sorted.begin(), sorted.end(), [](DKName a, DKName b) { return a->view() < b->view(); });
  return sorted;
}

DKName dkTagGetName(const DKDict* element) {
  if (const DKName own = dkDictGetName(element, kTagName)) return own;
  const DKName type = dkDictGetName(element, DKN.Type);
  // Without a type it still counts as an element; with another one, S isn't read as a tag.
  return !type || type == kStructElem ? dkDictGetName(element, DKN.S) : nullptr;
}

DKName dkTagGetRole(DKDoc* doc, DKName tag) {
  return dkDictGetName(dkDictGetDict(treeRoot(doc), DKN.RoleMap), tag);
}

bool dkTagIs(DKDoc* doc, const DKDict* element, DKName tag) {
  // Classes count like tags here, and go through the role map too.
  return means(doc, dkTagGetName(element), tag) || anyOf(dkDictGet(element, DKN.C), [&](const DKObj& name) {
           return name.asName() && means(doc, name.asName(), tag);
         });
}

std::vector<DKObj> dkTagGetKids(DKDoc* doc, const DKDict* element) {
  std::vector<DKObj> kids;
  anyOf(dkDictGet(element ? element : treeRoot(doc), DKN.K), [&](const DKObj& kid) {
    if (!kid.isNull()) kids.push_back(kid);
    return false;
  });
  return kids;
}

// Marked content is either a bare number or a dictionary with MCID. Elements and numbers that
// don't fit give -1, which callers use to tell them apart.
int dkTagLeafGetMCID(const DKObj& kid) {
  const DKObj number = kid.type == DKType::Int ? kid : dkDictGet(kid.asDict(), DKN.MCID);
  return number.type == DKType::Int && number.integer >= 0 && number.integer < INT32_MAX
             ? static_cast<int>(number.integer)
             : -1;
}

const DKDict* dkDocFindTagElem(DKDoc* doc, int structParents, int mcid) {
  if (structParents < 0 || mcid < 0) return nullptr;
  ParentTree& tree = dkDocCache<ParentTree>(doc);
  if (!tree.loaded) {
    tree.loaded = true;
    // When a key occurs twice, its first entry stays.
    for (const DKNumTreeEntry& entry : dkNumTreeRead(dkDictGetDict(treeRoot(doc), DKN.ParentTree)))
      tree.entries.emplace(entry.key, entry.value);
  }
  const auto found = tree.entries.find(structParents);
  if (found == tree.entries.end()) return nullptr;
  const DKObj value = dkDocResolve(doc, found->second);
  // A page has an array here, with the owner of content 3 at index 3; an object with a single
  // owner has the element itself, and `mcid` plays no part.
  return (value.asArray() ? dkArrayGet(value.array, static_cast<std::size_t>(mcid)) : value).asDict();
}

int dkTagAddContent(DKDoc* doc, DKDict* page, const DKDict* element) {
  static const DKName kNext = dkNameCreate("ParentTreeNextKey");
  DKDict *root = dkDictGetDict(doc->catalog, DKN.StructTreeRoot), *tree = dkDictGetDict(root, DKN.ParentTree),
         *own = element && element->ref ? dkDocGetObj(doc, element->ref).asDict() : nullptr;
  // Nothing has been changed up to here, so -1 leaves the document as it was. The element needs a
  // reference, because the parent tree stores that.
  if (!tree || !own) return -1;
  DKObj number = dkDictGet(page, DKN.StructParents);
  if (number.type != DKType::Int) {
    const std::vector<DKNumTreeEntry> known = dkNumTreeRead(tree);
    // The larger one wins, so that no number in use is given again: with a last key of 7 and a
    // stored next key of 5, the page gets 8 and 9 is stored.
    number = DKObj(std::max(known.empty() ? 0 : known.back().key + 1, dkDictGet(root, kNext).asInt()));
    dkDictPut(page, DKN.StructParents, number);
    dkDictPut(root, kNext, DKObj(number.integer + 1));
  }
  DKArray* owners = dkNumTreeGet(tree, number.integer).asArray();
  if (!owners) {
    dkNumTreePut(tree, number.integer, DKObj(owners = dkArrayCreate(doc, doc->pool)));
    // A tree that was read before lacks the new key, so the next lookup has to read it again.
    dkDocCache<ParentTree>(doc) = {};
  }
  dkArrayAppend(owners, DKObj::Ref(element->ref));
  // The id has to be the index of the owner just added, as lookups go by it: after three owners
  // the new one gets 3.
  const int id = static_cast<int>(owners->count) - 1;
  DKDict* part = dkDictCreate(doc, doc->pool);
  dkDictPut(part, DKN.Type, DKObj(dkNameCreate("MCR")));
  dkDictPut(part, DKN.Pg, DKObj::Ref(page->ref));
  dkDictPut(part, DKN.MCID, DKObj(id));
  DKArray* kids = dkDictGetArray(own, DKN.K);
  if (!kids) {
    kids = dkArrayCreate(doc, doc->pool);
    // K may hold a single kid without an array; it moves to the front of the new one, or it would
    // be lost.
    if (const DKObj* only = dkDictFind(own, DKN.K)) dkArrayAppend(kids, *only);
    dkDictPut(own, DKN.K, DKObj(kids));
  }
  dkArrayAppend(kids, DKObj(part));
  return id;
}

// The search starts with the element itself, so one that has the tag is its own answer.
const DKDict* dkTagFindAncestor(DKDoc* doc, const DKDict* element, DKName tag) {
  for (int depth = 0; element && depth < kDeepest; ++depth) {
    if (dkTagIs(doc, element, tag)) return element;
    element = dkDictGetDict(element, DKN.P);
  }
  return nullptr;
}

bool dkTagFindTable(DKDoc* doc, const DKDict* element, DKTagTable& found) {
  for (int depth = 0; element && depth < kDeepest && !found.cell; ++depth) {
    if (dkTagIs(doc, element, kCell) || dkTagIs(doc, element, kHeadingCell)) found.cell = element;
    element = dkDictGetDict(element, DKN.P);
  }
  // Starting from the innermost cell gives the row and table nearest to it when tables are nested.
  // Without a cell, both become nullptr.
  found.row = dkTagFindAncestor(doc, found.cell, kRow);
  found.table = dkTagFindAncestor(doc, found.row, kTable);
  return found.table != nullptr;
}

DKObj dkTagElemGetAttribute(DKDoc* doc, const DKDict* element, DKName owner, DKName key) {
  DKObj found;
  // The element's own attributes go before those of its classes, of which the first that has the
  // key decides.
  if (findAttribute(dkDictGet(element, DKN.A), owner, key, found)) return found;
  const DKDict* classes = dkDictGetDict(treeRoot(doc), kClassMap);
  anyOf(dkDictGet(element, DKN.C), [&](const DKObj& name) {
    return name.asName() && findAttribute(dkDictGet(classes, name.name), owner, key, found);
  });
  return found;
}
