// Papers of word processors and typesetters keep their parts together: figures with frames and captions, columns below
// titles, feet, and amounts at the edge.
#include "corvan2/page/readpage.h"
#include "corvan2/page/tree/nodeslike.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/edit/dkreplace.h"
#include "tests/corvan2/flowingpages.h"

// Paragraphs of three lines.
static std::string textOf(int first, int count, int left = 50, int top = 767, int size = 10) {
  // Tm sets the start of the first line outright, and each T* then goes down by the 14 of TL. The
  // last baseline is thus top - 14 * (count - 1): textOf(0, 21) begins at 767 and ends at 487.
  std::string text = "BT /F " + std::to_string(size) + " Tf 14 TL 1 0 0 1 " + std::to_string(left) + " " +
                     std::to_string(top) + " Tm ";
  // Line i bears the number 100 + i, by which the tests find it: 103 is the first line of the
  // second paragraph. Where i % 3 is 2 the line is short, which ends its paragraph.
  for (int i = first; i < first + count; ++i)
    text += "(" + std::to_string(100 + i) + (i % 3 == 2 ? " ends it" : " goes on with many words to its very en") +
            static_cast<char>('a' + i % 26) + ") Tj T* ";
  return text + "ET ";
}

// The lines of its frame lie on the edges of the picture.
TEST(OfficePages, AHighFigureGoesOnWithItsCaptionAndItsFrameOnIt) {
  // The picture covers 50 to 350 across and 100 to 430 upwards, with bars of 2 inside each edge.
  // The caption's baseline at 84 is 16 below it.
  PdfBuilder pdf =
      pages(textOf(0, 21) +
                "q 300 0 0 330 50 100 cm BI /W 1 /H 1 /BPC 8 /CS /G ID \x99 EI Q 1 0 0 rg 50 100 300 2 re f "
                "50 428 300 2 re f 50 102 2 326 re f 348 102 2 326 re f 0 g "
                "BT /F 10 Tf 60 84 Td (Figure 1: A frame.) Tj ET",
            textOf(21, 12));
  // Object 2 is the page tree. Pages without a MediaBox of their own inherit this one.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  Typed(edited, u"103 goes").Type(kSentence, 3);
  const std::string caption = placeOf(edited.page(1), u"Figure 1");
  ASSERT_NE(caption, "");
  // placeOf gives x and y with a blank between them, so what follows the blank is the height. It
  // lies a little below the baseline, hence 18 rather than 16 up to the foot of the frame.
  const int foot = std::stoi(caption.substr(caption.find(' '))) + 18;  // of the frame
  // 51 is the middle of the left bar, which goes from 50 to 52, and 200 is well inside the grey
  // picture. A hundred above the foot, neither the lower bar nor the upper one is near.
  EXPECT_EQ(DrawnPage(edited.doc(), 1, 1).At(51, foot + 100), "FF0000");
  EXPECT_EQ(DrawnPage(edited.doc(), 1, 1).At(200, foot + 100), "999999");
}

// The file draws the left column first, then the titles, then the right one.
TEST(OfficePages, ColumnsStandBesideEachOtherBelowTheirTitleAndBesideALargeInitial) {
  // The initial shares the baseline 572 with the third line beside it. Below them the left column
  // goes on at x = 50, and both columns end at 278.
  const EditedPage edited(letterPage(
      "BT /F 48 Tf 50 572 Td (T) Tj ET " + textOf(0, 3, 82, 600) + textOf(3, 21, 50, 558) +
      "BT /F 12 Tf 16 TL 50 680 Td (What this is all about runs over both of the columns below it, as) Tj T* "
      "(the short text above an article does, and has several lines, of which) Tj T* (the last is short.) Tj ET " +
      textOf(24, 24, 290, 600)));
  const std::string beside = placeOf(edited.page(), u"140");
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  // The lowest part below the title has to be a row of columns, whose last one holds just the 24
  // lines of the right side.
  const VNKNode& below = *tree.root->kids.front()->kids.back();
  ASSERT_EQ(below.kind, VNKNodeKind::Row);
  EXPECT_EQ(vnkNodeGetTexts(*below.kids.back()).size(), 24U);
  // 107 stands in the left column and 140 in the right one, so longer text on the left must leave
  // 140 where it is.
  Typed(edited, u"107").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"140"), beside);
}

// Its parts are texts of their own, and drawn before all others.
TEST(OfficePages, AFootOfSeveralTextsStaysOnASinglePageThatGoesOn) {
  // Four texts share the baseline 44. The 53 lines above them end at 800 - 14 * 52 = 72, so there
  // is little room before text has to go on.
  const EditedPage edited(letterPage(
      "BT /F 8 Tf 50 44 Td (Monthly Letter) Tj 90 0 Td (of the gardens) Tj 90 0 Td (in the valley) Tj 60 0 Td "
      "(and hills) Tj ET " +
      textOf(0, 53, 50, 800)));
  const std::string foot = placeOf(edited.page(), u"Monthly");
  Typed(edited, u"103 goes").Type(kSentence, 4);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  EXPECT_EQ(placeOf(edited.page(), u"Monthly"), foot);
}

// Only the first page has its number, below where text ends.
TEST(OfficePages, TheNumberOfATitlePageIsNoEndOfText) {
  // The first page has its text down to 94 and the number at 28, while the second has 49 lines
  // down to 95 and nothing below. Its last line is 188, which must get to a third page when 145
  // grows.
  PdfBuilder pdf =
      pages("BT /F 18 Tf 200 700 Td (All Gardens) Tj ET " + textOf(0, 40, 50, 640) + "BT /F 10 Tf 295 28 Td (1) Tj ET",
            textOf(40, 49));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  Typed(edited, u"145 goes", 1).Type(kSentence, 3);
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 3);
  EXPECT_NE(placeOf(edited.page(2), u"188"), "");
}

// In the letters of a typewriter. A blank stands before some of the white.
TEST(OfficePages, ANewAmountStandsAtTheEdgeOfItsParagraph) {
  // Each letter of Courier is 0.6 of its size wide, here 6. The first line has 81 letters and ends
  // at 30 + 81 * 6 = 516, just where "1,967." ends, which begins at 480.
  std::string text = "BT /C 10 Tf 12 TL 30 700 Td ";
  for (const char* amount : {"     0.", "     0.", "1,967."})
    text +=
        std::string("(YOUR SHARE OF INCOME AT THE LEVEL THAT IS REQUIRED TO BE TOLD TO YOU EVERY YEAR I) Tj T* (OF ") +
        "REGULATION 1 IN ACCORDANCE. ) Tj 450 0 Td (" + amount + ") Tj -450 -24 Td ";
  const EditedPage edited(letterPage(text + "ET", "/Font<</C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  DKTLSelection amount = placeBehind(edited.page(), u"1,967.");
  // Going back by the six characters of the amount selects all of it, so that it is replaced and
  // not added to.
  amount.first = amount.last - 6;
  const std::string before = placeOf(edited.page(), u"1,967.");
  ASSERT_EQ(vnkChangeStory(*amount.story, [&](DKTLStory&) { return dkTLReplaceSelection(amount, u"21,967.", {}); }), 0);
  // "1,967." is also the end of "21,967.", and has to be found where it was: the new digit goes to
  // the left, and the right edge stays.
  EXPECT_EQ(placeOf(edited.page(), u"1,967."), before);
}

// A row at the top of the second page, with lines around its cells and text below, might pass for
// a head. None of the lines on that page may be marked as running.
TEST(OfficePages, TheFirstRowOfATableIsNoHeadOfItsPage) {
  PdfBuilder pdf = pages(textOf(0, 40, 50, 740),
                         "50 780 400 0.5 re f 50 760 400 0.5 re f 50 740 400 0.5 re f 50 740 0.5 40 re f "
                         "250 740 0.5 40 re f 449.5 740 0.5 40 re f BT /F 10 Tf 55 766 Td (Only text) Tj 0 -20 Td "
                         "(Text and more) Tj ET " +
                             textOf(40, 12, 50, 700));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  EXPECT_TRUE(std::ranges::none_of(vnkPageRead(edited.page(1))->lines, &VNKLine::running));
}

// Each level has a single item, so there is no second number to show how the list counts. An item
// more behind "Level one" still has to become "2)", though deeper levels follow it.
TEST(OfficePages, ListsOfOneItemWithinEachOtherCountOn) {
  const EditedPage edited(letterPage(
      "BT /F 10 Tf 40 740 Td (Numbering) Tj -4 -13.4 Td (1\\)) Tj 18 0 Td (Level one) Tj 0 -13.4 Td (a\\)) Tj "
      "18 0 Td (Level two) Tj 0 -13.4 Td (i\\)) Tj 18 0 Td (Level three) Tj ET"));
  Typed(edited, u"Level one").Type(u"\nMore");
  EXPECT_NE(placeOf(edited.page(), u"2)"), "");
}
