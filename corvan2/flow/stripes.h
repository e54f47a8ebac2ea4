// Grounds of rows that take turns go on doing so where a row has come or gone.
#pragma once

#include "global/quad.h"

struct DKPage;

/// For the table at a point: where two rows below each other have the same ground, though all others take turns, the
/// lower one and all below it get the other one. Returns 0 or an error code.
int vnkPageMendStripes(DKPage* page, Point at);
