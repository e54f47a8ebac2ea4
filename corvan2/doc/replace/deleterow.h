// Takes a row out of a table whose texts somebody has deleted one by one. Rows that wait to be filled in stay.
#pragma once

#include "global/quad.h"

struct DKPage;

/// The one at a place; what is below it comes up. Returns 0 or an error code: VNK_NOT_IN_SCOPE where that isn't so.
int vnkPageTakeEmptyRow(DKPage* page, Point at);
