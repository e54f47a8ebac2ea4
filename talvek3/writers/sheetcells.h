// Tables as spreadsheets see them: cells by row and column, and numbers that can be counted with.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "dkd/layout/dkreadfigure.h"

/// Where the text of a cell stands on its page.
struct SheetPlace {
  int page = 0, column = 0;  ///< of running text
  Rect box = {};             ///< of the cell, where its table tells that; else of the text
  Rect text = {};
  double turn = 0, line = 0;  ///< how high its first line is
  bool drawn = false;         ///< it is written in a picture
};

struct SheetCell {
  int row = 0, column = 0, rowSpan = 1, columnSpan = 1;  ///< from 0
  istr text = {};                                        ///< its paragraphs, parted by line ends
  bool bold = false;
  std::optional<DKTLNumber> number = {};
  SheetPlace place = {};
};

struct SheetTable {
  istr title = {};                   ///< what stands above it, in one line
  std::vector<double> columns = {};  ///< their widths in points
  int rows = 0;
  std::vector<SheetCell> cells = {};  ///< row by row
  bool fromRight = false;             ///< the first column stood at the right
};

/// What the paragraphs among some items say, and how.
SheetCell sheetReadCell(const std::vector<DItem>& items, const std::vector<CharStyle>& styles);

/// The tables of a document, also those that stand in cells. With `others` they have the texts that stand at them, too,
/// and a last one has all that is left.
std::vector<SheetTable> sheetReadTables(const VNKContent& content, bool others = false);
