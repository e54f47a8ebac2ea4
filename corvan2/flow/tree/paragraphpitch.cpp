/*
 * Gathers the steps between neighbouring texts that look like the given one, on its page and those
 * around, and picks the commonest that is neither a step from line to line nor a number of blank
 * lines. Steps between lines go into the same list on purpose: they first tell the real leading
 * and are then taken out.
 */
#include "corvan2/flow/tree/paragraphpitch.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "corvan2/flow/tree/strippages.h"
#include "corvan2/page/tree/linereach.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "corvan2/page/tree/treelists.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/vnkerror.h"

namespace {

using Pitches = std::vector<double>;

// The one that comes most often; programs round the places of lines.
std::optional<double> findMost(const Pitches& pitches, double from, double to) {
  constexpr double kRounded = 0.15;  // points
  std::optional<double> found;
  std::ptrdiff_t most = 0;
  for (const double pitch : pitches) {
    const auto count =
        std::ranges::count_if(pitches, [pitch](double each) { return std::fabs(each - pitch) < kRounded; });
    // A pitch counts itself, so the first one in range sets found before a tie can read it. Ties
    // go to the smaller pitch: of 20.0, 20.1 and 26 it is 20.0.
    if (pitch > from && pitch < to && (count > most || (count == most && pitch < *found))) found = pitch, most = count;
  }
  return found;
}

void addPitches(const VNKPageTree& tree, const VNKNode& text, Pitches& pitches) {
  const auto isSame = [&text](const VNKNode& other) {
    return other.kind == VNKNodeKind::Text && vnkNodeIsLike(text, other) && vnkTextIsBold(text) == vnkTextIsBold(other);
  };
  vnkNodeForEach(*tree.root, [&](const VNKNode& stack) {
    if (stack.kind != VNKNodeKind::Stack || vnkNodeFindTable(stack)) return;
    for (std::size_t i = 0; i + 1 < stack.kids.size(); ++i) {
      const VNKNode &above = *stack.kids[i], &below = *stack.kids[i + 1];
      if (!isSame(above) || !(below.table || isSame(below))) continue;
      // Tables want no white of their own.
      const double next = below.table ? below.box.top - vnkNodeGetEdge(above, true) + above.base : below.base;
      // Places grow upwards here, so a step down is positive. Before a table the base cancels out,
      // which leaves the way from the edge of the text to the top of the table.
      pitches.push_back(above.base - next);
    }
  });
}

}  // namespace

std::optional<double> vnkFindPitchOfParagraphs(DKPage* page, const VNKNode& text, double leading) {
  constexpr double kSame = 0.05, kMost = 4;     // times the leading
  constexpr double kExact = 0.15, kFar = 0.03;  // points; times the pitch, where no lines tell their leading
  if (vnkNodeFindTable(text) || &vnkTextGetRow(text) != &text) return {};  // items of lists may stand apart otherwise
  Pitches pitches;
  const int at = dkDocFindPage(page->doc, page->ref), first = std::max(at - 1, 0);
  DKPage* begin = at > 0 ? dkDocGetPage(page->doc, first) : page;
  if (!begin) return vnkErrorClear(), std::nullopt;
  for (const VNKStripPage& each : VNKStripPages(begin, at - first + 1, nullptr, {}).all)
    addPitches(each.tree, text, pitches);
  const std::optional<double> lines = findMost(pitches, (1 - kSame) * leading, (1 + kSame) * leading);
  const double line = lines.value_or(leading);
  std::erase_if(pitches, [&](double pitch) {
    return std::fabs(pitch - line * std::round(pitch / line)) < (lines ? kExact : kFar * pitch);  // blank lines
  });
  return findMost(pitches, (1 + kSame) * leading, kMost * leading);
}
