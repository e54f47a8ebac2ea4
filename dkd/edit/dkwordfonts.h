// Words have letters of one typeface. Where a font lacks one of them, the whole word is set in the one that stands in,
// and in its own again as soon as that has all of its letters. Short texts of one line, such as headings, names and
// prices, go as a whole.
#pragma once

#include "dkd/layout/dktlstory.h"

/// For the words that reach into a part of the text that was just edited.
void dkTLDressWords(DKTLStory& story, std::uint32_t first, std::uint32_t end);
