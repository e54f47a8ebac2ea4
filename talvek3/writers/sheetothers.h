// What stands in no table of a document, for a sheet of its own: people miss nothing of their pages there.
#pragma once

#include <optional>

#include "talvek3/writers/sheetcells.h"

/// Each text in a cell: beside what stands on its line, and in a column with what stands above and below it. Without
/// cells where tables have it all. `page`: all that this one says, also in its tables.
SheetTable sheetReadOthers(const VNKContent& content, std::optional<int> page = {});
