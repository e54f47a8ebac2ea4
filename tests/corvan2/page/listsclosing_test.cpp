// Rows that go from one of several lists beside each other.
#include "corvan2/page/basics/listsbeside.h"

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Two titles in each of two columns, with prices below them. `centred`: above the middle of their list.
std::string priceLists(bool centred = false) {
  std::string content = "BT ";
  const auto add = [&content](int size, double x, int y, const std::string& text) {
    content += "/F " + std::to_string(size) + " Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" +
               text + ") Tj ";
  };
  // This is 14 times .556, the width in Helvetica of each letter used in the titles. A title with
  // a narrow letter such as i would end up off the middle.
  constexpr double kLetter = 7.784;  // each of those in the titles
  const std::string titles[][2] = {{"banana", "bean"}, {"pea", "dough"}};
  for (int part = 0; part < 2; ++part)
    for (int list = 0; list < 2; ++list) {
      // Lists start at 50 and 310, their titles at heights 700 and 560.
      const int x = 50 + 260 * list, y = 700 - 140 * part;
      const std::string& title = titles[part][list];
      // A list is 225 wide: the prices start 200 to the right of the items, and one such as 10.50
      // takes about 25. For banana, 6 letters make 46.7, which leaves 89.1 on each side.
      const double half = (225 - kLetter * static_cast<double>(title.size())) / 2;
      add(14, centred ? x + half : x, y, title);
      for (int row = 0; row < 4; ++row) {
        // Gives 0 to 3 and 5 to 8 in the upper lists, 10 to 13 and 15 to 18 in the lower ones, so
        // each row can be found by its words. Item6, at 16.50, is the second row under bean.
        const std::string number = std::to_string(10 * part + 5 * list + row);
        add(10, x, y - 28 - 20 * row, "Item" + number);
        add(10, x + 200, y - 28 - 20 * row, "1" + number + ".50");
      }
    }
  return content + "ET ";
}

}  // namespace

TEST(ListsClosingUp, EndAboveATableOfBoth) {
  // The row stands at 420, well below the last items at 472, with its number at 330 rather than at
  // 310, where the right list begins.
  const std::string content = priceLists() + "BT /F 10 Tf 1 0 0 1 50 420 Tm (Fire) Tj 1 0 0 1 330 420 Tm (112) Tj ET ";
  const auto areApart = [](const EditedPage& edited) {
    // Asks whether the place of Fire and a box around 112 are kept apart as parts of different
    // lists.
    return VNKListsBeside(*vnkPageRead(edited.page()), 0).AreApart({50, 420}, {430, 330, 420, 345});
  };
  EXPECT_TRUE(areApart(EditedPage(letterPage(content))));
  // The two lines meet at 290 and so run above the whole row, across both lists. That makes it a
  // row of one table.
  EXPECT_FALSE(areApart(EditedPage(letterPage(content + "1 w 50 435 m 290 435 l S 290 435 m 540 435 l S"))));
}

TEST(ListsClosingUp, ARowOfOneClosesUpBelowItsOwnTitle) {
  const EditedPage edited(letterPage(priceLists()));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The range goes from the item to the end of its price, whose 5 characters are added to the
  // place found.
  const std::size_t first = text.text.find(u"Item6"), end = text.text.find(u"16.50") + 5;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  // Positive when the words have gone up. The words must be on the page before and after, since
  // their place is used as an index without a check.
  const auto moved = [&](istrview words) {
    return std::lround(now.boxes[now.text.find(words)].bottom - text.boxes[text.text.find(words)].bottom);
  };
  EXPECT_EQ(now.text.find(u"Item6"), istr::npos);
  // The rows below close up by one step of 20. The rows above, the list at the left and the next
  // title in the same column, dough, must stay where they are.
  EXPECT_EQ(moved(u"Item7"), 20);
  EXPECT_EQ(moved(u"17.50"), 20);
  for (const istrview stays : {u"Item2", u"Item5", u"dough", u"pea", u"Item15", u"115.50"})
    EXPECT_EQ(moved(stays), 0) << istrtoUTF8(stays);
}

TEST(ListsClosingUp, TitlesMayStandInTheMiddleOfTheirLists) {
  // Bars from 50 to 538 above and below everything could frame one wide table. A grid over both
  // lists would be 488 wide, hence the limit of 300 below.
  const std::string rules = "50 730 488 1 re f 50 440 488 1 re f ";
  const EditedPage edited(letterPage(rules + priceLists(true)));
  EXPECT_TRUE(vnkPageRead(edited.page())->grids.empty() || vnkPageRead(edited.page())->grids[0].box.width() < 300);
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // 113.50 is the last price at the bottom left and bean the first title at the right, so the
  // whole left side has to come before the right.
  EXPECT_LT(text.text.find(u"113.50"), text.text.find(u"bean")) << "one list is read after the other";
  const std::size_t first = text.text.find(u"Item6"), end = text.text.find(u"16.50") + 5;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  const auto moved = [&](istrview words) {
    return std::lround(now.boxes[now.text.find(words)].bottom - text.boxes[text.text.find(words)].bottom);
  };
  EXPECT_EQ(moved(u"17.50"), 20);
  for (const istrview stays : {u"Item1", u"11.50", u"pea", u"112.50"}) EXPECT_EQ(moved(stays), 0) << istrtoUTF8(stays);
}

// The lines of a list and those of a box at its side may agree in height, but they are no rows.
TEST(ListsClosingUp, AnItemGoesWithItsBulletBesideABoxWithATightGround) {
  // The ground reaches from 602 to 712, and the last baseline is 701 - 14 * 7 = 603, just 1 above
  // its lower edge. Black is set again after it so that the text isn't drawn in the grey of the
  // ground.
  std::string content = "0.9 g 380 602 150 110 re f 0 g BT /F 10 Tf ";
  for (int row = 0; row < 8; ++row) {
    const std::string y = std::to_string(701 - 14 * row) + " Tm ", number = std::to_string(row);
    content += "1 0 0 1 50 " + y + "(\\267) Tj 1 0 0 1 62 " + y + "(Task" + number + " is yours) Tj ";
    // Rows 2, 5 and 6 have no words in the box, so the sides agree in height at some rows but not
    // at all of them.
    if (row < 2 || row == 3 || row == 4 || row == 7)
      content += "1 0 0 1 380 " + y + "(Side" + number + " has words) Tj ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // Every task ends in yours, so the search for the end starts at Task3. The bullet isn't part of
  // the range.
  const std::size_t first = text.text.find(u"Task3"), end = text.text.find(u"yours", first) + 5;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  const auto moved = [&](istrview words) {
    return std::lround(now.boxes[now.text.find(words)].bottom - text.boxes[text.text.find(words)].bottom);
  };
  // Of 8 bullets 7 remain: the one before Task3 goes although it wasn't marked.
  EXPECT_EQ(std::ranges::count(now.text, u'\u2022'), 7);
  EXPECT_EQ(moved(u"Task2"), 0);
  // Task4 and Side4 stood at the same height, 645. One goes up by a row of 14 and the other stays
  // in its box.
  EXPECT_EQ(moved(u"Task4"), 14);
  EXPECT_EQ(moved(u"Side4"), 0);
}

// The texts of a form's table are larger than its small print, as titles are.
TEST(ListsClosingUp, ATableWithLinesIsNoTwoLists) {
  std::string content = "BT /F 6 Tf ", lines;
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // Eight lines of small print at size 6 come first, beside which the table's size 10 looks like
  // that of titles.
  for (int i = 0; i < 8; ++i)
    add(57, 600 - 12 * i, "Please send this form back before the end of " + std::to_string(i));
  content += "/F 10 Tf ";
  const char* const names[] = {"Wages", "Interest", "Rent"};
  for (int i = 0; i < 3; ++i) {
    const int y = 700 - 22 * i;
    add(61, y, names[i]);
    add(398, y, "GBP" + std::to_string(i));
    // Each row draws a line above itself and three upright ones, at its left edge, between the
    // cells and at its right edge. With the line that closes the table at 648 that makes 3 * 4 + 1
    // = 13.
    lines += "57 " + std::to_string(y + 14) + " 480 1 re f ";
    for (const int x : {57, 394, 536}) lines += std::to_string(x) + " " + std::to_string(y - 8) + " 1 22 re f ";
  }
  content += "ET " + lines + "57 648 480 1 re f ";
  const auto takeOut = [](const EditedPage& edited, istrview to) {
    const DKPageText text = vnkPageGetMarkedText(edited.page());
    const std::size_t first = text.text.find(u"Interest"), end = text.text.find(to) + to.size();
    // The range is passed through vnkPageMark first, and what is deleted is the text and range
    // that it returns, not the ones found here.
    const VNKMarkedText marked = vnkPageMark(edited.page(), text, {first, end - first});
    EXPECT_EQ(vnkPageDeleteText(edited.page(), marked.text, marked.range), 0);
    return vnkPageFindDrawn(edited.page()).size();
  };
  // Two copies of the same page, since each deletion changes its own.
  const EditedPage cell(letterPage(content)), row(letterPage(content));
  EXPECT_EQ(takeOut(cell, u"Interest"), 13) << "of one cell nothing goes but its text";
  EXPECT_EQ(placeOf(cell.page(), u"GBP1"), placeOf(EditedPage(letterPage(content)).page(), u"GBP1"));
  // With both cells marked the row itself goes, and its 4 lines with it: 13 - 4 = 9. Rent then
  // stands where Interest was, 22 higher, which a fresh copy of the page confirms.
  EXPECT_EQ(takeOut(row, u"GBP1"), 9);
  EXPECT_EQ(placeOf(row.page(), u"Rent"), placeOf(EditedPage(letterPage(content)).page(), u"Interest"));
}
