// Page labels: the numbers that a document shows for its pages, like "iii" or "A-7".
//
// The catalogue's PageLabels divide the pages into ranges; each range numbers its pages in one style.
#pragma once

#include <vector>

#include "global/ichar.h"

struct DKDoc;
struct DKPage;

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
/// Its pages belong to the range before it then. The first pages have plain numbers.
void dkDocRemovePageLabel(DKDoc* doc, int start);

// ---- Pages come and go, and each range numbers those that it has left on without a gap. To be told when the pages
// have changed already.

/// New pages belong to the range before them, and to the first one when there is none before.
void dkDocLabelsInserted(DKDoc* doc, int index, int count);
void dkDocLabelsDeleted(DKDoc* doc, int first, int last);
/// As dkDocMovePages has it. Pages that only change places within their range stay in it.
void dkDocLabelsMoved(DKDoc* doc, int first, int last, int target);
/// The last pages, from `index` on, were copied from these, whose labels they keep.
void dkDocCopyPageLabels(DKDoc* doc, int index, const std::vector<DKPage*>& pages);
