// Pages that are one form though their boxes were read as tables: texts of one line would stand in several sheets.
#pragma once

#include <vector>

#include "talvek3/writers/sheetcells.h"

/// Gives each of them one sheet, in place of what `tables` and `rest` have of it.
void sheetJoinPages(const VNKContent& content, std::vector<SheetTable>& tables, SheetTable& rest);
