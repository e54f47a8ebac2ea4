// A new row looks like the others, whatever stands above and below it.
#include "corvan2/flow/rows/rowlook.h"

#include <set>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/rules.h"
#include "dkd/font/dkfontlookup.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/drawnpage.h"

namespace {

// Four rows, 8 points high and 500 above the foot of the page, in two columns.
std::string rows(const std::string& names, const std::string& lines) {
  // What follows the cm is in coordinates of the table, so a y of 60 in `lines` stands at 560 on
  // the page. The upright lines at 10, 70 and 130 are the sides of the two columns.
  std::string content = "q 1 0 0 1 0 500 cm 0.5 w 10 52 m 10 84 l 70 52 m 70 84 l 130 52 m 130 84 l S " + lines;
  for (int i = 0; i < 4; ++i) {
    // The baselines are 78, 70, 62 and 54, so thin lines at 84, 76, 68, 60 and 52 lie above,
    // between and below the rows.
    const std::string y = std::to_string(78 - 8 * i), number = std::to_string(i);
    // A Td in `names` counts from the start of the name. The Tm behind it is absolute, so that
    // such a Td doesn't shift the amount at 72.
    content += "BT /F 5 Tf 1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj " + names + " 1 0 0 1 72 " + y + " Tm (" +
               number + ".50) Tj ET ";
  }
  return content + "BT /F 5 Tf 1 0 0 1 12 40 Tm (Thank you for your order.) Tj ET Q";
}

// Each height is the lower edge of a filled bar, 0.5 thick and as wide as both columns. It is
// meant for rows(), which lifts it by 500.
std::string thinLines(std::initializer_list<int> heights) {
  std::string lines;
  for (const int y : heights) lines += "10 " + std::to_string(y) + " 120 0.5 re f ";
  return lines;
}

// `word` picks the row: "2.50" is the amount of Row2, so the new row comes between Row2 and Row3.
// A failure is noted, but doesn't end the test that called this.
VNKNewRow addBelow(const EditedPage& edited, istrview word) {
  VNKNewRow made;
  EXPECT_EQ(vnkEndTableRow(placeBehind(edited.page(), word), made), 0);
  return made;
}

}  // namespace

TEST(RowLook, TheLineAboveASumStaysThere) {
  // The thick line at 60 stands for the one above a sum: it is below Row2, where the new row is
  // added, and above Row3.
  const EditedPage edited(letterPage(rows("", thinLines({84, 76, 68, 52}) + "10 60 120 2 re f ")));
  addBelow(edited, u"2.50");
  std::map<long, long> lines;  // by their height, how thick they are
  // Upright lines are left out, as they are higher than wide. The thickness is doubled to keep
  // half points in a whole number: 0.5 gives 1, and 2 gives 4.
  for (const Rect& rule : vnkPageFindRules(edited.page()))
    if (rule.width() > rule.height()) lines[std::lround(rule.bottom)] = std::lround(2 * rule.height());
  // A row is 8 high, so the thick line goes from 560 to 552 and the last thin one from 552 to 544.
  // The new row gets a thin one at 560, as the rows above it have.
  EXPECT_EQ(lines, (std::map<long, long>{{584, 1}, {576, 1}, {568, 1}, {560, 1}, {552, 4}, {544, 1}}));
}

TEST(RowLook, AGroundAroundMoreThanTheTableGrowsWithIt) {
  // The ground is painted before the cm of rows(), so its numbers are those of the page: it
  // reaches from 530 to 590, and from 5 to 155 across, past the table on both sides.
  const EditedPage edited(letterPage("0.9 g 5 530 150 60 re f 0 g " + rows("", thinLines({84, 76, 68, 60, 52}))));
  addBelow(edited, u"2.50");
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(edited.page());
  // The ground is painted first, so it is the front one. Its top stays, and its foot goes down by
  // one row, from 530 to 522.
  EXPECT_NEAR(drawn.front().box.top, 590, 0.1);
  EXPECT_NEAR(drawn.front().box.bottom, 522, 0.5);
}

TEST(RowLook, NewNamesHaveTheDotsAndTheOpacityOfTheOthers) {
  // The Td counts from the name at 12, so the dots begin at 40, still in the first column.
  const std::string dots = "28 0 Td (. . . . . . . . . .) Tj";
  const std::string fonts = std::string(kFonts) + "/ExtGState<</G<</ca 0.5>>>>";
  // The gs comes before everything else, so that names, dots, amounts and lines all have half
  // opacity.
  PdfBuilder pdf = PdfBuilder::Page("/G gs " + rows(dots, thinLines({84, 76, 68, 60, 52})), fonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const VNKNewRow made = addBelow(edited, u"2.50");
  DKTLSelection at;
  const std::optional<VNKEmptyCell> cell = vnkEnterCell(made.GetCell(0), at);
  ASSERT_TRUE(cell);
  EXPECT_EQ(cell->opacity, 0.5);
  EXPECT_EQ(cell->align, DKTLAlign::Left);
  // The cell gives the room for a text box, which starts with "N"; the rest is typed into its
  // story. Each step needs what the one before has put into `at`, so a failure must end the test
  // before `at.story` is used.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), cell->room, dkDocGetDefaultFont(edited.doc()), 5, u"N", at), 0);
  ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, u"ew"); }), 0);
  const istr text = vnkPageGetText(edited.page()).text;
  const std::size_t typed = text.find(u"New");
  ASSERT_NE(typed, istr::npos) << istrtoUTF8(text);
  // Twelve letters from the "N" on hold the name and the first of its dots.
  EXPECT_NE(text.substr(typed, 12).find(u". ."), istr::npos) << istrtoUTF8(text.substr(typed, 20));
}

// Some programs draw those of each row, and a short piece between two of them.
TEST(RowLook, TheSidesOfATableHaveNoGapBesideANewRow) {
  // Pieces of 12 and 2 points take turns: 586 to 598 and 598 to 600 for Row0, 572 to 584 and 584
  // to 586 for Row1. Together they make a side without a gap from 600 down to 516.
  std::string content = "0 g ";
  for (const char* x : {"50", "300"})
    for (int row = 0; row < 6; ++row)
      content += std::string(x) + " " + std::to_string(586 - 14 * row) + " 1 12 re f " + x + " " +
                 std::to_string(598 - 14 * row) + " 1 2 re f ";
  content += "BT /F 8 Tf ";
  for (int row = 0; row < 6; ++row) {
    const std::string y = " " + std::to_string(590 - 14 * row) + " Tm (", number = std::to_string(row);
    content += "1 0 0 1 54" + y + "Row" + number + ") Tj 1 0 0 1 200" + y + number + ".50) Tj 1 0 0 1 260" + y +
               number + "2.5) Tj ";
  }
  const EditedPage edited(letterPage(content + "ET 50 600 251 1 re f 50 515 251 1 re f"));
  // "22.5" is the last text of Row2, so Row3 and what is below it move down by 14.
  addBelow(edited, u"22.5");
  // Row3 must now be as high as Row4 was. A page with the same texts tells that height, and
  // substr(3) cuts off the x, "54 ", from both places.
  EXPECT_EQ(placeOf(edited.page(), u"Row3").substr(3),
            placeOf(EditedPage(letterPage(content + "ET")).page(), u"Row4").substr(3));
  const DrawnPage drawn(edited.doc(), 1);
  // The line at the foot moves from 515 to 501, so the sides have to reach down to 502. One is
  // looked at in the middle of its width, point by point, so that a gap of a single point is found
  // too.
  for (int y = 503; y < 600; ++y) EXPECT_EQ(drawn.At(50.5, y + 0.5), "000000") << y;
}

// Its letters are larger than the others of the page, as titles of lists are.
TEST(RowLook, AllColumnsOfARuledTableMakeRoom) {
  std::string content = "0.5 w ";
  for (int line = 0; line < 4; ++line) content += "50 " + std::to_string(600 - 20 * line) + " 400 0.5 re f ";
  for (const int x : {50, 300, 450}) content += std::to_string(x) + " 540 0.5 60 re f ";
  content += "BT /F 11 Tf ";
  for (int row = 0; row < 3; ++row)
    for (const auto& [x, text] : {std::pair(54, "Income "), std::pair(304, "EUR ")})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(586 - 20 * row) + " Tm (" + text +
                 std::to_string(row) + ") Tj ";
  // Twelve lines of 8 points outnumber the six texts of the table, which have 11. The usual size
  // of the page is thus not that of the rows.
  content += "/F 8 Tf ";
  for (int line = 0; line < 12; ++line)
    content += "1 0 0 1 50 " + std::to_string(500 - 14 * line) + " Tm (This is what we need of you) Tj ";
  const EditedPage edited(letterPage(content + "ET"));
  addBelow(edited, u"Income 0");
  // The rows are 20 high, so the baseline of the second one goes from 566 to 546, and its place is
  // given a little lower, as 542. The x is cut off because it differs, while the height must be
  // the same in both columns.
  for (const istrview text : {u"Income 1", u"EUR 1"}) {
    const std::string place = placeOf(edited.page(), text);
    EXPECT_EQ(place.substr(place.find(' ')), " 542") << istrtoUTF8(text);
  }
}

TEST(RowLook, ARuleAboveASumGetsNoThickerWhereverItStands) {
  // The baselines around the rule are 570 and 548, so it is tried closer to the one and closer to
  // the other. The rows above are 15 apart.
  for (int y = 556; y < 567; ++y) {  // between the rows
    std::string content = "62 " + std::to_string(y) + " 220 1.2 re f BT /F 9 Tf ";
    for (const auto& [base, name, amount] : {std::tuple(600, "Subtotal", "45.25"), std::tuple(585, "VAT", "9.05"),
                                             std::tuple(570, "Delivery", "3.95"), std::tuple(548, "Total", "58.25")})
      content += "1 0 0 1 60 " + std::to_string(base) + " Tm (" + name + ") Tj 1 0 0 1 270 " + std::to_string(base) +
                 " Tm (" + amount + ") Tj ";
    const EditedPage edited(letterPage(content + "ET"));
    addBelow(edited, u"3.95");
    // A rule stretched by a row, as a ground would be, would be some 16 points high. One of 1.2,
    // moved or repeated, stays below 2.
    for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      EXPECT_LT(each->kind == DKVisualKind::Path ? each->bbox.height() : 0, 2) << y;
  }
}

// Word processors may paint the ground of a text by itself, and that of the rest of its cell below it.
TEST(RowLook, ARowEndsWithTheLastPieceOfItsGround) {
  // The ground of the first cell is split at 69 and that of the other two at 67, but all of them
  // end at 60.
  const EditedPage edited(PdfBuilder::Page(
      ".8 g 10 69 60 11 re f 10 60 60 9 re f 70 67 60 13 re f 70 60 60 7 re f 130 67 60 13 re f 130 60 60 7 re f",
      kFonts));
  const Rect table{100, 10, 66, 190};
  // The foot of 66 that is passed in cuts through the lower pieces. The answer has to be where
  // these end, not 67 or 69, where the upper ones do.
  EXPECT_NEAR(vnkTableFindFoot(edited.page(), table, 80, 66), 60, 0.1);
}

// The last row has fewer texts, so that it doesn't count as one of them.
TEST(RowLook, AFewRowsAreEnoughToShowTheirLines) {
  std::string content = "0.95 0.9 0.85 rg 50 700 400 20 re f 0.8 g ";
  for (const int y : {680, 660, 640}) content += "50 " + std::to_string(y) + " 400 0.5 re f ";
  content += "0 g BT /F 9 Tf ";
  int y = 706;
  for (const auto& [name, units, cost] :
       std::initializer_list<std::tuple<const char*, const char*, const char*>>{{"Meter", "Units", "Cost"},
                                                                                {"Day", "485", "120.57"},
                                                                                {"Night", "166", "20.43"},
                                                                                {"Standing", "", "47.26"}}) {
    // "Standing" has no units, and nothing is drawn for them, so this row has two texts where the
    // others have three.
    for (const auto& [x, text] : {std::pair(55, name), std::pair(250, units), std::pair(400, cost)})
      if (*text) content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    y -= 20;
  }
  const EditedPage edited(letterPage(content + "ET"));
  addBelow(edited, u"20.43");
  std::set<long> lines;
  for (const Rect& rule : vnkPageFindRules(edited.page())) lines.insert(std::lround(rule.bottom));
  // The new row takes the place of "Standing", whose line goes from 640 to 620. The ground of the
  // head is 20 high and no rule, so 700 isn't among them.
  EXPECT_EQ(lines, (std::set<long>{680, 660, 640, 620}));
}

// "*Row" has a star of a font that has no letters.
TEST(RowLook, NewWordsLookLikeThoseBehindASign) {
  // The star begins at 200 and is 4.5 wide at this size, so the name starts right where it ends.
  std::string content = "BT ";
  for (int i = 0; i < 4; ++i)
    content += "/F 9 Tf 1 0 0 1 60 " + std::to_string(700 - 11 * i) + " Tm (Name " + std::to_string(i) +
               ") Tj /S 9 Tf 140 0 Td (*) Tj /C 9 Tf 4.5 0 Td (name" + std::to_string(i) + ") Tj ";
  const EditedPage edited(letterPage(content + "ET",
                                     "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"
                                     "/S<</Type/Font/Subtype/Type1/BaseFont/Symbol>>"
                                     "/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const VNKNewRow made = addBelow(edited, u"name2");
  const std::optional<VNKEmptyCell> cell = made.GetCell(1).made;
  ASSERT_TRUE(cell && cell->letters.font);
  // Courier is the only one of the three fonts with a fixed pitch, so this tells the font of the
  // name from that of the star and that of the first column.
  EXPECT_TRUE(dkFontIsFixedPitch(*cell->letters.font));
}

// Most letters of a name may be those that stand lower.
TEST(RowLook, NewWordsStandOnTheBaselineOfTheirRow) {
  // The first cell has one letter of 8 points on the baseline, and then five of 6 points that
  // stand 1.9 lower.
  std::string content = "BT ";
  for (int i = 0; i < 4; ++i) {
    const std::string y = " " + std::to_string(700 - 15 * i) + " Tm (", number = std::to_string(i);
    content += "/F 8 Tf 1 0 0 1 60" + y + "T) Tj /F 6 Tf 5 -1.9 Td (most" + number + ") Tj /F 8 Tf 1 0 0 1 110" + y +
               "Limit " + number + ") Tj 1 0 0 1 300" + y + "15" + number + ") Tj ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  const VNKNewRow made = addBelow(edited, u"152");
  const std::optional<VNKEmptyCell> cell = made.GetCell(0).made;
  ASSERT_TRUE(cell);
  // Going by the number of letters would give a size of 6 and a rise of -1.9, and new words would
  // hang below "Limit" in the same row.
  EXPECT_EQ(cell->letters.rise, 0);
  EXPECT_NEAR(*cell->letters.size, 8, 0.01);
}
