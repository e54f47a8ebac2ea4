// Words: what the text objects of a page show between white space.
#pragma once

#include <cstdint>
#include <optional>

struct DKText;
struct VNKPage;

/// Whether white space before a code is read as a blank, where the file says it.
std::optional<bool> vnkHasGapBefore(const DKText* text, std::uint32_t code);

void vnkPageFindWords(VNKPage& page);
