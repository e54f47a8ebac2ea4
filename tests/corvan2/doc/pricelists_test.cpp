/*
 * Lists of names and prices are drawn as content streams and read back, to see that they come out
 * as tables whose amounts have cells of their own. listOf and wordsAt write the streams, with
 * places in points from the lower left corner. rowsIn then counts the rows of tables, while
 * sheetsOf reads with onlyTables and spells rows and cells as one string. The tests share no
 * state, so their order doesn't matter.
 */
#include "corvan2/doc/content/pricelists.h"

#include "global/icharencode.h"
#include "tests/corvan2/readcontents.h"

namespace {

// A name, dots and a price in each line.
std::string listOf(const std::vector<std::string>& prices) {
  std::string page = "BT /F 10 Tf 30 180 Td (Hair and nails) Tj ET ";
  for (std::size_t i = 0; i < prices.size(); ++i) {
    // i is unsigned, so the height must not fall below zero: the eighth price stands at 150 - 20 *
    // 7 = 10, and a ninth would wrap around to a huge number.
    const std::string at = std::to_string(150 - 20 * i);
    page += "BT /F 10 Tf 30 " + at + " Td (Cut, wash and dry) Tj 90 0 Td (..............) Tj 50 0 Td (" + prices[i] +
            ") Tj ET ";
  }
  return page;
}

// Text that didn't become a table adds nothing, so five lines give 5 only if they are all rows.
std::size_t rowsIn(const std::string& page) {
  std::size_t rows = 0;
  for (const DItem& item : readPages({page}).items)
    if (const auto* table = std::get_if<VNKTable>(&item.what)) rows += table->rows.size();
  return rows;
}

// All tables of a page as spreadsheets get them: "cell|cell/" for each row, and "#" behind a table.
std::string sheetsOf(const std::string& page) {
  std::string sheets;
  for (const DItem& item : readPages({page}, {.onlyTables = true}).items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) continue;
    for (const auto& row : table->rows) {
      for (const VNKTableCell& cell : row) {
        // row.data() is the address of the first cell, so the mark goes before each later one;
        // this works because cells are taken by reference.
        if (&cell != row.data()) sheets += '|';
        for (const DItem& each : cell.items) sheets += istrtoUTF8(textOf(each));
      }
      sheets += '/';
    }
    sheets += '#';
  }
  return sheets;
}

std::string wordsAt(int x, int y, const std::string& words) {
  return "BT /F 10 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + words + ") Tj ET ";
}

}  // namespace

TEST(PriceLists, AreTablesWithAndWithoutCents) {
  EXPECT_EQ(rowsIn(listOf({"$48", "$54", "$65", "$29", "$36"})), 5U);
  EXPECT_EQ(rowsIn(listOf({"$48.00", "$54.00", "$65.00", "$29.00", "$36.00"})), 5U);
}

TEST(PriceLists, DotsThatTouchTheirWordsLeadToPricesInSheets) {
  EXPECT_EQ(sheetsOf(wordsAt(30, 170, "Ladies") + wordsAt(30, 150, "Cut and dry..............................31.00") +
                     wordsAt(30, 134, "Cut and wash............................24.00") + wordsAt(30, 108, "Children") +
                     wordsAt(30, 90, "Up to six years..........................12.00")),
            "Ladies/Cut and dry|31.00/Cut and wash|24.00/Children/Up to six years|12.00/#")
      << "titles of groups are rows";
}

TEST(PriceLists, ABillOfFewRowsIsASheet) {
  EXPECT_EQ(sheetsOf(wordsAt(30, 150, "Standing charge") + wordsAt(200, 150, "$31.80") +
                     wordsAt(30, 130, "Paid so far") + wordsAt(200, 130, "-$120.00")),
            "Standing charge|$31.80/Paid so far|-$120.00/#");
}

TEST(PriceLists, ALineBetweenTwoListsLeavesAmountsInCellsOfTheirOwn) {
  // Upright lines at 20, 150 and 280 make two halves; names begin at 25 and 155, amounts at 105
  // and 240, so no line parts an amount from its name.
  std::string page = "20 40 m 20 190 l S 150 40 m 150 190 l S 280 40 m 280 190 l S ";
  const char *const left[][2] = {{"Basic pay", "2150.00"},
                                 {"Overtime", "148.50"},
                                 {"Night work", "85.00"},
                                 {"Payments", "2383.50"}},
                    *const right[][2] = {{"Income tax", "267.00"},
                                         {"Insurance", "106.84"},
                                         {"Pension", "93.18"},
                                         {"Deductions", "467.02"}};
  for (int i = 0; i < 4; ++i) {
    const int y = 170 - 20 * i;
    page += wordsAt(25, y, left[i][0]) + wordsAt(105, y, left[i][1]) + wordsAt(155, y, right[i][0]) +
            wordsAt(240, y, right[i][1]);
  }
  const std::string sheets = sheetsOf(page);
  // Parts of the string are looked up, so it stays open whether the halves are one table or two.
  EXPECT_NE(sheets.find("Basic pay|2150.00"), std::string::npos) << sheets;
  EXPECT_NE(sheets.find("Pension|93.18/"), std::string::npos) << sheets;
}
