// Rows go with all that is in them, and what is below comes up.
#include <array>

#include "corvan2/doc/replace/deleterow.h"
#include "corvan2/page/basics/rules.h"

#include "global/vnkerror.h"
#include "tests/corvan2/flowingpages.h"

TEST(DeleteRow, TheOneAtAPlaceGoesAndThoseBelowComeUp) {
  const EditedPage edited(letterPage(ruledTable(6) + "BT /F 5 Tf 12 4 Td (Below) Tj ET"));
  const std::string first = placeOf(edited.page(), u"Row1"), third = placeOf(edited.page(), u"Row3");
  // Rows are 8 high. Four of them lie below the second of six, so its bottom is at 14 + 32 = 46
  // and this point at 50 is in its middle.
  const Point at{100, 14 + 4 * 8 + 4};  // in the second row, behind its name
  ASSERT_EQ(vnkPageDeleteRow(edited.page(), at), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Row2"), "");
  EXPECT_EQ(placeOf(edited.page(), u"2.50"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), first);
  // From the fourth character on, the place gives the height. The third row comes up by the height
  // of one row.
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"Row3").substr(3)), std::stoi(third.substr(3)) + 8);
  EXPECT_EQ(vnkPageDeleteRow(edited.page(), {300, 400}), VNK_NOT_IN_SCOPE);
}

// Those of an invoice end above its sums, in whichever row their middle is.
TEST(DeleteRow, LinesBetweenColumnsStayAndEndWithTheItems) {
  // The line at 350 goes down through the sums to 600, while those at 100 and 250 end at 640,
  // below the three items.
  std::string content = "0.5 w 50 600 400 100 re S 350 600 m 350 700 l S ";
  for (const char* x : {"100", "250"}) content += std::string(x) + " 640 m " + x + " 700 l S ";
  for (const char* y : {"680", "660", "640", "620"}) content += std::string("50 ") + y + " m 450 " + y + " l S ";
  const std::array names{"Oak", "Shelf", "Glue"};
  for (std::size_t i = 0; i < names.size(); ++i)
    content += "BT /F 10 Tf 54 " + std::to_string(686 - 20 * i) + " Td (" + std::to_string(i + 1) + ") Tj 50 0 Td (" +
               names[i] + ") Tj 150 0 Td (" + std::to_string(i + 3) + ") Tj 100 0 Td (" + std::to_string(70 + i) +
               ".00) Tj ET ";
  content += "BT /F 10 Tf 300 626 Td (Sum) Tj 54 0 Td (213.00) Tj 0 -20 Td (230.00) Tj -54 0 Td (Total) Tj ET";
  // The middles of the three item rows. Whichever goes, two rows of 20 remain below 700, so the
  // lines must end at 660.
  for (const double at : {690, 670, 650}) {
    const EditedPage edited(letterPage(content));
    ASSERT_EQ(vnkPageDeleteRow(edited.page(), {110, at}), 0) << at;
    int between = 0;
    for (const VNKDrawn& line : vnkPageFindDrawn(edited.page())) {
      // Leaves out lines across, the frame and the line at 350, so that just those at 100 and 250
      // are counted.
      if (line.box.width() > 2 || line.box.left < 60 || line.box.left > 300) continue;
      ++between;
      EXPECT_NEAR(line.box.bottom, 660, 1) << at;
    }
    EXPECT_EQ(between, 2) << at;
  }
}
