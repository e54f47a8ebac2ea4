// Takes a row out of a table; what is below it comes up.
#pragma once

#include "global/quad.h"

struct DKPage;

/// The one at a place, with all its texts, lines and grounds. Returns 0 or an error code: VNK_NOT_IN_SCOPE where it
/// can't go by itself.
int vnkPageDeleteRow(DKPage* page, Point at);
/// The same for one whose texts somebody has deleted one by one. Rows that wait to be filled in stay.
int vnkPageTakeEmptyRow(DKPage* page, Point at);
