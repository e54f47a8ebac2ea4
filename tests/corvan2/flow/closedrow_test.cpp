// Rows whose texts are taken out.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

TEST(ClosedRow, LinesBetweenColumnsKeepIt) {
  const EditedPage edited(PdfBuilder::Page(ruledTable(4), kFonts));
  const std::string third = placeOf(edited.page(), u"Row3");
  // Cell by cell: who marks all of a row takes it out.
  Typed(edited, u"Row2").Delete(4);
  Typed(edited, u"2.50").Delete(4);
  EXPECT_EQ(placeOf(edited.page(), u"2.50"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row3"), third);
}

// Who drags the mouse over a row means that, though its columns stand near to each other.
TEST(ClosedRow, WhatIsMarkedRunsAlongRows) {
  std::string content = "16 92 m 150 92 l S 16 41 m 150 41 l S BT /F 10 Tf ";
  int y = 80;
  for (const char* name : {"Left", "Right", "Top", "Bottom"}) {
    content += "1 0 0 1 20 " + std::to_string(y) + " Tm (" + name + ") Tj 50 0 Td (" + name + "margin) Tj ";
    y -= 12;
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  EXPECT_EQ(istrtoUTF8(vnkPageGetMarkedText(edited.page()).text),
            "Left Leftmargin Right Rightmargin Top Topmargin Bottom Bottommargin");
}
