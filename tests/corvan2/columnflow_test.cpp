// What is typed finds room as whoever made the page would have given it.
#include "corvan2/flow/columnflow.h"

#include "corvan2/doc/vnkreplace.h"
#include "corvan2/flow/beginedit.h"
#include "corvan2/flow/flownotes.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/vnkpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/corvan2/columnpages.h"
#include "tests/visual/editedpage.h"

namespace {

// At the foot of the page: "Row1" and "1.50", and so on.
std::string ruledTable(int rows) {
  constexpr int kFoot = 14, kRow = 8;
  // The table is built upwards from a fixed foot: two rows give a top of 14 + 2 * 8 = 30, seven
  // rows one of 70.
  const int top = kFoot + rows * kRow;
  std::string content = "0.5 w BT /F 5 Tf 8 TL 1 0 0 1 12 " + std::to_string(top - 6) + " Tm ";
  // Td counts from the start of the line, so the step of 90 to the second cell is taken back
  // before T* goes down by the 8 of TL. Otherwise each row would stand 90 farther right than the
  // one above it.
  for (int row = 1; row <= rows; ++row)
    content += "(Row" + std::to_string(row) + ") Tj 90 0 Td (" + std::to_string(row) + ".50) Tj -90 0 Td T* ";
  content += "ET ";
  // One edge more than there are rows: for two rows they stand at 30, 22 and 14.
  for (int edge = top; edge >= kFoot; edge -= kRow)
    content += "10 " + std::to_string(edge) + " m 130 " + std::to_string(edge) + " l S ";
  for (const char* side : {"10", "100", "130"})
    content += std::string(side) + " 14 m " + side + " " + std::to_string(top) + " l S ";
  return content;
}

}  // namespace

TEST(ColumnFlow, WholeLinesGoOnToTheNextColumnAndPageAndComeBack) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  // Both pages are drawn before anything is typed, to be compared once all of it is deleted again.
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  // 112 was the last line on the left and 125 the last one on the right, so each of them is the
  // first to lose its place.
  EXPECT_EQ(placeOf(edited.page(), u"112").substr(0, 4), "105 ") << placeOf(edited.page(), u"112");
  EXPECT_EQ(placeOf(edited.page(), u"125"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"125").substr(0, 3), "10 ") << placeOf(edited.page(1), u"125");
  typed.Delete(2 * kSentence.size());
  // No difference at all is allowed: lines must come back to the very places they had, on both
  // pages.
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2, 0)), 0);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// Word processors level the columns of a section.
TEST(ColumnFlow, ColumnsThatEndAtOneHeightDoSoAgain) {
  // Six lines stand in each column, and white is left below both. So the text could also grow in
  // the right column alone, which would leave the columns uneven.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 6) + column(105, 90, 6, 6) + "ET", kFonts));
  // 105 ends the left column and 106 begins the right one. They tell whether the break between the
  // columns has moved.
  const std::string head = placeOf(edited.page(), u"106"), foot = placeOf(edited.page(), u"105");
  Typed typed(edited, u"107 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"107").substr(0, 3), "10 ") << "of two more lines one is in each column";
  // The left column takes lines in below 105, so what stands above them has no reason to move.
  EXPECT_EQ(placeOf(edited.page(), u"105"), foot);
  typed.Delete(2 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(), u"106"), head);
}

// Text that is taken out leaves no hole, and what has come back to a column stays there when people go on after
// saving.
TEST(ColumnFlow, WhatFollowsComesBackFromTheNextColumnAndPage) {
  EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
                          "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  const std::string foot = placeOf(edited.page(), u"112"), head = placeOf(edited.page(1), u"126");
  // Five lines.
  constexpr istrview kText =
      u" goes on with words to its end 104 goes on with words to its ene 105 ends itf.\n"
      u"106 goes on with words to its eng 107 goes on with words to its enh 108";
  Typed(edited, kText).Delete(kText.size());
  // With five lines less, 117 stands where 112 did, as 112 + 5 = 117.
  EXPECT_EQ(placeOf(edited.page(), u"117"), foot);
  EXPECT_NE(placeOf(edited.page(), u"129"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"130"), head);  // one line of three never stands alone
  edited.SaveAndReopen(false);
  // Typing and deleting four letters changes nothing in the end, but it makes the text flow once
  // more from what the file holds. 117 must not go back to the next column then.
  Typed typed(edited, u"102 ends");
  typed.Type(u" all");
  typed.Delete(4);
  EXPECT_EQ(placeOf(edited.page(), u"117"), foot);
}

// Though it is the last one of its text, which keeps a place for the caret.
TEST(ColumnFlow, AParagraphThatIsTakenOutLeavesNoEmptyLine) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 78, 0, 6) + "ET " + ruledTable(2), ""));
  // Two rows put the top of the table at 30 and the baseline of Row1 at 24. placeOf gives 22, so
  // its height is lower than the baseline.
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 22");
  constexpr istrview kPara = u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.";
  Typed typed(edited, kPara);
  typed.Delete(kPara.size());
  // Three lines of 6 are 18, and 22 + 18 = 40. A line kept for the caret would leave the table at
  // 34.
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 40") << "three lines higher";
  typed.Type(u"103");
  // The first letters need a line again, so the table goes down by 6, from 40 to 34.
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), "12 34");
}

// A long table above which somebody types goes on on the next page, below the heading that it has there.
TEST(ColumnFlow, RowsGoOnWhenTextAboveTheirTableGrows) {
  // The heading takes the first row, 6 below the top, and the others follow 8 apart. A top of 70
  // and six rows give Row20 at 56, Row25 at 16 and a foot of 70 - 8 * 7 = 14.
  const auto table = [](int top, int first, int count) {
    std::string content = "0.5 w BT /F 5 Tf 8 TL 1 0 0 1 12 " + std::to_string(top - 6) + " Tm (Item) Tj 1 0 0 1 102 " +
                          std::to_string(top - 6) + " Tm (Price) Tj ";
    for (int i = 0; i < count; ++i) {
      const std::string y = std::to_string(top - 14 - 8 * i), number = std::to_string(first + i);
      content += "1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj 1 0 0 1 102 " + y + " Tm (" + number + ".50) Tj ";
    }
    content += "ET ";
    const int foot = top - 8 * (count + 1);
    for (int edge = foot; edge <= top; edge += 8)
      content += "10 " + std::to_string(edge) + " m 130 " + std::to_string(edge) + " l S ";
    for (const char* side : {"10", "100", "130"})
      content += std::string(side) + " " + std::to_string(foot) + " m " + side + " " + std::to_string(top) + " l S ";
    return content;
  };
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + table(70, 20, 6),
                                table(95, 26, 4) + "BT /F 5 Tf " + column(10, 45, 3, 3) + "ET"));
  // The heading of the second page is noted, because rows that arrive have to go between it and
  // Row26 and may not push it down.
  const std::string heading = placeOf(edited.page(1), u"Price"), first = placeOf(edited.page(1), u"Row26");
  Typed typed(edited, u"101 goes");
  // Three more lines above the table need about 18, which is more than two rows of 8 have.
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_NE(placeOf(edited.page(), u"Row22"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row25"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), heading);
  EXPECT_NE(placeOf(edited.page(1), u"Row25"), "");
  typed.Delete(3 * kSentence.size());
  // Both parts of the table have to be as before: Row26 goes up again below the heading, and Row25
  // is back on the first page.
  EXPECT_EQ(placeOf(edited.page(1), u"Row26"), first);
  EXPECT_NE(placeOf(edited.page(), u"Row25"), "");
}

// Heading and rows may be parted by a line or a bar, and have none beside them.
TEST(ColumnFlow, RowsStandBelowTheLineUnderTheHeadingOfTheirTable) {
  // Lines run above the heading, 9 below it and at the foot, and none stands between rows or at
  // their sides. For a top of 95 and nine rows the foot is at 95 - 12 - 63 = 20 and Row28 at 23.
  const auto table = [](int top, int first, int count) {
    std::string content = "0.5 w 10 " + std::to_string(top) + " m 130 " + std::to_string(top) + " l S 10 " +
                          std::to_string(top - 9) + " m 130 " + std::to_string(top - 9) + " l S BT /F 5 Tf ";
    const auto row = [&content](int y, const std::string& left, const std::string& right) {
      content += "1 0 0 1 12 " + std::to_string(y) + " Tm (" + left + ") Tj 1 0 0 1 102 " + std::to_string(y) +
                 " Tm (" + right + ") Tj ";
    };
    row(top - 6, "Item", "Price");
    for (int i = 0; i < count; ++i)
      row(top - 16 - 7 * i, "Row" + std::to_string(first + i), std::to_string(first + i) + ".50");
    const std::string foot = std::to_string(top - 12 - 7 * count);
    return content + "ET 10 " + foot + " m 130 " + foot + " l S ";
  };
  const EditedPage edited(pages(table(95, 20, 9), table(95, 29, 5)));
  const std::string heading = placeOf(edited.page(1), u"Price");
  // This time the table grows from within: the sentences go into the cell of Row21 itself.
  Typed typed(edited, u"Row21");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Row28"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), heading);
  // Row28 has to be on the next page while "Price" keeps its place there, so it went in below the
  // heading and not above it.
  EXPECT_NE(placeOf(edited.page(1), u"Row28"), "");
}

// A chapter that begins on a new page, though there was room, stays there.
// A picture that had no room below the text comes back with its caption and the text that stays with it, but only when
// there is room for all of them.
TEST(ColumnFlow, APictureComesBackWithItsCaptionWhereItHadNoRoom) {
  const std::string picture =
      "0.5 g 120 72 50 20 re f 0 g BT /F 4 Tf 1 0 0 1 118 65 Tm (Figure 1: What is seen) Tj ET ";
  EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 9) + column(105, 55, 9, 7) + "ET " + picture,
                          "BT /F 5 Tf " + column(10, 90, 16, 13) + column(105, 90, 29, 13) + "ET"));
  const std::string caption = placeOf(edited.page(), u"Figure 1");
  constexpr istrview kLine = u" goes on with words to its end 104";
  Typed typed(edited, kLine);
  typed.Delete(kLine.size());
  // One line less still doesn't make room for all that stays together, so nothing of it may move,
  // not even the picture alone.
  EXPECT_EQ(placeOf(edited.page(), u"Figure 1"), caption);
  constexpr istrview kMore = u"100 goes on with words to its ena 101 goes on with words to its enb 102 ends itc.";
  Typed(edited, kMore).Delete(kMore.size());
  // The caption stood 13 to the right of its column, at 118 with the column at 105. In the left
  // column that gives 10 + 13 = 23.
  EXPECT_EQ(placeOf(edited.page(), u"Figure 1").substr(0, 3), "23 ");
  // What stood below the picture stays in the right column and doesn't follow it to the left.
  EXPECT_EQ(placeOf(edited.page(), u"109").substr(0, 4), "105 ");
}

// Nine lines end at 42, so lines of the next page would have had room here all along. That the
// page ends there is no want of room, and two lines less must not pull 109 over.
TEST(ColumnFlow, WhatHadRoomBeforeStaysOnItsPage) {
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "ET", "BT /F 5 Tf " + column(10, 90, 9, 13) + "ET"));
  const std::string head = placeOf(edited.page(1), u"109");
  constexpr istrview kText = u"103 goes on with words to its end 104 goes on with words to its ene ";
  Typed(edited, kText).Delete(kText.size());
  EXPECT_EQ(placeOf(edited.page(1), u"109"), head);
}

TEST(ColumnFlow, AColourBehindAWordGoesOnWithItAndComesBack) {
  const EditedPage edited(
      pages("1 0.8 0 rg 105 16.5 8 5 re f 0 g BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
            "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  const auto boxesOn = [&](int page) {
    std::vector<Rect> boxes;
    const DKGroup* root = dkPageGetContent(edited.page(page))->root;
    // Excluded paths are passed over, so that only boxes which still belong to what the page shows
    // are counted.
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path && !each->excluded) boxes.push_back(each->bbox);
    return boxes;
  };
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  typed.Type(kSentence);
  EXPECT_TRUE(boxesOn(0).empty());
  // An assertion, because the next line reads the first box.
  ASSERT_EQ(boxesOn(1).size(), 1U);
  EXPECT_NEAR(boxesOn(1)[0].left, 10, 0.1) << "125 stands there now";
  typed.Delete(2 * kSentence.size());
  // The box may not be left behind on the second page when its word has gone back, nor be there
  // twice.
  EXPECT_TRUE(boxesOn(1).empty());
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2, 0)), 0);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

TEST(ColumnFlow, NobodyDrawsPagesThatAreGoneWithTheirText) {
  // One page with two full columns: two more lines have nowhere to go but to a page that is added
  // for them.
  const EditedPage edited(PdfBuilder::Page(
      "1 0.8 0 rg 105 16.5 8 5 re f 0 g BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET", kFonts));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  typed.Type(kSentence);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  const std::vector<DKPage*> drawn = typed.Leave();
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
  EXPECT_FALSE(drawn.empty());
  // The list is compared by address with the one page that is left. A pointer to the page that has
  // gone would lead whoever draws these pages to something that no longer exists.
  for (const DKPage* each : drawn) EXPECT_EQ(each, edited.page());
}

// One of its words stands where the second column begins.
TEST(ColumnFlow, ALineBelowAllColumnsStaysAtTheFootOfTheirPage) {
  // "Xn" and a blank take the line from 10.48 to 16.48, and each further " on" is 5.56 wide at 4
  // points. The seventeenth "on" so begins at about 105.4, next to the left edge of the second
  // column, which might make it look like a part of that column.
  std::string foot = "BT /F 4 Tf 10.48 5 Td (Xn";
  for (int i = 0; i < 30; ++i) foot += " on";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 88 Td (News) Tj /F 5 Tf " + column(10, 70, 0, 9) +
                                        column(105, 70, 9, 7) + "ET " + foot + ") Tj ET",
                                    kFonts);
  const EditedPage edited(pdf);
  // The line has to be known as one that runs along the page before typing begins, or the checks
  // below would hold for another reason.
  EXPECT_TRUE(std::ranges::any_of(vnkPageRead(edited.page())->galleys, &VNKGalley::running));
  const std::string place = placeOf(edited.page(), u"Xn on on"), title = placeOf(edited.page(), u"News");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Xn on on"), place);
  EXPECT_EQ(placeOf(edited.page(), u"News"), title);
  // The text itself does flow, and 108 goes over to the right column, while title and foot keep
  // still.
  EXPECT_EQ(placeOf(edited.page(), u"108").substr(0, 4), "105 ");

  // The same content on a page that reaches down to -100: the line at 5 is now 105 above the lower
  // edge of a page 200 high, so it is no foot any more.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -100 200 100]>>");
  const EditedPage higher(pdf);
  EXPECT_TRUE(std::ranges::none_of(vnkPageRead(higher.page())->galleys, &VNKGalley::running)) << "in the middle of it";
}

// Digits are 0.556 ems wide, blanks half of that.
TEST(ColumnFlow, TextIsSetAsThePageIsThatItGoesTo) {
  std::string right;
  for (int i = 0; i < 12; ++i) {
    // 5 * i is taken first and then % 7, so lines begin with one to seven zeros and differ in
    // width without any order.
    std::string line(static_cast<std::size_t>(1 + 5 * i % 7), '0');
    for (int word = 0; word < 5; ++word) line += " 1111";
    // At 5 points a digit is 2.78 wide and a blank 1.39. The first line has 21 digits and 5
    // blanks, 65.33 in all, and begins at 124.67, so each line ends at 190 and the left edge is
    // ragged.
    const double width = 2.78 * (20 + 1 + 5 * i % 7) + 5 * 1.39;
    right += "1 0 0 1 " + std::to_string(190 - width) + " " + std::to_string(90 - 6 * i) + " Tm (" + line + ") Tj ";
  }
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", "BT /F 5 Tf " + right + "ET"));
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  const DKPageText text = vnkPageGetText(edited.page(1));
  const std::size_t at = text.text.find(u"111 ends it");
  ASSERT_NE(at, istr::npos);
  // boxes goes along with text, letter by letter, so the index of the full stop finds its box. It
  // has to end at 190 as the lines of its new page do, though on its old page the text was set
  // from the left.
  EXPECT_NEAR(text.boxes[text.text.find(u'.', at)].right, 190, 0.5);
}

TEST(ColumnFlow, WhatIsReplacedAndGoesOnToTheNextPageIsNotReplacedAgain) {
  // The 33 lines make 11 paragraphs of three, and the last line of each has no "words". That
  // leaves the 22 places which are expected below.
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 26, 7) + "ET"));
  VNKReplaceWhat what;
  what.search.text = u"words";
  what.text = u"many more words";
  DKReplaceCount count;
  ASSERT_EQ(vnkDocReplaceText(edited.page()->doc, what, nullptr, count), 0);
  EXPECT_EQ(count.replaced, 22);
  // A second pass over text that had gone on to the next page would find "words" in what was just
  // put there and make "many more many more words" of it. "more many" occurs in no other way.
  for (int page = 0; page < 2; ++page)
    EXPECT_EQ(vnkPageGetText(dkDocGetPage(edited.page()->doc, page)).text.find(u"more many"), istr::npos) << page;
}

TEST(ColumnFlow, LinesKeepTheirIndentOnAPageThatIsOneLongList) {
  // Most of the second page stands at 25 and only its last paragraph at 10. A line that comes from
  // a text at 10 may not take 25 for the edge of the column.
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET",
                                "BT /F 5 Tf " + column(25, 90, 13, 7) + column(10, 48, 20, 3) + "ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "10 ") << placeOf(edited.page(1), u"112");
}

TEST(ColumnFlow, ABoldLineStaysWithTheTextBelowIt) {
  PdfBuilder pdf =
      pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "/B 5 Tf (A title) Tj /F 5 Tf " + column(10, 30, 9, 3) + "ET",
            "BT /F 5 Tf " + column(10, 90, 12, 7) + "ET");
  // /B has to be in the resources of the page, and kFonts names only /F, so the page object is
  // replaced by one with both fonts.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont"
              "/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>>>");
  const EditedPage edited(pdf);
  Typed typed(edited, u"103 goes");
  // The title is no larger than the text, so only its weight sets it apart. One more line pushes
  // the paragraph from 109 on to the next page, and the title may not stay behind at the foot.
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"A title"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"A title").substr(0, 3), "10 ");
  EXPECT_EQ(placeOf(edited.page(), u"109"), "");
}

TEST(ColumnFlow, WhatStandsBelowMovesWholeAndItsLinksGoAlong) {
  // The red rectangle is 99 wide, but its clip ends at 50, so it is seen from 20 to 50. A small
  // black one lies on it, and the link covers a part of it.
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 4) +
                           "ET q 20 50 30 10 re W n 1 0 0 rg 20 50 99 10 re f 0 g 22 50 1 1 re f Q BT /F 5 Tf " +
                           column(10, 40, 4, 3) + "ET",
                       kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Link/Rect[25 52 40 58]/Border[0 0 0]>>]>>");
  const EditedPage edited(pdf);
  ASSERT_EQ(edited.Colour(30, 51), "FF0000");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  // One more line moves all of it down by 6, from 50 to 60 down to 44 to 54. So 58 is no longer
  // red and 45 is.
  EXPECT_NE(edited.Colour(30, 58), "FF0000");
  EXPECT_EQ(edited.Colour(30, 45), "FF0000");
  // At 60 the rectangle is there but hidden. Had the clip stayed where it was, or been lost, other
  // parts would be seen.
  EXPECT_NE(edited.Colour(60, 45), "FF0000") << "cut by its clip as before";
  Rect link;
  ASSERT_TRUE(dkAnnotGetRect(dkPageGetAnnot(edited.page(), 0), link));
  // Links are annotations and no part of the content, so they have to be moved on their own: the
  // top goes from 58 to 52.
  EXPECT_NEAR(link.top, 52, 0.1);
  typed.Delete(kSentence.size());
  EXPECT_EQ(edited.Colour(30, 58), "FF0000");
}

TEST(ColumnFlow, WhatGoesToTheNextPageIsCutAndCoveredAsBefore) {
  // The clip ends at 165 and the rectangle at 195. A darker strip and the letters are drawn after
  // it, so clip and order both have to survive the way to the next page.
  const std::string drawing = " q 115 16 50 14 re W n 1 0 0 rg 115 16 80 14 re f 0.9 0 0 rg 117 28 4 1 re f Q 0 g ";
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 9) + "ET" + drawing +
                                    "BT /F 6 Tf 119 20 Td (HHHH HHHH) Tj ET",
                                "BT /F 5 Tf " + column(10, 90, 23, 13) + column(105, 90, 36, 5) + "ET"));
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  const DrawnPage next(edited.doc(), 2, 1);
  std::size_t red = 0, outside = 0, letters = 0;
  for (int y = 2; y < 98; ++y) {
    // From the right column at 105 to the left one at 10 everything goes 95 to the left. The clip
    // then reaches from 20 to 70: 68 lies within it and 73 outside, where the whole rectangle
    // would still be red.
    const bool ground = next.At(68, y) == "FF0000";
    red += ground;
    outside += next.At(73, y) == "FF0000";
    // Colours are hex digits, so what is less than "A" has a red part below A0. That counts the
    // dark letters and neither of the two reds, and only in rows where the ground was found.
    for (int x = 22; ground && x < 60; ++x) letters += next.At(x, y) < "A";
  }
  EXPECT_GT(red, 10);
  EXPECT_EQ(outside, 0);
  EXPECT_GT(letters, 12);
}

TEST(ColumnFlow, ALineBetweenColumnsStays) {
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET 99 17 0.5 77 re f",
            "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  // Looks only at what lies directly on the page, and takes the first path there. Without one the
  // empty rectangle comes back.
  const auto lineOn = [&edited] {
    const DKGroup* root = dkPageGetContent(edited.page())->root;
    const DKVisual* each = root->first;
    while (each && each->kind != DKVisualKind::Path) each = each->next;
    return each ? each->bbox : Rect{};
  };
  const Rect before = lineOn();
  Typed(edited, u"103 goes").Type(kSentence);
  // The line is as high as the columns, from 17 to 94. It may neither go down with the text beside
  // it nor be stretched.
  EXPECT_NEAR(lineOn().top, before.top, 0.01);
  EXPECT_NEAR(lineOn().bottom, before.bottom, 0.01);
}

TEST(ColumnFlow, ATableGoesDownBelowTextThatHasAPictureBesideIt) {
  // The cells have their baseline at 44, between lines at 40 and 50. The text ends at 66 and the
  // picture beside it at 65, so both stand above the table.
  std::string table = "0.5 w BT /F 5 Tf 1 0 0 1 12 44 Tm (One) Tj 1 0 0 1 102 44 Tm (Two) Tj ET ";
  for (const char* line :
       {"10 40 m 190 40 l", "10 50 m 190 50 l", "10 40 m 10 50 l", "100 40 m 100 50 l", "190 40 m 190 50 l"})
    table += std::string(line) + " S ";
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 5) + "ET 0.5 g 120 65 60 25 re f 0 g " + table,
                                "BT /F 5 Tf " + column(10, 90, 5, 3) + "ET"));
  Typed typed(edited, u"104 goes on with words to its ene");
  typed.Type(u"\nAnother line");
  EXPECT_TRUE(typed.HasRoom());
  const std::string one = placeOf(edited.page(), u"One"), two = placeOf(edited.page(), u"Two");
  // substr begins at the blank before the height, which stoi skips. Below 41 means that the row
  // has really gone down, and the next check that both of its cells did so together.
  EXPECT_LT(std::stoi(one.substr(one.find(' '))), 41);
  EXPECT_EQ(one.substr(one.find(' ')), two.substr(two.find(' ')));
}

// There is white enough below it.
TEST(ColumnFlow, AnAddressMovesNothingBesideIt) {
  // The numbers stand 7 apart, from 92 down to 43, and the address 6 apart, from 90 to 78. Their
  // lines are at other heights, so they are no rows of one table.
  std::string details = "1 0 0 1 120 92 Tm 7 TL ";
  for (int i = 0; i < 8; ++i) details += "(Number " + std::to_string(400 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf 6 TL 1 0 0 1 10 90 Tm (Some Company) Tj T* (Long Street 5) Tj T* (Any Town) "
            "Tj " +
                details + "1 0 0 1 10 30 Tm (What we have sent) Tj ET",
            ""));
  const std::string number = placeOf(edited.page(), u"403"), sent = placeOf(edited.page(), u"What"),
                    town = placeOf(edited.page(), u"Any Town");
  // "Any Town" goes down from 78 to 72, and the next thing below it stands at 30. There is no need
  // to move that, and the numbers beside the address never depended on it.
  Typed(edited, u"Street 5").Type(u"\nSecond floor");
  EXPECT_NE(placeOf(edited.page(), u"Any Town"), town);
  EXPECT_EQ(placeOf(edited.page(), u"403"), number);
  EXPECT_EQ(placeOf(edited.page(), u"What"), sent);
}

TEST(ColumnFlow, AGroundGrowsWithTheTextOnIt) {
  // The ground reaches from 62 to 96 and its text down to 66. One more line of 6 brings the foot
  // to about 56, so that 59, white before, gets its colour.
  const EditedPage edited(PdfBuilder::Page(
      "0.5 1 1 rg 5 62 190 34 re f 0 g BT /F 5 Tf " + column(10, 90, 0, 5) + column(10, 50, 6, 3) + "ET", kFonts));
  ASSERT_EQ(edited.Colour(150, 59), "FFFFFF");
  const std::string ground = edited.Colour(150, 70), below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(150, 59), ground);
  // The ground has to grow at its foot: at 95 it still has its colour, so it was not simply moved
  // down.
  EXPECT_EQ(edited.Colour(150, 95), ground);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  typed.Delete(kSentence.size());
  EXPECT_EQ(edited.Colour(150, 59), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
}

// As those of posters and labels have.
TEST(ColumnFlow, ABoxGivesTheWhiteAtItsFootBeforeItGrows) {
  // The last line on the box stands at 82 and its foot is at 55, so there is white for some lines
  // more before anything has to give way.
  const EditedPage edited(PdfBuilder::Page(
      "0.5 1 1 rg 5 55 190 41 re f 0 g BT /F 5 Tf " + column(10, 88, 0, 2) + column(10, 47, 6, 3) + "ET", kFonts));
  const std::string ground = edited.Colour(150, 56), below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(150, 53), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
  // One sentence has been typed already, so counting begins at 1. The loop ends as soon as the box
  // has reached 53, at the latest with the eighth sentence, and count then says how much to
  // delete.
  std::size_t count = 1;
  for (; count < 8 && edited.Colour(150, 53) != ground; ++count) typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(150, 53), ground);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  typed.Delete(count * kSentence.size());
  EXPECT_EQ(edited.Colour(150, 53), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
}

TEST(ColumnFlow, AFrameOfFourLinesStaysClosedWhenItsTextGrows) {
  // Each of them has a clip that cuts its ends askew.
  constexpr char kSides[] =
      "q 5 97 m 6 96 l 194 96 l 195 97 l W n 5 96.5 m 195 96.5 l S Q "
      "q 5 72 m 6 73 l 194 73 l 195 72 l W n 5 72.5 m 195 72.5 l S Q "
      "q 5 72 m 6 73 l 6 96 l 5 97 l W n 5.5 72 m 5.5 97 l S Q "
      "q 195 72 m 194 73 l 194 96 l 195 97 l W n 194.5 72 m 194.5 97 l S Q ";
  // Lines and clips both have to grow at the sides. If only the lines did, the old clips would
  // still cut them off at 72 and leave the corners open.
  const EditedPage edited(
      PdfBuilder::Page(kSides + ("BT /F 5 Tf " + column(10, 90, 0, 3) + column(10, 60, 6, 3) + "ET"), kFonts));
  const DrawnPage before(edited.doc(), 2);
  const std::string side = edited.Colour(194, 80), below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"100 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  // Before typing, the frame ended at 72. At 69 both sides must now have the colour that the right
  // one has at 80.
  EXPECT_EQ(edited.Colour(194, 69), side);
  EXPECT_EQ(edited.Colour(5, 69), side);
  typed.Delete(3 * kSentence.size());
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 64);  // a shade at the corners
}

TEST(ColumnFlow, ALineForTheAnswerStaysBeforeItsStatement) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(40, 90, 0, 6) + column(40, 40, 6, 3) + "ET 10 77 25 0.6 re f", kFonts));
  const std::string line = edited.Colour(20, 77), below = placeOf(edited.page(), u"107");
  ASSERT_NE(line, "FFFFFF");
  Typed typed(edited, u"102 ends");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(20, 77), line);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
}

TEST(ColumnFlow, ABarOverOneWordStaysAsHighAsItsLine) {
  // The word below it is gone.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 2) +
                                               "1 0 0 1 30 78 Tm (102 ends here at last.) Tj " + column(10, 62, 3, 6) +
                                               "ET 1 0 0 rg 10 76 18 7 re f",
                                           kFonts));
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  const DKVisual* bar = root->first;
  while (bar && bar->kind != DKVisualKind::Path) bar = dkVisGetNextInTree(bar, root);
  ASSERT_NE(bar, nullptr);
  const double height = bar->bbox.height();
  // The bar reaches from 76 to 83 before a line that gets longer. The same object is measured
  // again: it is a mark of one line and no ground, so it may not grow with the paragraph.
  Typed(edited, u"102 ends").Type(kSentence);
  EXPECT_NEAR(bar->bbox.height(), height, 0.01);
}

TEST(ColumnFlow, StripsBelowEachLineCoverNoTextThatMoves) {
  // Each line may have its own clip, and its own mark.
  const std::pair<const char*, const char*> around[] = {
      {"", ""}, {"q 0 0 200 100 re W n ", "Q "}, {"/Span BMC q 0 0 200 100 re W n ", "Q EMC "}};
  for (const auto& [begin, end] : around) {
    SCOPED_TRACE(begin);
    std::string content = "0.5 1 1 RG 3 w ";
    for (int i = 0; i < 5; ++i) {
      const std::string foot = std::to_string(88 - 6 * i), head = std::to_string(94 - 6 * i);
      // Each strip is drawn after the text of the line above it. A line that moves down onto the
      // place of a later strip would vanish behind it if the order stayed as it is.
      content += "3.5 " + foot + " m 3.5 " + head + " l S 0.5 1 1 rg 5 " + foot + " 190 6 re f 0 g " + begin +
                 "BT /F 5 Tf " + column(10, 90 - 6 * i, i, 1) + "ET " + end;
    }
    const EditedPage edited(PdfBuilder::Page(content, kFonts));
    const auto ink = [&edited] {
      // Drawn four times as large, so that a step is a quarter of a unit. Only pixels with a red
      // part below 40 count, which are the letters: the strips have half of it.
      const DrawnPage drawn(edited.doc(), 4);
      std::size_t dark = 0;
      for (int y = 180; y < 380; ++y)
        for (int x = 20; x < 380; ++x) dark += drawn.At(x / 4.0, y / 4.0) < "4";
      return dark;
    };
    const std::size_t before = ink();
    Typed typed(edited, u"101 goes");
    typed.Type(kSentence);
    typed.Type(kSentence);
    // With more text there has to be more ink. Fewer dark pixels would mean that a strip has
    // covered some of it.
    EXPECT_GT(ink(), before);
    typed.Delete(2 * kSentence.size());
    // The count has to be the very same again, so nothing stays covered after the way back either.
    EXPECT_EQ(ink(), before);
  }
}

// The second one looks like what the file had in the first one.
TEST(ColumnFlow, WhatIsTypedAgainBelowItselfStandsTwice) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Friday) Tj T* (closed) Tj ET", kFonts));
  Typed(edited, u"closed").Type(u"\nclosed");
  const istr text = vnkPageGetText(edited.page()).text;
  // Found from the front and from behind, the word has to stand at two places. Taking the new line
  // for the old one would leave only one of them.
  EXPECT_NE(text.find(u"closed"), text.rfind(u"closed")) << istrtoUTF8(text);
}

// Its lines have indents that no blank shows, and the box begins farther right than the text around it.
TEST(ColumnFlow, ProgramTextGrowsInItsBoxAndKeepsItsIndents) {
  // Td adds up: the program begins at 28, goes in to 34 and 40 and comes back to 28, on a box from
  // 50 to 84. Each line is placed on its own, and no blank in the text tells of the indents.
  const EditedPage edited(PdfBuilder::Page(
      "0.9 g 20 50 170 34 re f 0 g BT /F 5 Tf 5 TL 10 90 Td (All of this is what stands around a box of the program) "
      "Tj "
      "18 -12 Td (void main {) Tj 6 -5 Td (if all of it is there, and some more here, go) Tj 6 -5 Td (on;) Tj "
      "-12 -5 Td (}) Tj -18 -20 Td (and below it, too.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const std::string ground = edited.Colour(21, 82);
  ASSERT_NE(edited.Colour(21, 48), ground);
  Typed(edited, u"some more").Type(u" and so much of it that it needs a line");
  // The lines behind the new one have to begin at 40 and 28 as before, though what stands above
  // them was broken anew.
  EXPECT_EQ(placeOf(edited.page(), u"on;").substr(0, 3), "40 ");
  EXPECT_EQ(placeOf(edited.page(), u"}").substr(0, 3), "28 ");
  EXPECT_EQ(edited.Colour(21, 82), ground);
  // 48 lay just below the box and now has its colour, while 82 near its top has kept it.
  EXPECT_EQ(edited.Colour(21, 48), ground);
}

TEST(ColumnFlow, LabelsOfADrawingGrowAroundTheirMiddleAndMoveNothing) {
  // "Read" is 9.56 wide at 4 points, so from 95.22 its middle is at 100, which is also the middle
  // of a box from 80 to 120.
  const auto box = [](int bottom, const char* label) {
    return "80 " + std::to_string(bottom) + " 40 9 re S 1 0 0 1 95.22 " + std::to_string(bottom + 3) + " Tm (" + label +
           ") Tj ";
  };
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 4 Tf " + box(88, "Read") + box(75, "Read") + box(62, "Last") + "/F 5 Tf " + column(10, 45, 0, 6) + "ET",
      kFonts));
  const DrawnPage before(edited.doc(), 2);
  const std::string last = placeOf(edited.page(), u"Last"), text = placeOf(edited.page(), u"100");
  Typed typed(edited, u"Read");
  typed.Type(u" more");
  EXPECT_EQ(placeOf(edited.page(), u"Last"), last);
  EXPECT_EQ(placeOf(edited.page(), u"100"), text);
  const std::string grown = placeOf(edited.page(), u"Read more");
  // "Read more" is 19.78 wide. Around 100 it begins at about 90.1, while a label that only grew to
  // the right would still begin at 95. stoi reads the x and stops at the blank.
  EXPECT_LT(std::stoi(grown), 93) << grown;
  typed.Delete(5);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// On the first two pages white gives up to 30 %, and here there is none.
TEST(ColumnFlow, WhiteSomePagesOnGivesMoreThanOnTheFirstOnes) {
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 90, 0, 14) + "ET", "BT /F 5 Tf " + column(10, 90, 15, 14) + "ET");
  // The pages that are still to be added get the numbers 7 and 9, each followed by its content, so
  // Kids can name them already.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R 9 0 R]/Count 4/MediaBox[0 0 200 100]>>");
  // Three paragraphs with white between them: the first ends at 72 and the next begins at 54, that
  // one ends at 42 and the last begins at 24.
  const std::string apart =
      "BT /F 5 Tf " + column(10, 90, 29, 4) + column(10, 54, 33, 3) + column(10, 24, 36, 3) + "ET";
  for (const std::string& content : {apart, "BT /F 5 Tf " + column(10, 90, 39, 9) + "ET"}) {
    const std::string number = std::to_string(content == apart ? 8 : 10);
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + number + " 0 R/Resources<<" + std::string(kFonts) + ">>>>");
    pdf.AddStream("", content);
  }
  const EditedPage edited(pdf);
  const DrawnPage last(edited.doc(), 2, 3);
  const std::string lowest = placeOf(edited.page(2), u"138");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  // The line typed on the first page pushes one line from each page to the next until 128 arrives
  // on the third. The white there takes it in, so 138 stays at the foot and the last page is not
  // touched.
  EXPECT_NE(placeOf(edited.page(2), u"128"), "");
  EXPECT_EQ(placeOf(edited.page(2), u"138"), lowest);
  EXPECT_EQ(last.Difference(DrawnPage(edited.doc(), 2, 3)), 0);
}

TEST(ColumnFlow, NoTextGoesOnFromSlideToSlide) {
  // A large title at the same place on each page, and text that would go on from page to page by
  // its numbers. Without the titles these would be pages like those of the other tests.
  const auto slide = [](const char* title, int first, int count) {
    return "BT /F 7 Tf 10 90 Td (" + std::string(title) + ") Tj /F 5 Tf " + column(10, 80, first, count) + "ET";
  };
  const EditedPage edited(pages(slide("What we have done", 0, 11), slide("How it goes on", 11, 5)));
  const std::string first = placeOf(edited.page(1), u"111 ");
  Typed typed(edited, u"103 goes");
  // The slide is nearly full with its eleven lines, so the three sentences do need room, but they
  // may not take it from the next slide.
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"111 "), first);
}

// Their titles may be no larger than the text, but they have the proportions of a screen.
TEST(ColumnFlow, NoTextGoesOnFromSlideToSlideWithSmallTitles) {
  PdfBuilder pdf = pages("BT /F 5 Tf " + column(10, 90, 0, 12) + "ET",
                         "BT /F 5 Tf 10 90 Td (How it goes on) Tj " + column(10, 80, 12, 5) + "ET");
  // 160 to 100 are the proportions of a screen. Size tells nothing here, as the title has the 5
  // points of the text.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 160 100]>>");
  const EditedPage edited(pdf);
  const std::string first = placeOf(edited.page(1), u"How it");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(1), u"How it"), first);
}

// As on both pages of a spread.
TEST(ColumnFlow, ShortTextsBesideEachOtherAreNotOneParagraph) {
  constexpr char kTitle[] = " Tm (Consolidated Manufacturing and Others) Tj T* (Years that ended in March, 2020) Tj ";
  // The same two lines at 5 and at 105, at equal heights. Read straight across they would run into
  // each other.
  const EditedPage edited(
      pages(std::string("BT /F 4 Tf 6 TL 1 0 0 1 5 90") + kTitle + "1 0 0 1 105 90" + kTitle + "ET", ""));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories)
    for (std::uint32_t para = 0; para < story->paras.size(); ++para)
      EXPECT_LT(story->paras[para].end - dkTLParaStart(*story, para), 80U);
}

// Nobody knows what belongs together there.
TEST(ColumnFlow, WhereNobodyCanReadTheTextNothingElseMoves) {
  // /U is a font of two-byte codes that has neither its letters nor a table that would say which
  // characters they stand for.
  constexpr char kUnread[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/U<</Type/Font/Subtype/Type0/BaseFont/X/Encoding"
      "/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(Adobe)"
      "/Ordering(Identity)/Supplement 0>>/FontDescriptor<</Type/FontDescriptor/FontName/X/Flags 4>>>>]>>>>";
  for (const bool readable : {true, false}) {
    const std::string line =
        readable ? "(words with as many letters) Tj " : "<010001010102010301040105010601070108> Tj ";
    const EditedPage edited(PdfBuilder::Page("BT 6 TL 10 90 Td /F 5 Tf (The title of this text) Tj T* /" +
                                                 std::string(readable ? "F" : "U") + " 5 Tf " + line + "T* " + line +
                                                 "T* /F 5 Tf (Below) Tj ET",
                                             kUnread));
    const std::string before = placeOf(edited.page(), u"Below");
    Typed(edited, u"this text").Type(u" is longer than its line has room for, and goes on");
    // Both pages are built alike but for the font of the two lines in the middle. "Below" has to
    // move when these can be read and to stay when they can't.
    EXPECT_EQ(placeOf(edited.page(), u"Below") == before, !readable);
  }
}

TEST(ColumnFlow, NoTextGoesOnIntoANewChapter) {
  const std::string full = "BT /F 5 Tf " + column(10, 90, 0, 14) + "ET";
  // The second page begins with a title of 12 points and its text only at 60, so there would be
  // white for a line that comes over.
  const EditedPage edited(pages(full, "BT /F 12 Tf 10 80 Td (Chapter) Tj /F 5 Tf " + column(10, 60, 14, 6) + "ET"));
  const DrawnPage second(edited.doc(), 2, 1);
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  // The page after the first one is still the chapter, drawn as before. So neither a line nor a
  // new page has come between them.
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

TEST(ColumnFlow, LettersToManyPeopleKeepApart) {
  // The two letters differ in the name alone. Numbers and words go on alike in both, so nothing in
  // the text itself keeps them apart.
  const auto letter = [](const std::string& name) {
    return "BT /F 3 Tf 1 0 0 1 10 95 Tm (12 Mill Lane) Tj /F 5 Tf 1 0 0 1 10 85 Tm (Dear " + name + ",) Tj " +
           column(10, 78, 0, 11) + "1 0 0 1 10 9 Tm (Maryam Okafor) Tj ET";
  };
  EditedPage edited(pages(letter("Anna"), letter("Berk")));
  const DrawnPage second(edited.doc(), 2, 1);
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 4; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  // The first letter gets a page of its own behind it. The second letter is therefore the third
  // page now, and is compared as such with what it was.
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 2)), 0);
  // What ends a letter stands there once, what stands at its head on each of its pages.
  EXPECT_EQ(placeOf(edited.page(), u"Maryam"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Maryam"), "");
  // The address at the head has to be repeated on the added page at the very same place.
  EXPECT_EQ(placeOf(edited.page(1), u"12 Mill"), placeOf(edited.page(), u"12 Mill"));
  typed.Delete(4 * kSentence.size());
  // When the text fits again, the added page has to go too, and no empty page may be left between
  // the letters.
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}

// A text that is known has its frames. Lines that others push to the next column have left theirs.
TEST(ColumnFlow, TextThatOthersPushToTheNextColumnIsReadAnew) {
  // The step to the side is either none or the 95 between a column at 10 and one at 105.
  for (const double aside : {0.0, 95.0}) {
    const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 12) + "ET",
                                  "BT /F 9 Tf 10 90 Td (Its Title) Tj /F 5 Tf " + column(10, 70, 24, 9) + "ET"));
    std::vector<DKTLStory*> first, second;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), first), 0);
    ASSERT_EQ(vnkPageBeginEdit(edited.page(1), second), 0);
    // They have to be two texts. Were it one that goes on over both pages, nothing would be pushed
    // from outside.
    ASSERT_NE(first.front(), second.back());
    ++edited.page(1)->changeCount;
    const DKTLStory& pushed = *second.back();
    // The last line of the second text moves by 6 down and perhaps to the side, as if the first
    // text had pushed it there.
    vnkStoriesFollow(*first.front(), {{pushed.lines.back().texts.front(), {aside, -6}}}, {});
    // Straight down the text is still known and its frames only move along. Pushed to another
    // column, its hold on the page has run out, and it has to be read again.
    EXPECT_EQ(pushed.pages.front().life.expired(), aside > 0);
  }
}

// Though the later letter says something else when the one before it is changed.
TEST(ColumnFlow, LettersToManyPeopleKeepApartWhereverWordsAreReplaced) {
  const auto letter = [](const std::string& name) {
    return "BT /F 5 Tf 1 0 0 1 10 92 Tm (Dear " + name + ",) Tj " + column(10, 85, 0, 12) + "ET";
  };
  // Each letter has four paragraphs with two lines that say "goes on", which makes 8 in each and
  // 16 in both. The new text has these words twice itself, and they may not be counted or replaced
  // again.
  const EditedPage edited(pages(letter("Anna"), letter("Berk")));
  VNKReplaceWhat what;
  what.search.text = u"goes on";
  what.text = u"goes on and on, as long as anybody likes to hear of what is said in all of these letters, and goes on";
  DKReplaceCount count;
  ASSERT_EQ(vnkDocReplaceText(edited.doc(), what, nullptr, count), 0);
  EXPECT_EQ(count.replaced, 16);
  EXPECT_EQ(count.overset, 0);
  std::string heads;  // what each page begins with
  // The number of pages is asked for in each round and not noted before, as the replacing has
  // added some.
  for (int page = 0; page < dkDocGetPageCount(edited.doc()); ++page)
    heads += placeOf(edited.page(page), u"Dear") == "10 90" ? 'D' : '-';
  // Each letter takes three pages now, and the second one begins on a page of its own. "Dear" at
  // its old place marks where a letter begins.
  EXPECT_EQ(heads, "D--D--");
}

// Those of typesetting programs may fill one line after the other by chance, but have no blanks in their text.
TEST(ColumnFlow, OnlyWordProcessorsFillOneLineAfterTheOther) {
  for (const bool blanks : {true, false}) {
    std::string lines = "BT /F 5 Tf 6 TL 1 0 0 1 10 90 Tm ";
    for (int i = 0; i < 8; ++i)
      lines += blanks ? "(these words fill all of it) Tj T* "
                      : "[(these) -278 (words) -278 (fill) -278 (all) -278 (of) -278 (it)] TJ T* ";
    const EditedPage edited(pages(lines + "(to its end.) Tj ET", ""));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    ASSERT_EQ(stories.size(), 1U);
    // firstFit says that a text fills one line after the other. The lines are the same in both
    // rounds, so it has to come from the blanks.
    EXPECT_EQ(stories[0]->habits.firstFit, blanks);
  }
}

// In narrow columns these leave holes, which their files have in place of blanks.
TEST(ColumnFlow, HolesDontHideThatAWordProcessorHasSetThem) {
  const std::string wide = "[(others) -1167 (widen) -1167 (lines)] TJ T* ",
                    usual = "(these words fill all of it) Tj T* ";
  std::string lines = "BT /F 5 Tf 6 TL 1 0 0 1 10 94 Tm ";
  // In each round of five lines three have holes in place of blanks. So most lines speak against a
  // word processor, and the two usual ones have to be enough.
  for (int i = 0; i < 3; ++i) lines += usual + usual + "[(holes) -582 (stand) -582 (between)] TJ T* " + wide + wide;
  const EditedPage edited(pages(lines + "(to its end.) Tj ET", ""));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  EXPECT_TRUE(stories[0]->habits.firstFit);
}

TEST(ColumnFlow, NumbersOfLinesStayInTheMargin) {
  // The numbers 501 to 513 are smaller than the text and stand at 5, left of a column that begins
  // at 20.
  std::string numbers = "/F 3 Tf 1 0 0 1 5 90 Tm ";
  for (int i = 1; i <= 13; ++i) numbers += "(" + std::to_string(500 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(20, 90, 0, 13) + numbers + "ET", "BT /F 5 Tf " + column(20, 90, 13, 8) + "ET"));
  const std::string fifth = placeOf(edited.page(), u"505"), line = placeOf(edited.page(), u"108");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"505"), fifth);
  EXPECT_NE(placeOf(edited.page(), u"108"), line);
  EXPECT_EQ(placeOf(edited.page(), u"112"), "");
  // The line that goes over begins at 20, at the edge of the text and not at that of the numbers.
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "20 ");
}

// Proofs count in steps of their own.
TEST(ColumnFlow, NumbersInEqualStepsStayThoughNoLineStandsBesideThem) {
  // The numbers go down in steps of 7 and the lines in steps of 6, so the two drift apart and most
  // numbers have no line beside them. Here they are also as large as the text.
  std::string numbers = "/F 5 Tf 7 TL 1 0 0 1 5 92 Tm ";
  for (int i = 1; i <= 12; ++i) numbers += "(" + std::to_string(10 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(20, 90, 0, 13) + numbers + "ET", "BT /F 5 Tf " + column(20, 90, 13, 8) + "ET"));
  const std::string fifth = placeOf(edited.page(), u"15");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"15"), fifth);
  // One line more leaves 111 as the last one on the page and sends 112 over. Both begin at 20, so
  // the numbers have not changed what counts as the edge of the column.
  EXPECT_EQ(placeOf(edited.page(), u"111").substr(0, 3), "20 ");
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "20 ");
}

TEST(ColumnFlow, AFootOfFourLinesStaysWhole) {
  // Four lines of 3 points, from 16 down to 4, and the same on both pages. They are many for a
  // foot and could pass for a paragraph.
  const std::string foot =
      "BT /F 3 Tf 4 TL 1 0 0 1 12 16 Tm (Any Company) Tj T* (Long Street in a town) Tj T* (Some other words) Tj T* "
      "(Open on all days) Tj ET ";
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 11) + "ET " + foot,
                                "BT /F 5 Tf " + column(10, 90, 11, 4) + "ET " + foot));
  const std::string company = placeOf(edited.page(), u"Any Company"), street = placeOf(edited.page(), u"Long Street");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Any Company"), company);
  EXPECT_EQ(placeOf(edited.page(), u"Long Street"), street);
  // Three more lines don't fit between 110 and the foot, so the last line of the page goes over
  // and the foot keeps all of its lines.
  EXPECT_EQ(placeOf(edited.page(1), u"110").substr(0, 3), "10 ");
}

TEST(ColumnFlow, WhatStandsOnTheBarAtTheFootOfAllPagesStaysThere) {
  // The bar is 18 high and as wide as the page, and the four lines on it go from 14 down to 2.
  const std::string foot =
      "0.9 g 0 0 100 18 re f 0 g BT /F 3 Tf 4 TL 1 0 0 1 12 14 Tm (Any Company) Tj T* (Long Street 5) Tj T* (Some "
      "Town) "
      "Tj T* (Phone 12 34) Tj ET ";
  PdfBuilder pdf =
      pages(foot + "BT /F 5 Tf " + column(10, 130, 0, 18) + "ET", foot + "BT /F 5 Tf " + column(10, 130, 18, 9) + "ET");
  // The pages are narrow and high here, and so is no slide. Eighteen lines from 130 end at 28, not
  // far above the bar.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 100 140]>>");
  const EditedPage edited(pdf);
  const std::string company = placeOf(edited.page(), u"Any Company");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Any Company"), company);
  EXPECT_EQ(placeOf(edited.page(), u"117"), "");
  // The text gives way at the foot of the page rather than pushing the bar and its lines down or
  // going over them.
  EXPECT_EQ(placeOf(edited.page(1), u"117").substr(0, 3), "10 ");
}

TEST(ColumnFlow, NotesStayBelowLinesThatStandFarApart) {
  // These lines are 12 apart, so column() with its steps of 6 won't do. They end at 30.
  const auto lines = [](int first) {
    std::string text = "BT /F 5 Tf 12 TL 1 0 0 1 10 90 Tm ";
    for (int i = first; i < first + 6; ++i)
      text += "(" + std::to_string(i) + " goes on with words to the en" + static_cast<char>('a' + i % 26) + ") Tj T* ";
    return text + "ET ";
  };
  // The note stands only 10 below the last line, closer than the lines are to each other. So
  // distance alone would make it the next line of the text.
  const std::string note = "0.3 w 10 24 m 50 24 l S BT /F 3 Tf 1 0 0 1 12 20 Tm (1 Read this) Tj ET";
  const EditedPage edited(pages(lines(100) + note, lines(106)));
  const std::string place = placeOf(edited.page(), u"Read this");
  Typed typed(edited, u"102 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Read this"), place);
}

TEST(ColumnFlow, TheLastPageFillsItsRightColumnToo) {
  const auto lines = [](int left, int first, int count) {
    // No line ends a sentence or a paragraph here, so the text is one paragraph through all
    // columns.
    std::string text = "1 0 0 1 " + std::to_string(left) + " 90 Tm 6 TL ";
    for (int i = first; i < first + count; ++i)
      text += "(" + std::to_string(100 + i) + " goes on with its words and) Tj T* ";
    return text;
  };
  const EditedPage edited(
      pages("BT /F 5 Tf " + lines(10, 0, 13) + lines(105, 13, 13) + "ET", "BT /F 5 Tf " + lines(10, 26, 13) + "ET"));
  // Typing begins on the second page, which has a full left column and nothing beside it.
  Typed typed(edited, u"129 goes", 1);
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  // Only the page before shows that there is a second column at 105. The last line goes there, and
  // no third page is added for it.
  EXPECT_EQ(placeOf(edited.page(1), u"138").substr(0, 4), "105 ");
}

TEST(ColumnFlow, NoLineOfAParagraphStandsAloneAtAPageEnd) {
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", "BT /F 5 Tf " + column(10, 90, 13, 8) + "ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  // One line more fills the page just with 111, the end of a paragraph, and the next one begins on
  // the second page with 112.
  EXPECT_NE(placeOf(edited.page(), u"111"), "");
  EXPECT_NE(placeOf(edited.page(1), u"112"), "");
  // After two lines more 110 would be the last to fit. That would leave 111 alone on the next
  // page, and taking 110 along would leave 109 alone on this one. So all three go over, and the
  // page ends with 108.
  typed.Type(kSentence);  // not the last line alone, nor all but the first
  EXPECT_NE(placeOf(edited.page(), u"108"), "");
  EXPECT_NE(placeOf(edited.page(1), u"109"), "");
}

TEST(ColumnFlow, TextPassesNotesUnderItsColumnThoughNoLineIsAboveThem) {
  // No line parts these notes from the text. They are smaller, with 4 points, and stand closer,
  // 4.5 apart instead of 6.
  const std::string notes =
      "/F 4 Tf 1 0 0 1 10 19 Tm (The author works at a) Tj 1 0 0 1 10 14.5 Tm (university by the sea) Tj ";
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 10) + column(105, 90, 10, 9) + notes + "ET", kFonts));
  const std::string foot = placeOf(edited.page(), u"university");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"university"), foot);
  // The left column ends above the notes, so 108 goes to the head of the right one instead of
  // pushing them off the page.
  EXPECT_EQ(placeOf(edited.page(), u"108").substr(0, 4), "105 ");
}

TEST(ColumnFlow, TextBelowALongerCaptionStaysAboveTheNotes) {
  // The thin line at 27.5 parts the text from the note under it. The picture stands above its
  // caption, and the text begins at 56.
  const std::string picture = "0.5 g 20 74 60 20 re f 0 g 0.3 w 10 27.5 m 40 27.5 l S ";
  const EditedPage edited(
      pages(picture + "BT /F 4 Tf 1 0 0 1 10 68 Tm (Figure 1: What is seen from the hill in May) Tj /F 5 Tf " +
                column(10, 56, 0, 4) + "/F 2 Tf 1 0 0 1 12 23.5 Tm (1) Tj /F 4 Tf 0 -1.5 Td (The author says so) Tj ET",
            "BT /F 5 Tf " + column(10, 90, 4, 8) + "ET"));
  const std::string note = placeOf(edited.page(), u"The author");
  // Makes sure that 103 is on the first page to begin with, as its absence is checked below.
  EXPECT_NE(placeOf(edited.page(), u"103"), "");
  Typed typed(edited, u"from the hill");
  // The caption grows and not the text. What it pushes down has to stop at the note all the same,
  // and 103, the last line above it, goes over.
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"The author"), note);
  EXPECT_EQ(placeOf(edited.page(), u"103"), "");
  EXPECT_NE(placeOf(edited.page(1), u"103"), "");
}

TEST(ColumnFlow, TheNumberOfAPageStaysBelowItsNotes) {
  // From the top: the last line of the text at 30, the thin line at 25.5, the note at 20 and the
  // number of the page at 8, which has the size of the text again.
  const std::string foot =
      "1 0 0 1 10 30 Tm (It ends here.) Tj /F 2 Tf 1 0 0 1 12 21.5 Tm (1) Tj /F 4 Tf 0 -1.5 Td (The author says so) Tj "
      "/F 5 Tf 1 0 0 1 95 8 Tm (- 7 -) Tj ET 0.3 w 10 25.5 m 40 25.5 l S";
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 9) + foot, kFonts));
  const std::string number = placeOf(edited.page(), u"- 7");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  // The number is neither a part of the note nor text that goes on below it, so it stays when the
  // line above the notes goes down.
  EXPECT_EQ(placeOf(edited.page(), u"- 7"), number);
}

TEST(ColumnFlow, PagesGetNoLongerWithEachSave) {
  EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", "BT /F 5 Tf " + column(10, 90, 13, 8) + "ET"));
  // A new session for each place, so that a small shift of the foot in each of them would add up.
  for (const istrview behind : {u"103 goes", u"101 goes", u"100 goes", u"104 goes", u"106 goes"}) {
    Typed(edited, behind).Type(u" with some typed words that need a line");
    edited.SaveAndReopen(false);
    double lowest = 100;
    // Empty boxes are left out, as their edges don't say where any text stands.
    for (const Rect& box : vnkPageGetText(edited.page()).boxes)
      if (!rectIsEmpty(box)) lowest = std::min(lowest, box.bottom);
    // The last line of a full page stands at 18 and its box ends at about 17. One line more would
    // end at 11 and is allowed, a second one at 5 is not.
    EXPECT_GT(lowest, 9);
  }
  EXPECT_NE(placeOf(edited.page(1), u"112"), "");
}

TEST(ColumnFlow, NotesInTheMarginKeepNoTextFromTheirPage) {
  // "aside" stands at 25, left of a column that begins at 60, and beside its third line.
  const EditedPage edited(pages("BT /F 5 Tf " + column(60, 90, 0, 14) + "ET",
                                "BT /F 5 Tf " + column(60, 90, 14, 9) + "1 0 0 1 25 78 Tm (aside) Tj ET"));
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 2; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"113"), "");
  // The line that comes over begins at 60. The note may neither hold it back nor be taken for the
  // left edge.
  EXPECT_EQ(placeOf(edited.page(1), u"113").substr(0, 3), "60 ") << placeOf(edited.page(1), u"113");
}

TEST(ColumnFlow, MarksForFoldingStayWhereThePaperIsFolded) {
  // The mark is a short bar at the left edge, far from the text at 100, and at a height where the
  // text has white between 60 and 49.
  PdfBuilder pdf =
      PdfBuilder::Page("10 50 10 1 re f BT /F 5 Tf " + column(100, 90, 0, 6) + column(100, 49, 6, 3) + "ET", kFonts);
  // 400 wide, so that the mark is well away from anything it could belong to.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 100]>>");
  const EditedPage edited(pdf);
  const std::string mark = edited.Colour(15, 50.5);
  ASSERT_NE(mark, "FFFFFF");
  Typed typed(edited, u"101 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(15, 50.5), mark);
}

TEST(ColumnFlow, AnswersGoWithTheirQuestionsAndNotesInTheMarginStayWhole) {
  std::string answers;
  for (int i = 0; i < 5; ++i)
    answers += "1 0 0 1 110 " + std::to_string(90 - 6 * i) + " Tm (a" + std::to_string(i) + ") Tj ";
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 10) + answers +
                           "1 0 0 1 150 78 Tm 7 TL (note one) Tj T* (note two) Tj T* (note three) Tj ET",
                       kFonts));
  const std::string first = placeOf(edited.page(), u"a1"), note = placeOf(edited.page(), u"note three");
  const auto heightOf = [&](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ') + 1));
  };
  const int before = heightOf(u"104");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_LT(heightOf(u"104"), before);
  // An answer goes down with the line that it stood beside, and a4 is still level with 104.
  EXPECT_EQ(heightOf(u"a4"), heightOf(u"104"));
  // a1 belongs to the line where typing began, which keeps its place. The note is no answer and
  // has to stay whole.
  EXPECT_EQ(placeOf(edited.page(), u"a1"), first);
  EXPECT_EQ(placeOf(edited.page(), u"note three"), note);
}

// On a label nothing can make room: letters come closer and get a little smaller, until some are deleted again.
TEST(ColumnFlow, AFullLabelTakesAFewLettersMore) {
  // The text is 117.4 wide and begins at 8, so it ends at 125.4 on a label of 132. The three
  // letters need 15.3 more, which is too much at full size.
  PdfBuilder label = PdfBuilder::Page("BT /F 12 Tf 8 6 Td (Chocolate from Ghent) Tj ET", kFonts);
  label.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 132 20]>>");
  const EditedPage edited(label);
  Typed typed(edited, u"Chocolate");
  typed.Type(u"s x");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_LT(typed.Size(), 12);
  typed.Delete(3);
  // The size has to come back exactly and not nearly, or it would shrink a little with each time
  // that somebody types and deletes.
  EXPECT_DOUBLE_EQ(typed.Size(), 12);
}

TEST(ColumnFlow, FieldsAndLinesOfAFormGoWithItsTexts) {
  // One path has the lines of both rows.
  PdfBuilder pdf = PdfBuilder::Page(
      "5 97 m 190 97 l 5 63 m 190 63 l S BT /F 5 Tf " + column(10, 90, 0, 4) + column(10, 57, 4, 5) + "ET", kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[120 56 180 62]>>]>>");
  const EditedPage edited(pdf);
  ASSERT_NE(edited.Colour(100, 63), "FFFFFF");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_NE(edited.Colour(100, 97), "FFFFFF");
  EXPECT_EQ(edited.Colour(100, 63), "FFFFFF");
  // One line more takes the lower line from 63 to 57, and the field from 56 down to 50.
  EXPECT_NE(edited.Colour(100, 57), "FFFFFF");
  Rect field;
  ASSERT_TRUE(dkAnnotGetRect(dkPageGetAnnot(edited.page(), 0), field));
  EXPECT_NEAR(field.bottom, 50, 0.1);
  typed.Delete(kSentence.size());
  EXPECT_NE(edited.Colour(100, 63), "FFFFFF");
}

TEST(ColumnFlow, AFullLastPageTakesALineMoreBeforeTextIsLost) {
  // Thirteen lines from 90 end at 18, so there is still paper below them for one more at 12.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 13) + "ET", kFonts));
  const std::string last = placeOf(edited.page(), u"112");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"112"), last);
  typed.Delete(kSentence.size());
  // The foot that was given up for one line is not kept: the last line has to go back to its old
  // place.
  EXPECT_EQ(placeOf(edited.page(), u"112"), last);
}

TEST(ColumnFlow, BehindTheLastPageComesANewOneAndGoesAgain) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET", kFonts));
  const DrawnPage before(edited.doc(), 2);
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  // 125 was the last line of the right column, and the new page begins with its left column again.
  EXPECT_EQ(placeOf(edited.page(1), u"125").substr(0, 3), "10 ") << placeOf(edited.page(1), u"125");
  for (int i = 0; i < 30; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  // 26 lines and 33 sentences of about a line each make 59. With 26 lines to a page that is more
  // than two pages hold and less than four would need.
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 3);
  typed.Delete(33 * kSentence.size());
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
  // Typing the same again after the added pages have gone shows that they can come back, and that
  // nothing still points to the old ones.
  for (int i = 0; i < 3; ++i) typed.Type(kSentence);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_NE(placeOf(edited.page(1), u"125"), "");
}

TEST(ColumnFlow, ANewPageHasTheHeadsOfTheOneBeforeAndItsOwnNumber) {
  // The ninth page is the second one here.
  const auto page = [](const std::string& number, int first) {
    return "BT /F 5 Tf 1 0 0 1 10 94 Tm (A Manual) Tj 1 0 0 1 90 94 Tm (Part " + std::to_string(first / 12 + 3) +
           ") Tj 1 0 0 1 170 94 Tm (Page " + number + ") Tj " + column(10, 80, first, 12) + "ET 10 92 m 190 92 l S";
  };
  EditedPage edited(pages(page("8", 0), page("9", 12)));
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 4; ++i) typed.Type(kSentence);
  // An ending that occurs nowhere else, so that the typed text can be found again after the file
  // was opened anew.
  typed.Type(u" So it ends.");
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_EQ(placeOf(edited.page(2), u"A Manual"), placeOf(edited.page(1), u"A Manual"));
  // The number is counted on from "Page 9", while "Part 4" is taken from the page before as it is.
  EXPECT_NE(placeOf(edited.page(2), u"Page 10"), "");
  EXPECT_NE(placeOf(edited.page(2), u"Part 4"), "");  // which no other page has
  edited.SaveAndReopen(false);
  // The ending has 12 letters with its blank. The caret is placed behind it, so this takes away
  // just what was typed and the added page must go, though another session made it.
  Typed(edited, u"So it ends.").Delete(4 * kSentence.size() + 12);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
}

TEST(ColumnFlow, ANewPageOfABookIsLikeTheLastOneOnItsSide) {
  // Pages with odd i have their text at 20 and "The Book" above it, the others stand at 60 with
  // "This Part". A red square from 95 to 105 is at the head of each.
  const auto page = [](int i) {
    const bool left = i % 2 == 1;
    return "BT /F 5 Tf 1 0 0 1 " + std::string(left ? "20 94 Tm (The Book)" : "120 94 Tm (This Part)") +
           " Tj 1 0 0 1 " + (left ? "20" : "170") + " 4 Tm (Page " + std::to_string(i + 1) + ") Tj " +
           column(left ? 20 : 60, 80, 13 * i, i == 3 ? 12 : 11 - i) + "ET 1 0 0 rg 95 90 10 9 re f";
  };
  PdfBuilder pdf = PdfBuilder::Page(page(0), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R 9 0 R]/Count 4/MediaBox[0 0 200 100]>>");
  for (int i = 1; i < 4; ++i) {
    // The page objects get the odd numbers from 5 on and each content the one behind it: for i = 1
    // that is 4 + 2 * 1 = 6.
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(4 + 2 * i) + " 0 R/Resources<<" +
            std::string(kFonts) + ">>>>");
    pdf.AddStream("", page(i));
  }
  EditedPage edited(pdf);
  Typed typed(edited, u"142 goes", 3);
  for (int i = 0; i < 4; ++i) typed.Type(kSentence);
  typed.Type(u" So it ends.");
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 5);
  // The fifth page lies on the same side as the third, so that one is its pattern and not the
  // fourth, which comes just before it.
  DKPage *last = edited.page(4), *alike = edited.page(2);
  EXPECT_EQ(placeOf(last, u"This Part"), placeOf(alike, u"This Part"));
  // Place and number come from different sources: "Page 5" stands where the third page has "Page
  // 3", but counts on from the fourth.
  EXPECT_EQ(placeOf(last, u"Page 5"), placeOf(alike, u"Page 3"));
  // The line leaves a column at 20 and has to take the 60 of its new side.
  EXPECT_EQ(placeOf(last, u"150").substr(0, 3), "60 ");
  EXPECT_EQ(DrawnPage(edited.doc(), 1, 4).At(100, 95), "FF0000");
  edited.SaveAndReopen(false);
  Typed(edited, u"So it ends.", 3).Delete(4 * kSentence.size() + 12);
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 4);
  // 150 is back on the fourth page, at the 20 which that side has.
  EXPECT_EQ(placeOf(edited.page(3), u"150").substr(0, 3), "20 ");
  // What stands at the head of each page doesn't go down for text that comes there.
  Typed first(edited, u"103 goes");
  for (int i = 0; i < 4; ++i) first.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(0), u"111"), "");
  // The square begins the content of the page, yet it may not be pushed down like a picture when
  // lines come over from the first page.
  EXPECT_EQ(DrawnPage(edited.doc(), 1, 1).At(100, 95), "FF0000");
}

TEST(ColumnFlow, BoxesThatWereOnTheNextPageAreNotTakenForMovedByHand) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "1 0 0 1 10 11 Tm (alone at the foot) Tj ET",
                                "BT /F 5 Tf " + column(10, 90, 9, 10) + "ET"));
  const DrawnPage before(edited.doc(), 2);
  Typed box(edited, u"alone");  // it is noted with its text from now on
  box.Type(u"n");
  box.Delete(1);
  Typed typed(edited, u"101 goes");
  // Four lines push the box from the foot of the first page to the next one, although nobody has
  // moved it.
  for (int i = 0; i < 4; ++i) typed.Type(kSentence);
  ASSERT_EQ(placeOf(edited.page(), u"alone"), "");
  typed.Delete(4 * kSentence.size());
  // Deleting brings it back. The frame has been on another page by then, which must not look like
  // a place that somebody chose for it.
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories)
    for (const DKTLGalley& galley : story->galleys) EXPECT_FALSE(dkTLFrameIsPutOver(galley.dict));
}

TEST(ColumnFlow, WhatWentOnComesBackAfterSavingToo) {
  // Full pages of one column and of two, and a last page.
  const std::string one = "BT /F 5 Tf " + column(10, 90, 0, 13) + "ET";
  const std::string two = "BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET";
  // Two columns with a page behind them, one column with a page behind it, and a full last page
  // that needs a new one. The number says how many pages each had to begin with.
  const struct {
    PdfBuilder pdf;
    int pages;
  } kCases[] = {{pages(two, "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"), 2},
                {pages(one, "BT /F 5 Tf " + column(10, 90, 13, 7) + "ET"), 2},
                {PdfBuilder::Page(two, kFonts), 1}};
  istr text;
  for (int i = 0; i < 4; ++i) text += kSentence;
  text += u" So it ends.";
  for (const auto& [pdf, count] : kCases) {
    EditedPage edited(pdf);
    std::vector<DrawnPage> before;
    for (int i = 0; i < count; ++i) before.emplace_back(edited.doc(), 2, i);
    Typed(edited, u"103 goes").Type(text);
    edited.SaveAndReopen(false);
    // Typed and deleted in different sessions, so the way back has to be found from what the saved
    // file tells.
    Typed(edited, u"So it ends.").Delete(text.size());
    // Checked before the pages are drawn: a page too many or too few would make the comparison
    // below meaningless.
    ASSERT_EQ(dkDocGetPageCount(edited.doc()), count);
    for (int i = 0; i < count; ++i)
      EXPECT_LE(before[static_cast<std::size_t>(i)].Difference(DrawnPage(edited.doc(), 2, i)), 3) << i;
  }
}

TEST(ColumnFlow, WhatBelongsToTextComesBackAfterSavingToo) {
  // A ground with a border and a round corner, in a clip of their own.
  constexpr char kShape[] = "10 70 m 10 84 l 90 84 l 90 74 l 90 72 88 70 86 70 c h ";
  const std::string ground = std::string("q 9 69 82 16 re W n 0.2 0.4 0.7 rg ") + kShape + "f 1 0 0 RG " + kShape +
                             "S Q 1 g BT /F 5 Tf 20 75 Td (A label on it) Tj ET";
  // Blue words with a line under them, on a page that soon has no room.
  constexpr char kLink[] =
      "BT /F 5 Tf 10 22 Td (Look at ) Tj 0 0 1 rg (www.example.org) Tj 0 g ( for more) Tj ET "
      "0 0 1 RG 0.4 w 27.8 21 m 67.5 21 l S";
  // A title at the foot, and a paragraph that goes on behind it.
  const std::string foot = "BT /F 5 Tf " + column(10, 90, 0, 9) +
                           "/F 7 Tf 1 0 0 1 10 30 Tm (Title) Tj /F 5 Tf 1 0 0 1 10 22 Tm "
                           "(110 goes on with words to its end) Tj 0 -6 Td (111 goes on with words to its ene) Tj ET";
  PdfBuilder title = pages(foot, "BT /F 5 Tf " + column(10, 90, 11, 7) + "ET");
  title.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 110 100]>>");  // no slides
  const struct {
    PdfBuilder pdf;
    istrview behind;
    int pages;
  } kCases[] = {{PdfBuilder::Page(ground, kFonts), u"A label", 1},
                {PdfBuilder::Page(kLink, kFonts), u"www.", 1},
                {title, u"103 goes", 2}};
  istr text;
  for (int i = 0; i < 3; ++i) text += kSentence;
  text += u" So it ends.";
  for (const auto& [pdf, behind, count] : kCases) {
    EditedPage edited(pdf);
    std::vector<DrawnPage> before;
    for (int i = 0; i < count; ++i) before.emplace_back(edited.doc(), 2, i);
    // The text goes in at the label, within the blue words or far above the title, so what has to
    // follow is in turn a ground, a line and a title.
    Typed(edited, behind).Type(text);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    for (int i = 0; i < count; ++i)
      EXPECT_LE(before[static_cast<std::size_t>(i)].Difference(DrawnPage(edited.doc(), 2, i)), 16)
          << istrtoUTF8(behind) << i;
  }
}

TEST(ColumnFlow, LinesAreBrokenAnewForAColumnOfAnotherWidthAndComeBack) {
  // All lines have the same words in another order, so they end at one place; every fourth ends a paragraph.
  const auto column = [](int first, int count, std::vector<std::string> words) {
    std::string content = "BT /F 5 Tf 10 92 Td 5.5 TL ";
    for (int i = first; i < first + count; ++i) {
      std::rotate(words.begin(), words.begin() + 1 + i % 2, words.end());
      content += "(" + std::to_string(100 + i);
      for (const std::string& word : words) content += " " + word;
      // "ends it." takes a line of its own, so twelve numbers fill fifteen lines.
      content += i % 4 == 3 ? ") Tj T* (ends it.) Tj T* " : ") Tj T* ";
    }
    return content + "ET";
  };
  const std::vector<std::string> wide{"and", "some", "more", "words", "that", "fill", "all", "of", "it", "here"},
      narrow{"and", "words", "that", "fill", "it"};
  // Once from wide lines to narrow ones and once the other way round. The lines that go over have
  // to be broken for the width they find, and on their way back for their own again.
  for (const auto& [own, next] : {std::pair(wide, narrow), std::pair(narrow, wide)}) {
    EditedPage edited(pages(column(0, 12, own), column(12, 7, next)));
    const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
    const auto widest = [&edited] {
      const std::shared_ptr<const VNKPage> page = vnkPageRead(edited.page(1));
      // The line that reaches farthest right stands for the width of the column on the second
      // page.
      return std::ranges::max_element(page->lines, {}, &VNKLine::right)->right;
    };
    const double right = widest();
    const istr text = istr(kSentence) + istr(kSentence) + u" So it ends.";
    Typed(edited, u"101 ").Type(text);
    EXPECT_EQ(placeOf(edited.page(0), u"111"), "");
    // Too wide a column, as lines that kept their old breaks would make, shows here, and so does
    // one that has become narrower.
    EXPECT_NEAR(widest(), right, 1);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    EXPECT_LE(first.Difference(DrawnPage(edited.doc(), 2, 0)), 3) << right;
    EXPECT_LE(second.Difference(DrawnPage(edited.doc(), 2, 1)), 3) << right;
  }
}

// It goes down only when the text comes near.
TEST(ColumnFlow, WhatStandsFarBelowComesBackAfterSavingToo) {
  // The next text stands 40 below the first, which is room for some lines before it has to move at
  // all.
  EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 10 90 Td (Write your name here) Tj 0 -40 Td (And so on) Tj ET", kFonts));
  const DrawnPage before(edited.doc(), 2);
  // The rounds go on with the same document. Each text is longer than the one before, and after
  // each of them the page must be as at the very beginning.
  for (int times = 1; times <= 3; ++times) {
    istr text;
    for (int i = 0; i < times; ++i) text += kSentence;
    text += u" So it ends.";
    Typed(edited, u"name here").Type(text);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    // The lower text moved by less than the upper one grew, as white was used up first. Going up
    // by all that was deleted would put it too high.
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0) << times;
  }
}

TEST(ColumnFlow, TextBelowWhiteBecomesShorterAtItsEnd) {
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 94, 0, 2) +
                                               "/F 9 Tf 1 0 0 1 10 50 Tm (Title) Tj "
                                               "/F 5 Tf " +
                                               column(10, 40, 3, 5) + "ET 10 8 60 3 re f",
                                           kFonts));
  const std::string first = placeOf(edited.page(), u"103 goes"), title = placeOf(edited.page(), u"Title");
  Typed(edited, u"104 goes on with words to its ene").Delete(40);
  EXPECT_EQ(placeOf(edited.page(), u"103 goes"), first);
  EXPECT_EQ(placeOf(edited.page(), u"Title"), title);
}

// As those at both sides of an address, above a table.
TEST(ColumnFlow, WhatComesUpStopsUnderPicturesBesideTheText) {
  // The pictures reach from 60 to 92 at both sides of the address, and the table begins at 58,
  // right under them.
  EditedPage edited(
      PdfBuilder::Page("0.8 g 10 60 25 32 re f 165 60 25 32 re f 0 g BT /F 5 Tf 6 TL 60 85 Td "
                       "(One address line) Tj T* (A second line here) Tj T* (The last line of it) Tj ET "
                       "10 58 180 0.5 re f 10 48 180 0.5 re f 10 48 0.5 10 re f 190 48 0.5 10 re f "
                       "100 48 0.5 10 re f BT /F 5 Tf 12 51 Td (Below) Tj 98 0 Td (the pictures) Tj ET",
                       kFonts));
  const std::string below = placeOf(edited.page(), u"Below");
  // The line has 18 letters, and with the break before it 19, so no empty line is left.
  Typed(edited, u"A second line here").Delete(19);
  // The address would let the table come up by a line, but the pictures beside it leave no room
  // for that.
  EXPECT_EQ(placeOf(edited.page(), u"Below"), below);
  edited.SaveAndReopen(false);
  Typed(edited, u"One address line").Type(u"\nA second line here");
  // In the next session the line comes back. The table has not come up before, so it may not go
  // down now either.
  EXPECT_EQ(placeOf(edited.page(), u"Below"), below);
}

// What moves nothing while it is typed doesn't do so either when it is deleted in another session.
TEST(ColumnFlow, TextThatMovedNothingBeforeSavingMovesNothingLater) {
  const std::string form = "BT /F 5 Tf 10 90 Td (Write your name here) Tj 0 -50 Td (And so on) Tj ET";
  PdfBuilder fields = PdfBuilder::Page(form);
  // The fonts come in with this page object, which also has the field. That is why form was built
  // without them.
  fields.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                        ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 20 90 35]>>]>>");
  // Two frames side by side, with a small label in the first and a large word in the second.
  const std::string drawing =
      "1 0 0 RG 10 10 60 80 re S 100 10 90 80 re S BT /F 3 Tf 43.8 30 Td (Sales, in Paris) Tj "
      "/F 20 Tf 58 0 Td (SUMMER) Tj ET";
  istr text;
  for (int i = 0; i < 3; ++i) text += kSentence;
  text += u" So it ends.";
  // A form with a field and a drawing, two kinds of pages on which text that grows pushes nothing
  // away.
  for (const auto& [pdf, words] : {std::pair(fields, u"name here"), {PdfBuilder::Page(drawing, kFonts), u"Paris"}}) {
    EditedPage edited(pdf);
    const DrawnPage before(edited.doc(), 4);
    Typed(edited, words).Type(text);
    edited.SaveAndReopen(false);
    Typed(edited, u"So it ends.").Delete(text.size());
    // Nothing was moved, so nothing may be pulled up on deleting. That is what would happen if the
    // other session took the missing room for white that the typed text had made.
    EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0) << istrtoUTF8(words);
  }
}

// What was typed on one page comes back though another one was edited after saving.
TEST(ColumnFlow, PagesForgetOnlyWhatHangsTogetherWithThem) {
  PdfBuilder pdf = pages("", "");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  // The third page has no content. It is there only to be a page that has nothing to do with the
  // others.
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  const EditedPage edited(pdf);
  DKPage* second = edited.page(1);
  // Notes on the second page that something there was moved by 70 downwards, and that the first
  // page was the reason.
  vnkPageNoteMoved(second, {{{90, 10, 80, 90}, {0, -70}, edited.page(0)}}, false);
  vnkPageForgetMoved(edited.page(2));
  // The third page is not named in the note, so forgetting there leaves it alone.
  EXPECT_EQ(vnkPageGetMoved(second).size(), 1U);
  vnkPageForgetMoved(edited.page(0));
  // The first page is named in it, so the note goes although it is kept with the second page.
  EXPECT_TRUE(vnkPageGetMoved(second).empty());
}

TEST(ColumnFlow, TextStaysAboveTheNotesOfAPageThatIsReadAgain) {
  const std::string note =
      "BT /F 3 Tf 1 0 0 1 14 9 Tm (1) Tj /F 4 Tf 1 0 0 1 17 8 Tm (A note at the foot) Tj ET 10 14 30 0.3 re f ";
  // The left column ends at 30, above the note, and the right one goes down to 18, as the note
  // doesn't reach under it.
  const EditedPage edited(pages(note + "BT /F 5 Tf " + column(10, 90, 0, 11) + column(105, 90, 11, 13) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 24, 13) + column(105, 90, 37, 5) + "ET"));
  const std::string foot = placeOf(edited.page(), u"A note");
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 4; ++i) typed.Type(kSentence);
  const std::string last = placeOf(edited.page(), u"110");
  // What follows is about the same place, so it has to be sure that 110 has really gone to the
  // right column.
  ASSERT_EQ(last.substr(0, 4), "105 ");
  // The second page is let go and has to be read again when the text flows the next time. The
  // first page stays in memory, with its text as typed.
  dkPageRelease(edited.doc(), 1);  // as when it is out of sight
  // A single letter makes everything flow anew without needing a line, so any change would come
  // from the reading.
  Typed(edited, u"103 goes").Type(u"x");
  EXPECT_EQ(placeOf(edited.page(), u"110"), last);
  EXPECT_EQ(placeOf(edited.page(), u"A note"), foot);
}

TEST(ColumnFlow, NotesUnderSeveralColumnsGrowUpwards) {
  const std::string notes =
      "BT /F 3 Tf 1 0 0 1 14 15 Tm (1) Tj /F 4 Tf 1 0 0 1 17 14 Tm (This note at the foot of the page is so long that "
      "it "
      "reaches under its other column, too) Tj /F 3 Tf 1 0 0 1 14 10 Tm (2) Tj /F 4 Tf 1 0 0 1 17 9 Tm (The last note) "
      "Tj ET 10 18.5 30 0.3 re f ";
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 11) + column(105, 90, 11, 11) + "ET " + notes,
                                "BT /F 5 Tf " + column(10, 90, 22, 13) + column(105, 90, 35, 5) + "ET"));
  const std::string last = placeOf(edited.page(), u"The last");
  Typed typed(edited, u"This note");
  for (int i = 0; i < 5; ++i) typed.Type(kSentence);
  EXPECT_TRUE(typed.HasRoom());
  // The last note keeps its place at the foot, so the longer one above it can only have grown
  // upwards.
  EXPECT_EQ(placeOf(edited.page(), u"The last"), last);
  EXPECT_EQ(placeOf(edited.page(), u"110").substr(0, 4), "105 ");
  // The notes take room from both columns: 110 leaves the left one and 121 the right one.
  EXPECT_EQ(placeOf(edited.page(1), u"121").substr(0, 3), "10 ");
}

// The lines at both sides of the table and between its columns are drawn in one.
TEST(ColumnFlow, RowsOfATableGoOnToTheNextPageAndComeBack) {
  // With seven rows the table reaches from 70 down to 14 and fills the page below its three lines
  // of text.
  const std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  const EditedPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  const DrawnPage first(edited.doc(), 4, 0), second(edited.doc(), 4, 1);
  constexpr istrview kLong = u" has so many words now that the row which they are in needs room for three lines";
  Typed typed(edited, u"Row2");
  typed.Type(kLong);
  EXPECT_TRUE(typed.HasRoom());
  // Row2 needs about two lines more. Rows before the break stay, and the last one has to go over
  // whole, with its lines, to the left cell at 12.
  EXPECT_NE(placeOf(edited.page(), u"Row5"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Row7").substr(0, 3), "12 ") << placeOf(edited.page(1), u"Row7");
  EXPECT_NE(placeOf(edited.page(1), u"120"), "");
  typed.Delete(kLong.size());
  // Drawn at four times the size, the pages may differ only by a trace, so lines that were cut at
  // the break have to be whole again.
  EXPECT_LT(first.Difference(DrawnPage(edited.doc(), 4, 0)), 0.1);
  EXPECT_LT(second.Difference(DrawnPage(edited.doc(), 4, 1)), 0.1);
}

TEST(ColumnFlow, RowsGoOnToTheSameNewPageInEachSession) {
  std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  PdfBuilder pdf = PdfBuilder::Page(table, kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  EditedPage edited(pdf);
  // Each round opens the file as the one before has left it, so the second and the third find a
  // page that was added in another session.
  for (const istrview row : {u"Row1", u"Row2", u"Row3"}) {
    Typed typed(edited, row);
    typed.Type(u" has so many words now that the row which they are in needs room for three lines");
    EXPECT_TRUE(typed.HasRoom()) << istrtoUTF8(row);
    edited.SaveAndReopen(false);
  }
  // The rows that no longer fit join those on the page which is there. A new page in each session
  // would give four.
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_TRUE(vnkPageIsAdded(edited.page(1))) << "then all that stands there goes on, however short it is";
  for (const istrview row : {u"Row5", u"Row6", u"Row7"}) EXPECT_NE(placeOf(edited.page(1), row), "") << istrtoUTF8(row);
}

// On its new page nothing but its cells tells that a row of a table without lines isn't two lines of text.
TEST(ColumnFlow, CellsStayCellsOnTheNextPage) {
  std::string table = "BT /F 5 Tf " + column(10, 92, 0, 3);
  int y = 70;
  for (const char* name : {"Apples", "Beans", "Carrots", "Dates", "Eggs"}) {
    const auto add = [&](int x, int down, const std::string& text) {
      // The same line of words in each row, and each description goes on 5 below in a second line.
      // The rows stand 13 apart, from 70 down to 18.
      table += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y - down) + " Tm (" + text + ") Tj ";
    };
    add(10, 0, name);
    add(50, 0, "They come from the");
    add(50, 5, "garden of " + std::string(name));
    add(100, 0, "12." + std::to_string(y));
    y -= 13;
  }
  const EditedPage edited(pages(table + "ET", "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  Typed typed(edited, u"Beans");
  typed.Type(u" has so many words now that its row needs room for more lines");
  // Everything known about the texts is dropped, so the cells of the second page have to be found
  // from the page alone.
  vnkDocRereadTexts(edited.doc());
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(1), stories), 0);
  std::vector<std::string> texts;
  for (const DKTLStory* story : stories) texts.push_back(istrtoUTF8(dkTLGetStr(*story, 0, dkTLStoryEnd(*story))));
  // Eggs is the last row, at 18, which gives the price "12.18". Its two lines have to be one text
  // with a blank between them, and the three cells three texts.
  for (const char* cell : {"Eggs", "They come from the garden of Eggs", "12.18"})
    EXPECT_TRUE(std::ranges::find(texts, cell) != texts.end()) << cell << testing::PrintToString(texts);
}

// Nothing of a line is lost that is drawn in pieces, or as wide as such a piece.
TEST(ColumnFlow, DottedAndThickLinesOfATableGoOnWithItsRows) {
  std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  // 27 short strokes, at 16, 18 and so on up to 68, all in one path. With two points each that
  // makes the 54 expected below.
  for (int y = 16; y < 70; y += 2) table += "97 " + std::to_string(y) + " m 97 " + std::to_string(y + 1) + " l ";
  // The bars are 3.6 high and lie across the edges of rows: the first reaches from 28.2 to 31.8,
  // over the edge at 30.
  table += "S 1 0 0 rg 80 28.2 8 3.6 re 80 36.2 8 3.6 re 80 60.2 8 3.6 re f";
  const EditedPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  const DrawnPage before(edited.doc(), 4, 0);
  const auto countOf = [&edited](bool bars) {  // corners
    std::uint32_t count = 0;
    for (const int page : {0, 1}) {
      const DKGroup* root = dkPageGetContent(edited.page(page))->root;
      for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
        const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
        // Bars are told by their fill, and the dots by standing at 97, apart from the lines of the
        // table. Points are added up over both pages, so it doesn't matter into how many paths
        // they were divided.
        if (path && !path->excluded && path->fill == bars && (bars || rectCentre(each->bbox).x == 97))
          count += path->path.pointCount;
      }
    }
    return count;
  };
  const std::uint32_t dots = countOf(false), corners = countOf(true);
  ASSERT_EQ(dots, 54U);
  constexpr istrview kLong = u" has so many words now that the row which they are in needs room for three lines";
  Typed typed(edited, u"Row2");
  typed.Type(kLong);
  ASSERT_EQ(placeOf(edited.page(1), u"Row7").substr(0, 3), "12 ");
  // What goes over and what stays must add up to all there was: a piece that was lost at the
  // break, or stands on both pages, changes the sum.
  EXPECT_EQ(countOf(false), dots);
  EXPECT_EQ(countOf(true), corners);
  typed.Delete(kLong.size());
  EXPECT_LT(before.Difference(DrawnPage(edited.doc(), 4, 0)), 0.1);
}

// Text passes a table that stands at the foot of a page with its caption, but not when its own rows grow.
TEST(ColumnFlow, RowsOfAPlacedTableGoOnToo) {
  // A caption in smaller type between the text and the table makes it one that has its own place
  // on the page, with six rows from 62 down to 14.
  const std::string table =
      "BT /F 5 Tf " + column(10, 90, 0, 3) + "/F 4 Tf 1 0 0 1 40 66 Tm (Table 1: Rows) Tj ET " + ruledTable(6);
  const EditedPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  Typed typed(edited, u"Row2");
  typed.Type(u" has so many words now that the row which they are in needs room for some more lines than it has today");
  EXPECT_TRUE(typed.HasRoom());
  // The table is divided between its rows and not sent over as a whole: Row3 stays and Row6 goes.
  EXPECT_NE(placeOf(edited.page(), u"Row3"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Row6").substr(0, 3), "12 ") << placeOf(edited.page(1), u"Row6");
}

// Nothing moves for a question that becomes longer, so its letters come closer to each other.
TEST(ColumnFlow, LabelsOfAFormGiveALittleBeforeTheyLoseText) {
  std::string content = "BT /F 5 Tf 7 TL 1 0 0 1 10 90 Tm ";
  for (const char* question : {"Do you sleep well?", "Do you eat much in the morning?", "Do you drink coffee?",
                               "Do you walk at all?", "Did you dream?", "Are you tired?"})
    content += "(" + std::string(question) + ") Tj 90 0 Td (yes) Tj 20 0 Td (no) Tj -110 0 Td T* ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 20 60 30]>>]>>");
  const EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 4);
  const std::string next = placeOf(edited.page(), u"drink");
  Typed typed(edited, u"Do you eat");
  typed.Type(u" and rest");
  EXPECT_TRUE(typed.HasRoom());
  // Nine letters more still fit when the text gets a little smaller and closer.
  EXPECT_LT(typed.Size(), 5);
  EXPECT_NE(placeOf(edited.page(), u"and rest"), "");
  typed.Type(u" and all that people do when they should be asleep");
  EXPECT_FALSE(typed.HasRoom());
  // Shrinking is given up altogether once even that doesn't make room, and the text has its 5
  // points again.
  EXPECT_NEAR(typed.Size(), 5, 1e-6) << "smaller letters wouldn't help";
  // 9 and 50 letters were typed. Deleting both has to bring back size and spacing, also after the
  // text had found no room.
  typed.Delete(59);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
  EXPECT_EQ(placeOf(edited.page(), u"drink"), next);
}

// Program text with values below each other reads as columns, though each line is one text.
TEST(ColumnFlow, TextsThatAreReadAsTwoLinesMoveOnce) {
  std::string content = "BT /F 5 Tf " + column(10, 90, 0, 3) + "1 0 0 1 12 60 Tm 8 TL ";
  for (const char* name : {"Apples", "Sloes", "Cherry", "Dates"})
    content += "(" + std::string(name) + std::string(30, ' ') + "Value of " + name + ") Tj T* ";
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int before = heightOf(u"Dates");
  Typed(edited, u"101 goes").Type(kSentence);
  EXPECT_LT(heightOf(u"Dates"), before);
  // From "Sloes" to "Dates" it is two lines of 8, so -16. A line that was moved once for each of
  // the two texts it is read as would be too low by then.
  EXPECT_EQ(heightOf(u"Dates") - heightOf(u"Sloes"), -16);
  // Both halves of a line have to stay at one height, give or take the rounding.
  EXPECT_NEAR(heightOf(u"Value of Dates"), heightOf(u"Dates"), 1);
}

TEST(ColumnFlow, TitlesOfTwoLinesGoOnWithTheTextBelowThem) {
  // The title has two lines of 8 points, at 42 and 33, and two lines of text below it, from 24 on.
  const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 7) +
                                    "/F 8 Tf 1 0 0 1 10 42 Tm (How the title of this) Tj 0 -9 Td (part began) Tj /F 5 "
                                    "Tf " +
                                    column(10, 24, 50, 2) + "ET",
                                "BT /F 5 Tf " + column(10, 90, 26, 13) + "ET"));
  Typed typed(edited, u"103 goes");
  for (int i = 0; i < 4; ++i) {
    typed.Type(kSentence);
    // Asked after each sentence, as the break comes closer line by line. Each line of the title
    // has to be on the page just as long as the text below it is.
    const bool stays = !placeOf(edited.page(), u"150").empty();
    EXPECT_EQ(!placeOf(edited.page(), u"How the").empty(), stays) << i;
    EXPECT_EQ(!placeOf(edited.page(), u"part began").empty(), stays) << i;
  }
  // In the end 150 must have gone over, or the loop would never have seen the title move.
  EXPECT_NE(placeOf(edited.page(1), u"150"), "");
}
