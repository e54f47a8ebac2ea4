// Objects that go from one page of a document to another, as they are now: with all edits that no file has yet.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// A copy of an object of another page, with all that is in it. It needs nothing of that page, lies on no layer and is
/// in no group yet. Texts forget the frame that they stood in.
DKVisual* dkVisCopyToPage(DKPage* page, const DKVisual* visual);

/// Moves objects to the top of another page and transforms them. What clipped them there goes along, and so do their
/// layers. `objects` are then those of the other page. Returns 0 or an error code; after one, both pages are as they
/// were.
int dkVisMoveToPage(DKPage* from, DKPage* to, std::vector<DKVisual*>& objects, const DKMatrix& matrix);
