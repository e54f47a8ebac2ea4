// New rows and items are made of their neighbours, as the tree of the page has them.
#include "corvan2/flow/treerow.h"

#include "corvan2/flow/newrows.h"
#include "corvan2/page/basics/rules.h"
#include "tests/corvan2/flowingpages.h"

namespace {

std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

}  // namespace

// One of two columns is always empty, and the names above it are white.
TEST(TreeRow, EmptyCellsHaveTheLettersOfTheirColumn) {
  std::string content = "0.2 g 50 715 500 20 re f 1 g BT /F 9 Tf " + at(60, 721, "Date") + at(150, 721, "Details") +
                        at(300, 721, "Paid out") + at(400, 721, "Paid in") + at(500, 721, "Balance") + "0 g ";
  content += at(60, 700, "2 March") + at(150, 700, "Rent") + at(310, 700, "79.50") + at(510, 700, "62.10");
  content += at(60, 680, "9 March") + at(150, 680, "Refund") + at(410, 680, "20.00") + at(510, 680, "82.10");
  content += at(60, 660, "16 March") + at(150, 660, "Salary") + at(410, 660, "11.10") + at(510, 660, "93.20");
  const EditedPage edited(letterPage(content + "ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"93.20");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  ASSERT_EQ(made.places.size(), 5U);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(2), end);
  ASSERT_TRUE(cell && cell->letters.fill);
  EXPECT_EQ(cell->letters.fill->colour.rgb().r, 0);
  EXPECT_EQ(cell->align, DKTLAlign::Right);
  const Point caretInEmptyCell{cell->room.left + 1, made.base + 1};
  const std::optional<VNKTableWay> way = vnkFindTableWay(edited.page(), caretInEmptyCell, false, made);
  ASSERT_TRUE(way && way->to && way->to->place);
  EXPECT_NEAR(way->to->place->left, 410, 1) << "Tab goes on from an empty cell";
}

TEST(TreeRow, TheOnlyArticleOfABillGetsAnotherBelowIt) {
  const EditedPage edited(letterPage("BT /F 7 Tf " + at(60, 721, "Article") + at(300, 721, "Pieces") +
                                     at(400, 721, "Price") + at(500, 721, "Sum") + "/F 9 Tf " + at(60, 700, "Monitor") +
                                     at(310, 700, "2") + at(400, 700, "78.10") + at(500, 700, "156.20") +
                                     at(400, 686, "Total") + at(500, 686, "156.20 EUR") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 702}, made), 0);
  EXPECT_EQ(made.places.size(), 4U);
  EXPECT_EQ(placeOf(edited.page(), u"Total"), "400 669");
}

TEST(TreeRow, ItemsGetTheSignsOfTheirNeighbours) {
  std::string content;
  for (int y = 700; y > 650; y -= 20)
    content += "60 " + std::to_string(y + 2) + " 3 3 re f BT /F 9 Tf " + at(70, y, "Item " + std::to_string(y)) + "ET ";
  const EditedPage edited(letterPage(content + "BT /F 9 Tf " + at(60, 600, "All of them are ready.") + "ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"Item 680");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Item 660"), "70 637");
  std::set<long> signs;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) signs.insert(std::lround(each.box.bottom));
  EXPECT_EQ(signs, (std::set<long>{702, 682, 662, 642}));
}
