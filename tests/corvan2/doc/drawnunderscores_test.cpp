/*
 * Draws thin bars around the gap between two words and checks which of them is read as an
 * underscore.
 */
#include "corvan2/doc/items/drawnunderscores.h"

#include "tests/corvan2/readcontents.h"

TEST(DrawnUnderscores, AreLettersOfTheirNames) {
  // Helvetica: "call read" is 38.9 points wide, "file" 15.
  const auto read = [](const std::string& rules) {
    return istrtoUTF8(
        textOf(readPages({"BT /F 10 Tf 20 150 Td (call read) Tj 42.4 0 Td (file now) Tj ET " + rules}).items.at(0)));
  };
  // "read" ends at 20 + 38.9 = 58.9 and "file" starts at 62.4; this bar fills the gap.
  EXPECT_EQ(read("59.2 149 2.8 0.4 re f"), "call read_file now");
  EXPECT_EQ(read(""), "call read file now");
  EXPECT_EQ(read("20 149 39.2 0.4 re f 59.2 149 2.8 0.4 re f 62 149 34 0.4 re f"), "call read file now")
      << "underlined in pieces";
  EXPECT_EQ(read("59.2 153 2.8 0.4 re f"), "call read file now") << "a fraction's bar";
}
