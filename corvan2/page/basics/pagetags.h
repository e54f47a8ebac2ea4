// What the structure of a tagged document says about the texts and images of a page.
#pragma once

#include <unordered_map>
#include <vector>

struct DKDict;
struct DKPage;
struct DKVisual;

/// The elements of each of them, from the outer one to that which it belongs to. Nothing for documents without tags.
std::unordered_map<const DKVisual*, std::vector<const DKDict*>> vnkPageReadTags(DKPage* page);
