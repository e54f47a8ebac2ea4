// Text boxes that were read wrongly, put right by hand.
#pragma once

#include <span>

#include "dkd/layout/dktlstory.h"

/// Whether text of other boxes lies in a frame.
bool vnkGalleyHasOtherText(const DKTLStory& story, std::uint32_t galley);

/// Makes one text box of all words that lie in some areas of a page, which are given in page space. Nothing on the page
/// moves. What is left of other boxes stays a box each. All stories of the page are made anew afterwards. Returns 0 or
/// an error code.
int vnkPageRebuildBox(DKPage* page, std::span<const Quad> areas);
