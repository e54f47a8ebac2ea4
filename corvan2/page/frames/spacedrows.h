// Texts side by side that belong together though they are no columns: the entries of a menu, the address in the head of
// a letter, a date with its time and its place. One gap is between all of them.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "global/quad.h"

struct VNKPage;

struct VNKSpacedRow {
  std::size_t first, end;  ///< into the texts that were given
  double gap;
};

/// The row around one of these texts, which stand on one baseline from left to right. `others`: all that is written or
/// drawn around them; where some of that begins or ends with them, they are cells. `size`: of their letters.
std::optional<VNKSpacedRow> vnkFindSpacedRow(const std::vector<Rect>& texts, std::size_t own, double size,
                                             const std::vector<Rect>& others);

/// For each line of a page whether it stands in such a row.
std::vector<bool> vnkPageFindSpacedLines(const VNKPage& page);
