// New rows and items are made of their neighbours, as the tree of the page has them.
#include "corvan2/flow/treerow.h"

#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rowbelow.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/drawnpage.h"

namespace {

// Writes small PDF pages as text operators, has a row or list item added or taken, then reads the
// page again to see what moved, what was copied and what stayed. Loops over falling heights give
// the rows their distance, which the expected numbers repeat. Heights count from the foot of the
// page, so what makes room gets smaller ones. placeOf finds 9-point words 3 below the base they
// were written at: North658, which stays, is expected at 655. Calls that change a page answer 0 on
// success. What at returns needs BT and a font before it and ET behind it.
std::string at(int x, int y, const std::string& text) {
  return "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
}

// 17 points high or more, 100 wide.
std::string framed(int x, int bottom, const std::string& text, int height = 17) {
  // Whole numbers only, so frames at half points can't be asked for.
  const auto point = [](int atX, int atY) { return std::to_string(atX) + " " + std::to_string(atY); };
  const int right = x + 100, top = bottom + height;
  std::string lines;
  for (const int y : {bottom, top}) lines += point(x, y) + " m " + point(right, y) + " l S ";
  // Four single lines rather than one rectangle: each side is found as a drawn thing of its own,
  // the upright ones with the same bottom as the lower line.
  for (const int side : {x, right}) lines += point(side, bottom) + " m " + point(side, top) + " l S ";
  // The base is 12 below the top whatever the height: a frame 17 high from 700 has its text at
  // 705, one 37 high from 680 also at 705. So a tall cell's text lines up with the uppermost row
  // beside it.
  return lines + "BT /F 9 Tf " + at(x + 3, top - 12, text) + "ET ";
}

// Heights of the thin things drawn on a page, rounded to whole points. Upright lines and grounds
// fall out as they are 3 high or more, and pieces at the same height count once, so a line drawn
// twice in one place doesn't show here.
std::set<long> rulesOf(DKPage* page) {
  std::set<long> rules;
  for (const VNKDrawn& each : vnkPageFindDrawn(page))
    if (each.box.height() < 3) rules.insert(std::lround(each.box.bottom));
  return rules;
}

}  // namespace

TEST(TreeRow, TheOnlyArticleOfABillGetsAnotherBelowIt) {
  const EditedPage edited(letterPage("BT /F 7 Tf " + at(60, 721, "Article") + at(300, 721, "Pieces") +
                                     at(400, 721, "Price") + at(500, 721, "Sum") + "/F 9 Tf " + at(60, 700, "Monitor") +
                                     at(310, 700, "2") + at(400, 700, "78.10") + at(500, 700, "156.20") +
                                     at(400, 686, "Total") + at(500, 686, "156.20 EUR") + "ET"));
  VNKNewRow made;
  // The point lies 2 right of and 2 above the start of Monitor, inside the word, and so tells
  // which row gets a neighbour. The other tests choose their points likewise.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 702}, made), 0);
  EXPECT_EQ(made.places.size(), 4U);
  // Total was written at 686 and now has its base at 672, so it went down by 14, which is also its
  // distance from the article at 700.
  EXPECT_EQ(placeOf(edited.page(), u"Total"), "400 669");
}

// Items at 700, 680 and 660 have a small square each, drawn as a path and not as a letter. Return
// behind the middle one has to push the last item down and draw a square for the new one.
TEST(TreeRow, ItemsGetTheSignsOfTheirNeighbours) {
  std::string content;
  for (int y = 700; y > 650; y -= 20)
    content += "60 " + std::to_string(y + 2) + " 3 3 re f BT /F 9 Tf " + at(70, y, "Item " + std::to_string(y)) + "ET ";
  const EditedPage edited(letterPage(content + "BT /F 9 Tf " + at(60, 600, "All of them are ready.") + "ET"));
  const DKTLSelection caret = placeBehind(edited.page(), u"Item 680");
  // Asked before vnkEndTableRow, which is meant for a caret at the end of a row; the list with
  // bullets in the next test answers no here.
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  // The base goes from 660 to 640, one step of 20.
  EXPECT_EQ(placeOf(edited.page(), u"Item 660"), "70 637");
  std::set<long> signs;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) signs.insert(std::lround(each.box.bottom));
  // Squares stand 2 above the base of their item: the one of 660 goes from 662 to 642, and the new
  // item gets one at 662. Three before, four now.
  EXPECT_EQ(signs, (std::set<long>{702, 682, 662, 642}));
}

// Return behind the last item begins a line of its list, which the next Return ends.
TEST(TreeRow, ListsGiveTheirItemsBulletsThemselves) {
  std::string content = "BT /F 12 Tf " + at(60, 734, "Members are asked to bring what they need for a day in") +
                        at(60, 720, "the gardens, and some of what others may have use for:");
  // The doubled backslash leaves an octal escape in the PDF string. Sign and words are two texts
  // at 78 and 92, for three items at 700, 686 and 672.
  for (int y = 700; y > 660; y -= 14) content += at(78, y, "\\267") + at(92, y, "Seeds in a bag " + std::to_string(y));
  const EditedPage edited(letterPage(content + "ET"));
  DKTLSelection caret = placeBehind(edited.page(), u"bag 672");
  ASSERT_TRUE(caret.story);
  // Though the caret stands behind the last item, this is no table row: the items are paragraphs
  // of one story, and Return is left to the story itself.
  EXPECT_FALSE(vnkEndsTableRow(caret));
  // Reads the paragraph at the caret each time it is called, so the same check serves before and
  // after the list ends.
  const auto isItem = [&caret] {
    return caret.story->paras[dkTLParaOf(*caret.story, caret.last)].props.list == DKTLList::Bullets;
  };
  // Takes caret by reference, as inserting moves it on: the second Return starts where the first
  // one left it.
  const auto pressReturn = [&caret](DKTLStory&) { return dkTLInsertText(caret, u"\n"); };
  ASSERT_EQ(vnkChangeStory(*caret.story, pressReturn), 0);
  EXPECT_TRUE(isItem());
  EXPECT_FALSE(vnkEndsTableRow(caret));
  VNKBegunLine line;
  line.Begin(caret);
  // A copy, so that typing moves words on while caret stays at the begin of the new item. The span
  // between the two is what gets deleted below.
  DKTLSelection words = caret;
  ASSERT_EQ(vnkChangeStory(*caret.story, [&words](DKTLStory&) { return dkTLInsertText(words, u"Gloves"); }), 0);
  EXPECT_FALSE(line.IsRow(words)) << "Tab stays in the line";
  // From the begin of the line to behind Gloves, which selects just the typed word. The item must
  // be empty again, as Return ends the list only there.
  words.first = caret.last;
  ASSERT_EQ(vnkChangeStory(*caret.story, [&words](DKTLStory&) { return dkTLSelectionDelete(words); }), 0);
  ASSERT_EQ(vnkChangeStory(*caret.story, pressReturn), 0);
  EXPECT_FALSE(isItem());
}

// Most tables of web pages have 3 points between their columns, and their tags tell them.
TEST(TreeRow, CellsOfABrowserStandAsNearAsWords) {
  // Builds the same two texts each time and changes just the cell that the second one is tagged
  // with, so a different count can only come from the tags.
  const auto countTexts = [](const char* second) {  // the cell of the second text
    const std::string end = "ET EMC ", begin = " BDC BT /F 10 Tf ";
    PdfBuilder pdf = letterPage("/TD <</MCID 0>>" + begin + at(60, 700, "noon") + end + "/TD <</MCID 1>>" + begin +
                                at(85, 700, "Row") + end);
    // The list under key 0 belongs to the page with StructParents 0, and its entries go by MCID:
    // the first text is in object 7, the second in the one handed over.
    pdf.Replace(1, std::string("<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[7 0 R ") +
                       second + "]]>>>>>>");
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) + ">>>>");
    // Objects 5 to 8 in the order they are added: table, row, first cell, second cell. The
    // references above are written as numbers, so another order would break them.
    pdf.Add("<</S/Table/K 6 0 R>>");
    pdf.Add("<</S/TR/P 5 0 R/K[7 0 R 8 0 R]>>");
    pdf.Add("<</S/TD/P 6 0 R/K 0>>");
    pdf.Add("<</S/TD/P 6 0 R/K 1>>");
    const EditedPage edited(pdf);
    dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
    return vnkNodeGetTexts(*vnkPageMakeTree(edited.page()).root).size();
  };
  // With a cell for each text they stay two, although they stand as near as words of a sentence.
  EXPECT_EQ(countTexts("8 0 R"), 2U);
  // Both in cell 7: now nothing parts them, and they become one text.
  EXPECT_EQ(countTexts("7 0 R"), 1U);
}

// Two tables right below each other, as far apart as their rows.
TEST(TreeRow, HasTheColumnsOfItsOwnTable) {
  // Rows at 700 and 686 have two columns, those at 672 and 658 have four. All are 14 apart and
  // share the columns at 60 and 300, so distance alone doesn't tell where the first table ends.
  const EditedPage edited(letterPage("BT /F 9 Tf " + at(60, 700, "Harbour of the north") + at(300, 700, "12 May") +
                                     at(60, 686, "Harbour of the south") + at(300, 686, "23 May") +
                                     at(60, 672, "Boat") + at(110, 672, "Length") + at(300, 672, "Oars") +
                                     at(400, 672, "Sails") + at(60, 658, "Anna") + at(110, 658, "7.20") +
                                     at(300, 658, "4") + at(400, 658, "2") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 702}, made), 0);
  // Four cells here would mean that the columns of the lower table were taken in.
  EXPECT_EQ(made.cells.size(), 2U);
}

// Names end below each other, and the longest one fills its column.
TEST(TreeRow, TheFirstCellHasRoomForTheNameAbove) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 660; y -= 14)
    content += (y == 686 ? at(60, y, "noon") : at(75, y, "n")) + at(100, y, "Row " + std::to_string(y));
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  // Points at the second column of the row with the longest name; the checks are about the first
  // cell, which comes along with it.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {102, 688}, made), 0);
  EXPECT_EQ(made.cells[0].align, DKTLAlign::Right);
  // noon begins at 60 and n at 75. Room measured from the short names alone would begin near 75
  // and be too narrow for a name such as the one above.
  EXPECT_LE(made.cells[0].room.left, 60);
}

// Links at the foot of a page: those above the last ones are others, in other columns.
TEST(TreeRow, TextsWithoutAnyLikeThemGetARowWhereTheyStand) {
  const EditedPage edited(letterPage("BT /F 9 Tf " + at(60, 700, "Back") + at(290, 700, "Home") + at(525, 700, "one") +
                                     at(60, 686, "Sails") + at(520, 686, "noon") + at(60, 640, "All of them.") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 688}, made), 0);
  // Home at 290 has nothing below it at 686, so a third cell would come from the line above, which
  // is not of this row.
  ASSERT_EQ(made.cells.size(), 2U);
  EXPECT_EQ(made.cells[1].align, DKTLAlign::Right);
  // From base 640 to 626: the text below gives way by 14, as far as the two lines of links are
  // apart.
  EXPECT_EQ(placeOf(edited.page(), u"All of them"), "60 623");
}

TEST(TreeRow, ALoneRowIsAsHighAsItsPicture) {
  // The picture reaches from 680 to 710 and from 290 to 320, between two texts that are the only
  // row. There is no second row to measure a distance from.
  const EditedPage edited(letterPage("290 680 30 30 re f BT /F 9 Tf " + at(60, 700, "Sails") + at(516, 700, "Oars") +
                                     at(60, 600, "All of them are ready.") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 702}, made), 0);
  // The first cell has to end before the picture, or long text in it would run across.
  EXPECT_LT(made.cells[0].room.right, 290);
  // The base goes from 600 to 568. These 32 points are a little more than the 30 of the picture;
  // the height of the letters would be far too little.
  EXPECT_EQ(placeOf(edited.page(), u"All of them"), "60 565");
}

// Papers have no lines between the rows of their tables, but one below the last one.
TEST(TreeRow, TheLineBelowATableStaysBelowItsNewLastRow) {
  std::string content = "60 730 450 1 re f 60 712 450 1 re f 60 644 450 1 re f BT /F 9 Tf ";
  for (int y = 700; y > 640; y -= 16)
    content +=
        at(64, y, "1" + std::to_string(y)) + at(250, y, "2" + std::to_string(y)) + at(450, y, "3" + std::to_string(y));
  const EditedPage edited(letterPage(content + at(60, 610, "All of them are ready.") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {66, 654}, made), 0);
  // The line moves from 644 to 628, by the 16 points of a row, and none stays at 644, where it
  // would now part the last two rows. The two lines around the names of the columns keep their
  // places.
  EXPECT_EQ(rulesOf(edited.page()), (std::set<long>{730, 712, 628}));
  EXPECT_EQ(placeOf(edited.page(), u"All of them"), "60 591");
}

// All lines of the table are one path, and a short one stands above each sum.
TEST(TreeRow, TheLineAboveASumStaysThere) {
  // One S strokes the long lines and the short ones together, so moving some of them means
  // changing parts of a path and not whole things on the page.
  PdfBuilder pdf = pages(
      "1 w 54 712 m 500 712 l 56 678 m 156 678 l 54 612 m 500 612 l 56 658 m 156 658 l 56 638 m "
      "156 638 l S BT /F 9 Tf " +
          at(60, 700, "Made") + at(400, 700, "1.3") + at(60, 686, "Bought") + at(400, 686, "0.2") +
          at(60, 666, "All of it") + at(400, 666, "1.5") + at(60, 646, "Sold") + at(400, 646, "0.5") +
          at(60, 626, "What is left") + at(400, 626, "1.0") + "ET",
      "BT /F 9 Tf " + at(60, 700, "Another table") + "ET");
  // Objects 3 and 5 are the two pages, which share the size given here.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 688}, made), 0);
  // The sum goes from 666 to 652, so the new row comes at 672, between Bought and the short line
  // above the sum.
  EXPECT_EQ(placeOf(edited.page(), u"All of it"), "60 649");
  std::set<long> lines;
  for (const Rect& rule : vnkPageFindRules(edited.page())) lines.insert(std::lround(rectCentre(rule).y));
  // All but the uppermost go down by 14, the short ones too: 678 becomes 664 and stays 12 above
  // its sum, now at 652. Left at 678, it would part Bought from the new row.
  EXPECT_EQ(lines, (std::set<long>{712, 664, 644, 624, 598}));
}

// Filled by the even-odd rule, two lines that lie on each other aren't seen.
TEST(TreeRow, TheLineBelowTheLastRowIsSeenWhenThatGoes) {
  // The lines are rectangles 2 high in one path, each 4 below the base of its row: 694, 680, 666
  // and 652, and one far below at 596.
  std::string content = "54 596 446 2 re ";
  for (int y = 694; y > 640; y -= 14) content += "54 " + std::to_string(y) + " 446 2 re ";
  content += "f* BT /F 9 Tf ";
  for (int y = 698; y > 650; y -= 14) content += at(60, y, "Row " + std::to_string(y)) + at(400, y, "1.3");
  const EditedPage edited(letterPage(content + at(60, 610, "All of them are ready.") + "ET"));
  std::unordered_set<const DKVisual*> row;
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (std::lround(text->base) == 656) row.insert(text->visuals.begin(), text->visuals.end());
  // Row 656 and its 1.3. A count other than two would mean that texts were joined or that another
  // row was caught, and the colours below would prove nothing.
  ASSERT_EQ(row.size(), 2U);
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), row), 0);
  const DrawnPage drawn(edited.doc(), 1);
  // When the last row goes, its line at 652 would come up by 14 to 666, right onto the line of the
  // row above. Covered twice, the place would count as outside and be white; black shows that one
  // line is left there.
  EXPECT_EQ(drawn.At(200, 667), "000000");
  // The old place of the last line, from 652 to 654, has to be empty.
  EXPECT_EQ(drawn.At(200, 653), "FFFFFF");
}

// Typesetters draw the line between two columns anew for each row.
TEST(TreeRow, GoesOnBehindALineBetweenItsColumns) {
  // The upright line at 130 stands between the number at 118 and Yes at 136. Each piece is 12
  // high, as much as the rows are apart, so the pieces touch and look like one line.
  std::string content = "0.4 w ";
  for (int y = 697; y > 640; y -= 12)
    content += "130 " + std::to_string(y) + " m 130 " + std::to_string(y + 12) + " l S BT /F 10 Tf " +
               at(118, y + 3, std::to_string(y % 10)) + at(136, y + 3, "Yes") + at(250, y + 3, "White") + "ET ";
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {255, 690}, made), 0);
  // The point is in White, the last column. Three places show that the row was followed to the
  // left across the line, to the number.
  EXPECT_EQ(made.places.size(), 3U);
}

// Each row is closed by a line and has an arrow as high as itself, so all of them touch.
TEST(TreeRow, ComesBetweenRowsThatTouch) {
  std::string content;
  // An arrow's ground begins at the line of its row and is 25.3 high where rows are 25 apart, so
  // it reaches 0.3 into the row above. No white is left between two rows.
  for (int y = 700; y > 600; y -= 25)
    content += "60 " + std::to_string(y - 9) + " 450 0.7 re f 0.8 g 490 " + std::to_string(y - 9) +
               " 20 25.3 re f 0 g BT /F 9 Tf " + at(64, y, "News of " + std::to_string(y)) + "ET ";
  const EditedPage edited(letterPage(content));
  VNKTreeRow made;
  ASSERT_EQ(vnkPageAddTreeRow(edited.page(), {66, 677}, made, true), 0);
  EXPECT_EQ(placeOf(edited.page(), u"News of 650"), "64 622");
  // The lines at 691 and 666 stay, the new row gets one at 641, and those that were at 641 and 616
  // go down by 25.
  EXPECT_EQ(rulesOf(edited.page()), (std::set<long>{691, 666, 641, 616, 591}));
}

// Else others would run around it, and what grows in it would cover its own lines.
TEST(TreeRow, WhatMakesRoomForItWasNotPutThereByHand) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 640; y -= 20) content += at(60, y, "Boat" + std::to_string(y)) + at(380, y, "10:05");
  EditedPage edited(
      letterPage(content + at(60, 600, "All of them leave on time.") + at(60, 588, "None of them is late.") + "ET"));
  // Both changed texts stand below the row at 680, so both have to make room when a row is added
  // there.
  typeBehind(edited.page(), u"on time", u"s");
  typeBehind(edited.page(), u"Boat660", u"s");
  edited.SaveAndReopen(false);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 682}, made), 0);
  std::vector<DKTLStory*> stories;
  // Fills stories with those of the page, whose galleys carry the mark that is looked for. It
  // comes after the row, so that it sees what moving them has left.
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories)
    for (const DKTLGalley& galley : story->galleys) EXPECT_FALSE(dkTLFrameIsPutOver(galley.dict));
}

// Names begin their columns, and the times below them end these.
TEST(TreeRow, HasAsManyColumnsAsTheRowsBelowTheirNames) {
  std::string content = "BT /F 9 Tf " + at(60, 720, "Boat") + at(300, 720, "Leaves") + at(420, 720, "Arrives");
  for (int y = 700; y > 620; y -= 20)
    content += at(60, y, "Boat" + std::to_string(y)) + at(380, y, "10:05") + at(500, y, "11:10");
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 682}, made), 0);
  // Names begin at 300 and 420, times at 380 and 500. Were each of these a column, there would be
  // five with the one at 60.
  ASSERT_EQ(made.places.size(), 3U);
  EXPECT_NEAR(made.places[1].left, 380, 1);
}

// The first row has a word on a ground, which belongs to its sentence.
TEST(TreeRow, BelowTheNamesOfColumnsItLooksLikeTheOtherRows) {
  std::string content = "BT /F 14 Tf " + at(60, 720, "Name") + at(200, 720, "Says") + "/F 10 Tf ", drawn = ".5 g ";
  for (const int y : {700, 680, 660}) {
    content += at(60, y, "Tag" + std::to_string(y)) + at(200, y, y == 700 ? "all of the" : "it is used");
    if (y == 700) content += at(250, y, "list") + at(272, y, "and others");
    drawn += "50 " + std::to_string(y - 8) + " 400 1 re f ";
  }
  const EditedPage edited(letterPage(drawn + "50 712 400 1 re f .9 g 247 697 22 11 re f 0 g " + content + "ET"));
  VNKNewRow made;
  // The point is in the names at 720, not in a row. So the new row takes the place of the first
  // one at 700, and all three old rows go down by 20.
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 722}, made), 0);
  EXPECT_NEAR(made.base, 700, 1);
  EXPECT_EQ(rulesOf(edited.page()), (std::set<long>{712, 692, 672, 652, 632}));
  // Five lines and the ground of list, which moved along with its row. A seventh would be a copy
  // of that ground in the new row.
  EXPECT_EQ(vnkPageFindDrawn(edited.page()).size(), 6U) << "with one ground";
}

// The sign has its base 4 above the text of its row. Measured from the sign at 704 to the text at
// 675, rows would seem 29 apart instead of 25.
TEST(TreeRow, SignsThatStandHigherTellNoDistance) {
  std::string content;
  for (int y = 700; y > 600; y -= 25)
    content += "60 " + std::to_string(y - 9) + " 450 0.7 re f BT /F 9 Tf " + at(64, y, "News of " + std::to_string(y)) +
               at(490, y + 4, ">") + "ET ";
  const EditedPage edited(letterPage(content));
  VNKTreeRow made;
  ASSERT_EQ(vnkPageAddTreeRow(edited.page(), {66, 677}, made, true), 0);
  // From 650 to 625: exactly the 25 between texts, not changed by the signs.
  EXPECT_EQ(placeOf(edited.page(), u"News of 650"), "64 622");
}

// Figures in the middle of wide cells are as long as each other: that tells neither edge, nor how long others may be.
TEST(TreeRow, CellsHaveRoomBesideTheFigureAbove) {
  std::string content = "0.5 w ", texts = "BT /F 9 Tf ";
  for (int y = 640; y <= 720; y += 20) content += "60 " + std::to_string(y) + " m 300 " + std::to_string(y) + " l S ";
  for (const char* x : {"60", "140", "220", "300"}) content += std::string(x) + " 640 m " + x + " 720 l S ";
  for (int y = 646; y < 720; y += 20) texts += at(64, y, "Shop") + at(171, y, "17.1") + at(251, y, "14.7");
  const EditedPage edited(letterPage(content + texts + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {66, 688}, made), 0);
  // Each column is 80 wide, with lines from 60 to 300, and has one cell in the new row.
  ASSERT_EQ(made.cells.size(), 3U);
  EXPECT_EQ(made.cells[1].align, DKTLAlign::Centre);
  // Much wider than the figure 17.1, which begins 31 behind the line at 140. Room taken from the
  // figure would let only others as short fit in.
  EXPECT_GT(made.cells[1].room.width(), 60);
}

// Two lists beside each other, drawn line by line below a common title, with a line between them.
TEST(TreeRow, OneOfTwoListsWithALineBetweenThemGetsIt) {
  std::string content =
      "BT /F 9 Tf " + at(60, 720, "Votes of all towns and villages in the valley, by the hour") + "ET ";
  for (int y = 700; y > 620; y -= 14) {
    const std::string number = std::to_string(y);
    // The line at 250 is drawn in pieces of 14, one for each row, in among the texts of both
    // lists. Neither the order of drawing nor the equal heights tell the lists apart.
    content += "250 " + std::to_string(y - 4) + " 1 14 re f BT /F 9 Tf " + at(60, y, "North" + number) +
               at(220, y, number) + at(260, y, "South" + number) + at(420, y, number) + "ET ";
  }
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {262, 674}, made), 0);
  // Just the name and number of the right list; four would mean that the left one was taken along.
  EXPECT_EQ(made.cells.size(), 2U);
  EXPECT_EQ(placeOf(edited.page(), u"South658"), "260 641");
  // Written at 658 and so still in its place, while its neighbour in the other list went down by
  // 14.
  EXPECT_EQ(placeOf(edited.page(), u"North658"), "60 655");
}

// Some programs write the bracket before a number by itself.
TEST(TreeRow, HasNoBracketOfItsNeighbours) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 650; y -= 16) {
    // Written out by hand because at takes whole points only and this text begins at 66.5, right
    // behind its bracket.
    content += at(64, y, "[") + "1 0 0 1 66.5 " + std::to_string(y) + " Tm (A" + std::to_string(y) + "] Chair) Tj ";
    content += at(250, y, "2") + at(450, y, std::to_string(y) + ".00");
  }
  const EditedPage edited(letterPage(content + at(60, 610, "All of them are ready.") + "ET"));
  const auto countBrackets = [&edited] { return std::ranges::count(vnkPageGetText(edited.page()).text, u'['); };
  // Counted before the row is added, since the count afterwards has to be the same: a bracket by
  // itself must not be copied as the square of an item is.
  const auto before = countBrackets();
  VNKTreeRow made;
  ASSERT_EQ(vnkPageAddTreeRow(edited.page(), {70, 686}, made, true), 0);
  EXPECT_EQ(countBrackets(), before);
}

// Each was drawn as a whole, and the middle one has grounds behind its cells, which touch.
TEST(TreeRow, TablesBesideTheOneWithANewRowStay) {
  const auto list = [](int x, const std::string& name) {
    std::string texts = "BT /F 9 Tf ";
    // A whole list goes out before the next one begins, so texts of one row stand far apart in the
    // order of drawing.
    for (int y = 700; y > 620; y -= 12) texts += at(x, y, name + std::to_string(y)) + at(x + 80, y, "Value");
    return texts + "ET ";
  };
  std::string middle;
  for (int y = 700; y > 640; y -= 12) {
    // Each ground is 12 high, as much as the rows are apart, and 50 wide with the next one 50
    // further on: they touch on all sides.
    const std::string ground = std::to_string(y - 3) + " 50 12 re f ", number = std::to_string(y);
    middle += ".9 g 200 " + ground + "250 " + ground + "300 " + ground + "0 g BT /F 9 Tf " +
              at(202, y, "Loan" + number) + at(270, y, "3") + at(320, y, number) + "ET ";
  }
  const EditedPage edited(letterPage(list(60, "Party") + middle + list(360, "Note")));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {362, 678}, made), 0);
  EXPECT_EQ(made.cells.size(), 2U);
  // Only the list that was pointed at goes down, from 664 to 652. The two beside it keep their
  // 661, which is 664 less 3.
  EXPECT_EQ(placeOf(edited.page(), u"Note664"), "360 649");
  EXPECT_EQ(placeOf(edited.page(), u"Loan664"), "202 661");
  EXPECT_EQ(placeOf(edited.page(), u"Party664"), "60 661");
}

// The names were drawn last in each row, and so right before what stands below the table.
TEST(TreeRow, ALineBelowTheTableIsNoneOfItsLastCell) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 650; y -= 12)
    content += at(250, y, "7." + std::to_string(y)) + at(350, y, "g") + at(60, y, "Test " + std::to_string(y));
  const EditedPage edited(letterPage(content + at(60, 638, "Advice: none") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 654}, made), 0);
  // One step of 12 below the last row at 652. The Advice line begins at 60 too and is 14 below, so
  // it could pass for a second line of that cell.
  EXPECT_NEAR(made.base, 640, 0.1);
  // From 638 to 626: it gives way by a whole row and doesn't get the new text on top of it.
  EXPECT_EQ(placeOf(edited.page(), u"Advice"), "60 623");
}

// The matrix puts a point x, y of the content at 595 - y, x on the page, and Rotate turns it
// upright for the reader. So down, as the reader sees it, is a growing x on the page.
TEST(TreeRow, ComesAndGoesOnTurnedPages) {
  std::string content = "0 1 -1 0 595 0 cm BT /F 9 Tf ";
  for (int y = 500; y > 440; y -= 12)
    for (int x = 50; x < 400; x += 110) content += at(x, y, std::to_string(x) + "of" + std::to_string(y));
  PdfBuilder pdf = letterPage(content + at(50, 400, "All of them are ready.") + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/Rotate 90/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // Reads only the first number of the place, where stoi stops at the space: the page's x, which
  // is the one that changes from row to row here.
  const auto downOf = [&edited](istrview word) { return std::stoi(placeOf(edited.page(), word)); };
  const int below = downOf(u"50of464"), above = downOf(u"50of476");
  const DKTLSelection caret = placeBehind(edited.page(), u"380of476");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  EXPECT_EQ(downOf(u"50of476"), above);
  // Plus 12, not minus as in the other tests, for the reason above. The row that the caret ended
  // stays.
  EXPECT_EQ(downOf(u"50of464"), below + 12);
  ASSERT_EQ(made.cells.size(), 4U);
  DKTLSelection end;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(1), end);
  ASSERT_TRUE(cell);
  // The new row is at 464 of the content, where the next one was. The point is 3 above its base as
  // seen, and 165 is 5 behind the start of the second column at 160.
  EXPECT_TRUE(rectHasPoint(cell->room, {595 - 464 - 3, 165})) << cell->room.left << ' ' << cell->room.bottom;
  EXPECT_TRUE(made.Holds(edited.page(), {595 - 464 - 3, 165}));
}

// Some programs write the dashes of a list last, each by itself. In a table they say that there is nothing.
TEST(TreeRow, BeginsBehindTheDashOfItsList) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 620; y -= 18) content += at(80, y, "Do step " + std::to_string(y)) + at(60, y, "-");
  const EditedPage edited(letterPage(content + at(60, 600, "All of them are ready.") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {82, 684}, made), 0);
  // The dash is the sign of the item and no column, so only the words have a cell.
  ASSERT_EQ(made.cells.size(), 1U);
  EXPECT_NEAR(made.cells.front().room.left, 80, 1);
  // Five items had a dash each, and the new one has got its own.
  EXPECT_EQ(std::ranges::count(vnkPageGetText(edited.page()).text, u'-'), 6);
}

// Contents of books have numbers in larger letters, which stand a little higher than the words behind them.
TEST(TreeRow, ItsNumberLooksLikeThoseAboveIt) {
  std::string content = "0 0 .3 rg 0 0 595 842 re f 1 g BT ";
  for (int i = 1; i < 6; ++i) {
    const int y = 700 - 13 * i;
    // The number has its base 0.8 above the words and letters of 9.5 instead of 9.
    content += "/F 9.5 Tf 1 0 0 1 60 " + std::to_string(y) + ".8 Tm (1." + std::to_string(i) + ") Tj /F 9 Tf " +
               at(80, y, "Our history in " + std::to_string(i)) + at(280, y, std::to_string(10 + i));
  }
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {282, 637}, made), 0);
  const std::optional<VNKTextLooks> looks = vnkGetLooksAt(edited.page(), made.places.front());
  ASSERT_TRUE(looks && looks->letters.fill);
  // The small rise must not make the new number a raised one, as the mark of a footnote would be.
  EXPECT_EQ(looks->letters.script.value_or(0), 0);
}

// Web pages draw each cell with its own ground, and the corners of the border around all in several pieces.
TEST(TreeRow, ComesInARoundBorder) {
  // One path goes around all cells. Its lower corners are two curves each, between 640 and 634,
  // and so lie below the last row, whose ground ends at 640.
  std::string content =
                  "0.5 w 54 640 m 54 720 l 306 720 l 306 640 l 306 638 305 636.5 304 636 c 303 635 302 634 300 634 c "
                  "60 634 l 58 634 57 635 56 636 c 55 636.5 54 638 54 640 c s ",
              texts = "0 g BT /F 9 Tf ";
  for (int y = 640; y < 720; y += 20)
    for (int x = 60; x < 300; x += 80)
      content += "1 g " + std::to_string(x) + " " + std::to_string(y) + " 80 20 re f 0 g " + std::to_string(x) + " " +
                 std::to_string(y) + " 80 20 re S ";
  for (int y = 646; y < 720; y += 20)
    texts += at(64, y, "Debt " + std::to_string(y)) + at(171, y, "17") + at(251, y, "14");
  const EditedPage edited(letterPage(content + texts + at(60, 600, "All of them are ready.") + "ET"));
  VNKTreeRow made;
  ASSERT_EQ(vnkPageAddTreeRow(edited.page(), {66, 688}, made, true), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Debt 666"), "64 643");
  // What stands below the border goes down by a whole row of 20 as well, from 600 to 580.
  EXPECT_EQ(placeOf(edited.page(), u"All of"), "60 577");
}

// Browsers write words with a soft shadow twice, and nobody sees the first ones.
TEST(TreeRow, SoftShadowsGoAlongWithTheirWords) {
  std::string content;
  for (const int y : {700, 680, 660, 640})
    for (const auto& [x, text] : {std::pair{60, "Name "}, {200, "Place "}, {300, "Price "}}) {
      const std::string words = "BT /F 9 Tf " + at(x, y, text + std::to_string(y)) + "ET ";
      // Three things for each word: a path under the mask, the words with no opacity, and the
      // words that are seen.
      content += "q /M gs " + std::to_string(x) + " " + std::to_string(y - 2) + " 40 10 re f Q q /N gs " + words +
                 "Q " + words;
    }
  // Added next, the mask's form becomes object 5. It is painted white all over, so the mask lets
  // everything through.
  PdfBuilder pdf =
      letterPage(content, std::string(kFonts) + "/ExtGState<</N<</ca 0>>/M<</SMask<</S/Luminosity/G 5 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 612 792]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 0 612 792 re f");
  const EditedPage edited(pdf);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 682}, made), 0);
  std::set<long> shadows;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path) shadows.insert(std::lround(each->bbox.bottom));
  // The lower two rows took their shadows down by 20, from 658 to 638 and from 638 to 618. None is
  // left at 658, so the new row has no shadow yet.
  EXPECT_EQ(shadows, (std::set<long>{698, 678, 638, 618}));
  // The unseen copy of each word comes first; looks taken from it would make the new text
  // invisible.
  EXPECT_EQ(made.cells.front().opacity, 1);
  std::unordered_set<const DKVisual*> seen;  // of the first row
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Text && each->gstate->fillAlpha > 0 && each->bbox.bottom > 690) seen.insert(each);
  // Only the three seen words are handed over, and their shadows have to go by themselves.
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), seen), 0);
  EXPECT_EQ(vnkPageFindDrawn(edited.page()).size(), 0U);
  std::size_t left = 0;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    left += each->kind == DKVisualKind::Path;
  // Twelve shadows, one for each of three words in four rows, less the three of the first row.
  EXPECT_EQ(left, 9U);
}

// Frames are 17 high and 20 apart, which leaves 3 between rows, and 3 also between the columns,
// which end at 160 and begin at 163.
TEST(TreeRow, CellsWithFramesOfTheirOwnStandAsFarApart) {
  std::string content = "0.5 w ";
  for (int y = 700; y > 640; y -= 20)
    content += framed(60, y, "Boat " + std::to_string(y)) + framed(163, y, "Oars " + std::to_string(y));
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {65, 688}, made), 0);
  EXPECT_EQ(made.cells.size(), 2U);
  EXPECT_EQ(placeOf(edited.page(), u"Boat 660"), "63 642");
  // Lower and upper line of four rows: the new frames reach from 660 to 677, and the old ones
  // there went to 640 and 657.
  EXPECT_EQ(rulesOf(edited.page()), (std::set<long>{717, 700, 697, 680, 677, 660, 657, 640}));
}

// Cells that reach over several rows leave no white from side to side.
TEST(TreeRow, NoCellComesInOneColumnAlone) {
  std::string content = "0.5 w " + framed(60, 680, "Boat", 37) + framed(60, 640, "Pier", 37) +
                        framed(163, 700, "Oars") + framed(163, 660, "Sails", 37) + framed(163, 640, "Lamps");
  for (const int x : {266, 369})
    for (int y = 700; y > 630; y -= 20) content += framed(x, y, "Rope " + std::to_string(x + y));
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  // A row below the one at 680 needs the white from 677 to 680, but Sails reaches from 660 to 697
  // across it. Boat and Pier close the other two gaps in the same way, so the call must refuse.
  EXPECT_NE(vnkPageAddRow(edited.page(), {374, 688}, made), 0);
  // The text, named after 369 + 660, is still at its old base of 665: a refused row moves nothing.
  EXPECT_EQ(placeOf(edited.page(), u"Rope 1029"), "372 662");
}

// Boat reaches from 680 to 717 beside two rows. A row added between these two must make it longer,
// as it has no end there, while Pier below just moves.
TEST(TreeRow, AFrameBesideSeveralRowsGetsLongerWithOneMore) {
  std::string content = "0.5 w " + framed(60, 680, "Boat", 37);
  for (const int y : {700, 680}) content += framed(163, y, "Oars") + framed(266, y, "Length");
  content += framed(60, 660, "Pier") + framed(163, 660, "Sails") + framed(266, 660, "Width");
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {170, 707}, made), 0);
  std::multiset<long> feet;  // of what is drawn for the first column
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page()))
    if (each.box.left < 162) feet.insert(std::lround(each.box.bottom));
  // Boat has its lower line and both sides at 660 now, its top still at 717. Pier has three at 640
  // and its top at 657. Eight lines as before: no third frame was drawn in this column.
  EXPECT_EQ(feet, (std::multiset<long>{640, 640, 640, 657, 660, 660, 660, 717}));
}

TEST(TreeRow, CellsThatAreBegunOneByOneStandInOneRow) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 680; y -= 9)
    for (const int x : {60, 200, 350, 450}) content += at(x, y, std::to_string(x + y));
  const EditedPage edited(letterPage(content + at(60, 630, "All of them are ready.") + "ET"));
  // The last row is at 682, so its texts are 60 + 682 = 742, then 882 and 1032. The fourth column
  // stays without a new text.
  const std::array<std::pair<istrview, istrview>, 3> cells{
      {{u"742", u"\n2001"}, {u"882", u"\n2002"}, {u"1032", u"\n2003"}}};
  for (const auto& [above, typed] : cells) {
    DKTLSelection caret = placeBehind(edited.page(), above);
    ASSERT_TRUE(caret.story);
    // One key at a time, as they are typed: the cell begins with Return, and each letter changes a
    // page that the ones before have already changed.
    for (const ichar key : typed)
      ASSERT_EQ(vnkChangeStory(*caret.story, [&](DKTLStory&) { return dkTLInsertText(caret, istrview(&key, 1)); }), 0);
  }
  std::set<long> bases;
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  for (const VNKNode* text : vnkNodeGetTexts(*tree.root))
    if (vnkTextGetLetters(*text).starts_with(u"200")) bases.insert(std::lround(text->base));
  // No old text begins with 200, so these are the three new ones. A second base would mean that a
  // Return had begun a row of its own.
  EXPECT_EQ(bases.size(), 1U);
}

// Values that have no room beside their name stand below it: such rows are no neighbours of the last one.
TEST(TreeRow, TheLastRowBelowOnesOfTwoLinesIsLikeTheOthers) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 660; y -= 16) content += at(60, y, "Name " + std::to_string(y)) + at(200, y, "1234");
  // The long name is at 652 with its value 10 below at 642. The last row follows 16 below the
  // value, and no line stands below it.
  content += at(60, 652, "A name that is so long that it") + at(170, 642, "1234567890") + at(60, 626, "Last") +
             at(210, 626, "34") + "ET ";
  for (const int y : {695, 679, 663, 637}) content += "58 " + std::to_string(y) + " 170 .5 re f ";
  const EditedPage edited(letterPage(content + "BT /F 9 Tf " + at(60, 560, "All of them are ready.") + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {62, 628}, made), 0);
  EXPECT_EQ(made.places.back().align, DKTLAlign::Right);
  // 626 less 16, the step of the plain rows, not the 26 from the long name to the last one.
  EXPECT_NEAR(made.base, 610, 0.1);
  // Lines stand 5 below the base they close, so the old last row gets one at 621, between itself
  // and the new row.
  EXPECT_EQ(rulesOf(edited.page()), (std::set<long>{695, 679, 663, 637, 621}));
}

// Names may stand a little above their figures, and the ground of a cell may be drawn in two parts.
TEST(TreeRow, GroundsOfOneLineStayAsHighAsTheyAre) {
  std::string content = "0.5 w ";
  for (int y = 700; y > 630; y -= 20)
    for (const int x : {60, 160, 260}) {
      const std::string left = std::to_string(x);
      // The upper part of a ground is 12 high and the lower 8, which together fill the frame of
      // 20. Frames of neighbouring rows touch.
      content += ".9 g " + left + " " + std::to_string(y + 3) + " 100 12 re f " + left + " " + std::to_string(y - 5) +
                 " 100 8 re f 0 g " + left + " " + std::to_string(y - 5) + " 100 20 re S BT /F 9 Tf " +
                 at(x + 4, x == 60 ? y + 1 : y, std::to_string(x + y)) + "ET ";
    }
  const EditedPage edited(letterPage(content));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {66, 682}, made), 0);
  std::map<long, int> heights;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) ++heights[std::lround(each.box.height())];
  // Four rows of three cells had twelve of each, and the new row adds three. Any other height
  // would mean that a part had been stretched to make room.
  EXPECT_EQ(heights, (std::map<long, int>{{8, 15}, {12, 15}, {20, 15}}));
}

// Code in the first column stands lower than the text beside it.
TEST(TreeRow, ItsCellsStandAsHighAsThoseAboveThem) {
  std::string content = "BT /F 9 Tf ";
  for (int y = 700; y > 640; y -= 20) content += at(60, y - 5, "Boat " + std::to_string(y)) + at(300, y, "noon");
  const EditedPage edited(letterPage(content + "ET"));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {302, 682}, made), 0);
  ASSERT_EQ(made.cells.size(), 2U);
  // Boat is written 5 below noon in each row, and the new cells keep that: 675 - 20 and 680 - 20.
  // One base for both would lift the first cell out of its column's step.
  EXPECT_NEAR(*made.GetCell(0).base, 655, 0.1);
  EXPECT_NEAR(*made.GetCell(1).base, 660, 0.1);
  EXPECT_EQ(placeOf(edited.page(), u"Boat 660"), "60 632");
}

TEST(TreeRow, ASentenceWithAButtonIsNone) {
  std::string content;
  for (int y = 700; y > 640; y -= 20)
    content += "0.9 g 99 " + std::to_string(y - 4) + " 42 15 re f 0 g BT /F 9 Tf " + at(60, y, "Press the") +
               at(106, y, "button") + at(144, y, "now " + std::to_string(y)) + "ET ";
  const EditedPage edited(letterPage(content));
  EXPECT_FALSE(vnkEndsTableRow(placeBehind(edited.page(), u"now 680")));
}
