// Sheets of cards, labels or tickets that are to be cut apart: each says the same, or nearly so.
#pragma once

#include "corvan2/page/basics/vnkpage.h"

/// Whether nearly all lines of a page stand there again and again, each time as far from the last one.
bool vnkPageIsCardSheet(const VNKPage& page);
