/*
 * Finds the first two lines near the top of the page that stand at the same height, and takes them
 * for the two ends of a dateline if they touch the outer edges of the columns, are short and have
 * white space below.
 */
#include "corvan2/page/columns/datelines.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

std::optional<double> vnkFindDateline(const VNKPage& page, double left, double right) {
  constexpr std::size_t kMostAbove = 4;  // lines
  constexpr double kDown = 2;            // ems to the columns
  constexpr double kLongest = 0.5;       // of the page's text, both ends together
  std::vector<const VNKLine*> lines;
  for (const VNKLine& line : page.lines)
    if (line.turn == page.mainTurn && !line.running) lines.push_back(&line);
  std::ranges::stable_sort(lines, std::greater{}, &VNKLine::base);
  // Up to four lines may stand alone above it. The line after the pair must exist too, as the
  // space below is measured to it.
  for (std::size_t i = 0; i + 2 < lines.size() && i <= kMostAbove; ++i) {
    const VNKLine &one = *lines[i], &other = *lines[i + 1], &next = *lines[i + 2];
    const double size = std::max(one.size, other.size);
    if (one.base - other.base > kVNKAligned * size) continue;  // it stands above all columns
    const VNKLine &begin = one.left < other.left ? one : other, &end = one.left < other.left ? other : one;
    // With columns from 50 to 550, both ends together must be narrower than 250.
    const bool isDateline = vnkIsAligned(begin.left, left, size) && vnkIsAligned(end.right, right, size) &&
                            other.base - next.base > kDown * size &&
                            begin.right - begin.left + end.right - end.left < kLongest * (right - left);
    // The first pair at one height decides: if it fails, nothing further down is tried.
    return isDateline ? std::optional(std::min(begin.bottom, end.bottom)) : std::nullopt;
  }
  return {};
}
