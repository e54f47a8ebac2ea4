// Numbered clauses and steps: running numbers stand in a column of their own, and text that breaks beside them. They
// are lists and no tables, also where short clauses fill no line, and where two columns of them have lines at one
// height. So are lists with bullets beside each other, as slides have them.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct VNKPage;

/// The box of each clause, in the upright space of a turn. What counts the rows of a table has values beside it, or
/// lines between the rows.
std::vector<Rect> vnkPageFindClauses(const VNKPage& page, std::uint16_t turn);
