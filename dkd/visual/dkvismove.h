// Objects that go from one page of a document to another, as they are now: with all edits that no file has yet.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// A copy of an object of another page, with all that is in it. It needs nothing of that page, lies on no layer and is
/// in no group yet. Texts forget the frame that they stood in.
DKVisual* dkVisCopyToPage(DKPage* page, const DKVisual* visual);
