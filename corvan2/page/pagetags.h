// What the structure of a tagged document says about the texts of a page.
#pragma once

#include <unordered_map>
#include <vector>

struct DKDict;
struct DKPage;
struct DKText;

/// The elements of each text, from the outer one to that which it belongs to. Nothing for documents without tags.
std::unordered_map<const DKText*, std::vector<const DKDict*>> vnkPageReadTags(DKPage* page);
