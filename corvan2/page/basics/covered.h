// Texts that nobody sees, for something opaque was drawn over them later.
#pragma once

#include <unordered_map>

struct DKPage;
struct DKVisual;

enum class VNKCover {
  Box,      ///< filled with a colour: the text is no part of what people read
  Picture,  ///< a scan, whose text some programs put there when they recognise it
};

/// Texts lie one above the other where a page was made of several: only the object tells which of them is seen.
std::unordered_map<const DKVisual*, VNKCover> vnkPageFindCoveredTexts(DKPage* page);
