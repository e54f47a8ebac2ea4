// What stands at the foot of a page and stays there, whatever the rows above it need.
#pragma once

#include <cstdint>
#include <vector>

struct VNKPage;

/// Its top, in page space; far below the page without any. Running feet, what white parts from the rest, and footnotes
/// below the lower edge of a row. `watermarks`: lines that are some.
double vnkPageFindFooter(const VNKPage& page, const std::vector<std::uint32_t>& watermarks, double row);
