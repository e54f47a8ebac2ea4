// Text that somebody puts into the white of a page takes that white first.
#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "tests/visual/editedpage.h"

// Of the text that begins so.
static double yOf(const EditedPage& edited, istrview word) {
  // Stories are asked for anew at each call, so the result shows where the text is after the last
  // change. It is the baseline of the first line of the first story that begins with the word.
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  for (const DKTLStory* story : stories)
    if (dkTLGetStr(*story, 0, dkTLStoryEnd(*story)).starts_with(word)) return story->lines[0].y;
  // This fails the test but does not end it; the 0 only gives the caller a number to go on with.
  ADD_FAILURE() << istrtoUTF8(word);
  return 0;
}

// The address of a letter: the sender stands beside it, a little lower, and the letter begins 90 points below.
TEST(FreeText, AnAddressMovesNothingWhileItHasRoom) {
  std::string content = "BT /F 10 Tf 430 630 Td 13 TL (Sender) Tj T* (Street 1) Tj T* (Town) Tj T* (Phone) Tj ET ";
  content += "BT /F 10 Tf 70 540 Td 13 TL (Dear reader, this letter is as wide as others are, and) Tj ";
  for (int i = 0; i < 8; ++i) content += "T* (it goes on for some lines that all of us have seen before) Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  // MediaBox is an entry that pages inherit from their parent, so it is set on object 2; text at
  // y=630 needs a page this high.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  DKTLSelection at;
  // The box goes from y=646 down to 634 and from x=70 to 570, so it reaches across the column of
  // the sender at 430.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), {646, 70, 634, 570}, dkDocGetDefaultFont(edited.doc()), 10, u"A", at), 0);
  // Each line is a change of its own, as in typing. A failed ASSERT leaves only this lambda, not
  // the test that calls it.
  const auto addLines = [&at](int count) {
    for (int i = 0; i < count; ++i)
      ASSERT_EQ(vnkChangeStory(*at.story, [&at](DKTLStory&) { return dkTLInsertText(at, u"\nLine"); }), 0);
  };
  // At about 12 points a line, five lines take some 60 of the 106 points between 646 and the
  // letter at 540. The six lines added later make eleven, which no longer fit.
  addLines(4);
  EXPECT_NEAR(yOf(edited, u"Sender"), 630, 0.1);
  EXPECT_NEAR(yOf(edited, u"Dear"), 540, 0.1);
  addLines(6);
  EXPECT_LT(yOf(edited, u"Dear"), at.story->lines.back().y - 8) << "without room it gives way";
}

// Its first text is the only one there, and as new as that of an address.
TEST(FreeText, ALongTextInANewRowMakesItHigher) {
  std::string content = "BT /F 10 Tf ";
  for (const int y : {700, 686, 672, 600})
    for (const int x : {70, 250, 400})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (Row" + std::to_string(y) + ") Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // Finds the lowest text of the page. The search starts with the first object whatever its kind,
  // which works here because the page holds nothing but text.
  const auto yOfLast = [&edited] {
    const DKVisual* last = edited.root()->first;
    for (const DKVisual* each = last; each; each = dkVisGetNextInTree(each, edited.root()))
      if (each->kind == DKVisualKind::Text && each->bbox.bottom < last->bbox.bottom) last = each;
    return last->bbox.bottom;
  };
  const double before = yOfLast();
  DKTLSelection at;
  // The box continues the rows, which are 14 points apart. Its second line would still end far
  // above the row at 600, yet that row has to go down: a new row grows and keeps the white below
  // it, unlike the address above.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), {668, 70, 655, 200}, dkDocGetDefaultFont(edited.doc()), 10, u"A", at), 0);
  ASSERT_EQ(vnkChangeStory(*at.story, [&at](DKTLStory&) { return dkTLInsertText(at, u"\nLine"); }), 0);
  EXPECT_LT(yOfLast(), before - 8);
}

// The sum below it has a cell across the first columns, whose white is free.
TEST(FreeText, EachLineInANarrowCellOfANewRowMakesItHigher) {
  // The line at x=100 ends at 640 and the others go down to 620, so the lowest row has one cell
  // from 60 to 400 with "Sum" at its right end. The row from 640 to 660 is left empty for the new
  // text.
  std::string content = "0.5 w 60 620 m 60 720 l S 500 620 m 500 720 l S 100 640 m 100 720 l S 400 620 m 400 720 l S ";
  for (int y = 620; y <= 720; y += 20) content += "60 " + std::to_string(y) + " m 500 " + std::to_string(y) + " l S ";
  content += "BT /F 10 Tf 1 0 0 1 370 626 Tm (Sum) Tj 1 0 0 1 404 626 Tm (75.00) Tj ";
  for (const int y : {706, 686, 666})
    for (const int x : {64, 104, 404})
      content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + std::to_string(y) + ") Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  DKTLSelection at;
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), {656, 64, 643, 98}, dkDocGetDefaultFont(edited.doc()), 10, u"A", at), 0);
  // "A above" needs about 37 points in Helvetica and the box is 34 wide, so each word starts a
  // line. The second baseline would come near 634, only 8 above "Sum" at 626: the first word
  // already has to move the sum.
  for (const istrview word : {u" above", u" under", u" below"}) {
    ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, word); }), 0);
    EXPECT_GT(at.story->lines.back().y, yOf(edited, u"Sum") + 12) << istrtoUTF8(word);
  }
}
