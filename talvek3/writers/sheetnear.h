// Texts around tables: heads above their columns, labels beside their rows and sums below them are part of what people
// see as one table, whether it was read so or not.
#pragma once

#include <vector>

#include "talvek3/writers/sheetcells.h"

/// Moves cells of `rest` to the tables that they stand at: into the row of their line and the column that they are in.
void sheetTakeNear(std::vector<SheetTable>& tables, SheetTable& rest);
