#include "dkd/save/dkkept.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"

// What changes is a copy of the entries.
template <class Item>
static Item* copyOf(VNKChain& pool, const Item* items, std::uint32_t count, std::uint32_t capacity) {
  Item* copy = pool.NewArray<Item>(std::max(capacity, 1u));
  std::copy_n(items, count, copy);
  return copy;
}

DKKeptObjects::~DKKeptObjects() {
  for (auto each = restore_.rbegin(); each != restore_.rend(); ++each) (*each)();
}

void DKKeptObjects::Keep(DKDict* dict) {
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
  restore_.push_back([doc, size = doc->xref.entries.size(), firstAdded = doc->xref.firstAdded] {
    doc->xref.entries.resize(size);
    doc->xref.firstAdded = firstAdded;
  });
  return dkDocAddObj(doc, value);
}
