// What was added to a signed page shows there, and which words of the page lie under it or right beside it.
//
// Programs differ in what they draw of comments and fields. So only the place counts, and never what it shows here, but
// for marks on words, which all draw alike.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

struct DKPage;
class VNKProgress;

/// Puts a page with its words behind others.
void dkAddPage(std::string& pages, const std::string& page);

/// Pages with their words: `page 1, "100 euros"`, or the page alone for pictures and drawings. Empty for nothing.
struct DKAddedToPage {
  std::string shown;    ///< by comments that are more than marks on words and the icons of notes
  std::string covered;  ///< what lies under or beside all that was added
};
/// `added` are comments and fields on the page `now`, 0 for all that are no objects of their own. Nothing when somebody
/// stopped it.
DKAddedToPage dkPageFindAdded(DKPage* before, DKPage* now, const std::set<DKRef>& added,
                              VNKProgress* progress = nullptr);

/// Whether a mark paints a light ground behind words, and nothing else, also in programs that draw it by themselves.
bool dkAnnotIsPlainMarker(const DKDict* annot);

/// What a comment on the page says, with the page: the words that it shows, then its text where that is another.
std::string dkPageQuoteComment(DKPage* page, const DKDict* comment);

/// What lies under comments on the page, in the same form: who takes them away brings it to light. Plain marks on words
/// hide none.
std::string dkPageFindUnder(DKPage* page, const std::vector<const DKDict*>& comments, VNKProgress* progress = nullptr);

/// For each of these words, whether what was added to a page leaves little of the contrast to its ground.
std::vector<bool> dkPageFindHidden(DKPage* page, const std::set<DKRef>& added, const std::vector<Rect>& words);
