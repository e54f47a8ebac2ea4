// Rows go with all that is in them, and what is below comes up.
#include "corvan2/doc/replace/deleterow.h"

#include "global/vnkerror.h"
#include "tests/corvan2/flowingpages.h"

TEST(DeleteRow, TheOneAtAPlaceGoesAndThoseBelowComeUp) {
  const EditedPage edited(letterPage(ruledTable(6) + "BT /F 5 Tf 12 4 Td (Below) Tj ET"));
  const std::string first = placeOf(edited.page(), u"Row1"), third = placeOf(edited.page(), u"Row3");
  const Point at{100, 14 + 4 * 8 + 4};  // in the second row, behind its name
  ASSERT_EQ(vnkPageDeleteRow(edited.page(), at), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Row2"), "");
  EXPECT_EQ(placeOf(edited.page(), u"2.50"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), first);
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"Row3").substr(3)), std::stoi(third.substr(3)) + 8);
  EXPECT_EQ(vnkPageDeleteRow(edited.page(), {300, 400}), VNK_NOT_IN_SCOPE);
}
