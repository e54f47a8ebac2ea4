// Ruled lines on which text stands, as under the titles of a curriculum vitae or of a web page: who takes hold of a
// title gets its line, too.
#pragma once

#include <vector>

#include "dkd/layout/dktlstory.h"

/// Those that titles among these lines of a frame stand on, whatever comes below them.
std::vector<DKVisual*> vnkLinesFindRules(const DKTLStory& story, std::uint32_t galley, std::uint32_t first,
                                         std::uint32_t end);
