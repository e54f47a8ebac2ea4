// Watermarks of Word files.
#pragma once

#include <string>

#include "corvan2/doc/ditem.h"

/// A paragraph for headers that shows a slanted text behind all that stands on their pages. `id` is its alone.
std::string docxWriteWatermark(const DItem& mark, const CharStyle& letters, int id);
