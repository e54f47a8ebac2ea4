// What lies behind most of a page, and what only looks so.
#include "corvan2/page/basics/rules.h"
#include "dkd/visual/dkvisual.h"
#include "tests/corvan2/flowingpages.h"

// Browsers draw the grounds and lines of all texts first, as one group.
TEST(Backdrops, LinesBetweenRowsBelongToNone) {
  const std::string bars = "0 92 200 8 re f 10 5 180 30 re f ", text = "BT /F 5 Tf 20 20 Td (Thank you) Tj ET";
  const auto count = [&](const std::string& drawn) {
    const EditedPage edited(
        PdfBuilder::Page("q 1 1 198 98 re W n /P <</MCID 0>> BDC " + drawn + "EMC Q " + text, kFonts));
    return vnkPageFindBackdrops(edited.page()).size();
  };
  EXPECT_EQ(count(bars), 1U);
  EXPECT_EQ(count(bars + "10 60 180 .5 re f 10 50 180 .5 re f "), 0U);
  std::string strips;
  for (int y = 10; y < 90; ++y) strips += "0 " + std::to_string(y) + " 200 1 re f ";
  EXPECT_EQ(count(strips), 1U) << "a gradient";
}
