// How far up and down the font of a line reaches: that is the room that office programs give it on a page.
#pragma once

#include <optional>

#include "corvan2/page/tree/pagenode.h"

class DKFont;

/// From the baseline.
struct VNKLineReach {
  double up = 0, down = 0;
};

/// In units of the font's size. None where the file doesn't tell.
std::optional<VNKLineReach> vnkFontGetReach(const DKFont* font);
/// In points, by all fonts of a line.
std::optional<VNKLineReach> vnkTextGetReach(const VNKNode& text);
/// Where the first line of a node begins, or its last one ends, as an office program has them.
double vnkNodeGetEdge(const VNKNode& node, bool head);
