#include "corvan2/page/tables/parttexts.h"

#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

// A text over all columns holds those beside it in its cell. Dots and justified lines have white, too.
TEST(PartTexts, EachHasACellOfItsOwn) {
  std::string content = text(20, 260, "For the year that begins") +
                        text(135, 260, "and ends in the month that you name") + text(300, 260, "See page 4");
  std::string rows = "For the year that begins|and ends in the month that you name|See page 4\n";
  const char* const names[] = {"Apples", "Pears", "Plums", "Nuts", "Figs"};
  for (int i = 0; i < 5; ++i) {
    const std::string first = "1,5" + std::to_string(10 + i), last = std::to_string(20 + i) + ".5";
    content += text(20, 245 - 15 * i, names[i]) + figure(180, 245 - 15 * i, first) + figure(280, 245 - 15 * i, last);
    rows += std::string(names[i]) + "|" + first + "|" + last + "\n";
  }
  content += line(15, 270, 350) + line(15, 255, 350) + line(15, 180, 350);
  EXPECT_EQ(rowsOf(content), rows + "\n");
}
