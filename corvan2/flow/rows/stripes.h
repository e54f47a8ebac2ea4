// Grounds of rows that take turns go on doing so where a row has come or gone.
#pragma once

#include <span>

#include "global/quad.h"

struct DKPage;

/// For the table at a point: where two rows below each other have the same ground, though all others take turns, the
/// lower one and all below it get the other one, up to the next title or sum, whose grounds take no turns. `made`: the
/// upper and the lower edge of a row that has no text yet, and so may not be read as one. Returns 0 or an error code.
int vnkPageMendStripes(DKPage* page, Point at, std::span<const double> made = {});
