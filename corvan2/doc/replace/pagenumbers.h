// Page numbers in the text that follow when pages are moved, or when they are copied to other pages.
#pragma once

#include "dkd/edit/dksel.h"

enum class VNKNumberStyle { Simple, LowerRoman, UpperRoman };

/// The number of a page, from 0, with `offset` added. Empty where there is no such numeral.
istr vnkPageNumberText(int page, VNKNumberStyle style, int offset);

/// Puts the number of the caret's page into the text; vnkShowStory brings it to the page.
int vnkInsertPageNumber(DKTLSelection& caret, VNKNumberStyle style, int offset);

/// Writes the numbers of a page anew, as far as they are others now, and counts these. Returns 0 or an error code.
int vnkPageUpdateNumbers(DKPage* page, int& count);
/// The same for all pages.
int vnkDocUpdateNumbers(DKDoc* doc, int& count);
