// Spreadsheets without lines: what their authors see as rows and columns stands close together.
#include "corvan2/flow/newrows.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/corvan2/tablepages.h"

namespace {

// A long name takes two lines, and the other cells of its row stand beside the last one.
std::string estimate() {
  const struct {
    int x, y;
    const char* text;
  } kTexts[] = {{60, 700, "Item"},    {120, 700, "Description"}, {235, 700, "Qty"},
                {330, 700, "Total"},  {60, 687, "114"},          {120, 687, "Mulch"},
                {240, 687, "4"},      {248, 687, "$42.00"},      {320, 687, "$168.00"},
                {60, 674, "120"},     {120, 674, "Hedge"},       {240, 674, "3"},
                {248, 674, "$55.00"}, {320, 674, "$165.00"},     {120, 661, "Lawn mowing,"},
                {60, 650, "131"},     {120, 650, "per visit"},   {240, 650, "8"},
                {248, 650, "$48.00"}, {320, 650, "$384.00"}};
  std::string content = "BT /F 9 Tf ";
  for (const auto& [x, y, text] : kTexts)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  return content + "ET";
}

}  // namespace

TEST(SpreadsheetRows, EndBesideTheLastLineOfALongText) {
  const EditedPage edited(letterPage(estimate()));
  const std::shared_ptr<const VNKPage> read = vnkPageRead(edited.page());
  ASSERT_EQ(read->grids.size(), 1U);
  const VNKGrid& grid = read->grids.front();
  EXPECT_EQ(grid.rows.size(), 5U) << "the head and three rows";
  EXPECT_LT(grid.rows[3], 674) << "the second row is a line high";
  EXPECT_GT(grid.rows[3], 664) << "the third row begins above its first line";
}

// A figure at the right of its column stands closer to the next text than two words do.
TEST(SpreadsheetRows, CellsThatTouchStayApart) {
  using tablepages::figure, tablepages::text;
  std::string page = text(40, 250, "Sold") + text(102, 250, "Product") + text(180, 250, "Person");
  const struct {
    const char *sold, *product, *person;
  } kRows[] = {{"5", "Apples", "1"},   {"4", "Apples", "2"},  {"15", "Artichokes", "1"},
               {"13", "Bananas", "2"}, {"7", "Carrots", "1"}, {"10", "Carrots", "2"}};
  std::string rows = "Sold|Product|Person\n";
  double y = 238;
  for (const auto& row : kRows) {
    page += figure(100, y, row.sold) + text(102, y, row.product) + figure(260, y, row.person);
    rows += std::string(row.sold) + "|" + row.product + "|" + row.person + "\n";
    y -= 12;
  }
  EXPECT_EQ(tablepages::rowsOf(page), rows + "\n");
}

// Rows may be as high as they like, and leave cells empty.
TEST(SpreadsheetRows, OfUnevenHeightsAreRows) {
  using tablepages::text;
  const struct {
    const char *name, *task;
  } kRows[] = {{"Ann Lee", "Clerk"}, {"Bob Ray", "Clerk"}, {"Cy Fox", "Driver"},
               {"Di Orr", ""},       {"Ed Poe", "Clerk"},  {"Flo Kay", "Driver"},
               {"Gus Ives", ""},     {"Hal Ott", "Clerk"}, {"Ida Moe", "Clerk"}};
  std::string page, rows;
  double y = 250;
  for (const auto& row : kRows) {
    page += text(40, y, "North Bank") + text(110, y, row.name) + text(230, y, "Main Street");
    if (*row.task) page += text(170, y, row.task);
    rows += std::string("North Bank|") + row.name + "|" + row.task + "|Main Street\n";
    y -= (&row - kRows) % 3 == 0 ? 16 : 12;
  }
  EXPECT_EQ(tablepages::rowsOf(page), rows + "\n");
}
