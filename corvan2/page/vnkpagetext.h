// The text of a page as people read it: frame by frame, all that can be seen. Words that were parted at a line end keep
// their hyphen, for it may belong to them; dkPageTextFind knows.
#pragma once

#include "dkd/visual/dkpagetext.h"

struct VNKPage;

/// Words that are printed twice to look bold stand there once. `copies`: as often as the page has them, for those who
/// take them away.
DKPageText vnkPageGetText(DKPage* page, bool copies = false);
/// With what nobody sees, but other programs read: texts on layers that are off, hidden ones, and those without a size.
DKPageText vnkPageGetAllText(DKPage* page);
/// The same for each line of a page by itself, by its number.
std::vector<DKPageText> vnkPageGetLineTexts(const VNKPage& page);
