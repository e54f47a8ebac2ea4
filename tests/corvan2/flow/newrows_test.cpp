// A row more or less in tables that lines part.
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"

#include <set>

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/layout/dkautofit.h"
#include "global/vnkerror.h"
#include "tests/corvan2/flowingpages.h"

// A heading and four rows, 8 points high and 92 above the foot of the page, with a text below them.
static std::string tableTexts() {
  // The first baseline is at 86, and the last Td goes back to x 12, because T* starts from the
  // beginning of the current line. With a leading of 8 the four rows then stand at 78, 70, 62 and
  // 54, each 2 above the foot of its row.
  std::string content = " BT /F 5 Tf 8 TL 12 86 Td (Name) Tj 60 0 Td (Price) Tj -60 0 Td ";
  // Each entry closes the string of the first cell and opens that of the second, so that one pair
  // of brackets around it gives two texts: "Tea" at x 12 and "2.50" at x 72.
  for (const char* row :
       {"Tea) Tj 60 0 Td (2.50", "Cake) Tj 60 0 Td (3.75", "Milk) Tj 60 0 Td (1.20", "Eggs) Tj 60 0 Td (2.80"})
    content += "T* (" + std::string(row) + ") Tj -60 0 Td ";
  return content + "ET BT /F 5 Tf 10 42 Td (Thank you for your order.) Tj ET ";
}

// Gives only the path of a line from x 10 to 130, without painting it. The caller has to add S,
// which is what lets one path hold many lines. The blank at its end is needed too: drawings()
// looks for " l " to part them.
static std::string levelLine(int height) {
  return "10 " + std::to_string(height) + " m 130 " + std::to_string(height) + " l ";
}

// Gives the heights of the level lines, taken at the middle of their thickness and rounded. As it
// is a set, edges that two boxes share count once, so all drawings of the table can be compared
// with the same numbers. Upright lines are left out.
static std::set<long> levelLinesOf(const DKPage* page) {
  std::set<long> heights;
  for (const Rect& rule : vnkPageFindRules(page))
    if (rule.width() > rule.height()) heights.insert(std::lround((rule.top + rule.bottom) / 2));
  return heights;
}

struct Drawing {
  const char* what;
  // Operators for the lines alone, without a width: the tests put "0.5 w " before them and the
  // texts behind them.
  std::string lines;
  bool closed = false;  // only a line above and below the rows
};

// The same table, as programs draw it.
static std::vector<Drawing> drawings() {
  // The upright lines at 10, 70 and 130 make two columns, each 60 wide, from the foot of the table
  // at 52 to its head at 92.
  const std::string sides = "10 52 m 10 92 l 70 52 m 70 92 l 130 52 m 130 92 l ";
  std::string all = sides, boxes;
  for (int row = 0; row < 5; ++row) {
    // The feet of the boxes are 84, 76, 68, 60 and 52. Boxes above each other share an edge, so it
    // is drawn twice at the same height.
    const std::string bottom = " " + std::to_string(84 - 8 * row) + " 60 8 re S ";
    boxes += "10" + bottom + "70" + bottom;
    all += levelLine(92 - 8 * row);
  }
  // The loop has drawn the line above each row, from 92 down to 60, so the one below the last row
  // is still to come.
  all += levelLine(52) + "S";
  std::string single = all;
  // Gives each line its own S. The search has to go on 4 characters farther, at the blank behind
  // the new S: the " l " it has just found is still there, and looking from the same place would
  // find it forever.
  for (std::size_t at = 0; (at = single.find(" l ", at)) != std::string::npos; at += 4) single.replace(at, 3, " l S ");
  // The order matters: other tests take front(), the table whose lines are painted one by one.
  return {{"lines", single},
          {"one path", all},
          {"boxes", boxes},
          {"closed by a line", sides + levelLine(92) + levelLine(84) + levelLine(52) + "S", true}};
}

// The point (75, 55) is in the second cell of the last row, between 52 and 60. The new row takes
// the 8 points below it, so a line comes at 44 and those above stay.
TEST(NewRows, HaveTheLinesOfTheOthers) {
  for (const auto& [what, lines, closed] : drawings()) {
    const EditedPage edited(PdfBuilder::Page("0.5 w " + lines + tableTexts(), kFonts));
    // In the closed table no line parts the items, so none may appear between the old last row and
    // the new one: the line at 52 just moves to 44.
    const std::set<long> after = closed ? std::set<long>{44, 84, 92} : std::set<long>{44, 52, 60, 68, 76, 84, 92};
    VNKNewRow made;
    ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 55}, made), 0) << what;
    EXPECT_EQ(levelLinesOf(edited.page()), after) << what;
    EXPECT_NEAR(made.top, 52, 1) << what;
    EXPECT_NEAR(made.bottom, 44, 1) << what;
    // The height that placeOf gives for this text is 2 below its baseline: 42 counts as 40, and is
    // 32 once the text has gone down by 8. The same holds for the other small texts in these
    // tests.
    EXPECT_EQ(placeOf(edited.page(), u"Thank"), "10 32") << what;
    // The new cell must also be found again from its box, as an empty one, or nobody could go
    // there to type.
    EXPECT_TRUE(vnkPageGetEmptyCell(made.page, made.table, made.GetCell(1).box)) << what;
  }
}

// Numbers that stand lower than the names beside them reach into the white above the next row.
TEST(NewRows, ComeBetweenLinesHoweverTextsStandInTheirCells) {
  // The lines are 12 apart, from 690 down to 642. Names stand 5 below the line above them, and
  // numbers 11 below it, which is only 1 above the next line: "1.51" has its baseline at 667 and
  // the line is at 666.
  std::string content = "0.5 w 10 690 m 10 642 l 70 690 m 70 642 l 130 690 m 130 642 l ";
  for (int row = 0; row < 5; ++row) content += levelLine(690 - 12 * row);
  content += "S BT /F 5 Tf ";
  for (int row = 0; row < 4; ++row)
    for (const int x : {12, 72})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string((x == 12 ? 685 : 679) - 12 * row) + " Tm (" +
                 (x == 12 ? "Name" : "1.5") + std::to_string(row) + ") Tj ";
  const EditedPage edited(letterPage(content + "ET"));
  EXPECT_TRUE(vnkEndsTableRow(placeBehind(edited.page(), u"1.51")));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 668}, made), 0);
  // Two columns give three entries, as many as there are upright lines.
  EXPECT_EQ(made.columns.size(), 3U);
}

// Who takes the new row back has the page as it was, and doesn't type into a row that isn't there.
TEST(NewRows, AreTakenBackWithUndo) {
  EditedPage edited(PdfBuilder::Page("0.5 w " + drawings().front().lines + tableTexts(), kFonts));
  const std::set<long> lines = levelLinesOf(edited.page());
  const std::string thanks = placeOf(edited.page(), u"Thank");
  DKDocStates states(edited.doc());
  // The state has to be added before the row is, as it is the one that Take() gives back below.
  ASSERT_EQ(states.Add(edited.doc()), 0);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 55}, made), 0);
  // Without a change here, the comparisons below would hold even if nothing had been taken back.
  ASSERT_NE(levelLinesOf(edited.page()), lines);
  // What comes back is a document of its own, which this pointer owns. The page in edited still
  // has the new row, so the lines and texts have to be read from the page of this one.
  const std::unique_ptr<DKDoc> before = states.Take();
  ASSERT_TRUE(before);
  EXPECT_EQ(levelLinesOf(dkDocGetPage(before.get(), 0)), lines);
  EXPECT_EQ(placeOf(dkDocGetPage(before.get(), 0), u"Thank"), thanks);
}

// White names on a dark ground, with a line below them: an item begins with neither.
TEST(NewRows, BehindTheNamesOfColumnsLookLikeItems) {
  // The ground reaches from 84 to 92 and the line is at its foot. The names are white and 6 points
  // high, the items black and 5 points, so that letters taken from the wrong row show in both size
  // and colour.
  std::string content = "0.2 g 10 84 120 8 re f 0.5 w " + levelLine(84) + "S 1 g BT /F 6 Tf 12 86 Td (Name) Tj ";
  content += "60 0 Td (Price) Tj ET 0 g BT /F 5 Tf 8 TL 12 86 Td ";
  for (const char* row : {"Tea) Tj 60 0 Td (2.50", "Cake) Tj 60 0 Td (3.75", "Milk) Tj 60 0 Td (1.20"})
    content += "T* (" + std::string(row) + ") Tj -60 0 Td ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 88}, made), 0);
  // "Tea" was at 78 and goes down by 8 to 70, which placeOf gives as 68: the new row stands
  // between the names and the first item.
  EXPECT_EQ(placeOf(edited.page(), u"Tea"), "12 68");
  // Finds ground or line that has been stretched or copied into the new row: a path that ends more
  // than 1 below its top. The line at its upper edge may stay.
  const auto reachesIn = [&made](const VNKDrawn& each) {
    return each.visual->kind == DKVisualKind::Path && each.box.bottom < made.top - 1;
  };
  EXPECT_TRUE(std::ranges::none_of(vnkPageFindDrawn(edited.page()), reachesIn));
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(1), end);
  // Both the cell and its fill may be missing, and the lines below read through them, so the test
  // has to stop here if one is.
  ASSERT_TRUE(cell && cell->letters.fill);
  EXPECT_EQ(cell->letters.size, 5);
  EXPECT_EQ(cell->letters.fill->colour.rgb().r, 0);
}

// Only the very end of the last cell counts. One letter before it, or behind the text of the first
// cell, Return must stay what it is in any text.
TEST(NewRows, BeginWithReturnBehindTheLastTextOfARow) {
  const EditedPage edited(PdfBuilder::Page("0.5 w " + drawings().front().lines + tableTexts(), kFonts));
  EXPECT_TRUE(vnkEndsTableRow(placeBehind(edited.page(), u"3.75")));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"3.7")));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"Cake")));

  // Where cells have several lines, people want another one.
  std::string content = "0.5 w 10 40 m 10 88 l 70 40 m 70 88 l 130 40 m 130 88 l ";
  for (int y = 40; y <= 88; y += 16) content += levelLine(y);
  content += "S BT /F 5 Tf 6 TL ";
  // The second cell of each row has two lines, as T* goes down by 6: in the row from 56 to 72 they
  // stand at 66 and 60. The caret below is behind the second one, at the end of the last cell, and
  // still no row ends there.
  for (const char* row : {"82", "66", "50"})
    content += "1 0 0 1 12 " + std::string(row) + " Tm (Item" + row + ") Tj 1 0 0 1 72 " + row +
               " Tm (It is) Tj T* (old" + row + ") Tj ";
  const EditedPage lines(PdfBuilder::Page(content + "ET", kFonts));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(lines.page(), u"old66")));
}

// The name of several rows stands beside all of them, and the new one.
// Boxes with small labels at their heads, as paper forms have them, and some filled in.
TEST(NewRows, AreNoneWhereABoxIsToBeWrittenIn) {
  std::string content = "0.5 w BT /F 11 Tf 50 760 Td (Please write in capitals, and bring this paper with you.) Tj ET ";
  // The label stands 18 above the foot of a box that is 26 high, so the room to write in is below
  // it, in the same box.
  const auto add = [&content](int x, int y, const char* label) {
    const std::string at = std::to_string(x) + " " + std::to_string(y);
    content += at + " 150 26 re S BT /F 7 Tf " + std::to_string(x + 3) + " " + std::to_string(y + 18) + " Td (" +
               label + ") Tj ET ";
  };
  int y = 700;
  for (const auto& [first, second, last] : {std::tuple("Last name", "First name", "Date of birth"),
                                            {"Street", "Town", "ZIP code"},
                                            {"Phone", "Fax", "Mail"}}) {
    add(50, y, first), add(200, y, second), add(350, y, last);
    // The boxes are 26 high and go down by as much, so they touch on all sides and have the same
    // lines as a table of three rows and three columns.
    y -= 26;
  }
  const EditedPage edited(letterPage(content));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"Date of birth")));
  // Now some boxes have a second line, and others still have only their label. Neither may make
  // the last box of a row look like the end of a table row.
  for (const istrview label : {u"Last name", u"First name", u"Street", u"Phone"})
    typeBehind(edited.page(), label, u"\nWhitman");
  for (const istrview label : {u"Date of birth", u"ZIP code", u"Mail"})
    EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), label))) << istrtoUTF8(label);
}

// A printed bill has one high row for all that is sold.
TEST(NewRows, AreNoneWhereOneRowIsForManyLines) {
  // The row of names is 20 high, from 700 to 720, and the only one below it is 200 high, down to
  // 500.
  std::string content = "0.5 w 60 720 m 500 720 l 60 700 m 500 700 l 60 500 m 500 500 l ";
  for (const char* side : {"60", "160", "400", "500"}) content += std::string(side) + " 500 m " + side + " 720 l ";
  const EditedPage edited(letterPage(content +
                                     "S BT /F 9 Tf 1 0 0 1 100 707 Tm (Day) Tj 1 0 0 1 267.5 707 Tm (Article) "
                                     "Tj 1 0 0 1 441 707 Tm (Sum) Tj ET"));
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(edited.page(), {200, 600});
  ASSERT_TRUE(cell);
  // The cell begins at 160 while "Article" stands in its middle at 267.5. What is typed has to
  // begin near the edge, and not below the name.
  EXPECT_LT(cell->room.left, 170) << "its name is in the middle";
  DKTLSelection at;
  // The sides of the box come in the order top, left, bottom, right. Each text begins 4 behind the
  // line on its left, in the topmost 18 points of the high row, and leaves the rest of it white.
  for (const auto& [left, words] : {std::pair(64.0, u"1 May"), {164.0, u"Tea"}, {404.0, u"2.50"}})
    ASSERT_EQ(
        vnkPageNewTextBox(edited.page(), {698, left, 680, left + 80}, dkDocGetDefaultFont(edited.doc()), 9, words, at),
        0);
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"2.50")));
}

// The line at 76 begins only at x 40, so the cell of "Hot" reaches over two rows, from 68 to 84,
// while "Cold" and "Raw" have one row each.
TEST(NewRows, BeginBehindTheNameOfTheirGroup) {
  std::string content = "0.5 w 40 76 m 130 76 l ";
  for (const int x : {10, 40, 80, 130}) content += std::to_string(x) + " 52 m " + std::to_string(x) + " 92 l ";
  for (const int y : {92, 84, 68, 60, 52}) content += levelLine(y);
  content += "S BT /F 5 Tf 1 0 0 1 12 74 Tm (Hot) Tj 1 0 0 1 12 62 Tm (Cold) Tj 1 0 0 1 12 54 Tm (Raw) Tj ";
  int y = 86;
  for (const char* row : {"Name) Tj 40 0 Td (Price", "Tea) Tj 40 0 Td (2.50", "Soup) Tj 40 0 Td (3.75",
                          "Milk) Tj 40 0 Td (1.20", "Eggs) Tj 40 0 Td (2.80"}) {
    content += "1 0 0 1 42 " + std::to_string(y) + " Tm (" + row + ") Tj ";
    y -= 8;
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKTLSelection caret = placeBehind(edited.page(), u"2.50");
  // vnkEndTableRow is asked only for a caret that vnkEndsTableRow has agreed to.
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  // A new row inside the group has no cell for its name: its first cell begins at 40, not at 10.
  // "Soup" goes down from 70 to 62, which placeOf gives as 60.
  EXPECT_NEAR(made.GetCell(0).box.left, 40, 1);
  EXPECT_EQ(placeOf(edited.page(), u"Soup"), "42 60");
}

// Some programs draw the lines of all tables on a page as one path.
TEST(NewRows, MoveTheLinesOfTheNextTable) {
  std::string lines = "0.5 w 10 52 m 10 92 l 70 52 m 70 92 l 130 52 m 130 92 l ";
  for (int row = 0; row < 6; ++row) lines += levelLine(92 - 8 * row);
  // All lines are painted by the one S, those of the second table at 38 and 30 too, so the path
  // can't be moved as a whole: part of it has to stay.
  const EditedPage edited(PdfBuilder::Page(
      lines + levelLine(38) + levelLine(30) + "S" + tableTexts() + "BT /F 5 Tf 12 32 Td (Sum) Tj ET ", kFonts));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 55}, made), 0);
  // The 30 here is the line that was at 38, and 22 the one that was at 30. The second table has
  // kept its height and gone down by 8.
  EXPECT_EQ(levelLinesOf(edited.page()), (std::set<long>{22, 30, 44, 52, 60, 68, 76, 84, 92}));
  EXPECT_EQ(placeOf(edited.page(), u"Sum"), "12 22");
}

// Tab behind the last item asks for another one, not for the notes of the table.
TEST(NewRows, BeginAboveTheNotesOfTheirTable) {
  // The outer lines go on to 36 below the last item, which makes one wide box from 36 to 52.
  // "Thank you for your order." stands in it.
  std::string lines = "0.5 w 10 36 m 10 92 l 70 52 m 70 92 l 130 36 m 130 92 l " + levelLine(36);
  for (int row = 0; row < 6; ++row) lines += levelLine(92 - 8 * row);
  const EditedPage edited(PdfBuilder::Page(lines + "S" + tableTexts(), kFonts));
  const std::optional<VNKTableWay> items = vnkFindTableWay(edited.page(), {75, 70}, false, {}),
                                   last = vnkFindTableWay(edited.page(), {75, 55}, false, {});
  EXPECT_TRUE(items && items->to);
  // A way has to be found from the last item as well, but without a cell to go to. A way that led
  // on would end in the box of the notes.
  EXPECT_TRUE(last && !last->to);
}

// On a full page, where the white above the table gives way.
static PdfBuilder whiteAboveTable() {
  return pages("BT /F 5 Tf 1 0 0 1 10 94 Tm (101 begins the text.) Tj 1 0 0 1 10 70 Tm (102 ends the text.) Tj ET " +
                   ruledTable(5),
               "BT /F 5 Tf " + column(10, 94, 21, 12) + "ET");
}

// PaperPage has its coordinates multiplied by kTimes, and so are those of the new row, while the
// places that placeOf gives are compared without it. That is why points are multiplied on their
// way in and made.base is divided.
TEST(NewRows, StandBelowTheirRowOnAFullPage) {
  const PaperPage edited(whiteAboveTable());
  const std::string before = placeOf(edited.page(), u"Row4");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {20 * kTimes, 28 * kTimes}, made), 0);
  const std::string row = placeOf(edited.page(), u"Row4");
  EXPECT_EQ(row, before);
  // The place is "x y" with two digits for x, so substr(3) leaves the height. This holds for x
  // from 10 to 99 only, which all tests that use it keep to.
  EXPECT_NEAR(made.base / kTimes, std::stoi(row.substr(3)) - 8, 3);
}

// The first text can't make room, and knows nothing of where the others have gone.
TEST(NewRows, AreAsHighAsOthersWhereATextOfTheirsKeepsItsHeight) {
  const PaperPage edited(whiteAboveTable());
  const DKTLSelection caret = placeBehind(edited.page(), u"Row4");
  const auto fit = [](DKTLStory& text) { return dkTLStorySetAutofitSettings(text, {.shrink = true}); };
  // The setting goes to the text of "Row4" alone, so one text of the row is fitted in another way
  // than those beside it. The new row still has to stand 8 below, as in the test before.
  ASSERT_EQ(vnkChangeStory(*caret.story, fit), 0);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {20 * kTimes, 28 * kTimes}, made), 0);
  EXPECT_NEAR(made.base / kTimes, std::stoi(placeOf(edited.page(), u"Row4").substr(3)) - 8, 3);
}

// Deletes from the beginning of the first word to the end of the second. Both must be on the page,
// and the first place where the second is found must be behind the first word, as the length is
// unsigned and would wrap. The text is read anew at each call, so rows can be removed one after
// another.
static void removeRow(DKPage* page, istrview from, istrview to) {
  const DKPageText text = vnkPageGetMarkedText(page);
  const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
  EXPECT_EQ(vnkPageDeleteText(page, text, {first, end - first}), 0);
}

TEST(NewRows, LinesToWriteOnGoWithTheirQuestion) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 10 85 Tm (1. What is this?) Tj 1 0 0 1 80 70 Tm (Answer:) "
                       "Tj 1 0 0 1 10 55 Tm (2. And what is that?) Tj 1 0 0 1 80 40 Tm (Answer:) Tj "
                       "ET 0.5 w 100 69 m 180 69 l S 100 39 m 180 39 l S",
                       kFonts));
  // The first "Answer:" is the one that is found, so the first question goes with the line at 69,
  // and the one at 39 has to be left.
  removeRow(edited.page(), u"1.", u"Answer:");
  EXPECT_EQ(vnkPageFindRules(edited.page()).size(), 1u);
}

// Nobody marks the blanks that many programs put behind the words of a cell.
TEST(NewRows, RowsThatAreMarkedGoWithTheBlanksOfTheirCells) {
  std::string texts = tableTexts();
  // "(Milk) Tj" becomes "(Milk ) Tj". The next search has to begin behind the 5 characters from
  // the new blank to the end of Tj, or it would find the same place again and never end.
  for (std::size_t at = 0; (at = texts.find(") Tj", at)) != std::string::npos; at += 5) texts.insert(at, " ");
  const EditedPage edited(PdfBuilder::Page("0.5 w " + drawings().front().lines + texts, kFonts));
  // The range ends with the 0 of "1.20", before the blank that belongs to the same cell.
  removeRow(edited.page(), u"Milk", u"1.20");
  const istr left = vnkPageGetMarkedText(edited.page()).text;
  EXPECT_EQ(left.find(u"Milk"), istr::npos) << istrtoUTF8(left);
  EXPECT_EQ(left.find(u"1.20"), istr::npos) << istrtoUTF8(left);
  EXPECT_NE(left.find(u"2.80"), istr::npos) << istrtoUTF8(left);
}

TEST(NewRows, CellsAreMarkedAsAWholeWithOthers) {
  const EditedPage edited(PdfBuilder::Page("0.5 w " + drawings().front().lines + tableTexts(), kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // Gives the text that a mark covers after vnkPageMarkCells has had its say. Nothing on the page
  // changes, so one reading of its text serves all three marks.
  const auto mark = [&](istrview from, istrview to) {
    const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
    const DKTextRange range = vnkPageMarkCells(edited.page(), text, {first, end - first});
    return text.text.substr(range.first, range.length);
  };
  // From within one cell to within the next, the mark grows to both ends. Within one cell it stays
  // as it is, and so does one that ends outside the table, even though it begins in the middle of
  // "3.75".
  EXPECT_EQ(mark(u"ake", u"3.7"), u"Cake 3.75");
  EXPECT_EQ(mark(u"ak", u"ak"), u"ak");
  EXPECT_EQ(mark(u".75", u"Thank"), u".75 Milk 1.20 Eggs 2.80 Thank") << "with the text behind it";
}

TEST(NewRows, GoWhenAllOfThemIsDeleted) {
  for (const auto& [what, lines, closed] : drawings()) {
    const EditedPage edited(PdfBuilder::Page("0.5 w " + lines + tableTexts(), kFonts));
    removeRow(edited.page(), u"Cake", u"3.75");
    // "Cake" has the row from 68 to 76. What is below comes up by 8, so the foot of the table goes
    // from 52 to 60, and "Thank" from 40 to 48.
    EXPECT_EQ(levelLinesOf(edited.page()), closed ? (std::set<long>{60, 84, 92}) : (std::set<long>{60, 68, 76, 84, 92}))
        << what;
    EXPECT_EQ(placeOf(edited.page(), u"Thank"), "10 48") << what;
    // Here the last 0 of "2.80" isn't deleted. A row with any text left keeps its height, so
    // nothing below may move a second time.
    removeRow(edited.page(), u"Eggs", u"2.8");
    EXPECT_EQ(placeOf(edited.page(), u"Thank"), "10 48") << what << ": some of it is left";
  }
}

// The table loses 8 points and its foot comes up to 60, but the line at 10 belongs to the text
// below it at the foot of the page and must not follow.
TEST(NewRows, LeaveTheLineAboveTheFooterWhenTheyGo) {
  const EditedPage edited(
      PdfBuilder::Page("0.5 w " + drawings().front().lines + levelLine(10) + "S" + tableTexts() +
                           "BT /F 4 Tf 10 4 Td (Tea Rooms Ltd) Tj 60 0 Td (tea@rooms.example) Tj ET",
                       kFonts));
  removeRow(edited.page(), u"Cake", u"3.75");
  EXPECT_EQ(levelLinesOf(edited.page()), (std::set<long>{10, 60, 68, 76, 84, 92}));
}

// Behind the last row there is no other to close the gap, so of the lines at 60 and 52 just one
// must be left, at 60. In the closed table, where no line was at 60, the lower one has to come up
// instead of going with the row.
TEST(NewRows, LeaveTheLineThatClosesTheTable) {
  for (const auto& [what, lines, closed] : drawings()) {
    const EditedPage edited(PdfBuilder::Page("0.5 w " + lines + tableTexts(), kFonts));
    removeRow(edited.page(), u"Eggs", u"2.80");
    EXPECT_EQ(levelLinesOf(edited.page()), closed ? (std::set<long>{60, 84, 92}) : (std::set<long>{60, 68, 76, 84, 92}))
        << what;
  }
}

TEST(NewRows, GroundsGoOnTakingTurns) {
  std::string content = "0.5 w 0.8 g ";
  // These are the grounds of "Cake" and "Eggs", every second row, drawn before the lines and texts
  // so that they lie behind them.
  for (const int bottom : {68, 52}) content += "10 " + std::to_string(bottom) + " 120 8 re f ";
  content += "0 g 10 52 m 10 92 l 70 52 m 70 92 l 130 52 m 130 92 l S ";
  for (int height = 52; height <= 92; height += 8) content += levelLine(height) + "S ";
  const EditedPage edited(PdfBuilder::Page(content + tableTexts(), kFonts));
  const auto grounds = [&] {
    std::set<long> bottoms;
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page()))
      if (std::fabs(each.box.height() - 8) < 1) bottoms.insert(std::lround(each.box.bottom));
    return bottoms;
  };
  ASSERT_EQ(grounds(), (std::set<long>{52, 68}));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 55}, made), 0);
  // The new row is at 44, below "Eggs" with its ground at 52, so it is its turn to be white.
  EXPECT_EQ(grounds(), (std::set<long>{52, 68})) << "none below the last one that had one";
  // The point is in the row of "Milk", from 60 to 68, which is white. The new row at 52 gets a
  // ground, "Eggs" goes down to 44 and loses its own, and the row added before goes to 36 and gets
  // one.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 64}, made), 0);
  EXPECT_EQ(grounds(), (std::set<long>{36, 52, 68})) << "those below a row in the middle have changed";
}

// What is typed there must not end up in the sum.
TEST(NewRows, CanBeFilledBelowASumWithoutAName) {
  std::string texts = tableTexts();
  // The last row keeps its amount but has an empty first cell, right above the first cell of the
  // new row. The two must not be taken for one.
  texts.replace(texts.find("Eggs"), 4, "");
  const EditedPage edited(PdfBuilder::Page("0.5 w " + drawings().front().lines + texts, kFonts));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {75, 55}, made), 0);
  EXPECT_TRUE(vnkPageGetEmptyCell(made.page, made.table, made.GetCell(0).box));
}

// The first row of both pages has the names of the columns.
TEST(NewRows, GoOnBelowTheNamesOnTheNextPage) {
  const EditedPage edited(pages(ruledTable(9), "q 1 0 0 1 0 40 cm " + ruledTable(3) + "Q"));
  const std::set<long> before = levelLinesOf(edited.page());
  DKPage* next = edited.page(1);
  // Read before the row is added, as all the expectations below compare with these places.
  const std::string names = placeOf(next, u"Row1"), first = placeOf(next, u"Row2");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {120, 18}, made), 0);
  EXPECT_EQ(levelLinesOf(edited.page()), before);
  // The point is on the first page, but the row is made on the second, so whoever goes on typing
  // has to use made.page and not the page that was asked.
  EXPECT_EQ(made.page, next);
  EXPECT_EQ(placeOf(next, u"Row1"), names);
  // The new row takes the place of "Row2", which goes down by 8. The names above it stay, and so
  // do all lines of the first page.
  EXPECT_NEAR(made.base, std::stoi(first.substr(3)), 2);
  EXPECT_NEAR(std::stoi(placeOf(next, u"Row2").substr(3)), std::stoi(first.substr(3)) - 8, 1);
}

// Tables of the same kind have the same names. The one at the head of the next page belongs to the text above it.
TEST(NewRows, DontGoToAnotherTableWithTheSameNames) {
  const EditedPage edited(
      pages(ruledTable(9), "q 1 0 0 1 0 20 cm " + ruledTable(3) + "Q BT /F 5 Tf 12 62 Td (Other prices) Tj ET"));
  const std::string first = placeOf(edited.page(1), u"Row2");
  VNKNewRow made;
  // Whether a row can be made at all is left open here: only the second table matters, and it must
  // not move.
  vnkPageAddRow(edited.page(), {120, 18}, made);
  EXPECT_EQ(placeOf(edited.page(1), u"Row2"), first);
}

TEST(NewRows, TheFootOfAPageStaysWhenARowGoes) {
  std::string lines = "0.5 w ", texts = "BT /F 9 Tf ";
  const char* const rows[][2] = {{"Kite", "29"}, {"Heron", "20"}, {"Mink", "35"}, {"Otter", "38"}};
  for (int row = 0; row < 5; ++row) {
    const std::string y = std::to_string(700 - 16 * row);
    lines += "50 " + y + " m 300 " + y + " l S ";
    // Five lines close four rows: the last turn has a line but no texts, and reading rows[4] would
    // be past the end.
    if (row == 4) break;
    const std::string base = " " + std::to_string(688 - 16 * row) + " Tm (";
    texts += "1 0 0 1 54" + base + rows[row][0] + ") Tj 1 0 0 1 204" + base + rows[row][1] + ") Tj ";
  }
  for (const char* x : {"50", "200", "300"}) lines += std::string(x) + " 636 m " + x + " 700 l S ";
  texts +=
      "1 0 0 1 50 600 Tm (All of them were seen last year.) Tj 1 0 0 1 50 150 Tm (Society of Friends of Birds) Tj "
      "1 0 0 1 50 105 Tm (Ask for more at the office.) Tj 1 0 0 1 50 60 Tm (Open each day) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(lines + texts, kFonts);
  // Object 2 has the size of the pages. It is made larger here because the table begins at a
  // height of 700.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const auto heightOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word).substr(3)); };
  const int note = heightOf(u"All"), foot = heightOf(u"Society"), last = heightOf(u"Open");
  removeRow(edited.page(), u"Heron", u"20");
  // The row is 16 high, so the text right below the table comes up by 16. Between it and "Society"
  // at 150 there are 450 points of white, and what stands below them belongs to the page, not to
  // the table.
  EXPECT_EQ(heightOf(u"All"), note + 16);
  EXPECT_EQ(heightOf(u"Society"), foot);
  EXPECT_EQ(heightOf(u"Open"), last);
}

TEST(NewRows, FootnotesStayWhenARowGoes) {
  std::string lines = "0.5 w ", texts = "BT /F 10 Tf ";
  const char* const rows[][2] = {{"Kite", "29"}, {"Heron", "20"}, {"Mink", "35"}};
  for (int row = 0; row < 4; ++row) {
    lines += "50 " + std::to_string(300 - 16 * row) + " m 300 " + std::to_string(300 - 16 * row) + " l S ";
    if (row == 3) break;
    const std::string base = " " + std::to_string(288 - 16 * row) + " Tm (";
    texts += "1 0 0 1 54" + base + rows[row][0] + ") Tj 1 0 0 1 204" + base + rows[row][1] + ") Tj ";
  }
  for (const char* x : {"50", "200", "300"}) lines += std::string(x) + " 252 m " + x + " 300 l S ";
  texts += "12 TL 1 0 0 1 50 230.2 Tm ";
  // The eight lines are 12 apart and end at 146.2, only about 20 above the line of the footnote at
  // 126. So the white before the footnote is small here, and can't be what tells it from the text
  // above.
  for (int i = 0; i < 8; ++i)
    texts += "(All of the birds that were seen on day " + std::to_string(i) + " had left the coast by) Tj T* ";
  texts +=
      "/F 8 Tf 10 TL 1 0 0 1 50 114 Tm (3 Those who count them have done so for years, and know each bird by) Tj T* "
      "(its voice.) Tj ET";
  const EditedPage edited(letterPage(lines + "50 126 m 130 126 l S " + texts));
  removeRow(edited.page(), u"Heron", u"20");
  // 230.2 and 16 make 246.2, and placeOf gives a height about 3 lower for letters of this size.
  EXPECT_EQ(placeOf(edited.page(), u"All"), "50 243");
  // A page with the same texts and no lines, where nothing was deleted, tells where the footnote
  // stood at first.
  EXPECT_EQ(placeOf(edited.page(), u"Those"), placeOf(EditedPage(letterPage(texts)).page(), u"Those"));
  EXPECT_EQ(levelLinesOf(edited.page()).count(126), 1u);
}

// Groups of rows have white between them, which is none of theirs.
TEST(NewRows, AreAsHighAsOthersAtTheEndOfTheirGroup) {
  std::string texts = "BT /F 10 Tf ";
  int y = 600;
  const char* const rows[][3] = {{"Kite", "29", "3.5"},  {"Heron", "20", "4.5"}, {"Mink", "35", "1.5"},
                                 {"Otter", "38", "9.5"}, {"Seal", "12", "7.5"},  {"Whale", "14", "8.5"}};
  // The row is counted up before y changes, so the wider step of 26 comes after the third row: the
  // groups stand at 600, 587, 574 and at 548, 535, 522.
  for (int row = 0; row < 6; ++row, y -= row == 3 ? 26 : 13)
    for (int column = 0; column < 3; ++column)
      texts += "1 0 0 1 " + std::to_string(54 + 100 * column) + " " + std::to_string(y) + " Tm (" + rows[row][column] +
               ") Tj ";
  const EditedPage edited(letterPage(texts + "ET 50 612 m 300 612 l S 50 500 m 300 500 l S"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {60, 577}, made), 0);
  // "Mink" is the last of its group, at 574. The new row has to be 13 below it like the others, at
  // 561, and not 26, where the next group begins. That group goes down by 13, which keeps the
  // white between them.
  EXPECT_NEAR(made.base, 561, 1);
  EXPECT_EQ(placeOf(edited.page(), u"Otter").substr(3),
            std::to_string(std::stoi(placeOf(EditedPage(letterPage(texts + "ET")).page(), u"Otter").substr(3)) - 13));
}

TEST(NewRows, ABarAtTheSideOfTheirBoxEndsWithIt) {
  std::string texts = "BT /F 14 Tf 1 0 0 1 70 208 Tm (Dates) Tj /F 9 Tf ";
  const char* const rows[][3] = {{"9 March", "Evening for parents", "18:00"},
                                 {"17 March", "Sports day", "9:30"},
                                 {"28 March", "Spring concert", "19:00"},
                                 {"3 April", "Last day", "12:15"}};
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column)
      texts += "1 0 0 1 " + std::to_string(70 + 100 * column) + " " + std::to_string(180 - 14 * row) + " Tm (" +
               rows[row][column] + ") Tj ";
  // The pale box and the darker bar at its left are two paths with the same foot at 126 and the
  // same height of 100.
  PdfBuilder pdf = PdfBuilder::Page(".9 g 44 126 330 100 re f .5 g 44 126 4 100 re f 0 g " + texts + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  removeRow(edited.page(), u"17 March", u"9:30");
  std::set<long> ends;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path) ends.insert(std::lround(each->bbox.bottom));
  // The rows are 14 apart, so both have to end at 140. A set with one number proves that they
  // still end together: a bar left behind would add its 126.
  EXPECT_EQ(ends, std::set<long>{140});
}

// The card ends as far below its table as it begins beside it, or a bit farther.
TEST(NewRows, TheCardAroundTheTableGrows) {
  // The ground of the page reaches from 40 to 380, and the white card from 104 to 224. The card
  // begins 12 to the left of the lines of the table and ends 12 below the last of them at 116.
  std::string content = ".95 g 20 40 360 340 re f 1 g 45 104 310 120 re f .8 g ";
  for (int y = 196; y > 110; y -= 20) content += "57 " + std::to_string(y) + " 286 .7 re f ";
  content += "0 g BT /F 9 Tf ";
  const char* const rows[][3] = {{"#4412", "Julia Novak", "84.00"},
                                 {"#4411", "Peter Lang", "39.50"},
                                 {"#4410", "Sofia Rossi", "112.00"},
                                 {"#4409", "Tom Baker", "27.90"}};
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column)
      content += "1 0 0 1 " + std::to_string(60 + 110 * column) + " " + std::to_string(183 - 20 * row) + " Tm (" +
                 rows[row][column] + ") Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"27.90"), made), 0);
  std::vector<long> grounds;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path && each->bbox.height() > 50) grounds.push_back(std::lround(each->bbox.bottom));
  // In the order of drawing: the ground of the page keeps its foot at 40, and the card grows by
  // one row of 20, from 104 to 84.
  EXPECT_EQ(grounds, (std::vector<long>{40, 84}));
}

// No line parts its columns there.
TEST(NewRows, ASumHasTheWholeCellOfTheOneAbove) {
  std::string content = "0.5 w ", texts = "BT /F 9 Tf ";
  for (int y = 300; y >= 200; y -= 20) content += "50 " + std::to_string(y) + " m 350 " + std::to_string(y) + " l S ";
  for (const int x : {50, 280, 350}) content += std::to_string(x) + " 200 m " + std::to_string(x) + " 300 l S ";
  // These two lines end at 240, above the sums. So the rows of "Sum" and "Total" have one wide
  // cell from 50 to 280, where the receipts have three.
  for (const int x : {110, 220}) content += std::to_string(x) + " 240 m " + std::to_string(x) + " 300 l S ";
  const auto add = [&texts](int x, int y, const std::string& text) {
    texts += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  const char* const rows[][4] = {
      {"12 May", "Train ticket", "1", "94.60"}, {"13 May", "Dinner", "2", "87.40"}, {"14 May", "Bus", "3", "12.00"}};
  for (int row = 0; row < 3; ++row) {
    int column = 0;
    for (const int x : {54, 114, 248, 320}) add(x, 286 - 20 * row, rows[row][column++]);
  }
  add(257, 226, "Sum"), add(315, 226, "194.00"), add(255, 206, "Total"), add(315, 206, "193.00");
  PdfBuilder pdf = PdfBuilder::Page(content + texts + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"194.00"), made), 0);
  EXPECT_NEAR(made.GetCell(0).box.left, 50, 1);
  EXPECT_NEAR(made.GetCell(0).box.right, 280, 1);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(0), end);
  ASSERT_TRUE(cell);
  // "Sum" stands at the right of its cell, and what is typed below it has to do the same, up to
  // the edge at 280. The numbers of the receipts, at 248, would give an end that is too far left.
  EXPECT_EQ(cell->align, DKTLAlign::Right);
  EXPECT_GT(cell->room.right, 270) << "not where the numbers of the receipts end";
}

// Their names are nearly as long as each other, and only their amounts have lines.
TEST(NewRows, AmongSumsHaveRoomForALongerName) {
  std::string content = "0.5 w ", texts = "BT /F 9 Tf ";
  const auto line = [&content](int left, int from, int right, int to) {
    for (const int value : {left, from}) content += std::to_string(value) + " ";
    content += "m " + std::to_string(right) + " " + std::to_string(to) + " l S ";
  };
  for (const int y : {300, 280, 260, 240}) line(50, y, 350, y);
  // Below 240 the level lines begin only at 280, and the upright ones on the left have ended, so
  // nothing draws the cells that hold the names of the sums.
  for (const int y : {220, 200, 180}) line(280, y, 350, y);
  for (const int x : {50, 110, 220}) line(x, 240, x, 300);
  for (const int x : {280, 350}) line(x, 180, x, 300);
  const auto add = [&texts](double x, int y, const std::string& text) {
    texts += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  for (const int y : {286, 266, 246})
    add(54, y, "May"), add(114, y, "Mowing"), add(248, y, "1"), add(324.5, y, "94.60");
  // The names begin within about 5 points of each other, at 243.98, 244.5 and 239.48. Room
  // measured from them alone would be hardly wider than the longest.
  add(243.98, 226, "Subtotal"), add(324.5, 226, "94.60");
  add(244.5, 206, "Delivery"), add(324.5, 206, "12.00");
  add(239.48, 186, "Total due"), add(324.5, 186, "99.00");
  PdfBuilder pdf = PdfBuilder::Page(content + texts + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(placeBehind(edited.page(), u"12.00"), made), 0);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(0), end);
  ASSERT_TRUE(cell);
  EXPECT_EQ(cell->align, DKTLAlign::Right);
  // The room has to reach to the left edge of the whole table at 50, though no line stands there
  // beside the sums.
  EXPECT_LT(cell->room.left, 60);
  // "Delivery" is the row from 200 to 220 and the new one takes 180 to 200, so "Total due" goes
  // down with its lines.
  EXPECT_TRUE(levelLinesOf(edited.page()).contains(180)) << "between the new amount and the total";
  EXPECT_TRUE(levelLinesOf(edited.page()).contains(200)) << "above the new amount";

  // The name takes two lines, and its amount is still to come.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), cell->room, dkDocGetDefaultFont(edited.doc()), 9, u"D", end), 0);
  ASSERT_EQ(vnkBeginInCell(*cell, end), 0);
  const istrview name = u"eposit received with many thanks from both of you on the second of May by cheque";
  // Typed letter by letter, so that the text is laid out again after each one and breaks into its
  // second line on the way, with the caret behind the last letter.
  for (const ichar letter : name)
    ASSERT_EQ(vnkChangeStory(*end.story, [&](DKTLStory&) { return dkTLInsertText(end, istrview(&letter, 1)); }), 0);
  ASSERT_EQ(end.story->lines.size(), 2U);
  const std::optional<VNKTableWay> next = vnkFindTableWay(edited.page(), vnkGetCaretPlace(end), false, made);
  ASSERT_TRUE(next && next->to);
  // The caret is in the second line now, lower than the row was at first. The next cell must still
  // be the amount of the new row, which begins just below 200 and right of 280, and not that of
  // the total.
  EXPECT_NEAR(next->to->box.top, 197, 3);
  EXPECT_NEAR(next->to->box.left, 279, 2);
}

// Browsers draw each edge of a card by itself, where one has a colour of its own.
TEST(NewRows, TakeAWiderCardBelowAlongWithAllOfItsEdges) {
  std::string content = "0.5 w ";
  for (const int y : {700, 680, 660, 640})
    content += "100 " + std::to_string(y) + " m 400 " + std::to_string(y) + " l S ";
  for (const int x : {100, 300, 400}) content += std::to_string(x) + " 640 m " + std::to_string(x) + " 700 l S ";
  // The four edges of the card: the upper one is 3 high and ends at 620, the lower one ends at
  // 561, and the sides reach from 560 to 620. The card goes from 80 to 420 and is wider than the
  // table from 100 to 400.
  content += "80 617 340 3 re f 0.8 g 80 560 340 1 re f 80 560 1 60 re f 419 560 1 60 re f 0 g BT /F 10 Tf ";
  for (const auto& [x, y, text] : {std::tuple(104, 686, "Item"),
                                   {304, 686, "Price"},
                                   {104, 666, "Tea"},
                                   {304, 666, "2.50"},
                                   {104, 646, "Cake"},
                                   {304, 646, "3.75"},
                                   {100, 590, "Thank you"}})
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), vnkGetCaretPlace(placeBehind(edited.page(), u"3.75")), made), 0);
  std::set<long> tops;
  for (const Rect& rule : vnkPageFindRules(edited.page()))
    if (rule.left < 90 || rule.left > 410) tops.insert(std::lround(rule.top));
  // All go down by the 20 of a row: the upper edge and both sides from 620 to 600, the lower edge
  // from 561 to 541. An edge left behind would add its old height.
  EXPECT_EQ(tops, (std::set<long>{541, 600}));
}

// They fill a cell in parts: behind its text, and around that. The names of columns may have two rows.
TEST(NewRows, StripesOfWordProcessorsGoOnTakingTurns) {
  std::string content;
  const auto box = [&content](int left, int bottom, int width, int height) {
    for (const int each : {left, bottom, width, height}) content += std::to_string(each) + " ";
    content += "re f ";
  };
  for (int row = 0; row < 7; ++row) {
    const int foot = 680 - 20 * row;
    if (row % 2 == 0) {
      content += "0.8 0.9 1 rg ";
      // Four parts fill one cell of 20: a strip of 8 at its foot, and above it 12 points in three
      // pieces, 5 wide at either side and the rest between. A stripe is thus twelve paths, which
      // have to change colour together.
      for (const auto& [left, width] : {std::pair(50, 150), {200, 100}, {300, 100}})
        box(left, foot + 8, 5, 12), box(left + width - 5, foot + 8, 5, 12), box(left, foot, width, 8),
            box(left + 5, foot + 8, width - 10, 12);
    }
    content += "0 g ";
    box(50, foot, 350, 1);
    const std::string base = std::to_string(foot + 10) + " Tm (", number = std::to_string(row);
    content += "BT /F 9 Tf 1 0 0 1 55 " + base + "Town" + number + ") Tj 1 0 0 1 270 " + base + "1" + number +
               ".50) Tj 1 0 0 1 370 " + base + "2" + number + ".50) Tj ET ";
  }
  content += "BT /F 9 Tf 1 0 0 1 55 712 Tm (Name) Tj 1 0 0 1 270 712 Tm (Price) Tj 1 0 0 1 370 712 Tm (Sum) Tj ET ";
  box(50, 700, 350, 1), box(50, 725, 350, 1), box(50, 560, 1, 165), box(400, 560, 1, 165);
  const EditedPage edited(letterPage(content));
  // Draws the page anew each time, so it shows the colours after the change. At x 150 it meets the
  // first column, right of its short text.
  const auto colourAt = [&edited](int y) { return DrawnPage(edited.doc(), 1).At(150, y); };
  const auto blue = colourAt(690), white = colourAt(670);
  ASSERT_NE(blue, white);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {60, 651}, made), 0);
  EXPECT_EQ(made.places.size(), 3U) << "lines part only its rows";
  // The row at 651 is blue, so the new one below it, from 620 to 640, is white. The white row that
  // was there goes down to 610 and has to turn blue, and the one after it white.
  EXPECT_EQ(colourAt(650), blue);
  EXPECT_EQ(colourAt(630), white);
  EXPECT_EQ(colourAt(610), blue);
  EXPECT_EQ(colourAt(590), white);
}

// A bill may have lines around all things and their sums, and between the names of its columns.
TEST(NewRows, StandBelowTheirOwnRowAmongOthersBetweenTwoLines) {
  // The upright lines at 200 and 300 part only the names of the columns. Below 700 there is one
  // box for all items and sums, so rows and columns there can be told only from the texts.
  std::string content = "0.5 w 50 700 350 25 re S 50 560 350 140 re S 200 700 m 200 725 l S 300 700 m 300 725 l S ";
  const auto row = [&content](int y, const char* name, const char* price, const char* sum) {
    for (const auto& [x, text] : {std::pair(55, name), {260, price}, {360, sum}})
      if (*text)
        content += "BT /F 9 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ET ";
  };
  row(710, "Thing", "Price", "Sum"), row(680, "Kite", "10.50", "10.50"), row(660, "Line", "12.50", "12.50");
  row(640, "Paper", "13.50", "13.50"), row(610, "", "Total", "36.50"), row(590, "", "Tax", "07.30");
  const EditedPage edited(letterPage(content));
  const std::string sum = placeOf(edited.page(), u"36.50");
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {60, 663}, made), 0);
  // "Line" is at 660 and the items are 20 apart, so the new row is at 640, where "Paper" was. It
  // isn't put at the foot of the box, below the sums.
  EXPECT_NEAR(made.base, 640, 1);
  EXPECT_EQ(made.places.size(), 3U);
  EXPECT_NE(placeOf(edited.page(), u"36.50"), sum);
}

// Its cell reaches over several of them, which are no part of the heading.
TEST(NewRows, StripesGoOnBelowTheFirstGroupOfRows) {
  std::string content = "0.5 w 50 720 m 400 720 l S ";
  for (int row = 0; row < 9; ++row) {
    const std::string foot = std::to_string(700 - 20 * row), base = std::to_string(706 - 20 * row) + " Tm (";
    if (row % 2 == 1) content += "0.8 0.9 1 rg 150 " + foot + " 250 20 re f 0 g ";
    // The lines below rows 0, 4 and 8 begin at 50 and the others at 150, so the first column has
    // one cell for rows 1 to 4 and another for rows 5 to 8. Odd rows are blue, from 150 on.
    const bool isWhole = row % 4 == 0;  // all columns end there
    content += (isWhole ? "50 " : "150 ") + foot + " m 400 " + foot + " l S BT /F 9 Tf ";
    if (row == 0 || row % 4 == 1) content += "1 0 0 1 55 " + base + "Fruit) Tj ";
    for (const char* x : {"155 ", "255 ", "355 "}) content += "1 0 0 1 " + std::string(x) + base + "1.50) Tj ";
    content += "ET ";
  }
  for (const char* x : {"50 ", "150 ", "250 ", "350 ", "400 "})
    content += x + std::string("540 m ") + x + std::string("720 l S ");
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  // The point is in row 2, from 660 to 680, which is white. The new row becomes the third and has
  // to be blue, and all rows below it change their colour.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {260, 667}, made), 0);
  const DrawnPage drawn(edited.doc(), 1);
  for (int row = 0; row < 10; ++row)
    EXPECT_EQ(drawn.At(245, 702 - 20 * row), row % 2 == 1 ? "CCE5FF" : "FFFFFF") << row;
}
