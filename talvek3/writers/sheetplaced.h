// Names and amounts that stand beside each other without being a table: the sums below an invoice, and the facts above
// it. Spreadsheets have a place for them, too, and tell what else has none.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/doc/items/ditem.h"

/// The rows of texts that are placed beside each other; nothing where they say no amounts.
std::optional<VNKTable> sheetReadPlaced(const VNKTable& placed);

/// Figures that stand by themselves, but in no table.
std::vector<istr> sheetFindLeft(const VNKContent& content);

/// Short texts that stand right above a table, or beside its rows, and are in none: its heads and labels, as a rule.
std::vector<istr> sheetFindNamesLeft(const VNKContent& content);
