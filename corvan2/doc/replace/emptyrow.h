// Takes a row out of a table that nothing is left in.
#pragma once

#include "global/quad.h"

struct DKPage;

/// The one at a place; what is below it comes up. Returns VNK_NOT_IN_SCOPE, with nothing changed, where something
/// stands in the row or there is none.
int vnkPageTakeEmptyRow(DKPage* page, Point at);
