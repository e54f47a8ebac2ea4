// What belongs to a table, but stands outside its lines or between its columns.
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

namespace {

// Loops take one name for each row, so six rows are the most they can have.
constexpr const char* kNames[] = {"Apples", "Pears", "Plums", "Nuts", "Figs", "Kiwis"};

// Three columns of figures with lines around all cells, `rows` of them.
std::string ruledFigures(int rows, double top, double height) {
  std::string content;
  // There is one line more than there are rows, as the last row needs one below it: four rows of
  // 16 from 250 have theirs at 250, 234, 218, 202 and 186.
  for (int row = 0; row <= rows; ++row) content += line(100, top - height * row, 220);
  for (int i = 0; i < 4; ++i) content += upright(100 + 40 * i, top - height * rows, top);
  // Tens tell the column and ones the row: 21 is the second column of the second row, so a figure
  // in a wrong cell shows at once. Each baseline is 11 below the line above its row.
  for (int row = 0; row < rows; ++row)
    for (int i = 0; i < 3; ++i)
      content += figure(135 + 40 * i, top - height * row - 11, std::to_string(10 * (i + 1) + row));
  return content;
}

}  // namespace

// The names stand at x = 40, well left of the first upright at 100, and still become the first
// cells of their rows. The lone note has the height of the second row, 223, and must leave the
// table as it was.
TEST(RuledEnds, NamesBesideTheLinesAreAColumn) {
  std::string content = ruledFigures(4, 250, 16);
  for (int row = 0; row < 4; ++row) content += text(40, 239 - 16 * row, kNames[row]);
  EXPECT_EQ(rowsOf(content), "Apples|10|20|30\nPears|11|21|31\nPlums|12|22|32\nNuts|13|23|33\n\n");
  // A note that stands there by itself is none.
  EXPECT_EQ(rowsOf(ruledFigures(4, 250, 16) + text(40, 223, "Note")), "10|20|30\n11|21|31\n12|22|32\n13|23|33\n\n");
}

// The head has lines at 270 and 246 but no uprights, and 16 points of white part it from the
// table's top at 230. Two rows of 19 and 9 characters, line ends included, make up the 28 that are
// compared.
TEST(RuledEnds, AHeadInItsOwnFrameIsTheFirstRow) {
  std::string content = ruledFigures(4, 230, 16) + line(100, 270, 220) + line(100, 246, 220);
  for (int i = 0; i < 3; ++i) content += text(105 + 40 * i, 254, kNames[i]);
  EXPECT_EQ(rowsOf(content).substr(0, 28), "Apples|Pears|Plums\n10|20|30\n");
}

TEST(RuledEnds, LowRowsBetweenOthersAreWhite) {
  std::string content = ruledFigures(1, 250, 16);
  // Each piece is a table of one row, 16 high in steps of 20, so strips of 4 points remain, such
  // as that from 234 to 230. The long uprights close them like cells, but no empty row may come of
  // them.
  for (int row = 1; row < 4; ++row) content += ruledFigures(1, 250 - 20 * row, 16);
  for (int i = 0; i < 4; ++i) content += upright(100 + 40 * i, 174, 250);
  EXPECT_EQ(rowsOf(content), "10|20|30\n10|20|30\n10|20|30\n10|20|30\n\n");
}

TEST(RuledEnds, AChartInTheSameFrameIsNoColumn) {
  std::string content =
      line(15, 270, 380) + line(15, 150, 380) + upright(15, 150, 270) + upright(220, 150, 270) + upright(380, 150, 270);
  for (int row = 0; row < 6; ++row) {
    content += text(20, 255 - 18 * row, kNames[row]) + line(15, 252 - 18 * row, 220);
    for (int i = 0; i < 3; ++i) content += figure(130 + 40 * i, 255 - 18 * row, std::to_string(10 * (i + 1) + row));
  }
  // The ticks are 8 apart and the rows 18, so the scale has a rhythm of its own. Taken for a
  // column, it would put a further cell behind the 30 or 31.
  for (int tick = 0; tick < 14; ++tick) content += figure(240, 262 - 8 * tick, std::to_string(200 - 10 * tick));
  EXPECT_EQ(rowsOf(content).substr(0, 31), "Apples|10|20|30\nPears|11|21|31\n");
}

TEST(AlignedTables, TitlesOfGroupsAreRowsAlsoBelowFullLines) {
  std::string content, expected;
  double y = 280;
  // Page and expectation grow in one step, so they keep the same order. A title has an empty price
  // and thus ends in its bar: "Starters|".
  const auto add = [&](const std::string& name, const std::string& price) {
    content += text(20, y, name) + (price.empty() ? "" : figure(200, y, price));
    expected += name + "|" + price + "\n";
    y -= 14;
  };
  add("Starters", "");
  add("Soup", "4.50");
  add("A long salad with nuts and cheese", "7.50");  // the next title would have no room behind it
  add("Main courses", "");
  add("Trout", "14.50");
  add("Goulash", "12.50");
  add("Desserts", "");
  add("Ice cream", "5.50");
  add("Coffee", "2.50");
  add("Drinks", "");
  add("Water", "1.50");
  EXPECT_EQ(rowsOf(content), expected + "\n");
}

// It may stand as near as the title of a group would.
TEST(AlignedTables, TheLastLineOfTheTextAboveIsNoRow) {
  // The line above stands 14 points over the first row, just the distance between rows, so its
  // size alone decides whether it leads the table ("Call ") or "Trout" does.
  const auto read = [](int size) {
    std::string content = "BT /F " + std::to_string(size) + " Tf 20 280 Td (Call Reports) Tj ET ";
    double y = 266;
    for (const auto& [name, price] : std::initializer_list<std::pair<const char*, const char*>>{{"Trout", "14.50"},
                                                                                                {"Goulash", "12.50"},
                                                                                                {"Desserts", ""},
                                                                                                {"Ice cream", "5.50"},
                                                                                                {"Coffee", "2.50"},
                                                                                                {"Drinks", ""},
                                                                                                {"Water", "1.50"}}) {
      content += text(20, y, name) + (*price ? figure(200, y, price) : "");
      y -= 14;
    }
    return rowsOf(content).substr(0, 5);
  };
  EXPECT_EQ(read(8), "Call ");
  EXPECT_EQ(read(11), "Trout");
}

TEST(AlignedTables, DotsAreWhiteBetweenColumns) {
  std::string content =
      text(20, 264, "Town") + text(104, 264, "Code") + text(180, 264, "Town") + text(264, 264, "Code");
  for (int row = 0; row < 6; ++row)
    for (int i = 0; i < 2; ++i)
      content += text(20 + 160 * i, 250 - 14 * row, std::string(kNames[row]) + " " + std::string(20 + row % 3, '.')) +
                 text(110 + 160 * i, 250 - 14 * row, std::to_string(11 + row + 6 * i));
  // They would be contents with their pages, but for the head that comes again.
  const std::string rows = rowsOf(content);
  EXPECT_EQ(rows.substr(0, 20), "Town|Code|Town|Code\n") << rows;
  // The last row has the code 11 + 5 = 16 before the second Kiwis, which shows that both halves
  // share it, whether or not a name keeps its dots.
  EXPECT_NE(rows.find("|16|Kiwis"), std::string::npos) << rows;
}

TEST(AlignedTables, FiguresThatCountOnAreAColumnBesideOthers) {
  std::string content;
  for (int row = 0; row < 15; ++row)
    for (int i = 0; i < 4; ++i) content += text(20 + 50 * i, 280 - 14 * row, std::to_string(1 + row + 100 * i));
  EXPECT_EQ(rowsOf(content).substr(0, 26), "1|101|201|301\n2|102|202|30");
}

TEST(FigureCells, TheLabelRightBeforeASumGoesToTheCellBesideIt) {
  std::string content = text(20, 250, "Item") + text(100, 250, "Tax") + text(196, 250, "Price");
  for (int row = 0; row < 4; ++row) {
    const double y = 232 - 18 * row;
    content += figure(215, y, std::to_string(20 + row) + ".50");
    // The label at 157 and its sum are both between the uprights at 150 and 220, in one cell by
    // the lines. The empty cell to the left takes the label.
    content += row == 3 ? text(157, y, "Subtotal") : text(20, y, kNames[row]) + text(100, y, "15%");
  }
  for (int i = 0; i < 6; ++i) content += line(15, 262 - 18 * i, 220);
  content += upright(15, 172, 262) + upright(90, 172, 262) + upright(150, 172, 262) + upright(220, 172, 262);
  const std::string rows = rowsOf(content);
  EXPECT_NE(rows.find("\n|Subtotal|23.50\n"), std::string::npos) << rows;
}

TEST(RuledEnds, AListBetweenLinesIsNoTable) {
  std::string content =
      line(15, 270, 380) + line(15, 242, 380) + line(15, 214, 380) + upright(15, 214, 270) + upright(380, 214, 270);
  // The texts go into a copy, so the second call has nothing left from the first. Two entries
  // stand in each box: those at 259 and 245 above the line at 242, the others below it.
  const auto rows = [&content](const std::string& first) {
    std::string all = content;
    for (int row = 0; row < 4; ++row) all += text(20, 259 - 14 * row, first) + text(40, 259 - 14 * row, kNames[row]);
    return rowsOf(all);
  };
  EXPECT_EQ(rows("\\225"), "");
  EXPECT_NE(rows("Box"), "") << "the lines alone make none";
}

// Between the lines of a short bill are two rows, too few for a table by themselves.
TEST(AlignedTables, AShortBillHasItsFirstAndLastRowBeyondItsLines) {
  std::string content;
  const int besides[] = {264, 242, 228, 206, 184};
  for (int i = 0; i < 5; ++i) content += text(260, besides[i], kNames[i]);
  // The rows are at 250, 227, 204 and 181 and the lines at 240, 217 and 194, so the first row is
  // above and the last below them all. The names at x = 260 come within a point of a row, 228
  // beside 227, but belong to none.
  for (int row = 0; row < 4; ++row) {
    content += text(40, 250 - 23 * row, kNames[row]) + figure(230, 250 - 23 * row, std::to_string(14 + row) + ".00");
    if (row < 3) content += line(40, 240 - 23 * row, 230);
  }
  EXPECT_EQ(rowsOf(content), "Apples|14.00\nPears|15.00\nPlums|16.00\nNuts|17.00\n\n");
}

// Most of the texts behind the figures are alike, as units are, but these have no name of their own.
TEST(AlignedTables, NamesTellFiguresFromTheTextsRightBehindThem) {
  const auto rows = [](const std::string& name) {
    std::string content = text(40, 270, "Item") + text(120, 270, "Number") + text(164, 270, name);
    for (int row = 0; row < 5; ++row) {
      // Figure and unit are placed just 4 points apart, at 160 and 164. With a head over it the
      // unit is a cell ("4|good"); without one it shares that of its figure ("4 good").
      content += text(40, 250 - 18 * row, kNames[row]) + figure(160, 250 - 18 * row, std::to_string(4 + row)) +
                 text(164, 250 - 18 * row, row == 2 ? "old" : "good") + line(38, 244 - 18 * row, 300);
    }
    return rowsOf(content + line(38, 262, 300)).substr(0, 37);
  };
  EXPECT_EQ(rows("State"), "Item|Number|State\nApples|4|good\nPears");
  EXPECT_EQ(rows(""), "Apples|4 good\nPears|5 good\nPlums|6 ol");
}
