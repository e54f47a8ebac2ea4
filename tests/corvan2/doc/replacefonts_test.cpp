// Looks that are exchanged everywhere reach the labels of lists too.
#include <gtest/gtest.h>

#include "corvan2/doc/replace/replacefonts.h"
#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/state/flowheads.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/sheet/lookaround.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextformat.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/tempfolder.h"

namespace {

// The numbers are drawn apart from the words, 15 points to their left, so they can be told apart
// as labels.
constexpr char kList[] =
    "BT /F 10 Tf 10 150 Td (1.) Tj 15 0 Td (First item of the list) Tj -15 -12 Td (2.) Tj 15 0 Td (Second item) Tj "
    "-15 -12 Td (3.) Tj 15 0 Td (Third item) Tj ET";

PdfBuilder listPage() {
  return PdfBuilder::Page(kList, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
}

// In the file as it is saved.
int countTexts(DKDoc* doc, std::string_view font, double size = 0) {
  // Saves and opens the file again, then counts the text objects of the first page in the given
  // font. A size of 0 takes any size; otherwise it may differ by less than 0.1.
  const TempFolder folder;
  std::unique_ptr<DKDoc> saved;
  EXPECT_EQ(dkDocSave(doc, folder.file("saved.pdf")), 0);
  EXPECT_EQ(dkDocOpen(folder.file("saved.pdf"), {}, saved), 0);

  int count = 0;
  const DKGroup* root = dkPageGetContent(dkDocGetPage(saved.get(), 0))->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    count += each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->font->wish().name == font &&
             (size == 0 || std::fabs(dkTextGetSize(static_cast<const DKText*>(each)) - size) < 0.1);
  return count;
}

// Changes letters of one size into another and names no font. What it returns tells how many
// letters were changed and how many texts kept their size.
VNKExchanged enlarge(DKDoc* doc, double size, double newSize) {
  VNKFontExchange what;
  what.size = size;
  what.newSize = newSize;
  VNKExchanged done;
  EXPECT_EQ(vnkDocExchangeFont(doc, what, nullptr, done), 0);
  return done;
}

}  // namespace

TEST(ReplaceFonts, NoTextKeepsTheOldOne) {
  // Two ways lead to the same end: a search for the look that keeps the letters, and the exchange
  // of the font itself. Both must reach the numbers as well.
  for (const bool search : {false, true}) {
    const EditedPage edited(listPage());
    DKDoc* doc = edited.page()->doc;
    DKFont* wanted = dkDocGetFontByName(doc, "DejaVuSans");
    // The skip comes before anything is changed, in the first round already.
    if (!wanted) GTEST_SKIP() << "DejaVu Sans is not installed";
    // Without this check the zero at the end would prove nothing.
    ASSERT_GT(countTexts(doc, "Helvetica"), 0);
    if (search) {
      VNKReplaceWhat what;
      what.search.format.fontKey = "helvetica";
      what.how.keepLetters = true;
      what.how.format.font = wanted;
      DKReplaceCount count;
      ASSERT_EQ(vnkDocReplaceText(doc, what, nullptr, count), 0);
      EXPECT_GT(count.replaced, 0);
      EXPECT_EQ(count.left, 0);
    } else {
      VNKFontExchange what;
      what.font = "Helvetica";
      what.newFont = wanted;
      VNKExchanged done;
      ASSERT_EQ(vnkDocExchangeFont(doc, what, nullptr, done), 0);
      EXPECT_GT(done.letters, 40);
      EXPECT_EQ(done.missing, u"");
    }
    EXPECT_EQ(countTexts(doc, "Helvetica"), 0);
  }
}

TEST(ReplaceFonts, SizesChangeInNumberedItemsToo) {
  const EditedPage edited(letterPage(kList));
  enlarge(edited.doc(), 10, 12);
  for (const VNKLine& line : vnkPageRead(edited.page())->lines) EXPECT_NEAR(line.size, 12, 0.01);
  // The lines above are read from the open page, this count from the saved file, where the numbers
  // are text objects like the words.
  EXPECT_EQ(countTexts(edited.doc(), "Helvetica", 10), 0) << "neither words nor numbers";
}

// Nobody wants larger letters that lie on the next column.
TEST(ReplaceFonts, AWordThatNoCellHasRoomForKeepsItsSize) {
  const EditedPage edited(
      letterPage("BT /F 10 Tf 12 72 Td (Frame) Tj 34 0 Td (800.00) Tj -34 -14 Td (Bell) Tj 34 0 Td (5.00) Tj ET "
                 "10 54 m 84 54 l 10 68 m 84 68 l 10 82 m 84 82 l 10 54 m 10 82 l 44 54 m 44 82 l 84 54 m "
                 "84 82 l S"));
  // In Helvetica at 14, "Frame" needs about 40 points and "800.00" about 43, but the cells are 34
  // and 40 wide. "Bell" and "5.00" fit, so two words keep their size.
  EXPECT_EQ(enlarge(edited.doc(), 10, 14).kept, 2);
}

// Letters with a line get a style of their own only when somebody asks for their look.
TEST(ReplaceFonts, SizesChangeUnderLinesToo) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 150 Td (Plain and ) Tj 46 0 Td (lined) Tj ET 56 148.5 23 .5 re f",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const VNKExchanged done = enlarge(edited.page()->doc, 10, 12);
  // "Plain", "and" and "lined" have 13 letters without blanks. If the underlined word were left
  // out, there would be 10 at most.
  EXPECT_GE(done.letters, 13);
}

// But not the measures in the margins of the page before it.
TEST(ReplaceFonts, APageThatIsMadeForLargerTextHasItsHeads) {
  const auto page = [](int first) {
    return "BT /F 5 Tf 1 0 0 1 10 90 Tm (Journal of Tests) Tj " + column(10, 70, first, 9) + "ET 10 87 m 150 87 l S ";
  };
  PdfBuilder pdf = pages(page(0), page(9));
  // The third page is objects 7 and 8, so the list of pages is written anew to take it in. The
  // page has no MediaBox and inherits the one given here.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R 7 0 R]/Count 3/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 8 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  // The four short strokes at the edges are the measures in the margins. They are drawn on this
  // page only.
  pdf.AddStream("", page(18) + "0 60 m 8 60 l S 190 60 m 200 60 l S 150 0 m 150 8 l S 150 100 m 150 92 l S");
  const EditedPage edited(pdf);
  const VNKTextsFlow flow(edited.doc());
  // The new page goes behind the third and is made like it, so the strokes are there to be copied
  // by mistake.
  DKPage* added = dkDocInsertPageLike(edited.doc(), 3, edited.page(2));
  vnkPageCopyHeads(added);
  const std::shared_ptr<const VNKPage> reading = vnkPageRead(added);
  // Of all the text, only the head is taken over, not the nine lines of the column.
  ASSERT_EQ(reading->lines.size(), 1);
  EXPECT_TRUE(reading->lines[0].running);
  EXPECT_EQ(vnkPageFindDrawn(added).size(), 1);  // the line below it
}

// Nothing is hidden, and no word parted, for the sake of larger letters.
TEST(ReplaceFonts, ATextWithoutRoomKeepsItsSize) {
  // The edge between the two columns decides the case. In Helvetica the seven letters W take 33
  // points at size 5 and 39.7 at 6. From 12 on they would end at 51.7: past an edge at 48, but
  // well before one at 60.
  const auto table = [](int edge) {
    std::string lines;
    for (const int x : {10, edge, 150}) lines += std::to_string(x) + " 60 m " + std::to_string(x) + " 84 l S ";
    for (const char* y : {"60", "72", "84"}) lines += "10 " + std::string(y) + " m 150 " + y + " l S ";
    return lines +
           "BT /F 5 Tf 1 0 0 1 12 76 Tm (WWWWWWW) Tj 50 0 Td (Year) Tj -50 -12 Td (Grade) Tj 50 0 Td (2024) Tj ET";
  };
  struct Case {
    const char* what;
    std::string content;
    double size;  ///< that the first line has then
  };
  // Both cards have six lines. They begin at 34 in the first case, with hardly any room below, and
  // at 85 in the second.
  const Case cases[] = {
      {"a card is full", "BT /F 5 Tf " + column(10, 34, 0, 6) + "ET", 5},
      {"a card has room", "BT /F 5 Tf " + column(10, 85, 0, 6) + "ET", 6},
      {"a word in a narrow cell", table(48), 5},
      {"in a wide one", table(60), 6},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.what);
    const EditedPage edited(PdfBuilder::Page(each.content, kFonts));
    const VNKExchanged done = enlarge(edited.doc(), 5, 6);
    EXPECT_EQ(done.kept, each.size == 5 ? 1 : 0);
    // A text without room must not run on to a new page either.
    EXPECT_EQ(dkDocGetPageCount(edited.doc()), 1);
    EXPECT_NEAR(vnkPageRead(edited.page())->lines.front().size, each.size, 0.01);
  }
}
