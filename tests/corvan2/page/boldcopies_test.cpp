// Text that is printed over itself to be bold.
#include <ctime>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/lines/boldcopies.h"
#include "corvan2/page/lines/vnkword.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlshow.h"
#include "tests/visual/editedpage.h"

namespace {

// Draws words more than once at nearly the same place, as files do for bold type, shadows and
// rims, and checks that they are edited as one text. Most tests write the content with print, open
// it through storiesOf and compare the stories with the words expected. Some then type into a
// story, lay it out with dkTLShow and count the objects that remain on the page. The last two
// tests are about time: one has many letters of which few are copies, the other has forms nested
// so deeply that reading has to give up.
constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>";

// The colour is the operand of "g", so "0" is black, "0.8" light grey and "1" white. The baseline
// is always 70, so copies made here differ only in x and colour. The text goes in unescaped and
// must have no unpaired brackets.
std::string print(const char* colour, double x, const char* text) {
  return std::string(colour) + " g BT /F 10 Tf " + std::to_string(x) + " 70 Td (" + text + ") Tj ET ";
}

// An ASSERT can't stand in a function that returns a value, so a failure is noted here and the
// list comes back as it is. Callers that index it assert its size first.
std::vector<DKTLStory*> storiesOf(EditedPage& page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  return stories;
}

}  // namespace

TEST(BoldCopies, AreOneTextForThoseWhoEdit) {
  EditedPage page(PdfBuilder::Page(
      print("0", 20, "Bold words") + print("0", 20.2, "Bold words") + print("0", 19.8, "Bold words"), kFonts));
  // Kept from before the first change, to be compared once the typing has been undone by hand.
  const std::string tree = page.Tree();
  std::vector<DKTLStory*> stories = storiesOf(page);
  ASSERT_EQ(stories.size(), 1U);
  DKTLStory& story = *stories[0];
  EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"Bold words");
  EXPECT_EQ(dkTLSelectGetFormat({&story, 0, 4}).bold, true);
  DKTLSelection caret{&story, 4, 4};
  ASSERT_EQ(dkTLInsertText(caret, u"er"), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  int shown = 0;
  // At gives null behind the last object, which ends the loop. The page holds nothing but the
  // copies, so each object that isn't excluded is a visible print of the words.
  for (int i = 0; const DKVisual* each = page.At(i); ++i) shown += !each->excluded;
  EXPECT_EQ(shown, 1) << "no copy of the old words is left";
  // The caret stands behind "Bolder" now. Each call takes the letter before it, first "r", then
  // "e", and the tree must then equal the first one, copies included.
  ASSERT_EQ(dkTLDeleteChar(caret, true), 0);
  ASSERT_EQ(dkTLDeleteChar(caret, true), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  EXPECT_EQ(page.Tree(), tree);
}

TEST(BoldCopies, StayApartForThoseWhoWantThemSo) {
  EditedPage page(PdfBuilder::Page(print("0", 20, "Bold words") + print("0", 20.2, "Bold words"), kFonts));
  EXPECT_EQ(storiesOf(page).size(), 1U);
  const DKSettingsScope scope;
  dkSettings().detectBold = false;
  // The texts were already read once with detection on, so they have to be read again for the new
  // setting to count.
  vnkDocRereadTexts(page.doc());
  std::string text;
  for (const DKTLStory* story : storiesOf(page)) text += istrtoUTF8(dkTLGetStr(*story, 0, dkTLStoryEnd(*story)));
  // How the two prints are divided into stories doesn't matter here, so all are joined: twice 10
  // characters make 20.
  EXPECT_EQ(text.size(), 2 * std::string("Bold words").size()) << text;
}

TEST(BoldCopies, ShadowsBelongToTheWordsAboveThem) {
  // The grey word is drawn first and so lies below, 0.3 to the right. The next page has no such
  // offset, and there both words stay.
  EditedPage page(PdfBuilder::Page(print("0.8", 20.3, "Shadow") + print("0", 20, "Shadow"), kFonts));
  EXPECT_EQ(storiesOf(page).size(), 1U);
  EditedPage same(PdfBuilder::Page(print("0.8", 20, "Shadow") + print("0", 20, "Shadow"), kFonts));
  EXPECT_EQ(storiesOf(same).size(), 2U) << "what lies right below words is none";
}

// Browsers write the words of a soft shadow so that they can be marked.
TEST(BoldCopies, WordsThatNobodySeesGoWithThoseAboveThem) {
  EditedPage page(PdfBuilder::Page("/N gs " + print("0", 20.3, "Shadow") + "/A gs " + print("1", 20, "Shadow"),
                                   std::string(kFonts) + "/ExtGState<</N<</ca 0>>/A<</ca 1>>>>"));
  std::vector<DKTLStory*> stories = storiesOf(page);
  ASSERT_EQ(stories.size(), 1U);
  // Place 6 is the end of "Shadow", so the new letter takes its look from the letters before it.
  DKTLSelection caret{stories[0], 6, 6};
  ASSERT_EQ(dkTLInsertText(caret, u"s"), 0);
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  int seen = 0;
  for (int i = 0; const DKVisual* each = page.At(i); ++i) seen += !each->excluded && each->gstate->fillAlpha > 0;
  EXPECT_EQ(seen, 1) << "it looks as the seen one did";
}

// Without its transparency a page is cut into strips, and each strip has its texts again, some without their points.
TEST(BoldCopies, StripsOfAPageShowOneText) {
  // Both strips have the same baseline at 70, but the upper one is clipped at 72, above the point,
  // and has a space there. In Helvetica a space is as wide as a point, so the digits of both lie
  // exactly over each other. The grey ground covers the feet of the upper digits before the lower
  // strip is drawn.
  const std::string upper = "q 10 72 100 20 re W n " + print("0", 20, "55 3") + "Q ",
                    lower = "q 10 60 100 12 re W n " + print("0", 20, "55.3") + "Q ",
                    ground = "0.9 g 10 60 100 12 re f ";
  EditedPage page(PdfBuilder::Page(upper + ground + lower, kFonts));
  const std::vector<DKTLStory*> stories = storiesOf(page);
  ASSERT_EQ(stories.size(), 1U);
  EXPECT_EQ(dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0])), u"55.3");
}

// Below a word lie its shadow, and a rim that was drawn letter by letter.
TEST(BoldCopies, RimsOfSingleLettersBelongToTheirWord) {
  // A digit of Helvetica is 0.556 of the size wide, so steps of 5.56 set the letters as one string
  // would. The mode outlives ET, hence the "0 Tr" at the end.
  const std::string letters =
      "2 Tr BT /F 10 Tf 19.5 70 Td (2) Tj 5.56 0 Td (0) Tj 5.56 0 Td (1) Tj 5.56 0 Td (3) Tj ET 0 Tr ";
  EditedPage page(PdfBuilder::Page(print("0", 20, "2013") + letters + print("0.6", 19.5, "2013"), kFonts));
  const std::vector<DKTLStory*> stories = storiesOf(page);
  ASSERT_EQ(stories.size(), 1U);
  EXPECT_EQ(dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0])), u"2013");
  // The row of letters ends at 19.5 + 4 * 5.56 = 41.74, well before the word at 60.
  EditedPage row(PdfBuilder::Page(letters + print("0.6", 60, "2013"), kFonts));
  EXPECT_EQ(vnkPageAnalyse(row.page()).copies.size(), 0U) << "beside it";
}

TEST(BoldCopies, AreFoundQuicklyAmongManyLetters) {
  // This letter lies 0.02 beside the first one of the grid, which stands at 0, 0. The grid has 300
  // columns and 200 rows, 4 apart at size 1, so no others touch and just one copy is to be found.
  std::string letters = "BT /F 1 Tf 0.02 0 Td (x) Tj ";
  for (int i = 0; i < 60'000; ++i)
    letters += "1 0 0 1 " + std::to_string(i % 300 * 4) + ' ' + std::to_string(i / 300 * 4) + " Tm (x) Tj ";
  EditedPage page(PdfBuilder::Page(letters + "ET", kFonts));
  VNKPage analysed;
  analysed.page = page.page();
  // The steps are called one by one so that the clock runs for the search for copies alone. It
  // needs the words found here.
  vnkPageFindWords(analysed);
  const std::clock_t start = std::clock();
  vnkPageDropCopies(analysed);
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC);
  EXPECT_EQ(analysed.copies.size(), 1U);
}

// Twelve forms that each draw the next one ten times.
TEST(Analysis, APageWithoutEndIsNotRead) {
  std::string ten, resources = "/XObject<</X 5 0 R>>";
  for (int i = 0; i < 10; ++i) ten += "/X Do ";
  PdfBuilder pdf = PdfBuilder::Page(ten, resources);
  // The added objects count from 5, and each form names the one behind it, up to 16, which has the
  // text. With ten calls on the page and ten in each of the 11 forms between, the word would be
  // drawn 10^12 times.
  for (int i = 6; i < 17; ++i)
    pdf.AddStream(
        "/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</X " + std::to_string(i) + " 0 R>>>>", ten);
  pdf.AddStream(std::string("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<") + kFonts + ">>",
                "BT /F 10 Tf (word) Tj ET");
  EditedPage page(pdf);
  const std::clock_t start = std::clock();
  // Reading gives up with no words at all, not with those it has met so far.
  EXPECT_TRUE(vnkPageAnalyse(page.page()).words.empty());
  EXPECT_LT(std::clock() - start, 10 * CLOCKS_PER_SEC);
}
