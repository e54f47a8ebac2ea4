// Text where there was none.
#pragma once

#include "dkd/visual/dkvisual.h"
#include "global/ichar.h"

struct DKPage;

/// Puts a line of black text on top of a page, level as the page is shown. Its baseline begins at a point in page
/// space. Returns 0, or an error code when no font has a character; then the page is as it was.
int dkPageInsertText(DKPage* page, Point at, DKFont* font, double size, istrview string, DKText*& text);
