// Rows of lists and tables whose last text is taken out.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Rows of 8 points with a stripe behind the second one, and a text below them.
std::string list(std::initializer_list<const char*> names) {
  std::string content = ".9 g 8 80 84 8 re f 0 g BT /F 5 Tf ";
  int y = 90;
  for (const char* name : names) {
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + name + ") Tj 70 0 Td (" + std::to_string(y) + ".50) Tj ";
    y -= 8;
  }
  return content + "1 0 0 1 10 " + std::to_string(y - 8) + " Tm (All of them are fresh, and come from here) Tj ET";
}

}  // namespace

TEST(ClosedRow, WhatStandsBelowAnEmptiedOneComesUpUntilSomebodyTypesThere) {
  const EditedPage edited(PdfBuilder::Page(list({"Apples", "Beans", "Carrots", "Dates", "Eggs"}), kFonts));
  enlarge(edited);
  const auto below = [&] {
    const DKPageText text = vnkPageGetText(edited.page());
    return text.boxes[text.text.find(u"All of them")].bottom;
  };
  const DrawnPage before(edited.doc(), 2);
  const double stood = below();
  Typed name(edited, u"Beans"), amount(edited, u"82.50");
  name.Delete(5);
  EXPECT_NEAR(below(), stood, 0.01) << "the amount keeps the row";
  amount.Delete(5);
  EXPECT_NEAR(below(), stood + 20.8, 0.01);
  EXPECT_EQ(edited.Colour(130, 216), "FFFFFF") << "its stripe has gone";
  amount.Type(u"82.50");
  EXPECT_NEAR(below(), stood, 0.01);
  name.Type(u"Beans");
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3);
}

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
