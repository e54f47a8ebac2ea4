// Name and number trees: the large maps of PDF files, from texts or integers to values.
//
// A leaf holds pairs in ascending order, an inner node holds kids; Limits tell the smallest and largest key below a
// node. Trees of damaged files may be circular, out of order or without limits: look-ups find what can be found.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

#include "dkd/object/dkobj.h"

/// The value of a key, resolved; null when the tree does not have it.
DKObj dkNameTreeGet(const DKDict* root, std::string_view key);
DKObj dkNumTreeGet(const DKDict* root, std::int64_t key);

struct DKNameTreeEntry {
  std::string_view key;
  DKObj value;  ///< as stored
};
/// All entries, by ascending key.
std::vector<DKNameTreeEntry> dkNameTreeRead(const DKDict* root);

struct DKNumTreeEntry {
  std::int64_t key;
  DKObj value;  ///< as stored
};

/// The entry with the largest key up to `key`. False when there is none.
bool dkNumTreeFindLower(const DKDict* root, std::int64_t key, DKNumTreeEntry& entry);

/// All entries, by ascending key.
std::vector<DKNumTreeEntry> dkNumTreeRead(const DKDict* root);

/// Sets or adds an entry and brings the limits above it up to date. An empty dictionary becomes a tree.
void dkNumTreePut(DKDict* root, std::int64_t key, const DKObj& value);
bool dkNumTreeRemove(DKDict* root, std::int64_t key);
