// Tables as spreadsheets see them: cells by row and column, and numbers that can be counted with.
#pragma once

#include <string>
#include <vector>

#include "corvan2/doc/ditem.h"

struct SheetCell {
  int row = 0, column = 0, rowSpan = 1, columnSpan = 1;  ///< from 0
  istr text = {};                                        ///< its paragraphs, parted by line ends
  bool bold = false;
  bool isNumber = false;
  double number = 0;  ///< 0.25 for "25 %"
  int decimals = 0;   ///< that the text has
  bool grouped = false, percent = false;
  istr before = {}, behind = {};  ///< a sign of money, with its blank
};

struct SheetTable {
  std::vector<double> columns = {};  ///< their widths in points
  int rows = 0;
  std::vector<SheetCell> cells = {};  ///< row by row
};

/// The tables of a document, also those that stand in cells. Digits are a number
/// when all of their column are, from the first one down.
std::vector<SheetTable> sheetReadTables(const VNKContent& content);
