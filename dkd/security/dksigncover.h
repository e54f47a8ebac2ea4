// Whether what came after a signature hides a part of a page that was signed: a white box with another price.
//
// Pages are compared by what they show in a place: letters, pictures and drawings of the page itself, and those of its
// fields and comments. Lines and empty boxes are where people sign and write.
#pragma once

#include <set>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

struct DKDoc;
struct DKPage;

struct DKCovered {
  int page = -1;  ///< -1: none
  DKRef by = 0;   ///< the widget that lies over it
};
/// The first page on which one of these widgets of `now` paints over something that `before` shows there.
DKCovered dkDocFindCovered(DKDoc* before, DKDoc* now, const std::set<DKRef>& widgets);

/// Whether a page shows something in a place, beside the widgets `but`.
bool dkPageShowsIn(DKPage* page, const Rect& place, const std::set<DKRef>& but = {});
