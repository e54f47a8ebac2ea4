// Tables right below each other, as wide as each other: people see one sheet. Heads in a frame of their own, groups of
// rows that lines part, and the parts of a form share its columns.
#pragma once

#include <vector>

#include "talvek3/writers/sheetcells.h"

/// Joins them. What stands in one column on the page does so in the sheet.
void sheetJoinStacks(std::vector<SheetTable>& tables);
