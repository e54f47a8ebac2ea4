// Lists whose rows begin with their numbers, in a column of their own: "2.", "3." A new row gets the next one by
// itself, and those below it count on.
#pragma once

#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/rows/rowplace.h"
#include "global/ichar.h"

struct DKPage;

/// The number of a row below the one with these texts. Empty where the first texts don't count the rows.
istr vnkFindNextNumber(DKPage* page, const std::vector<VNKRowPlace>& row);
/// Writes it into the first cell of the new row. Returns 0 or an error code.
int vnkWriteNumber(DKPage* page, const VNKEmptyCell& cell, istrview number);
/// Those below a height of this column that begin with the same number count on from it. Returns 0 or an error code.
int vnkCountRowsOn(DKPage* page, const VNKRowPlace& column, double below, istrview number);
