/*
 * Checks which rows `rowsOf` reads from small tables laid out by coordinates, with the names of
 * columns standing in several ways above the same five rows of figures. Each test joins strings
 * for words and lines, adds the body and compares the whole text that comes back. There a bar
 * parts cells and a newline ends a row. A cell that covers several columns or rows is written
 * once, so a row may have fewer cells than the table has columns.
 */
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using tablepages::figure, tablepages::line, tablepages::rowsOf, tablepages::text;

namespace {

// `y` is the place of the first row and the others follow 12 apart, so 186 gives 186, 174, 162,
// 150 and 138. Names of columns have to stay above that.
std::string rowsBelow(double y) {
  std::string rows;
  for (const char* name : {"North", "South", "East", "West", "Centre"}) {
    rows += text(20, y, name);
    for (const int right : {140, 190, 240, 290, 340}) rows += figure(right, y, "12.5");
    y -= 12;
  }
  return rows;
}

constexpr char kRows[] =
    "North|12.5|12.5|12.5|12.5|12.5\nSouth|12.5|12.5|12.5|12.5|12.5\nEast|12.5|12.5|12.5|12.5|12.5\n"
    "West|12.5|12.5|12.5|12.5|12.5\nCentre|12.5|12.5|12.5|12.5|12.5\n\n";

}  // namespace

// "Planned" stands over three columns by its line, or by its place in their middle.
TEST(HeadGroups, NamesOfGroupsHaveAllTheirColumns) {
  const std::string names = text(20, 200, "Region") + text(124, 200, "Old") + text(174, 200, "New") +
                            text(224, 200, "All") + text(274, 200, "Old") + text(324, 200, "New");
  const std::string rows = names + rowsBelow(186);
  // The leading bar ends the empty cell above "Region". "Planned" at 165 takes the columns at 124,
  // 174 and 224, and "Done" at 297 the two at 274 and 324.
  EXPECT_EQ(rowsOf(text(165, 212, "Planned") + text(297, 212, "Done") + rows),
            std::string("|Planned|Done\nRegion|Old|New|All|Old|New\n") + kRows);
  // Nothing stands above the last two columns here, so each keeps an empty cell of its own: 1 + 3
  // + 1 + 1 makes the six columns.
  EXPECT_EQ(rowsOf(text(165, 213, "Planned") + line(122, 210, 242) + rows),
            std::string("|Planned||\nRegion|Old|New|All|Old|New\n") + kRows);
}

// A name in the middle of its group may reach into the next column; "All" runs above the groups of both.
TEST(HeadGroups, LinesTellHowFarGroupsReach) {
  const std::string names = text(20, 200, "Region") + text(124, 200, "Old") + text(174, 200, "New") +
                            text(224, 200, "Old") + text(274, 200, "New") + text(324, 200, "All");
  const std::string rows = names + rowsBelow(186);
  // The line from 112 to 194 covers two columns, the one from 208 to 342 the other three, and the
  // upper one all five.
  const std::string groups = text(135, 213, "Planned at first") + line(112, 210, 194) + text(262, 213, "Done") +
                             line(208, 210, 342) + text(212, 225, "Years") + line(112, 222, 342);
  EXPECT_EQ(rowsOf(groups + rows), std::string("|Years\n|Planned at first|Done\nRegion|Old|New|Old|New|All\n") + kRows);
}

TEST(HeadGroups, LinesOfNamesAreOneRow) {
  // Each name is joined from the top down at its own x: 218, 209 and 200 give "Any new way", while
  // "Region" and "None" have the lowest line only.
  const std::string names = text(122, 218, "Any") + text(222, 218, "Other") + text(122, 209, "new") +
                            text(172, 209, "Old") + text(222, 209, "new") + text(322, 209, "Not") +
                            text(20, 200, "Region") + text(122, 200, "way") + text(172, 200, "way") +
                            text(222, 200, "way") + text(272, 200, "None") + text(322, 200, "said");
  EXPECT_EQ(rowsOf(names + rowsBelow(186)),
            std::string("Region|Any new way|Old way|Other new way|None|Not said\n") + kRows);
}

// Years are names, and so is what stands above others of them.
TEST(HeadGroups, YearsNameTheirColumns) {
  const std::string names = text(220, 209, "Since") + text(270, 209, "Since") + text(320, 209, "Since") +
                            text(20, 200, "Region") + text(122, 200, "2001") + text(172, 200, "2005") +
                            text(220, 200, "2001") + text(270, 200, "2005") + text(320, 200, "2009");
  EXPECT_EQ(rowsOf(names + rowsBelow(186)), std::string("Region|2001|2005|Since 2001|Since 2005|Since 2009\n") + kRows);
}

// "All of them" keeps the names of the group and those of the columns in one row.
TEST(HeadGroups, ALineBelowThemPartsThemFromTheNamesOfTheirColumns) {
  const std::string names = text(20, 204, "Region") + text(174, 213, "Plan") + line(115, 209, 242) +
                            text(124, 200, "Old") + text(174, 200, "New") + text(224, 200, "Sum") +
                            text(274, 206, "Done") + text(316, 210, "All of") + text(316, 203, "them") +
                            line(18, 222, 345) + line(18, 196, 345);
  // The second row has three cells because "Region", "Done" and "All of them" reach down through
  // both rows and are written in the first.
  EXPECT_EQ(rowsOf(names + rowsBelow(186) + line(18, 130, 345)),
            std::string("Region|Plan|Done|All of them\nOld|New|Sum\n") + kRows);
}
