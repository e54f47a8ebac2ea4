#include "corvan2/flow/state/senderside.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

// Whether the lines that begin there are the sender's. Those of a table stand on lines with the rest of its rows.
bool isSenderSide(const VNKPage& page, double left) {
  constexpr std::ptrdiff_t kFewest = 6;  // lines
  constexpr double kWidest = 0.6;        // of the text beside it
  const auto isRead = [&page](const VNKLine& line) { return !line.running && line.turn == page.mainTurn; };
  std::ptrdiff_t lines = 0, level = 0;
  double own = 0, text = 0;  // widths
  for (const VNKLine& line : page.lines) {
    if (!isRead(line)) continue;
    if (line.right < left) text = std::max(text, line.right - line.left);
    if (!vnkIsSamePlace(line.left, left)) continue;
    ++lines;
    own = std::max(own, line.right - left);
    level += std::ranges::any_of(page.lines, [&](const VNKLine& other) {
      return isRead(other) && other.right < left && vnkIsAligned(other.base, line.base, line.size);
    });
  }
  return lines >= kFewest && 2 * level < lines && own < kWidest * text;
}

}  // namespace

std::optional<double> vnkPageFindSenderSide(const VNKPage& page) {
  for (const VNKLine& line : page.lines)
    if (!line.running && line.turn == page.mainTurn && vnkLineText(page, line).find(u'@') != istr::npos &&
        isSenderSide(page, line.left))
      return line.left;
  return {};
}
