// Small letters that are drawn as capitals: other fonts need to be told so.
#pragma once

#include <cstdint>
#include <vector>

struct DKTLStory;

/// Whether letters from `first` to before `end` are such; empty where none is.
std::vector<bool> vnkFindSmallCapitals(const DKTLStory& story, std::uint32_t first, std::uint32_t end);
