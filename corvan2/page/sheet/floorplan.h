// Plans of flats and houses. They look like tables, but text that grows in one room moves no walls.
#pragma once

#include "corvan2/page/basics/vnkpage.h"

/// Whether most of a page is walls with doors in them, without any running text.
bool vnkPageIsFloorPlan(const VNKPage& page);
