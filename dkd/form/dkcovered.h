// Which words of a signed page lie under something that was added later, or right beside it.
//
// Programs differ in what they draw of comments and fields. So only the place counts, and never what it shows here.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKPage;
class VNKProgress;

/// `added` are comments and fields on the page `now`, 0 for all that are no objects of their own. Returns the page and
/// its words, `page 1, "100 euros"`, or the page alone for pictures and drawings; nothing when none is touched, or
/// somebody stopped it.
std::string dkPageFindCovered(DKPage* before, DKPage* now, const std::set<DKRef>& added,
                              VNKProgress* progress = nullptr);

/// What a comment on the page says, with the page: the words that it shows, then its text where that is another.
std::string dkPageQuoteComment(DKPage* page, const DKDict* comment);

/// What lies under comments on the page, in the same form: who takes them away brings it to light. Plain marks on words
/// hide none.
std::string dkPageFindUnder(DKPage* page, const std::vector<const DKDict*>& comments, VNKProgress* progress = nullptr);
