// Which lines at the head and the foot of a page are its running heads and feet.
#pragma once

#include <vector>

#include "corvan2/page/sheet/pagefacts.h"

struct VNKPagesAround {
  std::vector<const VNKPageFacts*> pages;   ///< in their order, with the page itself
  std::vector<const VNKPageFacts*> others;  ///< without it
  double size = 0;                          ///< of most of their text
};
struct VNKRunningHeads {
  std::vector<VNKSurroundings::Running> all;  ///< also where only other pages have some
  std::vector<VNKSurroundings::Running> own;
};
/// The page has its lines, and is number `index` of the document.
VNKRunningHeads vnkFindRunning(const VNKPage& page, int index, const VNKPageFacts& own, const VNKPagesAround& around);
