#include "dkd/object/dknumtree.h"

#include <algorithm>
#include <unordered_set>

#include "dkd/object/dknames.h"

namespace {

constexpr int kDeepest = 64;

// Hands the pairs of each leaf to `visit`, the last leaf first, until that answers false. `enter` is asked with a
// node's Limits, or nullptr, whether the node matters. Circular trees are walked once.
template <class Enter, class Visit>
void forEachLeaf(const DKDict* root, DKName pairsKey, Enter enter, Visit visit) {
  std::unordered_set<const DKDict*> seen;
  std::vector<const DKDict*> open{root};
  while (!open.empty()) {
    const DKDict* node = open.back();
    open.pop_back();
    if (!node || !enter(dkDictGetArray(node, DKN.Limits)) || !seen.insert(node).second) continue;
    const DKArray* pairs = dkDictGetArray(node, pairsKey);
    if (pairs && !visit(pairs)) return;
    const DKArray* kids = dkDictGetArray(node, DKN.Kids);
    for (std::uint32_t i = 0; i < dkArrayGetCount(kids); ++i) open.push_back(dkArrayGet(kids, i).asDict());
  }
}

bool hasNumbers(const DKArray* limits) {
  return dkArrayGetCount(limits) == 2 && dkArrayGet(limits, 0).isNumber() && dkArrayGet(limits, 1).isNumber();
}

// The place of the first pair whose key is not below `key`.
std::uint32_t lowerBound(const DKArray* pairs, std::int64_t key) {
  std::uint32_t at = 0;
  while (at + 1 < pairs->count && dkArrayGet(pairs, at).asInt() < key) at += 2;
  return at;
}

void setLimits(DKDict* node, const DKObj& low, const DKObj& high) {
  DKArray* limits = dkArrayCreate(node->doc, *node->pool, 2);
  dkArrayAppend(limits, low);
  dkArrayAppend(limits, high);
  dkDictPut(node, DKN.Limits, DKObj(limits));
}

// Limits from the node's pairs, or from those of its kids; a root has none.
void fixLimits(DKDict* node) {
  if (const DKArray* pairs = dkDictGetArray(node, DKN.Nums); pairs && pairs->count >= 2) {
    setLimits(node, dkArrayGet(pairs, 0), dkArrayGet(pairs, pairs->count / 2 * 2 - 2));
  } else if (const DKArray* kids = dkDictGetArray(node, DKN.Kids); kids && kids->count) {
    const DKArray* first = dkDictGetArray(dkArrayGet(kids, 0).asDict(), DKN.Limits);
    const DKArray* last = dkDictGetArray(dkArrayGet(kids, kids->count - 1).asDict(), DKN.Limits);
    if (hasNumbers(first) && hasNumbers(last)) setLimits(node, dkArrayGet(first, 0), dkArrayGet(last, 1));
  }
}

void put(DKDict* node, std::int64_t key, const DKObj& value, int depth) {
  const DKArray* kids = dkDictGetArray(node, DKN.Kids);
  if (dkArrayGetCount(kids) && depth < kDeepest) {
    DKDict* kid = nullptr;
    for (std::uint32_t i = 0; i < kids->count; ++i) {
      DKDict* each = dkArrayGet(kids, i).asDict();
      if (!each) continue;
      kid = each;
      const DKArray* limits = dkDictGetArray(each, DKN.Limits);
      if (hasNumbers(limits) && dkArrayGet(limits, 1).asInt() >= key) break;
    }
    if (kid) {
      put(kid, key, value, depth + 1);
      if (depth) fixLimits(node);
      return;
    }
  }
  DKArray* pairs = dkDictMakeArray(node, DKN.Nums);

  const std::uint32_t at = lowerBound(pairs, key);
  if (at + 1 < pairs->count && dkArrayGet(pairs, at).asInt() == key) {
    pairs->items[at + 1] = value;
  } else {
    dkArrayInsert(pairs, at, DKObj(key));
    dkArrayInsert(pairs, at + 1, value);
  }
  if (depth) fixLimits(node);
}

}  // namespace

DKObj dkNameTreeGet(const DKDict* root, std::string_view key) {
  DKObj found;
  const auto enter = [key](const DKArray* limits) {
    const DKObj low = dkArrayGet(limits, 0), high = dkArrayGet(limits, 1);
    return low.type != DKType::String || high.type != DKType::String ||
           (low.asString() <= key && key <= high.asString());
  };
  forEachLeaf(root, DKN.Names, enter, [&](const DKArray* pairs) {
    // Many programs write all names into one leaf. Only where they are out of order each one has to be looked at.
    std::uint32_t low = 0, high = pairs->count / 2;
    while (low < high) {
      const std::uint32_t middle = (low + high) / 2;
      dkArrayGet(pairs, middle * 2).asString() < key ? low = middle + 1 : high = middle;
    }
    if (low < pairs->count / 2 && dkArrayGet(pairs, low * 2).asString() == key) {
      found = dkArrayGet(pairs, low * 2 + 1);
      return false;
    }
    for (std::uint32_t i = 0; i + 1 < pairs->count; i += 2) {
      const DKObj each = dkArrayGet(pairs, i);
      if (each.type != DKType::String || each.asString() != key) continue;
      found = dkArrayGet(pairs, i + 1);
      return false;
    }
    return true;
  });
  return found;
}

std::vector<DKNameTreeEntry> dkNameTreeRead(const DKDict* root) {
  std::vector<DKNameTreeEntry> entries;
  forEachLeaf(
      root, DKN.Names, [](const DKArray*) { return true; },
      [&](const DKArray* pairs) {
        for (std::uint32_t i = 0; i + 1 < pairs->count; i += 2) {
          const DKObj key = dkArrayGet(pairs, i);
          if (key.type == DKType::String) entries.push_back({key.asString(), pairs->items[i + 1]});
        }
        return true;
      });
  std::stable_sort(entries.begin(), entries.end(), [](const auto& a, const auto& b) { return a.key < b.key; });
  return entries;
}

bool dkNumTreeFindLower(const DKDict* root, std::int64_t key, DKNumTreeEntry& entry) {
  bool found = false;
  const auto enter = [&](const DKArray* limits) {
    return !hasNumbers(limits) ||
           (dkArrayGet(limits, 0).asInt() <= key && (!found || dkArrayGet(limits, 1).asInt() > entry.key));
  };
  forEachLeaf(root, DKN.Nums, enter, [&](const DKArray* pairs) {
    for (std::uint32_t i = 0; i + 1 < pairs->count; i += 2) {
      const DKObj each = dkArrayGet(pairs, i);
      if (!each.isNumber() || each.asInt() > key || (found && each.asInt() <= entry.key)) continue;
      entry = {each.asInt(), pairs->items[i + 1]};
      found = true;
    }
    return !found || entry.key != key;
  });
  return found;
}

DKObj dkNumTreeGet(const DKDict* root, std::int64_t key) {
  DKNumTreeEntry entry;
  return dkNumTreeFindLower(root, key, entry) && entry.key == key ? dkDocResolve(root->doc, entry.value) : DKObj();
}

std::vector<DKNumTreeEntry> dkNumTreeRead(const DKDict* root) {
  std::vector<DKNumTreeEntry> entries;
  forEachLeaf(
      root, DKN.Nums, [](const DKArray*) { return true; },
      [&](const DKArray* pairs) {
        for (std::uint32_t i = 0; i + 1 < pairs->count; i += 2) {
          const DKObj key = dkArrayGet(pairs, i);
          if (key.isNumber()) entries.push_back({key.asInt(), pairs->items[i + 1]});
        }
        return true;
      });
  std::stable_sort(entries.begin(), entries.end(), [](const auto& a, const auto& b) { return a.key < b.key; });
  return entries;
}

void dkNumTreePut(DKDict* root, std::int64_t key, const DKObj& value) {
  put(root, key, value, 0);
}

bool dkNumTreeRemove(DKDict* root, std::int64_t key) {
  bool removed = false;
  const auto enter = [key](const DKArray* limits) {
    return !hasNumbers(limits) || (dkArrayGet(limits, 0).asInt() <= key && key <= dkArrayGet(limits, 1).asInt());
  };
  forEachLeaf(root, DKN.Nums, enter, [&](const DKArray* found) {
    DKArray* pairs = const_cast<DKArray*>(found);
    for (std::uint32_t at = 0; at + 1 < pairs->count; at += 2) {
      const DKObj each = dkArrayGet(pairs, at);
      if (!each.isNumber() || each.asInt() != key) continue;
      dkArrayDelete(pairs, at + 1);
      dkArrayDelete(pairs, at);
      removed = true;
      break;
    }
    return !removed;
  });
  return removed;  // the limits may now be wider than need be, which no reader minds
}
