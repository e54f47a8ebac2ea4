/*
 * Two ways through the objects of a document. One goes through the table by number and descends
 * into containers without a number of their own, so numbered ones are not visited again from their
 * users. The other starts from given values and follows references with a stack, as the visitor
 * decides.
 */
#include "dkd/document/dkdocwalk.h"

#include <set>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr int kDeepest = 100;  // containers within containers of one object

// What has a number of its own comes by that.
void walk(const DKObj& value, const std::function<void(const DKObj&)>& visit, int depth) {
  DKArray* array = value.asArray();
  DKDict* dict = value.asDict();
  if ((!array && !dict) || depth > kDeepest) return;
  if (depth > 0 && (array ? array->ref : dict->ref)) return;
  visit(value);
  // The count and the items are read anew in each round, since `visit` may have changed the
  // container.
  for (std::uint32_t i = 0; array && i < array->count; ++i) walk(DKObj(array->items[i]), visit, depth + 1);
  for (std::uint32_t i = 0; dict && i < dict->count; ++i) walk(DKObj(dict->entries[i].value), visit, depth + 1);
}

}  // namespace

int dkDocForEachContainer(DKDoc* doc, const std::function<void(const DKObj&)>& visit, VNKProgress* progress) {
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    if (progress && progress->Poll()) return VNK_CANCEL;
    walk(dkDocGetObj(doc, dkRefMake(number, doc->xref.entries[number].generation)), visit, 0);
  }
  return 0;
}

bool dkDocFollow(DKDoc* doc, std::vector<DKObj> open, const std::function<DKWay(const DKObj&)>& visit) {
  std::set<DKRef> seen;
  while (!open.empty()) {
    DKObj each = open.back();
    open.pop_back();
    // Only references that were followed are remembered. One answered with Past is asked about
    // again wherever it turns up next.
    if (each.type == DKType::Ref && seen.contains(each.ref)) continue;
    DKWay way = visit(each);
    if (each.type == DKType::Ref && way == DKWay::Into) {
      seen.insert(each.ref);
      each = dkDocGetObj(doc, each.ref);
      // The visitor is asked twice: first about the reference, then about the object behind it.
      way = visit(each);
    }
    if (way == DKWay::Out) return false;
    if (way == DKWay::Past) continue;
    if (const DKArray* array = each.asArray()) open.insert(open.end(), array->begin(), array->end());
    if (const DKDict* dict = each.asDict())
      for (const DKDictEntry& entry : *dict) open.push_back(entry.value);
  }
  return true;
}
