// Letters that were placed one by one: along a curve or a seal, tilted, mirrored, in any order. Lines have no room for
// them, yet people read them in one go.
#pragma once

#include <vector>

#include "dkd/visual/dkpagetext.h"

struct DKGroup;

/// Two readings: each letter behind the one whose end it touches, and in the order in which all were drawn.
std::vector<DKPageText> dkTextsReadTrails(const DKGroup* root);
