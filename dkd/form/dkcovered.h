// Which words of a signed page lie under something that was added later, or right beside it.
//
// Programs differ in what they draw of comments and fields. So only the place counts, and never what it shows here.
#pragma once

#include <set>
#include <string>

#include "dkd/object/dkobj.h"

struct DKPage;
class VNKProgress;

/// `added` are comments and fields on the page `now`, 0 for all that are no objects of their own. Returns the page and
/// its words, `page 1, "100 euros"`, or the page alone for pictures and drawings; nothing when none is touched, or
/// somebody stopped it.
std::string dkPageFindCovered(DKPage* before, DKPage* now, const std::set<DKRef>& added,
                              VNKProgress* progress = nullptr);
