#include "corvan2/doc/content/drawnmaps.h"

#include "tests/corvan2/readcontents.h"

namespace {

// Roads make nine fields with a name in each; a river runs through them, or a line that crosses them out.
std::string plan(const std::string& drawn) {
  std::string page = "BT /F 10 Tf 20 185 Td (How to find us, by train or by car) Tj ET 0.5 G ";
  for (const int at : {0, 1, 2, 3}) {
    const std::string x = std::to_string(20 + 80 * at), y = std::to_string(40 + 45 * at);
    page += x + " 40 m " + x + " 175 l S 20 " + y + " m 260 " + y + " l S ";
  }
  const char* const names[] = {"Mill", "Church", "Park", "School", "Bank", "Inn", "Station", "Pond", "Shop"};
  for (int i = 0; i < 9; ++i)
    page += "BT /F 8 Tf " + std::to_string(30 + 80 * (i % 3)) + " " + std::to_string(60 + 45 * (i / 3)) + " Td (" +
            names[i] + ") Tj ET ";
  return page + drawn + " BT /F 10 Tf 20 15 Td (Please ring at the gate) Tj ET";
}

std::string kindsIn(const std::string& page) {
  std::string kinds;  // 0 for text, 1 for pictures, 2 for tables
  for (const DItem& item : readPages({page}).items) kinds += std::to_string(item.what.index());
  return kinds;
}

}  // namespace

TEST(DrawnMaps, ArePictures) {
  EXPECT_EQ(kindsIn(plan("20 90 m 60 60 90 120 140 80 c 200 50 230 100 260 70 c S")), "010");
  EXPECT_EQ(kindsIn(plan("")), "020");
  EXPECT_EQ(kindsIn(plan("20 40 m 260 175 l S")), "020") << "a line through empty cells";
}
