// Takes a row out of a table whose texts somebody has deleted one by one. Rows that wait to be filled in stay.
#pragma once

#include "global/quad.h"

struct DKPage;

/// The one at a place; what is below it comes up. Returns VNK_NOT_IN_SCOPE, with nothing changed, where that isn't so.
int vnkPageTakeEmptyRow(DKPage* page, Point at);
