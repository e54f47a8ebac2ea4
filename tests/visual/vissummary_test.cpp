/*
 * Checks what a list of objects is said to share in fill, line, width and angle. Small pages are
 * drawn, the objects that can be picked are summarised, and the states or values are compared.
 */
#include "dkd/visual/dkvissummary.h"

#include "dkd/visual/dkvisflags.h"
#include "tests/visual/editedpage.h"

TEST(VisSummary, TellsWhatObjectsHaveInCommon) {
  const struct {
    const char* content;
    // 0 means that no object has it, 1 that it is the same, 2 that it differs. An object without a
    // fill or line makes that state 2 if another has one, but doesn't count for the width: one
    // line of 3 beside a filled square gives 1.
    int fill, line, width;  // as DKCommon has its states
  } cases[] = {{"1 0 0 rg 0 0 9 9 re f 1 0 0 rg 20 0 9 9 re f", 1, 0, 0},
               {"1 0 0 rg 0 0 9 9 re f 0 1 0 rg 20 0 9 9 re f", 2, 0, 0},
               {"1 0 0 rg 0 0 9 9 re f 0 0 1 RG 3 w 20 0 9 9 re S", 2, 2, 1},
               {"0 0 1 RG 3 w 20 0 9 9 re S 0 0 9 9 re f", 2, 2, 1},
               {"0 0 1 RG 3 w 20 0 9 9 re S 4 w 0 0 9 9 re S", 0, 1, 2}};
  for (const auto& each : cases) {
    const EditedPage edited{PdfBuilder::Page(each.content)};
    const DKVisSummary summary = dkVisListSummarise(dkPageGetPickable(edited.page()));
    EXPECT_EQ(summary.fill.state, each.fill) << each.content;
    EXPECT_EQ(summary.line.state, each.line) << each.content;
    EXPECT_EQ(summary.width.state, each.width) << each.content;
  }
}

TEST(VisSummary, AnglesAreThoseOfThePageAsItIsShown) {
  EditedPage edited{PdfBuilder::Page("q .866025 .5 -.5 .866025 50 10 cm 0 0 40 20 re f Q")};
  // The page is turned, yet the angle stays the 30 of the drawing, without a quarter turn added or
  // taken away.
  dkPageSetRotation(edited.page(), 1);
  const DKVisSummary summary = dkVisListSummarise(dkPageGetPickable(edited.page()), dkPageGetMatrix(edited.page()));
  EXPECT_NEAR(summary.angle.value, 30, 0.01) << "what was drawn level on the sheet is level on its side, too";
  EXPECT_NEAR(summary.skew.value, 0, 0.01);
}
