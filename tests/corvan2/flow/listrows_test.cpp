// Return behind the last word of a row.
#include "corvan2/flow/rows/listrows.h"

#include "corvan2/doc/content/readcontent.h"
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "global/vnkprogress.h"
#include "tests/corvan2/flowingpages.h"

// Each case is drawn as two columns on a small page, and vnkEndsTableRow is asked about the caret
// behind the right text of the second row. Four names with prices pass as a list, while a
// programme, labels with their values and signatures must not, though they stand in the same two
// columns.
TEST(ListRows, OnlyListsGetANewRow) {
  using Rows = std::vector<std::pair<const char*, const char*>>;
  // `what` names the case in a failure message, and `list` is the answer expected for its rows. A
  // case needs at least two rows, because the caret is placed in rows[1].
  const struct {
    const char* what;
    Rows rows;
    bool list;
  } kCases[] = {
      {"prices", {{"Coffee", "2.50"}, {"Cake", "3.75"}, {"Juice", "4.25"}, {"Water", "1.80"}}, true},
      {"programme", {{"9:00", "Welcome"}, {"10:30", "Elections"}, {"12:00", "Lunch"}}, false},
      {"labels", {{"Date:", "23 May 2026"}, {"Phone:", "0191 498 0022"}, {"Name:", "Tom Wu"}, {"Age:", "42"}}, false},
      {"signatures", {{"Anna Berger", "Tom Wu"}, {"Director", "Tenant"}}, false},
  };
  for (const auto& [what, rows, list] : kCases) {
    std::string content = "BT /F 5 Tf ";
    int y = 90;
    for (const auto& [left, right] : rows) {
      // Tm sets the left text at x 10, and Td counts from there, so the right text begins at x 70
      // whatever the width of the left one. Rows follow each other 8 points apart: 90, 82, 74, 66.
      content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + left + ") Tj 60 0 Td (" + right + ") Tj ";
      y -= 8;
    }
    const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
    const DKTLSelection end = placeBehind(edited.page(), utf8toistr(rows[1].second));
    // Without a story the caret stands nowhere, and the answer below would say nothing about the
    // case.
    ASSERT_TRUE(end.story) << what;
    EXPECT_EQ(vnkEndsTableRow(end), list) << what;
  }
}

// In the same columns there may be years in one list and names in the next one, below another title.
TEST(ListRows, ShortListsBelowTheirTitlesGetANewRow) {
  // The first list has its title at 700 and rows at 678 and 664. The second has its title at 636
  // and rows at 614, 600 and 586. The test opens a row below the last one of the first list and
  // looks whether the second title makes way.
  std::string content = "0.5 w ";
  int y = 700;
  for (const auto& [left, right] :
       std::initializer_list<std::pair<const char*, const char*>>{{"Education", ""},
                                                                  {"2016", "Diploma of the chamber"},
                                                                  {"2010 - 2013", "Finance at the university"},
                                                                  {"Skills", ""},
                                                                  {"Languages", "English and French"},
                                                                  {"Computing", "Tables"},
                                                                  {"Driving", "Full licence"}}) {
    const std::string height = std::to_string(y);
    content += "BT /F 10 Tf 1 0 0 1 60 " + height + " Tm (" + left + ") Tj 1 0 0 1 160 " + height + " Tm (" + right +
               ") Tj ET ";
    // An empty right text marks a title. It gets a line across the page 4 points below its
    // baseline, and 22 points instead of 14 to what follows.
    if (!*right) content += "60 " + std::to_string(y - 4) + " m 530 " + std::to_string(y - 4) + " l S ";
    y -= *right ? 14 : 22;
    // The last row of the first list leaves one more row of white, so the next title stands at 636
    // and not at 650.
    if (std::string_view(left) == "2010 - 2013") y -= 14;
  }
  const EditedPage edited(letterPage(content));
  DKTLSelection caret = placeBehind(edited.page(), u"university");
  ASSERT_EQ(typeAt(caret, u"\n"), 0);
  VNKBegunLine line;
  // The line is begun while it is still empty, right after the line break. The year is typed next,
  // and IsRow is asked with the caret behind it, so the order of these calls matters.
  line.Begin(caret);
  ASSERT_EQ(typeAt(caret, u"2009"), 0);
  ASSERT_TRUE(line.IsRow(caret)) << "Tab begins the text beside it";
  VNKNewRow made;
  istr words;
  // MakeRow turns the begun line into a row of the list. It is called only once IsRow has agreed.
  ASSERT_EQ(line.MakeRow(caret, made, words), 0);
  // One place is for the year and one for the text beside it.
  EXPECT_EQ(made.places.size(), 2U);
  // The title was written at 636 and goes down by one row of 14 to 622. The remaining points are
  // there because placeOf tells where the foot of the letters is, not their baseline.
  EXPECT_EQ(placeOf(edited.page(), u"Skills"), "60 619");
}

// Figures as wide as each other may stand at either side of their column.
TEST(ListRows, YearsAtTheMarginBeginThere) {
  // A page like a curriculum vitae: running text, then years at x 60 with a text at x 160, and
  // tasks with a sign before them at x 160 and 172. The years must be read as set from the left.
  std::string content = "BT /F 10 Tf ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // Five lines, from 760 down to 704, run from the same margin as the years and across the column
  // beside them.
  for (int y = 760; y > 700; y -= 14)
    add(60, y, "I have closed the books of trading companies for eleven years, and know them well.");
  add(60, 680, "Experience");
  int y = 660;
  // The doubled backslash leaves an octal escape for the PDF string, which is read as the dash
  // that placeBehind looks for at the end.
  for (const char* years : {"2019 \\261 today", "2015 \\261 2019", "2013 \\261 2015"}) {
    add(60, y, years);
    add(160, y, "Accountant, Northern Tile Company");
    // The sign lowers y by 14 first, and the task then uses the same height. The comma keeps that
    // order and makes both calls one statement of the loop.
    for (const char* task : {"Monthly accounts of three companies", "Payroll for all employees"})
      add(160, y -= 14, "\\267"), add(172, y, task);
    // The fourth character tells the entries apart: only 2019 has a 9 there. So 28 points follow
    // the first entry and 14 the others, which puts the years at 660, 604 and 562.
    y -= years[3] == '9' ? 28 : 14;
  }
  add(60, y -= 20, "Education");
  add(60, y -= 20, "2016"), add(160, y, "Diploma of the chamber");
  add(60, y -= 14, "2010 - 2013"), add(160, y, "Finance at the university");
  const EditedPage edited(letterPage(content + "ET"));
  // The caret is in the third entry, whose years are as wide as those of the second. Equal widths
  // line up at both edges, so the edges of these two can't settle the question.
  EXPECT_EQ(dkTLSelectGetParaFormat(placeBehind(edited.page(), u"2013 – 2015")).align, DKTLAlign::Left);
}

// What only white parts may be running text.
TEST(ListRows, TabGoesFromCellToCellBetweenLevelLines) {
  std::string texts, lines = "0.5 w ";
  for (int i = 0; i < 5; ++i) {
    const std::string y = std::to_string(90 - 8 * i), line = std::to_string(88 - 8 * i), number = std::to_string(i);
    texts += "BT /F 5 Tf 1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj 60 0 Td (" + number + ".50) Tj ET ";
    lines += "10 " + line + " m 90 " + line + " l S ";
  }
  const auto wayFrom = [](const EditedPage& edited, istrview word) {
    // The empty last argument says that there is no row just made. ANewRowIsFilledFromCellToCell
    // hands over its new row there.
    return vnkFindTableWay(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), word)), false, {});
  };
  const EditedPage ruled(PdfBuilder::Page(lines + texts, kFonts)), plain(PdfBuilder::Page(texts, kFonts));
  const std::optional<VNKTableWay> next = wayFrom(ruled, u"Row2"), behind = wayFrom(ruled, u"4.50");
  ASSERT_TRUE(next && next->to);
  // Row2 has its baseline at 74 and lies between the lines at 80 and 72. Its number begins at x
  // 72, so the point (75, 75) is in the cell beside the caret.
  EXPECT_TRUE(rectHasPoint(next->to->box, {75, 75}));
  // A way without a `to` differs from no way at all: here the table is known and has no further
  // cell.
  EXPECT_TRUE(behind && !behind->to) << "there a new row begins";
  // The same texts without lines give no way at all, since they might be running text.
  EXPECT_FALSE(wayFrom(plain, u"Row2"));
}

// Seven rows of which every other one has a ground, and lines above, between and below them.
static std::string stripedList() {
  // Row i has its baseline at 91 - 8 * i and a line at 88 - 8 * i, so the lines stand at 88, 80
  // and so on down to 40. Rows 1, 3 and 5 have grounds with their feet at 80, 64 and 48. Other
  // tests use this list too and count on these numbers.
  std::string content = "0.5 w ";
  for (int i = 0; i < 7; ++i) {
    const std::string y = std::to_string(91 - 8 * i), line = std::to_string(88 - 8 * i), number = std::to_string(i);
    // The ground comes before the text of its row, or it would cover the letters. Afterwards the
    // fill goes back to black for them.
    if (i % 2) content += "0.8 g 10 " + line + " 80 8 re f 0 g ";
    content += "BT /F 5 Tf 1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj 60 0 Td (" + number + ".50) Tj ET 10 " +
               line + " m 90 " + line + " l S ";
  }
  return content;
}

TEST(ListRows, ANewRowHasTheLinesAndTheGroundOfItsNeighbours) {
  // The first row is in the middle and has a ground, the other is the last and has none.
  for (const istrview row : {u"3.50", u"6.50"}) {
    const EditedPage edited(PdfBuilder::Page(stripedList(), kFonts));
    const DKTLSelection caret = placeBehind(edited.page(), row);
    ASSERT_TRUE(vnkEndsTableRow(caret));
    VNKNewRow made;
    ASSERT_EQ(vnkEndTableRow(caret, made), 0);
    std::set<long> lines, grounds;
    // Shapes less than a point high count as lines, the rest as grounds. Both are known by their
    // rounded foot.
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page()))
      (each.box.height() < 1 ? lines : grounds).insert(std::lround(each.box.bottom));
    // Seven lines become eight. The additional one is at 32 in both cases, because a row put in
    // the middle pushes those below it down by 8.
    EXPECT_EQ(lines, (std::set<long>{88, 80, 72, 64, 56, 48, 40, 32})) << istrtoUTF8(row);
    // The grounds must change hands. Behind row 3 the new row takes the foot 56 and stays white,
    // the old row 4 comes to 48 and gets a ground, the old row 5 comes to 40 and loses its own,
    // and the old row 6 gets one at 32. Behind row 6 the new row itself gets the one at 32.
    EXPECT_EQ(grounds, (std::set<long>{80, 64, 48, 32})) << istrtoUTF8(row);
  }
}

TEST(ListRows, GoBetweenTheLinesThatCloseTheirTable) {
  // The headings stand at 600 and the four rows at 573, 560, 547 and 534, in columns at x 60, 190
  // and 320. Lines at 612, 596 and 530 enclose them, and a paragraph above and one below show that
  // the table is part of a page.
  std::string content = "BT /F 10 Tf 13 TL ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  const char* const rows[][3] = {{"", "1994", "1997"},
                                 {"Lowest", "$9,594 or less", "$22,400 or less"},
                                 {"Lower middle", "$9,595-$17,992", "$22,401-$29,992"},
                                 {"Upper middle", "$17,993-$25,771", "$29,993-$40,888"},
                                 {"Highest", "Greater than $25,771", "Greater than $40,888"}};
  // The first heading is empty and is left out, so the column of names has nothing above it. Rows
  // below the headings are set 14 points lower to leave room for the line at 596.
  for (int row = 0; row < 5; ++row)
    for (int column = 0; column < 3; ++column)
      if (rows[row][column][0]) add(60 + 130 * column, 600 - 13 * row - (row > 0 ? 14 : 0), rows[row][column]);
  add(54, 700, "The lowest group has those who had no work. In dollars of each year, the ranges are these:");
  add(54, 500, "In each year people told what they earned in April, and those who had no work told nothing.");
  const EditedPage edited(
      letterPage(content + "ET 1 w 54 612 m 500 612 l S 54 596 m 500 596 l S 54 530 m 500 530 l S"));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The range goes from the name to the end of its last amount, which is 7 characters long, and so
  // takes the whole row with it.
  const std::size_t first = text.text.find(u"Upper"), end = text.text.find(u"$40,888") + 7;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  // The last row must come up from 534 to 547, where the deleted one stood. A fresh page with the
  // same texts tells that place, and needs no lines for it.
  EXPECT_EQ(placeOf(edited.page(), u"Highest"), placeOf(EditedPage(letterPage(content + "ET")).page(), u"Upper"));
  std::set<long> lines;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) lines.insert(std::lround(each.box.bottom));
  // The closing line comes up by the same 13 points, from 530 to 543. The two lines around the
  // headings are above the deleted row and stay.
  EXPECT_EQ(lines, (std::set<long>{543, 596, 612}));
}

// The names of months, and of their sum, which stands a little higher than its amounts.
TEST(ListRows, ANameOfASumThatStandsHigherPartsNoColumns) {
  std::string content = "BT /F 9 Tf ";
  for (int row = 0; row < 4; ++row) {
    const int y = 600 - 14 * row;
    // The rows stand at 600, 586, 572 and 558. The name in the last one is put 3 points higher, at
    // 561, while its amounts stay at 558.
    content += "1 0 0 1 60 " + std::to_string(row == 3 ? y + 3 : y) + " Tm (Month" + std::to_string(row) + ") Tj ";
    for (const int x : {160, 260})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (1" + std::to_string(row) + ".50) Tj ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  // The point is on the second amount of the row at 586.
  const std::optional<VNKTreeRow> row = vnkPageFindNextRow(edited.page(), {265, 588});
  ASSERT_TRUE(row);
  // A name and two amounts make three places. The raised name must neither add a column nor take
  // one away.
  EXPECT_EQ(row->places.size(), 3U);
}

// The texts of high rows don't tell where an empty one between them begins and ends.
TEST(ListRows, HighRowsTakeTurnsAroundANewOne) {
  std::string content = "0.8 g ";
  // Row number `row` reaches from 600 - 26 * row up 26 points, so rows 1, 3, 5 and 7 have grounds
  // with their feet at 574, 522, 470 and 418.
  for (int row = 1; row < 8; row += 2) content += "60 " + std::to_string(600 - 26 * row) + " 360 26 re f ";
  content += "0 g BT /F 10 Tf ";
  // Baselines are 9 points above the foot of their row. That leaves much white around the letters,
  // so the grounds tell more about the height of a row than the texts do.
  for (int row = 0; row < 8; ++row)
    for (int column = 0; column < 5; ++column)
      content += "1 0 0 1 " + std::to_string(65 + 70 * column) + " " + std::to_string(609 - 26 * row) + " Tm (" +
                 (column > 0 ? std::to_string(10 * column + row) : "Months" + std::to_string(row)) + ") Tj ";
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  // The point is in the name of row 3, which reaches from 522 to 548.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {80, 534}, made), 0);
  std::set<long> grounds;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) grounds.insert(std::lround(each.box.bottom));
  // Nine rows have the same four grounds as eight, since the ninth, with its foot at 392, comes
  // after one that has a ground. The rows pushed down must therefore swap white and grey.
  EXPECT_EQ(grounds, (std::set<long>{574, 522, 470, 418}));
}

TEST(ListRows, GroundsOfOnePathTakeTurns) {
  // Three rectangles are painted by one fill, so they are a single drawing on the page. They lie
  // under rows 1, 3 and 5.
  std::string content = "0.8 g 10 80 80 8 re 10 64 80 8 re 10 48 80 8 re f 0 g BT /F 5 Tf ";
  for (int i = 0; i < 7; ++i) {
    const std::string y = " " + std::to_string(91 - 8 * i) + " Tm (", number = std::to_string(i);
    content += "1 0 0 1 12" + y + "Row" + number + ") Tj 1 0 0 1 60" + y + number + ".50) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The range runs from the name of row 3 to the end of its four characters of price, which is a
  // row with a ground.
  const std::size_t first = text.text.find(u"Row3"), end = text.text.find(u"3.50") + 4;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  std::set<long> grounds;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) grounds.insert(std::lround(each.box.bottom));
  // Six rows are left, and the odd ones still have the grounds. The old row 4 comes up to 64 and
  // the old row 6 to 48, both white before, while the old row 5 loses its ground at 56.
  EXPECT_EQ(grounds, (std::set<long>{80, 64, 48}));
}

// An item with others below it may share its ground with them.
TEST(ListRows, GroundsOfSeveralRowsTakeTurnsToo) {
  // The first ground is 16 points high and lies under rows 1 and 2. The others lie under rows 4
  // and 6, with their feet at 56 and 40.
  std::string content = "0.8 g 10 72 80 16 re f 10 56 80 8 re f 10 40 80 8 re f 0 g BT /F 5 Tf ";
  for (int i = 0; i < 7; ++i) {
    const std::string y = " " + std::to_string(91 - 8 * i) + " Tm (", number = std::to_string(i);
    content += "1 0 0 1 12" + y + "Row" + number + ") Tj 1 0 0 1 60" + y + number + ".50) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"3.50"), made), 0);
  std::set<long> grounds;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) grounds.insert(std::lround(each.box.bottom));
  // The new row comes behind the white row 3, takes the foot 56 and gets a ground. The old row 4
  // goes to 48 and becomes white, the old row 5 gets the ground at 40, and the old row 6 ends
  // white at 32. The high ground is above all this and stays.
  EXPECT_EQ(grounds, (std::set<long>{72, 56, 40}));
}

// What is typed into the second cell must not end up in the next row.
TEST(ListRows, ANewRowIsFilledFromCellToCell) {
  const EditedPage edited(PdfBuilder::Page(stripedList(), kFonts));
  VNKNewRow made;
  // `made` describes the new row and is needed until its cells are filled: GetCell gives their
  // places, and the search for the next cell gets it as well.
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"3.50"), made), 0);
  DKTLSelection at;
  // Entering an empty cell gives back the cell with its room. The first letter makes a text box in
  // that room, and vnkBeginInCell then ties the new text to the cell. The other tests that fill
  // cells keep to this order.
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(0), at);
  ASSERT_TRUE(cell);
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), cell->room, dkDocGetDefaultFont(edited.doc()), 5, u"N", at), 0);
  ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
  const std::optional<VNKTableWay> way = vnkFindTableWay(edited.page(), vnkGetCaretPlace(at), false, made);
  ASSERT_TRUE(way && way->to);
  // Rows are 8 points apart, so a tolerance of 1 can't mistake the next row for the new one.
  EXPECT_NEAR(way->to->box.top, made.top, 1);
  EXPECT_TRUE(vnkEnterCell(*way->to, at)) << "it is empty";
}

// Without lines nothing keeps a price to the width of the others.
TEST(ListRows, ANewPriceHasRoomToGrow) {
  std::string content = "BT /F 5 Tf ";
  // Five rows without lines or grounds, from 82 down to 50. The caret goes behind the last price.
  for (int i = 1; i < 6; ++i) {
    const std::string y = " " + std::to_string(90 - 8 * i) + " Tm (", number = std::to_string(i);
    content += "1 0 0 1 12" + y + "Row" + number + ") Tj 1 0 0 1 60" + y + number + ".50) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"5.50"), made), 0);
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(1), at);
  ASSERT_TRUE(cell);
  constexpr double kOwn = 10;  // points; of the other prices
  // The room must be more than twice as wide as a price, so that it doesn't come from the width of
  // the prices above.
  EXPECT_GT(cell->room.width(), 2 * kOwn);
}

// All of such a page is read as one table: what stands above the names of the columns has others.
TEST(ListRows, ANewRowHasTheColumnsOfItsList) {
  std::string content = "BT /F 5 Tf ";
  int y = 750;
  const auto add = [&](std::initializer_list<std::pair<int, const char*>> row) {
    // Texts of one call share a height, and the next call is 8 points lower because the lambda
    // changes y itself.
    for (const auto& [x, text] : row)
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 8;
  };
  add({{10, "Pedal Works"}, {70, "Rowan Cycles"}});
  add({{10, "Mill Estate"}, {70, "92 High Street"}});
  add({{10, "Derby"}, {70, "Matlock"}});
  // The addresses stand at 750, 742 and 734. These 12 points put the names of the columns at 714
  // and the four items from 706 to 682.
  y -= 12;
  add({{10, "Article"}, {120, "Code"}, {160, "Pieces"}});
  for (const char* code : {"CH-10", "BP-77", "IT-28", "BL-02"}) add({{10, "Chain"}, {120, code}, {160, "12"}});
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  // The point is in the last column of the item whose baseline is at 690, so it has neighbours
  // above and below.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {163, 692}, made), 0);
  // Columns are given by their edges, so three of them have four.
  ASSERT_EQ(made.columns.size(), 4U);
  // The second address column begins at 70, and the codes begin at 120. An edge at or before 70
  // would come from the addresses.
  EXPECT_GT(made.columns[1], 70) << "addresses don't tell where its texts stand";
}

// A typewriter's blank is as wide as white between columns.
TEST(ListRows, ReceiptsGetNewRows) {
  std::string content = "BT /F 5 Tf ";
  int y = 90;
  for (const auto& [item, price] :
       std::initializer_list<std::pair<const char*, const char*>>{{"Apples 1.2 kg", "3.48"},
                                                                  {"Oat milk 2 x 1.95", "3.90"},
                                                                  {"Rye bread", "4.20"},
                                                                  {"Cheese 0.3 kg", "6.15"}}) {
    // Letters of Courier are 0.6 of their size wide, here 3 points, and so are its blanks. The
    // prices begin at x 100, 90 points behind the beginning of their item.
    content += "1 0 0 1 10 " + std::to_string(y) + " Tm (" + item + ") Tj 90 0 Td (" + price + ") Tj ";
    y -= 8;
  }
  const EditedPage edited(
      PdfBuilder::Page(content + "ET", "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Courier >> >>"));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"3.90"), made), 0);
  // Three edges mean two columns: the blanks within "Oat milk 2 x 1.95" part nothing.
  EXPECT_EQ(made.columns.size(), 3U);
  EXPECT_EQ(placeOf(edited.page(), u"Rye"), "10 64") << "a row lower";
}

// Who and what a receipt is for stands above its charges, and reaches farther to the left.
TEST(ListRows, LongNamesHaveTheRoomOfTheirGroup) {
  std::string content = "BT /F 10 Tf ";
  int y = 700;
  // The empty entry draws nothing but still lowers y, so the charges begin 44 points below the
  // car. Amounts have their left edge at 352 or 358, the values above them already at 290 and 310.
  for (const auto& [name, left, value] :
       std::initializer_list<std::tuple<const char*, int, const char*>>{{"Customer", 290, "Mrs Emily Chaudhry"},
                                                                        {"Car", 310, "Small and white"},
                                                                        {"", 0, ""},
                                                                        {"Full service", 352, "165.00"},
                                                                        {"Front blades", 358, "24.00"},
                                                                        {"Engine oil", 358, "43.00"}}) {
    if (*name)
      content += "1 0 0 1 60 " + std::to_string(y) + " Tm (" + name + ") Tj 1 0 0 1 " + std::to_string(left) + " " +
                 std::to_string(y) + " Tm (" + value + ") Tj ";
    y -= 22;
  }
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"43.00"), made), 0);
  ASSERT_EQ(made.places.size(), 2U);
  // The room for the name ends at the widest amount of its own group, at 352. The customer would
  // have narrowed it to 290.
  EXPECT_NEAR(made.places.front().to, 352, 1);
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(0), at);
  ASSERT_TRUE(cell);
  const istrview name = u"ilters for the heating and the cabin, with fitting, and a test of the whole cooling system";
  // The box is begun with "F", and the rest of the word and of the name is put in behind it.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), cell->room, dkDocGetDefaultFont(edited.doc()), 10, u"F", at), 0);
  ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, name); }), 0);
  // The name is too long for the 292 points from 60 to 352 and must go on in a second line, which
  // the search for the next cell has to cope with.
  ASSERT_EQ(at.story->lines.size(), 2U);
  const std::optional<VNKTableWay> way = vnkFindTableWay(edited.page(), vnkGetCaretPlace(at), false, made);
  ASSERT_TRUE(way && way->to);
  EXPECT_TRUE(vnkEnterCell(*way->to, at)) << "its price stands beside the first line";
}

TEST(ListRows, ANewRowCanBeTakenOutAgain) {
  const EditedPage edited(PdfBuilder::Page(stripedList(), kFonts));
  DKPage* page = edited.page();
  const std::string before = placeOf(page, u"Row4");
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(page, u"3.50"), made), 0);
  for (const std::size_t column : {0, 1}) {
    // Both cells get a text, "N" and "9". Neither character occurs in the striped list, so they
    // mark the beginning and the end of the new row in the text of the page.
    DKTLSelection at;
    const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(column), at);
    ASSERT_TRUE(cell);
    DKFont* font = dkDocGetDefaultFont(edited.doc());
    ASSERT_EQ(vnkPageNewTextBox(page, cell->room, font, 5, column ? u"9" : u"N", at), 0);
    ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
  }
  // Row4 must have moved first, or finding it at its old place later would prove nothing.
  EXPECT_NE(placeOf(page, u"Row4"), before);
  const DKPageText text = vnkPageGetMarkedText(page);
  const std::size_t first = text.text.find(u'N'), end = text.text.find(u'9') + 1;
  ASSERT_LT(first, end);
  ASSERT_EQ(vnkPageDeleteText(page, text, {first, end - first}), 0);
  // Deleting the texts of the new row closes the gap it made. Row3 is looked for as well, so that
  // the row taken out is not its neighbour.
  EXPECT_EQ(placeOf(page, u"Row4"), before);
  EXPECT_NE(placeOf(page, u"Row3"), "");
}

// Its neighbours were numbered before it came.
TEST(ListRows, ANewRowIsOneAfterSavingToo) {
  EditedPage edited(PdfBuilder::Page(stripedList(), kFonts));
  // The tables are copied before the edit, because the page they are read from changes and is
  // later opened anew.
  const std::vector<VNKTableArea> before = vnkPageRead(edited.page())->tables;
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"3.50"), made), 0);
  for (const std::size_t column : {0, 1}) {
    DKTLSelection at;
    const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(column), at);
    ASSERT_TRUE(cell);
    DKFont* font = dkDocGetDefaultFont(edited.doc());
    ASSERT_EQ(vnkPageNewTextBox(edited.page(), cell->room, font, 5, column ? u"9.50" : u"New", at), 0);
    ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
  }
  // From here on the page has to be asked for again through `edited`, as a pointer from before the
  // reopening would not be the new page.
  edited.SaveAndReopen(false);
  const std::vector<VNKTableArea> tables = vnkPageRead(edited.page())->tables;
  ASSERT_EQ(before.size(), 1U);
  ASSERT_EQ(tables.size(), 1U);
  // The filled row must be read as part of the same table, neither as a table of its own nor as a
  // second line of row 3.
  EXPECT_EQ(tables[0].grid.rows.size(), before[0].grid.rows.size() + 1);
}

TEST(ListRows, ANewRowIsOneInExportsToo) {
  std::string content = "BT /F 5 Tf ";
  for (int i = 1; i < 7; ++i) {
    const std::string y = " " + std::to_string(90 - 8 * i) + " Tm (", number = std::to_string(i);
    // The middle column takes turns between "fresh" and "garden", so its texts differ in width.
    // Row3 has "fresh3".
    content += "1 0 0 1 12" + y + "Row" + number + ") Tj 1 0 0 1 60" + y + (i % 2 ? "fresh" : "garden") + number +
               ") Tj 1 0 0 1 120" + y + number + ".50) Tj ";
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  // Each cell of row 3 gets a line of its own below it, one after the other.
  for (const istrview cell : {u"Row3", u"fresh3", u"3.50"}) Typed(edited, cell).Type(u"\nNew");
  // The texts have been changed by typing, so they are read again before the content is taken from
  // them.
  vnkDocRereadTexts(edited.doc());
  VNKProgress progress;
  VNKContent read;
  ASSERT_EQ(vnkDocReadContent(edited.doc(), {0}, {}, progress, read), 0);
  const VNKTable* table = read.items.empty() ? nullptr : std::get_if<VNKTable>(&read.items.front().what);
  ASSERT_TRUE(table);
  // Six rows and one new: the three typed lines must come together in a single row.
  EXPECT_EQ(table->rows.size(), 7U);
}

// Their distances differ by a trace in many files.
TEST(ListRows, ARowBeginsBelowLinesThatStandNearerToEachOther) {
  std::string content = "BT /F 9 Tf ";
  double y = 720;
  // The entries come to stand at 720, 708, 696, 684.2, 672.2 and 660.2. Their names have the
  // height cut to a whole number, so "684" stands at 684.2.
  for (const double step : {0.0, 12.0, 12.0, 11.8, 12.0, 12.0}) {
    y -= step;
    content += "1 0 0 1 60 " + std::to_string(y) + " Tm (Entry of " + std::to_string(static_cast<int>(y)) + ") Tj ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  DKTLSelection caret = placeBehind(edited.page(), u"696");
  // The list has a distance of 11.95, while the next entry is only 11.8 below the caret. A strict
  // comparison would find no line there.
  const VNKListPlace below{caret, 11.95};
  EXPECT_EQ(vnkChangeStory(*caret.story, [&](DKTLStory&) { return below.BeginLine(caret); }), 0);
  // 696 less 11.95 is 684.05, so the caret must have gone to a line at about that height.
  // BeginLine moves the caret that is looked at here.
  EXPECT_NEAR(caret.story->lines[dkTLLineOf(*caret.story, caret.caret())].y, 684, 0.3);
}
