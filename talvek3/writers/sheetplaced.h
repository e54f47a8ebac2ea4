// Names and amounts that stand beside each other without being a table: the sums below an invoice, and the facts above
// it. Spreadsheets have a place for them, too, and tell what else has none.
#pragma once

#include <optional>
#include <vector>

#include "corvan2/doc/items/ditem.h"

/// The lines that an author ended in a paragraph, each with its height.
std::vector<DItem> sheetPartLines(const DItem& item);

/// The rows of texts that are placed beside each other; nothing where they say no amounts.
std::optional<VNKTable> sheetReadPlaced(const VNKTable& placed);

/// What stands right above a table and names it: a heading, a caption, or one short line. Empty where nothing does.
istr sheetFindTitle(const std::vector<DItem>& items, const DItem& table, const std::vector<CharStyle>& styles);

/// What people see and no sheet has.
struct SheetLeft {
  std::vector<istr> figures = {};  ///< that stand by themselves
  std::vector<istr> names = {};    ///< short texts right above a table, or beside its rows: heads and labels, as a rule
};
SheetLeft sheetFindLeft(const VNKContent& content);
