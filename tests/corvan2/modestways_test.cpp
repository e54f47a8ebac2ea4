// A text that would harm its page comes there in a more modest way, and nothing is left of that when it is deleted.
#include "corvan2/flow/pageguard.h"
#include "tests/corvan2/flowingpages.h"

TEST(ModestWays, WordsEndBeforeALineThatBeginsBehindThem) {
  const EditedPage edited(PdfBuilder::Page("0.4 w 45 42 m 150 42 l S BT /F 6 Tf 10 40 Td (Street) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Street");
  typed.Type(u" and Sons");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(vnkPageCountHarm(edited.page()).Sum(), 0);
  typed.Delete(9);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}

// An upright line parts a label from what stands beside it. It may run between two letters, and then crosses none.
TEST(ModestWays, ALabelStaysOnItsSideOfALine) {
  const EditedPage edited(PdfBuilder::Page(
      "0.4 w 60 10 m 60 60 l S BT /F 6 Tf 10 40 Td (Department) Tj 0 -7 Td (Revenue service with names) Tj ET",
      kFonts));
  const DrawnPage before(edited.doc(), 4);
  Typed typed(edited, u"Department");
  typed.Type(u" if any");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_LT(std::stod(placeOf(edited.page(), u"any")), 55);
  typed.Delete(7);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
}
