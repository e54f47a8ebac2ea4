// Which cells of a spreadsheet can be counted with: numbers, amounts of money, shares and dates, each with the format
// that shows it as the page does.
#pragma once

#include <string>
#include <vector>

struct SheetTable;

/// Fills in SheetCell::number. `language` is the document's, and may be empty: it tells what a comma is where no number
/// does. Codes stay text: "007", versions, telephone numbers, and dates that can be read in two ways.
void sheetFindNumbers(std::vector<SheetTable>& tables, const std::string& language);
