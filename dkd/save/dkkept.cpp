/*
 * Allows temporary changes to a document: Keep and Add note how to undo them, and the destructor
 * does so. The pools and documents involved must outlive this object.
 */
#include "dkd/save/dkkept.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"

// What changes is a copy of the entries.
template <class Item>
static Item* copyOf(VNKChain& pool, const Item* items, std::uint32_t count, std::uint32_t capacity) {
  // The capacity is kept along with the items, since later insertions rely on it.
  Item* copy = pool.NewArray<Item>(std::max(capacity, 1u));
  std::copy_n(items, count, copy);
  return copy;
}

DKKeptObjects::~DKKeptObjects() {
  // Backwards, so that something kept twice ends in its oldest state.
  for (auto each = restore_.rbegin(); each != restore_.rend(); ++each) (*each)();
}

void DKKeptObjects::Keep(DKDict* dict) {
  // The saved record still points to the old entries, so restoring it brings them back. Containers
  // nested inside are shared, and need their own Keep.
  restore_.push_back([dict, before = *dict] { *dict = before; });
  dict->entries = copyOf(*dict->pool, dict->entries, dict->count, dict->capacity);
}

void DKKeptObjects::Keep(DKArray* array) {
  restore_.push_back([array, before = *array] { *array = before; });
  array->items = copyOf(*array->pool, array->items, array->count, array->capacity);
}

void DKKeptObjects::Keep(DKStream* stream) {
  Keep(stream->dict);
  restore_.push_back([stream, before = *stream] { *stream = before; });
}

DKRef DKKeptObjects::Add(DKDoc* doc, const DKObj& value) {
  const DKModifyLock lock(doc);
  DKXRef& xref = doc->xref;
  const std::size_t size = xref.entries.size();
  const std::uint32_t firstAdded = xref.firstAdded;
  const DKRef ref = dkDocAddObj(doc, value);
  // With 10 entries before and number 10 added, undoing shrinks the table from 11 to 10.
  restore_.push_back([&xref, size, firstAdded, number = dkRefNumber(ref)] {
    xref.entries[number] = {};
    if (xref.entries.size() != number + 1) return;  // others came behind it, and stay
    xref.entries.resize(size);
    xref.firstAdded = firstAdded;
  });
  return ref;
}
