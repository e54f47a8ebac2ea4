// Another line in what programs print, and in programs: it stands as near to the one above as they all do, and begins
// where that does.
#pragma once

#include <cstdint>
#include <optional>

#include "dkd/layout/dktlstory.h"

/// Where a line begins, from the edge of its frame. None in a paragraph whose lines may be joined, or that has only
/// one.
std::optional<double> dkTLProgramIndent(const DKTLStory& story, std::uint32_t para, std::uint32_t line);
