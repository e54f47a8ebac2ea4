// Tables as spreadsheets see them: cells by row and column, and numbers that can be counted with.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "corvan2/doc/items/ditem.h"

struct SheetNumber {
  double value = 0;         ///< 0.25 for "25 %"; the days since 30 December 1899 for a date
  int decimals = 0;         ///< that show all of the value
  std::string format = {};  ///< by which spreadsheets show it as the text has it
  bool plain = true;        ///< digits say it all; else it is a date, or has a unit
};

struct SheetCell {
  int row = 0, column = 0, rowSpan = 1, columnSpan = 1;  ///< from 0
  istr text = {};                                        ///< its paragraphs, parted by line ends
  bool bold = false;
  std::optional<SheetNumber> number = {};
};

struct SheetTable {
  std::vector<double> columns = {};  ///< their widths in points
  int rows = 0;
  std::vector<SheetCell> cells = {};  ///< row by row
  bool fromRight = false;             ///< the first column stood at the right
};

/// The tables of a document, also those that stand in cells.
std::vector<SheetTable> sheetReadTables(const VNKContent& content);
