// Redacts a text wherever a document has it.
#pragma once

#include <vector>

#include "dkd/edit/dkpageredact.h"

class VNKProgress;

struct VNKRedacted {
  std::size_t count = 0;        ///< places
  int first = -1, last = -1;    ///< pages that have changed, unless it can be any of them
  std::vector<int> damaged;     ///< pages that stayed as they are, and so may still have the text
  std::vector<int> unreadable;  ///< pictures, and pages in letters that no program can tell
  bool stopped = false;         ///< by `progress`; the pages behind the last one were not searched
};

/// On all pages and in whatever goes with them.
VNKRedacted vnkDocRedactText(DKDoc* doc, const DKTextSearch& search, const DKRedactStyle& style, VNKProgress* progress);
