// Text keeps its looks when it is put elsewhere.
#include "dkd/edit/dkselcopy.h"

#include "corvan2/beginedit.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dktlshow.h"
#include "tests/layout/flowingpage.h"

TEST(TextCopy, LettersKeepTheirFontAndColour) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 20 70 Td (Plain and ) Tj /B 10 Tf 1 0 0 rg (strong) Tj /F 10 Tf 0 g ( words) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/"
                       "Helvetica-Bold>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add(
      "<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Times-Roman"
      ">>>>>>>>");
  pdf.AddStream("", "BT /F 10 Tf 20 70 Td (Other) Tj ET");
  EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  const DKTLCopy copy = dkTLCopy({stories[0], 6, 16});
  EXPECT_EQ(copy.text, u"and strong");

  for (const int page : {0, 1}) {
    ASSERT_EQ(vnkPageBeginEdit(edited.page(page), stories), 0);
    DKTLSelection at{stories[0]};
    ASSERT_EQ(dkTLPaste(at, copy), 0);
    ASSERT_EQ(dkTLShow(*stories[0]), 0);
    EXPECT_EQ(at.last, 10U);
    const DKTLStory& story = *stories[0];
    const auto lookOf = [&](std::uint32_t i) { return story.styles[story.chars[i].style]; };
    EXPECT_EQ(lookOf(5).font->baseFont()->view(), "Helvetica-Bold") << page;
    EXPECT_EQ(lookOf(5).gstate->fill.rgb(), (DKRGB{1, 0, 0})) << page;
    EXPECT_EQ(lookOf(1).font->baseFont()->view(), "Helvetica") << page;
  }
  edited.SaveAndReopen(false);
}

TEST(TextCopy, ItemsStayItemsAndHaveOneLabel) {
  FlowingPage page({"First.\n", "Second.\n", "Third.\n", "Last.\n"});
  DKTLSelection items{&page.story, 0, page.Behind(u"Third").last};
  ASSERT_EQ(dkTLSelectSetParaFormat(items, {.list = DKTLList::Bullets}), 0);
  const DKTLCopy copy = dkTLCopy({&page.story, page.Behind(u"First").last - 5, page.Behind(u"Second.\n").last});
  EXPECT_EQ(copy.text, u"First.\nSecond.\n");
  const auto read = [&] { return istrtoUTF8(dkTLGetStr(page.story, 0, dkTLStoryEnd(page.story))); };
  const std::string before = "\u2022\tFirst.\n\u2022\tSecond.\n\u2022\tThird.\n";
  DKTLSelection at{&page.story, page.Behind(u"Third.\n").last, page.Behind(u"Third.\n").last};
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(read(), before + "\u2022\tFirst.\n\u2022\tSecond.\nLast.");
  EXPECT_EQ(at.last, dkTLStoryEnd(page.story) - 5);
  at = page.Behind(u"Third");
  ASSERT_EQ(dkTLPaste(at, copy), 0);
  EXPECT_EQ(read(),
            "\u2022\tFirst.\n\u2022\tSecond.\n\u2022\tThirdFirst.\n\u2022\tSecond.\n\u2022\t.\n"
            "\u2022\tFirst.\n\u2022\tSecond.\nLast.");
  EXPECT_EQ(dkTLShow(page.story), 0);
}
