#include "dkd/layout/dkcolumns.h"

#include <algorithm>
#include <cmath>

#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlstyle.h"

// Adds the places of a line's words behind white space that is wider than blanks are.
static void addBegins(const DKTLStory& story, const DKTLLine& line, std::vector<double>& begins) {
  constexpr double kLeast = 0.49;  // ems, as stands behind many numbers
  constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK | DKTL_TAB, kEnd = DKTL_PARA_END | DKTL_LINE_BREAK;
  double x = line.x - story.galleys[line.galley].box.left, white = 0;
  for (std::uint32_t i = line.first; i < line.end && !(story.chars[i].flags & kEnd); ++i) {
    const DKTLChar& c = story.chars[i];
    const double width = dkTLCharWidth(story, c);
    if (c.flags & kWhite) {
      white += width;
    } else {
      if (i > line.first && white > kLeast * std::abs(dkTLStyleUnit(story.styles[c.style]))) begins.push_back(x);
      white = 0;
    }
    x += width;
  }
}

std::vector<DKTLTab> dkTLFindColumns(const DKTLStory& story, std::size_t line) {
  constexpr std::size_t kNear = 4;  // lines above, and as many below
  constexpr double kSame = 0.3;     // points
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, story.lines[line].galley);
  std::vector<double> begins;
  for (std::size_t i = std::max<std::size_t>(lines.first, line - std::min(line, kNear));
       i < std::min<std::size_t>(lines.end, line + kNear + 1); ++i)
    if (i != line) addBegins(story, story.lines[i], begins);
  std::ranges::sort(begins);
  std::vector<DKTLTab> columns;
  for (std::size_t i = 1; i < begins.size(); ++i) {
    const bool known = !columns.empty() && begins[i] - columns.back().at < 2 * kSame;
    if (!known && begins[i] - begins[i - 1] < kSame) columns.push_back({begins[i - 1], DKTLTabKind::Start});
  }
  return columns;
}
