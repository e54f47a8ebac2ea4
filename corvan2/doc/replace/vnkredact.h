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

/// Where a file still has words that were redacted in the document it was saved from.
struct VNKRedactedLeft {
  std::vector<int> pages;
  bool attached = false;   ///< in attached files, which are somebody's own
  bool elsewhere = false;  ///< in data that pages don't show
  bool IsEmpty() const { return pages.empty() && !attached && !elsewhere; }
};
/// Reads the saved document as other programs would: the text of its pages, and all its strings and streams.
VNKRedactedLeft vnkFindRedacted(DKDoc* redacted, DKDoc* saved);
