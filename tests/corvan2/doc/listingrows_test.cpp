/*
 * Reads pages whose columns are set at fixed places and checks that each block comes back as one
 * text, with blanks up to the next column and U+2028 between its lines. The number of items is
 * asserted first, since the texts are then taken by index.
 */
#include "corvan2/doc/content/listingrows.h"

#include "tests/corvan2/readcontents.h"

TEST(ListingRows, ProgramTextInColumnsIsLines) {
  const VNKContent content = readPages(
      {"BT /C 10 Tf 12 TL 20 150 Td (load a) Tj T* (add a, b) Tj T* (store a) Tj T* (jump) Tj 120 36 Td (; the first) "
       "Tj T* (; and the next) Tj 0 -24 Td (; again) Tj ET"});
  ASSERT_EQ(content.items.size(), 1U);
  // 120 points at 6 a letter are 20 places, so "load a" gets 14 blanks; "store a" has nothing
  // beside it and gets none.
  EXPECT_EQ(istrtoUTF8(textOf(content.items[0])),
            "load a              ; the first\u2028add a, b            ; and the next\u2028store a\u2028"
            "jump                ; again");
}

// Blanks make their columns, and nothing else would keep these.
TEST(ListingRows, ReportsOfLinePrintersKeepTheirLines) {
  std::string page = "BT /C 8 Tf 10 TL 20 180 Td (Item) Tj 57.6 0 Td (Found) Tj 57.6 0 Td (Place) Tj ET ";
  for (const char* y : {"160", "150", "140", "130"})
    page += "BT /C 8 Tf 20 " + std::string(y) + " Td (Ring) Tj 57.6 0 Td (Monday) Tj 57.6 0 Td (Hall 3) Tj ET ";
  const VNKContent content = readPages({page});
  ASSERT_EQ(content.items.size(), 2U);
  // 57.6 points are 12 places of 4.8, so "Item" is followed by 8 blanks.
  EXPECT_EQ(textOf(content.items[0]).substr(0, 30), u"Item        Found       Place");
  EXPECT_EQ(std::ranges::count(textOf(content.items[1]), u'\u2028'), 3);
}
