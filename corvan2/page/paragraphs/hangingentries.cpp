#include "corvan2/page/paragraphs/hangingentries.h"

#include <algorithm>
#include <cmath>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

// Where first lines are set in, these follow short ones, and lines at the edge follow full ones. Here it is the other
// way round.
double vnkFindHangingLines(const VNKPage& page, const VNKGalley& galley, double edge) {
  constexpr double kLeast = 0.5, kMost = 5, kSlack = 0.1;        // ems
  constexpr int kFewestLines = 3, kFewestEnds = 2, kOneIn = 10;  // of which one may end early, by hand
  double begin = HUGE_VAL;
  for (const std::uint32_t i : galley.lines) begin = std::min(begin, page.lines[i].left);
  double in = HUGE_VAL;
  int hanging = 0, early = 0, ended = 0;
  for (std::size_t i = 0; i < galley.lines.size(); ++i) {
    const VNKLine& line = page.lines[galley.lines[i]];
    if (line.fixed || line.leader || line.endsAtEdge) return HUGE_VAL;
    const bool hangs = line.left > begin + kVNKAligned * line.size;
    if (hangs && in == HUGE_VAL) in = line.left;
    if (hangs && !vnkIsAligned(line.left, in, line.size)) return HUGE_VAL;
    if (i == 0) continue;
    const VNKLine& above = page.lines[galley.lines[i - 1]];
    const bool full = above.hyphen || above.right + above.blank + line.firstWord > edge - kSlack * line.size;
    hanging += hangs;
    early += hangs && !full;
    ended += !hangs && !full;
  }
  const double size = page.lines[galley.lines.front()].size;
  const bool found = hanging >= kFewestLines && early * kOneIn <= hanging && ended >= kFewestEnds &&
                     in > begin + kLeast * size && in < begin + kMost * size;
  return found ? in : HUGE_VAL;
}
