// What the numbers in a column of a table are: they say which pin, room or code a row is about, and keep that whatever
// becomes of the rows above. Only where the column's name says no more than "No." do they count rows.
#pragma once

#include <cstdint>
#include <vector>

#include "global/quad.h"

struct DKPageText;
struct VNKLine;
struct VNKPage;

struct VNKRowNumber {
  enum Kind : std::uint8_t {
    NoTable,
    CountsRows,
    Unnamed,  ///< the table has no names of columns, or has them on the page before
    Names     ///< something that isn't the row
  } kind = NoTable;
  std::vector<std::uint32_t> row;  ///< the lines in all other cells of its row
  int cells = 0;                   ///< so many of them have text
};

/// Of a line that is nothing but a number. `texts`: those of all lines.
VNKRowNumber vnkFindRowNumber(const VNKPage& page, const std::vector<DKPageText>& texts, const VNKLine& line);
