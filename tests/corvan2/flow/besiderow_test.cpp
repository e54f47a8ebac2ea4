// What stands beside a list stays when that gets a row, and what stands below both goes down.
#include "corvan2/flow/rows/besiderow.h"

#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

// The last column of the table stands below nothing but the card.
TEST(BesideRow, ATableBelowAListAndACardGoesAsAWhole) {
  std::string content =
      "BT /F 5 Tf 10 80 Td (Monday 8 to 12) Tj 0 -8 Td (Friday 8 to 13) Tj ET .9 g 110 62 80 30 re f 0 g "
      "BT /F 5 Tf 114 80 Td (Market Square 3) Tj ET .3 g ";
  for (const int x : {10, 55, 100, 145}) content += std::to_string(x) + " 40 45 10 re f ";
  content += "1 g BT /F 5 Tf 12 43 Td (Course) Tj 45 0 Td (Day) Tj 45 0 Td (Time) Tj 45 0 Td (Room) Tj ET ";
  const EditedPage edited(PdfBuilder::Page(content, kFonts));
  const VNKBesideRow beside(*vnkPageRead(edited.page()), 0, {{86, 10, 70, 60}}, 70);
  EXPECT_TRUE(beside.Stays({84, 114, 79, 150})) << "the text on the card";
  EXPECT_FALSE(beside.Stays({50, 145, 40, 190})) << "the last cell";
  EXPECT_FALSE(beside.Stays({47, 147, 42, 160})) << "its word";
}
