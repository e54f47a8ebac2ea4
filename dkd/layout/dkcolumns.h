// Columns of lists whose lines have no tabs: a tab that is typed there leads to where the lines around it go on.
#pragma once

#include <vector>

#include "dkd/layout/dktlpara.h"

struct DKTLStory;

/// Where words begin below each other behind wide white space, in the lines next to this one; counted from the frame's
/// edge, ascending.
std::vector<DKTLTab> dkTLFindColumns(const DKTLStory& story, std::size_t line);
