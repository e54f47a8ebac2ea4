// Text that is taken out leaves no hole, and what comes back stands as the author's program would have set it.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/flow/tree/treemoves.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "tests/corvan2/flowingpages.h"

// Takes text out of small PDFs and checks what closes the gap, what comes back from the next page,
// and what has to stay. Three ways lead there: deleting a selection within its story,
// vnkPageDeleteText() with a range of the marked text, and vnkPageTakeNodes() with a set of
// visuals. A range counts letters of the text as it was read, so it has to come from the page
// before the change. The places to compare are noted before it, too; placeOf() gives them as text,
// left and bottom, and an empty one when the word isn't on the page. The last test asks
// VNKTreeMoves alone.
TEST(TakenOut, ColumnsBehindItAreLevelAgain) {
  // Two paragraphs.
  constexpr istrview kText =
      u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.\n"
      u"106 goes on with words to its eng 107 goes on with words to its enh 108 ends iti.\n";
  // Six lines go from the first page, so 124 to 129 fill it up and 130 leads the next one. Of 12
  // lines there six are left, three in each column, and the right one begins with 133. Of 18 there
  // are 12 left, and it begins with 136.
  const struct {
    int lines;  // of each column of the last page; the next paragraph had little more room than it needs to begin
    istrview right, then;
  } kCases[] = {{6, u"130", u"133"}, {9, u"133", u"136"}};
  for (const auto& [lines, right, then] : kCases) {
    const PaperPage edited(
        pages("BT /F 5 Tf " + column(10, 90, 0, 12) + column(105, 90, 12, 12) + "ET",
              "BT /F 5 Tf " + column(10, 90, 24, lines) + column(105, 90, 24 + lines, lines) + "ET"));
    // These are the heads of both columns before the change. Afterwards other lines must stand
    // exactly there.
    const std::string left = placeOf(edited.page(1), u"124"), head = placeOf(edited.page(1), right);
    Typed(edited, kText).Delete(kText.size());
    EXPECT_EQ(placeOf(edited.page(1), u"130"), left);
    EXPECT_EQ(placeOf(edited.page(1), then), head);
  }
}

// Their lines are higher than those of the text.
TEST(TakenOut, AHeadingOrFormulaStaysAsFarBelowTheTextAsItWas) {
  // Lines are 6 apart, so the paragraph of three that goes takes 18 points with it: 44 becomes 62,
  // and 42 becomes 60. The formula has a raised part in a larger font, which makes its line higher
  // than its neighbours.
  const struct {
    const char* content;
    istrview word;
    const char *place, *then;  // three lines higher
  } kCases[] = {
      {"/F 9 Tf 1 0 0 1 10 47 Tm (Headings) Tj ", u"Headings", "10 44", "10 62"},
      {"1 0 0 1 10 44 Tm (fx goes on with words) Tj /F 6 Tf 1 0 0 1 59.5 46 Tm (to its) Tj ", u"fx", "10 42", "10 60"}};
  for (const auto& [content, word, place, then] : kCases) {
    const EditedPage edited(PdfBuilder::Page(
        "BT /F 5 Tf " + column(10, 90, 0, 6) + content + "/F 5 Tf " + column(10, 33, 6, 3) + "ET", kFonts));
    // The caret is set behind a word in the middle line, and the selection then grows to the whole
    // paragraph, 103 to 105.
    DKTLSelection gone = placeBehind(edited.page(), u"104 goes");
    dkTLSelectParagraph(gone);
    // If the word didn't start here, the place expected after the deletion would say nothing about
    // the distance.
    ASSERT_EQ(placeOf(edited.page(), word), place);
    ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
    EXPECT_EQ(placeOf(edited.page(), word), then);
  }
}

TEST(TakenOut, ABoxedTitleStaysWithItsText) {
  constexpr char kBold[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/"
      "Helvetica-Bold>>>>";
  // The box is 10 high and the lines that go free about 12. It would fit by itself, but its title
  // would then stand at the foot of a page with its text on the next one.
  const PaperPage edited(pages(
      "BT /F 5 Tf " + column(10, 90, 0, 13) + "ET",
      "0.5 w 10 84 80 10 re S BT /B 5 Tf 1 0 0 1 30 87 Tm (Boxed) Tj /F 5 Tf " + column(10, 76, 13, 10) + "ET", kBold));
  const std::string place = placeOf(edited.page(1), u"Boxed");
  constexpr istrview kGone = u" 104 goes on with words to its ene 105 ends itf.";
  Typed(edited, kGone).Delete(kGone.size());  // leaves room for the box alone
  // An empty place means that the title is not on the first page. The check below makes sure that
  // it wasn't lost, either.
  EXPECT_EQ(placeOf(edited.page(), u"Boxed"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Boxed"), place);
}

TEST(TakenOut, NothingComesBackToACover) {
  // The title loses its second and third line, 28 points at this leading, which is room for
  // several lines of the text. That text must still begin on its own page.
  const PaperPage edited(
      pages("BT /F 14 Tf 14 TL 10 84 Td (A long title that goes on) Tj T* (in its second line and) Tj T* (in the third "
            "one) Tj /F 5 Tf 0 -12 Td (Anna Green) Tj ET 0.8 g 10 10 180 28 re f",
            "BT /F 5 Tf " + column(10, 90, 0, 13) + "ET"));
  const std::string head = placeOf(edited.page(1), u"100");
  // The title is drawn as three lines, but its story has a single blank where one line goes on in
  // the next, so the words to delete are written without breaks.
  constexpr istrview kGone = u" that goes on in its second line and in the third one";
  DKTLSelection gone = placeBehind(edited.page(), kGone);
  // placeBehind() leaves a caret behind the words. Moving its first end back by their length
  // selects just them.
  gone.first -= static_cast<std::uint32_t>(kGone.size());
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  EXPECT_EQ(placeOf(edited.page(1), u"100"), head);
}

// Where text would stand if its column had no end, there are notes.
TEST(TakenOut, WhatHadGoneOnAboveNotesIsBackAfterSavingToo) {
  // The rule at 26 and the notes at 20 and 15 take the foot of the first page. The columns above
  // them end after ten lines, though the next page has room for 13.
  const std::string notes =
      "ET 0.5 w 10 26 m 60 26 l S BT /F 4 Tf 1 0 0 1 10 20 Tm (1 A note that tells more of this, and is set across "
      "both "
      "of the columns) Tj 1 0 0 1 10 15 Tm (2 Another note, which nobody has to read who knows the first one well) Tj "
      "ET";
  PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 10) + column(105, 90, 10, 10) + notes,
                         "BT /F 5 Tf " + column(10, 90, 20, 13) + column(105, 90, 33, 5) + "ET"));
  const DrawnPage before(edited.doc(), 2, 0);
  // The last words occur once, so the end of what was typed can be found again after saving. The
  // length of the whole then tells how far to delete.
  const istr text = istr(kSentence) + istr(kSentence) + u" So it ends.";
  Typed(edited, u"103 goes").Type(text);
  // The document is opened anew, so what the editor kept in memory about the first change is gone.
  // The text has to find its way back by what the saved pages hold.
  edited.SaveAndReopen(false);
  Typed(edited, u"So it ends.").Delete(text.size());
  // The drawing from before any change is compared with one made after typing, saving and
  // deleting.
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2, 0)), 3);
}

// Prices stand beside the middle of two lines: they are read with them, not one after the other.
TEST(TakenOut, AThingGoesWithItsPriceAndItsPicture) {
  std::string content;
  const char* const things[][2] = {{"Stone mug", "Blue, 300 ml"}, {"Large teapot", "Grey, 1 litre"}, {"Pot", "Red"}};
  for (int i = 0; i < 3; ++i) {
    // Things are 60 apart: the first line stands at y, the second 14 below it and the price 7
    // below, between the two. The pictures have their feet at 674, 614 and 554.
    const int y = 700 - 60 * i;
    const auto line = [&](int x, int down, const std::string& words) {
      content +=
          "BT /F 10 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y - down) + " Tm (" + words + ") Tj ET ";
    };
    content += "q 44 0 0 44 50 " + std::to_string(y - 26) + " cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
    line(110, 0, things[i][0]);
    line(110, 14, things[i][1]);
    line(500, 7, std::to_string(i + 3) + "6.00");
  }
  const EditedPage edited(letterPage(content));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The range runs from the first word of the middle thing to the end of its price. The five
  // letters added are those of "46.00".
  const std::size_t first = text.text.find(u"Large"), end = text.text.find(u"46.00") + 5;
  const istr marked = text.text.substr(first, end - first);
  // Neither the price above nor the name below may lie within the range. That holds only when each
  // price is read along with its own two lines.
  EXPECT_EQ(marked.find(u"36.00"), istr::npos);
  EXPECT_EQ(marked.find(u"Pot"), istr::npos);
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  std::vector<double> pictures;
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  // The walk goes over the whole tree, so pictures within groups are found, too.
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Image) pictures.push_back(std::round(each->bbox.bottom));
  // The picture of the pot came up from 554 to 614. A third entry would mean that the one of the
  // teapot had stayed.
  EXPECT_EQ(pictures, (std::vector<double>{674, 614}));
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  EXPECT_EQ(std::lround(now.boxes[now.text.find(u"56.00")].bottom - text.boxes[text.text.find(u"56.00")].bottom), 60);
}

// Two figures of a row may be written as one text; on a page that is turned nothing comes up.
TEST(TakenOut, TheNumberOfThePageStays) {
  std::vector<std::string> contents;
  for (int page = 0; page < 2; ++page) {
    std::string content = "BT /F 10 Tf 14 TL 1 0 0 1 40 780 Tm ";
    for (int i = 0; i < 90; ++i)
      content += (i % 45 == 0 && i > 0 ? "1 0 0 1 320 780 Tm (" : "(") + std::to_string(200 * page + 100 + i) +
                 " is what this line is about.) Tj T* ";
    // The number stands at 140 below the right column, whose last line is at 164. It is so near
    // that it might be taken for one more line of the text.
    contents.push_back(content + "1 0 0 1 420 140 Tm (-" + std::to_string(page + 2) + "-) Tj ET");
  }
  PdfBuilder pdf = pages(contents[0], contents[1]);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const std::string number = placeOf(edited.page(), u"-2-");
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  constexpr istrview kLine = u"150 is what this line is about.";
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(kLine), kLine.size()}), 0);
  // The lines of the column may come up, but the number has to keep both its left and its bottom.
  EXPECT_EQ(placeOf(edited.page(), u"-2-"), number);
}

TEST(TakenOut, AllFiguresOfATurnedRowGo) {
  std::string content = "BT /F 9 Tf ";
  const char* const rows[][4] = {{"Lowest", "15.9", "19.9", "14.6"},
                                 {"Second", "16.9", "11.2", "16.7"},
                                 {"Middle", "22.7", "13.4", "18.9"},
                                 {"Fourth", "21.6", "11.5", "19.9"},
                                 {"Highest", "33.8", "18.2", "15.6"}};
  for (int i = 0; i < 5; ++i) {
    const std::string x = std::to_string(100 + 14 * i);
    // The matrix 0 1 -1 0 turns the text so that it runs upwards. Rows are therefore 14 apart in
    // x, and within a row the name begins at height 100 and the figures at 200.
    content += "0 1 -1 0 " + x + " 100 Tm (" + rows[i][0] + ") Tj 0 1 -1 0 " + x + " 200 Tm [";
    // A negative number in TJ moves on by thousandths of the font size. At 9 points, -2000 is a
    // gap of 18 and -980 one of about 9, so the last two figures stand closer together, and all
    // three belong to one TJ.
    for (int column = 1; column < 4; ++column)
      content += std::string("(") + rows[i][column] + (column == 2 ? " ) -980 " : " ) -2000 ");
    content += "] TJ ";
  }
  const EditedPage edited(letterPage(content + "ET"));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const std::size_t first = text.text.find(u"Middle"), end = text.text.find(u"18.9") + 4;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  // Each of these words occurs once in the table, so an empty place proves that this row's own
  // figure is gone.
  for (const istrview gone : {u"Middle", u"22.7", u"13.4", u"18.9"}) EXPECT_EQ(placeOf(edited.page(), gone), "");
  // The neighbours are drawn the same way, 14 points to either side, and must keep their figures.
  for (const istrview left : {u"Fourth", u"21.6", u"16.7", u"15.6"}) EXPECT_NE(placeOf(edited.page(), left), "");
}

// The lines around a table and between its columns end where it does, in whatever pieces they are drawn.
TEST(TakenOut, LinesEndWithTheRowsThatAreLeft) {
  // Once each side consists of five pieces of 20, one for each row. Once it is a single piece of
  // 100, and a row without columns follows below, which the sides don't reach.
  for (const bool pieces : {true, false}) {
    std::string content = "BT /F 9 Tf ";
    const auto add = [&content](int x, int y, const std::string& text) {
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
    };
    for (int row = 0; row < 5; ++row)
      for (int column = 0; column < 3; ++column)
        add(64 + 150 * column, 686 - 20 * row,
            std::string(1, static_cast<char>('a' + column)) + std::to_string(10 + row));
    if (!pieces) add(64, 586, "All of these are ready");
    content += "ET ";
    const int foot = pieces ? 600 : 580;
    // The lines are thin filled rectangles, not strokes, so they have a box with a height of their
    // own.
    for (int y = 700; y >= foot; y -= 20) content += "60 " + std::to_string(y) + " 450 .4 re f ";
    for (const int x : {60, 210, 360, 510})
      for (int y = 600; y < 700; y += pieces ? 20 : 100)
        content += std::to_string(x) + " " + std::to_string(y) + " .4 " + (pieces ? "20" : "100") + " re f ";
    const EditedPage edited(letterPage(content));
    const DKPageText text = vnkPageGetMarkedText(edited.page());
    // The range covers the fourth row, which stands between 640 and 620, from its first cell to
    // its last.
    const std::size_t first = text.text.find(u"a13"), end = text.text.find(u"c13") + 3;
    ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
    std::set<long> feet;
    long lowest = 1000;
    for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) {
      lowest = std::min(lowest, std::lround(each.box.bottom));
      // More than 30 can only be a side drawn in one piece, as pieces are 20 high and the lines
      // across are 0.4.
      if (each.box.height() > 30) feet.insert(std::lround(each.box.bottom));
    }
    // One row of 20 is gone, so the lowest line comes up from 600 to 620, or from 580 to 600.
    EXPECT_EQ(lowest, foot + 20);
    // A side in one piece must get shorter: its foot goes from 600 to 620, where the columns now
    // end. In pieces none is tall enough to be listed, so the set stays empty.
    EXPECT_EQ(feet, pieces ? std::set<long>() : std::set<long>{620});
  }
}

TEST(TakenOut, ALineThatClosesAListStaysWithoutItsSum) {
  // The line is at 630, below the sum at 652, and runs under all three columns. It closes the list
  // and not only the sum.
  std::string content = "60 630 440 1 re f BT /F 10 Tf ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  // The rows are 16 apart, at 700, 684 and 668, and the sum at 652 follows at the same distance.
  for (int row = 0; row < 3; ++row)
    add(64, 700 - 16 * row, "Cannon"), add(300, 700 - 16 * row, "2"), add(400, 700 - 16 * row, "$100");
  add(90, 652, "Subtotal:"), add(400, 652, "$600"), add(64, 600, "What comes next is told here");
  const EditedPage edited(letterPage(content + "ET"));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  ASSERT_EQ(placeOf(edited.page(), u"What"), "64 597");
  const std::size_t first = text.text.find(u"Sub"), end = text.text.find(u"$600") + 4;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const std::vector<Rect> rules = vnkPageFindRules(edited.page());
  ASSERT_EQ(rules.size(), 1U);
  // The line comes up by the 16 of the row that goes, from 630 to 646, and stands below the last
  // item as it stood below the sum.
  EXPECT_NEAR(rules.front().bottom, 646, 1);
  // The text below keeps its distance from the line: 597 + 16 = 613.
  EXPECT_EQ(placeOf(edited.page(), u"What"), "64 613");
}

TEST(TakenOut, WhatFollowsComesBackOnPaperToo) {
  constexpr int kLines = 51;  // of a column
  std::vector<std::string> contents;
  for (int page = 0; page < 2; ++page) {
    std::string content = "BT /F 10 Tf 14 TL 1 0 0 1 40 780 Tm ";
    // Every third line ends a paragraph, so 103 to 105 are one. The first page runs from 100 to
    // 201 and the next one from 300.
    for (int i = 0; i < 2 * kLines; ++i)
      content += (i == kLines ? "1 0 0 1 320 780 Tm (" : "(") + std::to_string(200 * page + 100 + i) +
                 (i % 3 == 2 ? " ends it.) Tj T* " : " goes on with words, and some more to its end) Tj T* ");
    contents.push_back(content + "ET");
  }
  PdfBuilder pdf = pages(contents[0], contents[1]);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  const std::string foot = placeOf(edited.page(), u"201");
  DKTLSelection gone = placeBehind(edited.page(), u"104 goes");
  dkTLSelectParagraph(gone);
  ASSERT_EQ(vnkChangeStory(*gone.story, [&](DKTLStory&) { return dkTLSelectionDelete(gone); }), 0);
  // Three lines go, and the three of the next page's first paragraph, 300 to 302, take their room.
  // Its last line must then stand exactly where 201 stood.
  EXPECT_EQ(placeOf(edited.page(), u"302"), foot);
}

// A word about them goes alone.
TEST(TakenOut, TheCurvesAroundATextStay) {
  // The frame, two curves and three squares make up a chart. One word stands near its top, another
  // in the midst of the curves, and a caption below.
  std::string content = "q 100 400 300 200 re S 120 420 m 200 440 l 300 500 l 380 590 l S 120 430 m 380 560 l S ";
  for (const int x : {140, 220, 300}) content += std::to_string(x) + " 450 8 8 re f ";
  const EditedPage edited(
      letterPage(content + "Q BT /F 10 Tf 110 586 Td (Model) Tj ET BT /F 10 Tf 130 520 Td (Factor at the peak) Tj ET " +
                 "BT /F 10 Tf 100 380 Td (What it shows) Tj ET"));
  // The boxes are noted before the deletion, in the order in which they are found.
  const std::vector<VNKDrawn> drawn = vnkPageFindDrawn(edited.page());
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  constexpr istrview kGone = u"Factor at the peak";
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(kGone), kGone.size()}), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Factor"), "");
  const std::vector<VNKDrawn> left = vnkPageFindDrawn(edited.page());
  // The count comes first, as the loop below compares both lists index by index.
  ASSERT_EQ(left.size(), drawn.size());
  // Equal boxes mean that nothing was moved or cut to close the gap of the word, although the
  // curves run around it.
  for (std::size_t i = 0; i < left.size(); ++i) EXPECT_TRUE(rectEqual(left[i].box, drawn[i].box)) << i;
}

TEST(TakenOut, ABlankLineAboveAParagraphStays) {
  // Lines are 14 apart, and a blank one stands above the paragraph, at 700 to 672, and below it,
  // at 658 to 630.
  const EditedPage edited(letterPage(
      "BT /F 12 Tf 1 0 0 1 72 700 Tm (State) Tj 1 0 0 1 72 672 Tm (All of it can be saved, too.) Tj 1 0 0 1 100 658 Tm "
      "(/home/user/state) Tj 1 0 0 1 72 630 Tm (You can also save others.) Tj ET"));
  const std::string place = placeOf(edited.page(), u"All of it");
  const DKTLSelection gone = placeBehind(edited.page(), u"All of it can be saved, too.");
  std::unordered_set<const DKVisual*> texts;
  // Only the line that holds the end of the selection gives its visuals: it begins before that end
  // and doesn't end before it.
  for (const DKTLLine& line : gone.story->lines)
    if (line.first < gone.last && line.end >= gone.last) texts.insert(line.texts.begin(), line.texts.end());
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), texts), 0);
  // The path is indented to 100 and the line that went to 72, so four letters are cut from one
  // place and three from the other. What remains are the heights, which must be equal: the blank
  // line above is still there.
  EXPECT_EQ(placeOf(edited.page(), u"/home").substr(4), place.substr(3));
}

// The blank line below it stays, too: others tell how much white a paragraph has.
TEST(TakenOut, TheFirstParagraphOfAPageTakesOnlyItsOwnWhite) {
  // The paragraphs begin at 700, 638 and 600. The first gap is wide, 48 from the last line to the
  // next, while the second one is 24.
  const EditedPage edited(letterPage(
      "BT /F 12 Tf 14 TL 72 700 Td (All of it can be saved, too, and is kept there) Tj T* (for a year.) Tj 0 -48 Td "
      "(You can also save others, which are then kept) Tj T* (for a month.) Tj 0 -24 Td (Each of them has a name and "
      "a place, as all) Tj T* (people see.) Tj ET"));
  const DKTLSelection gone = placeBehind(edited.page(), u"for a year.");
  std::unordered_set<const DKVisual*> texts;
  // The paragraph is the first of its story, so all lines that begin before the caret belong to
  // it.
  for (const DKTLLine& line : gone.story->lines)
    if (line.first < gone.last) texts.insert(line.texts.begin(), line.texts.end());
  // One visual for each of the two lines; with more or fewer, the place below would be that of
  // another case.
  ASSERT_EQ(texts.size(), 2U);
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), texts), 0);
  // The second paragraph started 62 below the first one. It comes up by clearly less than that, so
  // part of the wide white stays above it.
  EXPECT_EQ(placeOf(edited.page(), u"You can"), "72 672");
}

TEST(TakenOut, TheFirstItemLeavesTheWhiteAboveItsList) {
  // The items are 12 apart, but the list begins 30 below the sentence above it. The second item
  // has to come up by one line and leave those 30 as they were.
  const EditedPage edited(
      letterPage("BT /F 10 Tf 1 0 0 1 72 700 Tm (It has these parts.) Tj 1 0 0 1 90 670 Tm (\\267) Tj 1 0 0 1 108 670 "
                 "Tm (The role "
                 "of all) Tj 1 0 0 1 90 658 Tm (\\267) Tj 1 0 0 1 108 658 Tm (What they need, which) Tj 1 0 0 1 108 "
                 "646 Tm (is more "
                 "than one line) Tj 1 0 0 1 90 634 Tm (\\267) Tj 1 0 0 1 108 634 Tm (An end) Tj ET"));
  const std::string place = placeOf(edited.page(), u"The role");
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // The 15 letters are "The role of all", without the bullet, which is a text of its own at 90.
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(u"The role"), 15}), 0);
  // What is compared is the words at 108. The second item now stands where the first one was, not
  // right below the sentence.
  EXPECT_EQ(placeOf(edited.page(), u"What they"), place);
}

TEST(TakenOut, AnItemTakesItsBulletAlongThoughItHoldsOthers) {
  // Ponds is indented by 8 and so belongs to Gardens, while Houses is on the level of Gardens
  // again.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 5 Tf 1 0 0 1 10 80 Tm (\\267) Tj 8 0 Td (Gardens) Tj 0 -6 Td (\\267) Tj 8 0 Td (Ponds) "
                       "Tj -16 -6 Td (\\267) Tj "
                       "8 0 Td (Houses) Tj ET",
                       kFonts));
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  const auto texts = vnkNodeGetTexts(*tree.root);
  const auto gone = std::ranges::find(texts, u"Gardens", [](const VNKNode* text) { return vnkTextGetLetters(*text); });
  ASSERT_NE(gone, texts.end());
  // Only the visual of the word is handed over. Its bullet must be found from the tree, and the
  // item within it must not go along.
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), {(*gone)->visuals.front()}), 0);
  const istr left = vnkPageGetMarkedText(edited.page()).text;
  // Three bullets were drawn. Two left means that one went with Gardens, while Ponds and Houses
  // kept theirs.
  EXPECT_EQ(std::ranges::count(left, u'\u2022'), 2) << istrtoUTF8(left);
}

// A title of a browser's page brings its own white, which stays when the text above it goes.
TEST(TakenOut, ATitleOfABrowserStaysAsFarBelowWhatIsAboveIt) {
  // The lines stand at 700 and 688 and the title at 648, which is 40 below the second one.
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 60 700 Td (class Above) Tj 40 -12 Td (class Own of it) Tj /F 16 Tf -40 -40 Td (Its title) Tj ET"));
  // Chromium writes its PDFs with Skia, which leaves this entry. It must be set before the
  // deletion, when the page is looked at.
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  const std::string title = placeOf(edited.page(), u"Its title");
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  constexpr istrview kGone = u"class Own of it";
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {text.text.find(kGone), kGone.size()}), 0);
  // The left is 60, so the height begins at the fourth letter. The title comes up by the 12 of the
  // line that went and stays 40 below the other one.
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"Its title").substr(3)), std::stoi(title.substr(3)) + 12);
}

// Word processors paint such shadows as pictures.
TEST(TakenOut, ASoftShadowGoesWithItsWords) {
  std::string content;
  for (int i = 0; i < 4; ++i) {
    const std::string y = std::to_string(700 - 20 * i), shadow = std::to_string(692 - 20 * i);
    // A shadow is 26 high but rows are only 20 apart, so each overlaps its neighbours by 6.
    // Touching a line is therefore not enough to tell which shadow is its own.
    content += "q 120 0 0 26 92 " + shadow + " cm /S Do Q BT /F 10 Tf 1 0 0 1 100 " + y + " Tm (" +
               std::to_string(100 + i) + " of the many dishes) Tj ET ";
  }
  PdfBuilder pdf = letterPage(content, std::string(kFonts) + "/XObject<</S 5 0 R>>");
  const std::string image = "/Type/XObject/Subtype/Image/Width 12/Height 4/BitsPerComponent 8/ColorSpace/DeviceGray";
  // The resources name the picture as object 5, and this stream names its mask as object 6. So the
  // picture must be added first and the mask right after it.
  pdf.AddStream(image + "/SMask 6 0 R", std::string(48, '\0'));
  std::string letters(48, '\0');
  // In a soft mask 0 is clear. Only these few samples show anything, so most of the picture's box
  // can't be seen.
  for (std::size_t i = 14; i < 34; i += 3) letters[i] = '\x60';
  pdf.AddStream(image, letters);
  const EditedPage edited(pdf);
  const auto getShadows = [&edited] {
    std::vector<double> shadows;
    for (DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      if (each->kind == DKVisualKind::Image) shadows.push_back(std::round(each->bbox.bottom));
    return shadows;
  };
  const DKTLSelection gone = placeBehind(edited.page(), u"101 of");
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), {gone.story->lines[dkTLLineOf(*gone.story, gone.caret())].texts.front()}),
            0);
  // The shadow at 672 went with its words, and the two below came up by 20, from 652 and 632.
  EXPECT_EQ(getShadows(), (std::vector<double>{692, 672, 652}));
}

// The title of the next job stands nearer to the last item than items do to each other.
TEST(TakenOut, AJobGoesWithItsDateBelowTheItemsOfAnotherOne) {
  std::string content;
  const auto line = [&content](int x, int y, const std::string& words) {
    content += "BT /F 10 Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + words + ") Tj ET ";
  };
  // The items stand 13, 27 and 41 below their title, so 14 apart, but the second title at 647 is
  // only 12 below the last item at 659. Distance alone would count it among those items.
  for (const int y : {700, 647}) {
    line(50, y, "Teacher " + std::to_string(y));
    line(450, y, "Since " + std::to_string(y));
    for (const int down : {13, 27, 41}) line(50, y - down, "\\225"), line(62, y - down, "What was done there");
  }
  line(50, 580, "Education");
  const EditedPage edited(letterPage(content));
  std::unordered_set<const DKVisual*> job;
  for (DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Text && each->bbox.top < 660 && each->bbox.top > 600) job.insert(each);
  // Title and date make two, and three items with a bullet each make six.
  ASSERT_EQ(job.size(), 8U);
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), job), 0);
  EXPECT_EQ(placeOf(edited.page(), u"Since 647"), "");
  // Education stood at 580, so it must have come up by more than 40, most of the 53 between the
  // two jobs.
  EXPECT_GT(std::stoi(placeOf(edited.page(), u"Education").substr(3)), 620);
}

// Some programs draw the sides of a table anew for each row: those below the line of a row that goes come up with it.
TEST(TakenOut, TheSidesOfLowerRowsComeUp) {
  std::string content = "0.5 w ";
  // Each row draws its lower line, its left side and its right side. The right one begins 1.5
  // above the row, so it crosses the line there instead of ending at it.
  for (int row = 0; row < 4; ++row) {
    const int foot = 680 - 20 * row;
    const std::string bottom = std::to_string(foot);
    content += "50 " + bottom + " m 350 " + bottom + " l S 50 " + std::to_string(foot + 20) + " m 50 " + bottom +
               " l S 350 " + std::to_string(foot + 21.5) + " m 350 " + bottom + " l S BT /F 9 Tf 1 0 0 1 55 " +
               std::to_string(foot + 6) + " Tm (Town) Tj ET ";
  }
  const EditedPage edited(letterPage(content));
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  const VNKNode *rule = nullptr, *side = nullptr;  // below the first row, and of the second one
  vnkNodeForEach(*tree.root, [&](const VNKNode& node) {
    if (node.kind != VNKNodeKind::Drawn) return;
    // A flat box at 680 is the line below the first row. The sides are 20 and more high and can't
    // be meant.
    if (node.box.height() < 1 && std::fabs(node.box.top - 680) < 1) rule = &node;
    // The left side of the second row reaches from 680 down to 660. The limit of 51 keeps out the
    // right side, at 350.
    if (node.box.right < 51 && std::fabs(node.box.bottom - 660) < 1) side = &node;
  });
  ASSERT_TRUE(rule && side);
  VNKTreeMoves moves(tree);
  // 20 is the height of a row: the line is told to take that much less, as when the row above it
  // goes.
  moves.Grow(*rule, -20);
  // The side begins at the line and belongs to a lower row, so it has to move by the whole 20 and
  // not be shortened.
  EXPECT_EQ(moves.Of(*side), -20);
}
