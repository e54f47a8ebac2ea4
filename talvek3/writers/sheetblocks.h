// Texts that stand beside each other in rows, though no table has parted them.
#pragma once

#include <span>
#include <vector>

#include "talvek3/writers/sheetcells.h"

/// Gives texts their columns, as few as there can be: each has an edge in the white between texts of one row. They are
/// in order, row by row. Returns the edges, one more than there are columns.
std::vector<double> sheetFindColumns(std::span<SheetCell> texts);

/// Puts texts that stand beside each other in a cell, such as a small table amid the lines of a form, into rows and
/// columns of their own. `left` is where the table begins.
void sheetPartCell(SheetTable& table, double left, std::size_t cell, std::vector<SheetCell> texts);
/// Whether some of them do.
bool sheetStandBeside(std::span<const SheetCell> texts);
