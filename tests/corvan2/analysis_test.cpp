// Pages are read as people see them: words, lines, paragraphs, columns and the stories that run through them.
#include <gtest/gtest.h>

#include "corvan2/beginedit.h"
#include "corvan2/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// The content stands within one text object whose font is already set to 5 points, so it should
// hold only what may stand between BT and ET.
PdfBuilder pageWith(std::string_view content) {
  return PdfBuilder::Page("BT /F 5 Tf " + std::string(content) + " ET", kFonts);
}

// Paragraphs end with "|", stories with "#".
std::string read(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  std::string text;
  for (const DKTLStory* story : stories) {
    std::uint32_t first = 0;
    for (const DKTLPara& para : story->paras) {
      // The last character of a paragraph is its end mark and is left out; the next paragraph
      // begins behind it.
      text += istrtoUTF8(dkTLGetStr(*story, first, para.end - 1)) + "|";
      first = para.end;
    }
    // The bar of the story's last paragraph becomes the story's end, so each story needs at least
    // one paragraph.
    text.back() = '#';
  }
  return text;
}

}  // namespace

TEST(Analysis, ParagraphsBeginWhereWhoeverSetThemBeganThem) {
  // T* goes down by 6 everywhere, so on the first page no space tells of the new paragraph, only
  // the short line. On the second, the hyphen at the line's end has to vanish: reach- and ed give
  // reached.
  const std::pair<const char*, const char*> kPages[] = {
      // The last line leaves room for the next word.
      {"6 TL 10 90 Td (This line is as long as any other in the) Tj T* (frame. That is its end.) Tj T* (The next one "
       "begins without any space between) Tj T* (them.) Tj",
       "This line is as long as any other in the frame. That is its end.|The next one begins without any space between "
       "them.#"},
      // More space than usual, and words that were parted.
      {"6 TL 10 90 Td (Each of these lines reaches the very edge) Tj T* (of it, and words are parted wherever they "
       "reach"
       "-) Tj T* (ed it. Then there is space.) Tj 0 -10 Td (Here something else begins.) Tj",
       "Each of these lines reaches the very edge of it, and words are parted wherever they reached it. Then there is "
       "space.|Here something else begins.#"},
      // Items of a list, whose label stands before the text.
      {"6 TL 10 90 Td (1.) Tj 8 0 Td (The first item runs over two lines, so the) Tj T* (second one begins below its "
       "text.) Tj -8 -6 Td (2.) Tj 8 0 Td (The second item.) Tj",
       "1. The first item runs over two lines, so the second one begins below its text.|2. The second item.#"}};
  for (const auto& [content, expected] : kPages) EXPECT_EQ(read(EditedPage(pageWith(content)).page()), expected);
}

TEST(Analysis, TextFlowsFromColumnToColumn) {
  // One operator shows lines of both columns, as some files have it.
  const EditedPage edited(
      pageWith("6 TL 10 90 Td [(The left column of this)-6000(goes on in the right one)] TJ T* [(page is read first, "
               "and it)-6000(without a new paragraph,)] TJ T* [(ends in a sentence that)-6000(as people would read "
               "it.)] TJ"));
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text),
            "The left column of this page is read first, and it ends in a sentence that goes on in the right one "
            "without a new paragraph, as people would read it.");
}

TEST(Analysis, TextFlowsThroughAllColumnsOfSeveralPages) {
  // From the second line at 10, 84 the Td of 90 6 leads to 100, 90, the top of the second column.
  const auto columns = [](const std::string& line) {  // two lines in each
    return "6 TL 10 90 Td " + line + " Tj T* " + line + " Tj 90 6 Td " + line + " Tj T* " + line + " Tj";
  };
  PdfBuilder pdf = pageWith(columns("(this text goes on and on and on)"));
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", "BT /F 5 Tf " + columns("(on and on and on this text goes)") + " ET");
  // Two columns on each of two pages make 4 galleys, from whichever page the editing begins. Each
  // turn has an EditedPage of its own, so the second cannot live on what the first has found.
  for (const int page : {0, 1}) {
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(page), stories), 0);
    ASSERT_EQ(stories.size(), 1u) << read(edited.page(page));
    EXPECT_EQ(stories[0]->galleys.size(), 4u) << "what has no room on page " << page << " would be hidden";
  }
}

TEST(Analysis, TablesAreReadRowByRow) {
  // Td counts from the start of the line before, so 80 0 goes to the second cell and -80 -8 back
  // to the next row.
  const EditedPage edited(
      pageWith("10 90 Td (Apples) Tj 80 0 Td (12) Tj -80 -8 Td (Pears) Tj 80 0 Td (7) Tj -80 -8 Td (Plums) Tj "
               "80 0 Td (30) Tj"));
  EXPECT_EQ(read(edited.page()), "Apples#12#Pears#7#Plums#30#") << "each cell is edited by itself";
}

TEST(Analysis, TurnedTextIsUprightInItsFrame) {
  // This matrix makes the text run upwards from 50, 10, and T* steps to the right, to 56. In the
  // story the first line is still the upper one, while the caret's place is given on the page.
  const EditedPage edited(pageWith("0 1 -1 0 50 10 Tm 6 TL (Up the page and) Tj T* (on.) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1u);
  ASSERT_EQ(stories[0]->lines.size(), 2u);
  EXPECT_GT(stories[0]->lines[0].y, stories[0]->lines[1].y);
  const DKTLCaret caret = dkTLGetCaret(*stories[0], {0, false});
  EXPECT_NEAR(caret.foot.y, 10, 0.01) << "the line begins at the bottom of the page";
}

TEST(Analysis, StoriesStayWhileTheyAreTypedIn) {
  const EditedPage edited(pageWith("10 90 Td (One text) Tj 0 -60 Td (and another one) Tj"));
  std::vector<DKTLStory*> stories, again;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2u);
  // An empty selection behind the three letters of One.
  DKTLSelection at{stories[0], 3, 3};
  ASSERT_EQ(dkTLInsertText(at, u" small"), 0);
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), again), 0);
  // The same story object has to come back, since a selection such as at points to it.
  EXPECT_EQ(again[0], stories[0]) << "somebody types in it";
  EXPECT_EQ(read(edited.page()), "One small text#and another one#");
  // Even when the page counts as changed, the stories have to give the typed text as dkTLShow left
  // it.
  dkPageSetChanged(edited.page());  // by something else
  EXPECT_EQ(read(edited.page()), "One small text#and another one#");
}
