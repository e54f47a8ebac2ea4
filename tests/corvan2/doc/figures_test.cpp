/*
 * Draws small pages out of PDF operators and checks whether lines, bars and coloured fields are
 * read as one picture with their labels or stay text. The helpers return pieces of page content,
 * which the tests join and hand to the reader; the kinds of the items it finds are then compared,
 * or the box of the picture. Order matters when joining, since a colour set by one piece holds for
 * the next until another is set.
 */
#include "corvan2/doc/content/figures.h"

#include "tests/corvan2/readcontents.h"

namespace {

const std::string kText =
    "BT /F 9 Tf 20 185 Td (This paper tells how a letter comes to those who wait for it at home.) Tj "
    "0 -11 Td (It has been written by people who have seen many of them come and go.) Tj ET ";

// The text goes into a PDF string as it is, so the caller has to escape parentheses in it; x and y
// are the start of its baseline.
std::string textAt(int x, int y, const std::string& text) {
  return "BT /F 8 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
}

// Each item adds one word and a bar in the order read, so comparing the whole string also fails
// when a drawing falls into two pictures or a label is left over as text.
std::string kindsOf(const std::string& page) {
  const VNKContent content = readPages({page});
  std::string found;
  for (const DItem& item : content.items)
    found += std::holds_alternative<PictureInfo>(item.what) ? "picture|"
             : std::holds_alternative<VNKTable>(item.what)  ? "table|"
                                                            : "text|";
  return found;
}

// Words beside each other, and lines from one to the next, which lean. `heads`: they are arrows.
std::string diagram(bool heads) {
  std::string page = "0 G 0 g ";
  // Words stand by turns at heights 110 and 60. The first line runs from 58,110 to 85,70, just
  // short of the second word at 90,60; the last word has none, as nothing follows it.
  for (int i = 0; i < 4; ++i) {
    const int x = 30 + 60 * i, y = i % 2 ? 60 : 110;
    page += textAt(x, y, i % 2 ? "Sorted" : "Taken");
    if (i == 3) break;
    const int toX = x + 55, toY = i % 2 ? 105 : 70;
    page += std::to_string(x + 28) + " " + std::to_string(y) + " m " + std::to_string(toX) + " " + std::to_string(toY) +
            " l S ";
    if (heads)
      page += std::to_string(toX) + " " + std::to_string(toY) + " m " + std::to_string(toX - 5) + " " +
              std::to_string(toY + 4) + " l " + std::to_string(toX - 5) + " " + std::to_string(toY - 3) + " l f ";
  }
  return page;
}

}  // namespace

TEST(Figures, AreOnePictureWithTheirLabels) {
  EXPECT_EQ(kindsOf(kText + diagram(true)), "text|picture|") << "arrows lead from one thing to the next";
  EXPECT_EQ(kindsOf(diagram(true)), "picture|") << "a page of its own";

  std::string charts = kText + "0 G ";
  for (int i = 0; i < 4; ++i) {
    const std::string x = std::to_string(40 + 50 * i), next = std::to_string(60 + 50 * i),
                      end = std::to_string(80 + 50 * i);
    charts += x + " 60 m " + next + " 110 l S " + next + " 110 m " + end + " 80 l S ";
    charts += textAt(45 + 50 * i, 40, std::to_string(2004 + i)) + textAt(20, 60 + 14 * i, std::to_string(20 * i));
  }
  EXPECT_EQ(kindsOf(charts), "text|picture|") << "small curves beside each other, with the figures of one axis";

  std::string bars = kText + "0.5 g ";
  for (int i = 0; i < 4; ++i) {
    bars += std::to_string(50 + 40 * i) + " 55 20 " + std::to_string(20 + 17 * (i % 3)) + " re f ";
    bars += textAt(52 + 40 * i, 42, std::to_string(2004 + i)) + textAt(25, 55 + 16 * i, std::to_string(20 * i));
  }
  EXPECT_EQ(kindsOf(bars), "text|picture|") << "bars, with the highest figure above them all";

  std::string heat = kText;
  for (int i = 0; i < 40; ++i) {
    const int column = i % 10, row = i / 10;
    // Multiples of 7 end in ten different digits, 0, 7, 4, 1 and so on, so no field has the colour
    // of the one beside it.
    heat += "1 0." + std::to_string(i * 7 % 10) + " 0.4 rg " + std::to_string(50 + 15 * column) + " " +
            std::to_string(70 + 15 * row) + " 15 15 re f ";
    if (row == 0) heat += "0 g " + textAt(54 + 15 * column, 58, std::to_string(column));
  }
  EXPECT_EQ(kindsOf(heat), "text|picture|") << "fields whose colours tell what they mean";
  const std::string program = "0.95 g 20 142 260 14 re f 0 g BT /C 8 Tf 24 146 Td (heatmap\\(all, 10\\)) Tj ET ";
  EXPECT_EQ(kindsOf(heat + program), "text|text|picture|") << "the program that has drawn it is text";
}

TEST(Figures, ChartsAreKnownByTheMarksAlongTheirAxes) {
  // Bars that touch, as those of a histogram do, and the name of the axis below its figures.
  std::string chart = "0 G 0.5 g ";
  // Bars are as wide as their step of 30, so each starts where the last one ends. The marks stop
  // short of them: at 68 under their foot at 70, and at 56 left of 60.
  for (int i = 0; i < 5; ++i) {
    const std::string x = std::to_string(60 + 30 * i), y = std::to_string(70 + 12 * i);
    chart += x + " 70 30 " + std::to_string(20 + 9 * (i % 3)) + " re f ";
    chart += x + " 62 m " + x + " 68 l S 50 " + y + " m 56 " + y + " l S ";
    chart += textAt(56 + 30 * i, 50, std::to_string(i)) + textAt(30, 67 + 12 * i, std::to_string(20 * i));
  }
  EXPECT_EQ(kindsOf(kText + chart + textAt(115, 34, "Distance")), "text|picture|");
}

TEST(Figures, HaveTheFramesAroundTheirParts) {
  // The frame spans 12 to 247 while the leftmost word starts at 30, so the box passes these limits
  // only if the frame belongs to the picture.
  const VNKContent content = readPages({kText + diagram(true) + "12 50 235 85 re S "});
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_LT(content.items[1].box.left, 13);
  EXPECT_GT(content.items[1].box.right, 246);
}

TEST(Figures, AreNeitherListsNorTables) {
  std::string list = kText + "0 g ";
  for (int i = 0; i < 5; ++i) {
    const std::string y = std::to_string(130 - 14 * i), middle = std::to_string(133 - 14 * i);
    list += "20 " + y + " m 26 " + middle + " l 20 " + std::to_string(136 - 14 * i) + " l f ";
    list += textAt(34, 130 - 14 * i, "What to take along");
  }
  // Only a picture is ruled out; how the entries are split into items is left open.
  EXPECT_EQ(kindsOf(list).find("picture"), std::string::npos) << "triangles before its items";

  // Prices with an arrow each that says where they go.
  std::string prices = kText + "0 G 0 g ";
  for (int i = 0; i < 5; ++i) {
    const int y = 130 - 14 * i;
    prices += textAt(20, y, "Apples and pears") + textAt(150, y, std::to_string(12 + i) + ".50");
    prices += "200 " + std::to_string(y) + " m 210 " + std::to_string(y + 6) + " l S 208 " + std::to_string(y + 6) +
              " m 212 " + std::to_string(y + 8) + " l 212 " + std::to_string(y + 3) + " l f ";
  }
  EXPECT_EQ(kindsOf(prices).find("picture"), std::string::npos);
}
