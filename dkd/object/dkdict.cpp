#include <algorithm>
#include <cstring>

#include "dkd/document/dksettings.h"
#include "dkd/object/dkobj.h"

namespace {

// Up to so many entries a walk over the identities is faster than a search by text.
constexpr std::uint32_t kWalkLimit = 12;

bool lessKey(const DKDictEntry& entry, DKName key) {
  return entry.key->view() < key->view();
}

DKDictEntry* lowerBound(const DKDict* dict, DKName key) {
  return std::lower_bound(dict->entries, dict->entries + dict->count, key, lessKey);
}

// The private identity of an object and the mark that it stays; see dkobjectids.h.
const DKName kVKUID = dkNameCreate("VKUID"), kVKUIDProtect = dkNameCreate("VKUIDProtect");

// Whoever trusts the identity of an object takes it for what it was, so a changed one may not keep it.
void dropIdentity(DKDict* dict, DKName changedKey) {
  if (!dict->ref || changedKey == kVKUID || changedKey == kVKUIDProtect || !dkDictFind(dict, kVKUID)) return;
  if (!dkDictFind(dict, kVKUIDProtect) && !dkSettings().keepObjectIds) dkDictRemove(dict, kVKUID);
}

}  // namespace

DKDict* DKObj::asDict() const {
  // A stream begins with the pointer to its dictionary; see dkstream.h.
  if (type == DKType::Stream) return *reinterpret_cast<DKDict* const*>(stream);
  return type == DKType::Dict ? dict : nullptr;
}

DKDict* dkDictCreate(DKDoc* doc, VNKChain& pool) {
  return pool.New<DKDict>(doc, &pool, DKRef{0}, nullptr, 0u, 0u);
}

DKDict* dkDictCreateFrom(DKDoc* doc, VNKChain& pool, DKDictEntry* entries, std::size_t count) {
  DKDict* dict = dkDictCreate(doc, pool);
  const auto less = [](const DKDictEntry& a, const DKDictEntry& b) { return a.key->view() < b.key->view(); };
  if (!std::is_sorted(entries, entries + count, less)) std::stable_sort(entries, entries + count, less);
  std::size_t kept = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (i + 1 == count || entries[i].key != entries[i + 1].key) entries[kept++] = entries[i];
  }
  dict->count = dict->capacity = static_cast<std::uint32_t>(kept);
  dict->entries = pool.NewArray<DKDictEntry>(dict->count);
  if (dict->count) std::memcpy(static_cast<void*>(dict->entries), entries, dict->count * sizeof(DKDictEntry));
  return dict;
}

const DKObj* dkDictFind(const DKDict* dict, DKName key) {
  if (!dict) return nullptr;
  if (dict->count <= kWalkLimit) {
    for (const DKDictEntry& entry : *dict) {
      if (entry.key == key) return &entry.value;
    }
    return nullptr;
  }
  const DKDictEntry* found = lowerBound(dict, key);
  return found != dict->end() && found->key == key ? &found->value : nullptr;
}

DKObj dkDictGet(const DKDict* dict, DKName key) {
  const DKObj* value = dkDictFind(dict, key);
  return value ? dkDocResolve(dict->doc, *value) : DKObj();
}

void dkDictPut(DKDict* dict, DKName key, const DKObj& value) {
  const DKObj copy = value;  // it may lie in the dictionary that moves
  dropIdentity(dict, key);
  DKDictEntry* place = lowerBound(dict, key);
  if (place != dict->end() && place->key == key) {
    place->value = copy;
    return;
  }
  const std::size_t index = static_cast<std::size_t>(place - dict->entries);
  if (dict->count == dict->capacity) {
    const std::uint32_t capacity = dict->capacity ? dict->capacity * 2 : 4;
    DKDictEntry* entries = dict->pool->NewArray<DKDictEntry>(capacity);
    if (dict->count) std::memcpy(static_cast<void*>(entries), dict->entries, dict->count * sizeof(DKDictEntry));
    dict->entries = entries;
    dict->capacity = capacity;
  }
  std::memmove(static_cast<void*>(dict->entries + index + 1), dict->entries + index,
               (dict->count - index) * sizeof(DKDictEntry));
  dict->entries[index] = {key, copy};
  ++dict->count;
}

DKDict* dkDictCopy(DKDoc* doc, VNKChain& pool, const DKDict* dict) {
  DKDict* copy = dkDictCreate(doc, pool);
  if (dict) {
    for (const DKDictEntry& entry : *dict) {
      if (entry.key != kVKUID && entry.key != kVKUIDProtect) dkDictPut(copy, entry.key, entry.value);
    }
  }
  return copy;
}

DKDict* dkDictMakeDict(DKDict* dict, DKName key) {
  DKDict* found = dkDictGetDict(dict, key);
  if (!found) {
    found = dkDictCreate(dict->doc, *dict->pool);
    dkDictPut(dict, key, DKObj(found));
  }
  return found;
}

DKArray* dkDictMakeArray(DKDict* dict, DKName key) {
  DKArray* found = dkDictGetArray(dict, key);
  if (!found) {
    found = dkArrayCreate(dict->doc, *dict->pool);
    dkDictPut(dict, key, DKObj(found));
  }
  return found;
}

bool dkDictRemove(DKDict* dict, DKName key) {
  if (!dict) return false;
  DKDictEntry* place = lowerBound(dict, key);
  if (place == dict->end() || place->key != key) return false;
  --dict->count;
  std::memmove(static_cast<void*>(place), place + 1,
               (dict->count - static_cast<std::size_t>(place - dict->entries)) * sizeof(DKDictEntry));
  dropIdentity(dict, key);
  return true;
}
