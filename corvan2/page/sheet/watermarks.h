// Large letters over or under several lines, as "DRAFT" is: they belong to the sheet, and stay when text around them
// moves.
#pragma once

#include <cstdint>
#include <vector>

struct VNKPage;

/// Their lines in ascending order, into VNKPage::lines. `size`: of the text.
std::vector<std::uint32_t> vnkPageFindWatermarks(const VNKPage& page, double size);
