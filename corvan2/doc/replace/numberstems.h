// The clauses of a section that gets another number: "8.1" of "8." becomes "7.1". Their new digits are copies of those
// that others of the page begin with, so they look like the rest, wherever their letters come from.
#pragma once

#include <span>

#include "dkd/visual/dkpagetext.h"

struct DKPage;

struct VNKNumberStem {
  istr old, anew;  ///< "8" and "7"
};

/// `numbers`: all of the page, as they are now. Returns 0 or an error code: VNK_NOT_IN_SCOPE where no number begins
/// with such digits yet.
int vnkPageChangeStems(DKPage* page, std::span<const DKPageText> numbers, std::span<const VNKNumberStem> stems);
