/*
 * Searches everything reachable from an object, depth first, with a stack of its own instead of
 * recursion, and stops at the first part the caller's test accepts. Whether a part is a drawing
 * program travels with each stack entry.
 */
#include "dkd/visual/dklookparts.h"

#include <set>
#include <utility>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"

bool dkLookHasPart(DKDoc* doc, const DKObj& looks, const std::function<bool(const DKObj& part, bool paints)>& is) {
  std::set<std::pair<DKRef, bool>> seen;
  std::vector<std::pair<DKObj, bool>> open{{looks, false}};  // and whether it has to be a program
  while (!open.empty()) {
    auto [each, paints] = open.back();
    open.pop_back();
    // The flag belongs to the key: a glyph stream reached first as a plain value must still be
    // visited as a program through CharProcs. Circular references end here.
    if (each.type == DKType::Ref && !seen.emplace(each.ref, paints).second) continue;
    each = dkDocResolve(doc, each);
    if (const DKArray* array = each.asArray())
      for (const DKObj& item : *array) open.emplace_back(item, false);
    const DKDict* dict = each.asDict();
    if (!dict) continue;
    paints |= dkDictGet(dict, DKN.Subtype).isName(DKN.Form) || dkDictFind(dict, DKN.BBox);
    if (is(each, paints && each.asStream())) return true;
    const DKDict* letters = dkDictGetDict(dict, DKN.CharProcs);
    for (const DKDictEntry& entry : *dict) open.emplace_back(entry.value, false);
    for (std::uint32_t i = 0; letters && i < letters->count; ++i) open.emplace_back(letters->entries[i].value, true);
  }
  return false;
}
