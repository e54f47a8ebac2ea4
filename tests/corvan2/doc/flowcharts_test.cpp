/*
 * Checks that boxes joined by lines are read as one picture, while the same boxes without lines
 * are not. One builder draws both pages, so the lines alone make the difference.
 */
#include "corvan2/doc/content/figures.h"

#include "tests/corvan2/readcontents.h"

namespace {

// Four boxes beside each other, with or without lines between them.
std::string boxes(bool joined) {
  std::string page = "BT /F 10 Tf 20 180 Td (How the money flows, and who decides on it) Tj ET ";
  const char* const names[] = {"Taxes", "State", "County", "School"};
  for (int i = 0; i < 4; ++i) {
    const std::string left = std::to_string(20 + 65 * i);
    // Boxes are 45 wide and begin every 65, which leaves gaps of 20. The first joining line fills
    // its gap exactly, from 65 to 85.
    page += left + " 100 45 20 re S BT /F 8 Tf " + std::to_string(25 + 65 * i) + " 107 Td (" + names[i] + ") Tj ET ";
    if (joined && i < 3) page += std::to_string(65 + 65 * i) + " 110 m " + std::to_string(85 + 65 * i) + " 110 l S ";
  }
  return page + "BT /F 10 Tf 20 50 Td (Nobody else has a say in all of this, but for the court) Tj ET";
}

std::string kindsIn(const std::string& page) {
  std::string kinds;  // 0 for text, 1 for pictures, 2 for tables
  for (const DItem& item : readPages({page}).items) kinds += std::to_string(item.what.index());
  return kinds;
}

}  // namespace

TEST(FlowCharts, ArePictures) {
  // The sentence above, the chart, the sentence below: the names in the boxes are no texts of
  // their own.
  EXPECT_EQ(kindsIn(boxes(true)), "010");
  EXPECT_EQ(kindsIn(boxes(false)).find('1'), std::string::npos) << "fields of a form";
}
