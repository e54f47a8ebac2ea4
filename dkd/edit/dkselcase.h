// Selected text in capitals, in small letters, or with a capital for each word.
#pragma once

#include "dkd/edit/dksel.h"
#include "global/icharcase.h"

/// The letters keep their looks. The selection may become longer, for a few letters have two capitals.
int dkTLSelectChangeCase(DKTLSelection& range, IstrCase mode);
