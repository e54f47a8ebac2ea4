/*
 * Tells from where other lines stand whether a line grows from its left edge, so that it isn't
 * taken for a centred one. The tests don't call each other and change nothing. Two look through
 * the whole page, the others through the frame's lines in their order there. The first three know
 * `each` by its address, so it must be an element of `page.lines`, not a copy.
 */
#include "corvan2/page/paragraphs/linebegins.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/sheet/margins.h"

bool vnkLineBeginsWhereOthersDo(const VNKPage& page, const VNKLine& each, bool countsAlike) {
  constexpr int kChance = 2;  // other lines in the middle may be as wide
  int same = 0;
  const double slack = vnkLineGetSlack(each);
  for (const VNKLine& other : page.lines) {
    if (&other == &each || other.turn != each.turn || other.running != each.running ||
        !vnkIsExactly(other.left, each.left))
      continue;
    // The larger slack of the two lines holds, whichever of them is asked about.
    const double alike = std::max({kVNKSamePlace, slack, vnkLineGetSlack(other)});
    // One line that ends elsewhere settles it; of those that end alike it takes a third.
    if (std::abs(other.right - each.right) > alike || (countsAlike && ++same > kChance)) return true;
  }
  return false;
}

bool vnkLineBeginsWithNext(const VNKPage& page, const VNKGalley& galley, const VNKLine& each) {
  const auto begin = galley.lines.begin(), end = galley.lines.end();
  const auto at = std::find_if(begin, end, [&](std::uint32_t i) { return &page.lines[i] == &each; });
  const auto beginsThere = [&](std::uint32_t i) {
    const VNKLine& other = page.lines[i];
    return vnkIsExactly(other.left, each.left) && !vnkIsAligned(other.right, each.right, each.size);
  };
  // A line that isn't in this frame gives false before its neighbours are read.
  return at != end && ((at != begin && beginsThere(*(at - 1))) || (at + 1 != end && beginsThere(*(at + 1))));
}

bool vnkLineBeginsLikeParagraphs(const VNKPage& page, const VNKGalley& galley, const VNKLine& each) {
  constexpr double kMostIndent = 5, kEdge = 0.3;  // ems; the second one: lines of a scan are a little askew
  constexpr std::ptrdiff_t kFewest = 2;
  // With the box at 100 and a size of 10, a line at 115 has 1.5 ems and may pass; one at 160 has 6
  // and fails.
  const double indent = (each.left - galley.box.left) / each.size;
  if (indent < 1 || indent > kMostIndent) return false;
  std::ptrdiff_t found = 0;
  for (auto next = galley.lines.begin(); next != galley.lines.end() && std::next(next) != galley.lines.end(); ++next) {
    const VNKLine &first = page.lines[*next], &second = page.lines[*std::next(next)];
    // The second line's first word must have lacked room above: 480 + 3 + 25 is beyond a box that
    // ends at 500.
    found += &first != &each && vnkIsAligned(first.left, each.left, each.size) &&
             std::abs(second.left - galley.box.left) < kEdge * each.size &&
             first.right + first.blank + second.firstWord > galley.box.right &&  // else it begins a text of its own
             !vnkIsAligned(first.right, each.right, each.size);
  }
  return found >= kFewest;
}

bool vnkLineGoesOnWithRow(const VNKPage& page, const VNKLine& each) {
  constexpr double kFar = 3;  // ems
  const auto findBefore = [&page](const VNKLine& line) {
    const VNKLine* nearest = nullptr;
    for (const VNKLine& other : page.lines)
      if (other.turn == line.turn && other.right < line.left && vnkIsSamePlace(other.base, line.base) &&
          vnkIsSameSize(other.size, line.size) && (!nearest || other.right > nearest->right))
        nearest = &other;
    return nearest;
  };
  const VNKLine* before = findBefore(each);
  const VNKLine* first = before ? findBefore(*before) : nullptr;
  const auto isBehind = [&each](const VNKLine& other) {
    return other.turn == each.turn && other.left > each.right && vnkIsSamePlace(other.base, each.base);
  };
  // `first` implies `before`, so both can be read here. Texts at 0 to 20 and 50 to 70 want this
  // one at about 100.
  return first && each.left - before->right < kFar * each.size &&
         vnkIsSamePlace(each.left - before->right, before->left - first->right) &&
         std::ranges::none_of(page.lines, isBehind);
}
