// Quotations, boxes and lists that running text runs around, as it does around pictures.
#pragma once

#include <cstdint>
#include <map>

struct VNKObstacles;
struct VNKPage;

/// Marks their words (VNKWord::inset), and those of icons (VNKPage::icons).
void vnkPageFindInsets(VNKPage& page);
/// Adds their boxes to what text runs around, in each direction.
void vnkPageAddInsets(const VNKPage& page, std::map<std::uint16_t, VNKObstacles>& obstacles);
