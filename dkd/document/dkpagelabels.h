// Page labels: the numbers that a document shows for its pages, like "iii" or "A-7".
//
// The catalogue's PageLabels divide the pages into ranges; each range numbers its pages in one style.
#pragma once

#include <vector>

#include "global/ichar.h"

struct DKDoc;

struct DKPageLabel {
  int start = 0;   ///< the first page of the range, from 0
  char style = 0;  ///< D decimal, R and r roman, A and a letters; 0: no number, only the prefix
  int first = 1;   ///< the number of the first page
  istr prefix;
};

/// The label of a page; its number where the document has no labels.
istr dkDocGetPageLabel(DKDoc* doc, int index);
istr dkPageLabelGetStr(const DKPageLabel& label, int index);

/// "iv" of page 4 becomes "iv (4)"; a label that is the page's number stays alone.
istr dkPageLabelAddPageNumber(istrview label, int pageNumber);

/// The ranges by ascending pages.
std::vector<DKPageLabel> dkDocGetPageLabels(DKDoc* doc);
/// Adds a range, or changes the one that starts at the same page.
void dkDocSetPageLabel(DKDoc* doc, const DKPageLabel& label);
void dkDocRemovePageLabel(DKDoc* doc, int start);
