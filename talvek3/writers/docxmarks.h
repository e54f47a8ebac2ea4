// What headers and footers of Word files show beside their text: watermarks, and how many pages there are.
#pragma once

#include <string>

#include "corvan2/doc/items/ditem.h"

struct ExportSection;

/// Stand in texts for the number of the page, and for that of all pages.
constexpr ichar kPageNumber = u'\uFFFC', kPageCount = u'\uFFFB';

/// Puts kPageCount in place of the 6 of "Page 1 of 6", if there are so many `pages`: the copy may have others.
void docxMarkPageCount(ParaInfo& para, std::size_t pages);

/// How the pages of a section are counted; nothing where they go on as usual.
std::string docxWriteNumbers(const ExportSection& section);

/// A paragraph for headers that shows a slanted text behind all that stands on their pages. `id` is its alone.
std::string docxWriteWatermark(const DItem& mark, const CharStyle& letters, int id);
