/*
 * Checks how numbered lines of a form are read as the rows of a table. Each test draws single
 * words at given places, and rowsOf() reads the page for its tables only and writes their cells as
 * one string. Whatever isn't in a table is missing from that string, so an empty one means that no
 * table was found.
 */
#include "corvan2/doc/content/worksheets.h"

#include "global/icharencode.h"
#include "tests/corvan2/readcontents.h"

namespace {

std::string wordsAt(int x, int y, const std::string& words) {
  return "BT /F 8 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + words + ") Tj ET ";
}

// The rows of its tables, with "|" between cells.
std::string rowsOf(const std::string& page) {
  std::string rows;
  for (const DItem& item : readPages({page}, {.onlyTables = true}).items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) continue;
    for (const auto& row : table->rows) {
      // The bar is written after empty cells too, so "1.||/" ends in a number and an empty cell.
      for (const VNKTableCell& cell : row) {
        for (const DItem& each : cell.items) rows += istrtoUTF8(textOf(each));
        rows += '|';
      }
      rows += '/';
    }
  }
  return rows;
}

}  // namespace

TEST(Worksheets, EachLineWithItsNumberAtBothEndsIsARow) {
  // The second entry has two lines, at 150 and 140. Its left number stands beside the first and
  // its right number beside the last, yet both belong to one row.
  const std::string lines = wordsAt(20, 170, "1.") + wordsAt(34, 170, "Enter the gain from all sales of the year") +
                            wordsAt(20, 150, "2.") + wordsAt(34, 150, "Enter the loss, if there was any, and") +
                            wordsAt(34, 140, "whatever was carried over") + wordsAt(20, 120, "3.") +
                            wordsAt(34, 120, "Subtract line 2 from line 1");
  EXPECT_EQ(rowsOf(lines + wordsAt(230, 170, "1.") + wordsAt(230, 140, "2.") + wordsAt(230, 120, "3.")),
            "1.|Enter the gain from all sales of the year|1.||/"
            "2.|Enter the loss, if there was any, and whatever was carried over|2.||/"
            "3.|Subtract line 2 from line 1|3.||/");
  EXPECT_EQ(rowsOf(lines), "") << "a list";
}

TEST(Worksheets, TitlesBelowALineAreRowsOfTheirOwn) {
  const auto line = [](int y, const std::string& number) {
    return wordsAt(20, y, number) + wordsAt(34, y, "Enter the gain from all sales") + wordsAt(230, y, number);
  };
  // The title at 135 stands below the rule at 147 and has no numbers. It gives a row of one cell
  // between rows of four, without splitting the table in two.
  EXPECT_EQ(rowsOf(line(170, "1.") + line(155, "2.") + "15 147 m 280 147 l S " + wordsAt(20, 135, "PART II: Losses") +
                   line(115, "3.") + line(100, "4.")),
            "1.|Enter the gain from all sales|1.||/2.|Enter the gain from all sales|2.||/PART II: Losses|/"
            "3.|Enter the gain from all sales|3.||/4.|Enter the gain from all sales|4.||/");
}
