// Boxes beside each other with a text each.
#include "tests/corvan2/flowingpages.h"

namespace {

// Two addresses in boxes with 11 points of white below the longer one, and a list that stands in columns below them.
std::string addresses() {
  const auto text = [](int left, int top, const std::vector<std::string>& lines) {
    std::string content = "BT /F 9 Tf 13 TL " + std::to_string(left) + " " + std::to_string(top) + " Td ";
    for (const std::string& line : lines) content += "(" + line + ") Tj T* ";
    return content + "ET ";
  };
  std::string content = "0.8 w 46 714 250 82 re S 299 714 250 82 re S " +
                        text(56, 776, {"From", "Pedal Works", "Unit 4, Mill Estate", "Derby"}) +
                        text(309, 776, {"Deliver to", "Rowan Cycles", "Ms Priya Nair", "92 High Street", "Matlock"});
  content += "BT /F 18 Tf 46 680 Td (Delivery note) Tj ET ";
  int y = 650;
  for (const char* name : {"Chain", "Pads", "Tube", "Bell", "Lamp"}) {
    content += text(56, y, {name}) + text(309, y, {std::to_string(y) + ".00"});
    y -= 24;
  }
  return content;
}

}  // namespace

TEST(CardsBeside, OneKeepsItsTextWhileTheOtherGrows) {
  const EditedPage page(letterPage(addresses()));
  const std::string other = placeOf(page.page(), u"Matlock"), below = placeOf(page.page(), u"Delivery");
  Typed typed(page, u"Derby");
  typed.Type(u"\nTel. 555");
  EXPECT_EQ(placeOf(page.page(), u"Matlock"), other);
  EXPECT_EQ(placeOf(page.page(), u"Delivery"), below) << "the longer text leaves a line of white there";
  typed.Type(u"\nOpen daily");
  EXPECT_EQ(placeOf(page.page(), u"Matlock"), other);
  std::vector<long> feet;
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Path) feet.push_back(std::lround(each->bbox.bottom));
  ASSERT_EQ(feet.size(), 2U);
  EXPECT_EQ(feet[0], feet[1]) << "both grow";
  EXPECT_NEAR(feet[0], 700, 5) << "by one line";
  EXPECT_NE(placeOf(page.page(), u"Delivery"), below);
}
