// Lines that begin at the edges of the paper, in its margins: measures of a layout, and marks of printers that say
// where to cut and to fold. They belong to the sheet, and stay when text beside them moves. So does what a typesetter
// notes on paper that is cut off: no text begins there.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "corvan2/page/columns/blockitems.h"

/// With their arrows, and with what is written on them: numbers of items. `sheet`: the paper, in the space of these.
std::vector<std::size_t> vnkFindSheetMarks(std::span<const VNKBlockItem> items, const Rect& sheet);
