// Office programs set tables in their own fonts, which may be wider: columns that are too narrow for a word would break
// it.
#pragma once

#include <vector>

#include "corvan2/doc/items/ditem.h"

class ExportLetterWidths;

/// `columns` are as wide as the page lets them be. Those that are too narrow for their words, or for texts on one line,
/// get what others have to spare. `margins`: beside the texts of a cell, both together.
void docxFitColumns(const VNKTable& table, const ExportLetterWidths& widths, double margins,
                    std::vector<double>& columns);
