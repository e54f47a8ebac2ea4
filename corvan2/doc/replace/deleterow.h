// Takes a row out of a table; what is below it comes up.
#pragma once

#include "global/quad.h"

struct DKPage;

/// Whether a row of a table is at a place, and others have text.
bool vnkPageHasRow(DKPage* page, Point at);
/// With all its texts, lines and grounds. Returns 0 or an error code: VNK_NOT_IN_SCOPE where it can't go by itself.
int vnkPageDeleteRow(DKPage* page, Point at);
/// The same for one whose texts somebody has deleted one by one. Rows that wait to be filled in stay.
int vnkPageTakeEmptyRow(DKPage* page, Point at);
