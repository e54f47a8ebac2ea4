// Page numbers in the text are those of the page that they stand on.
#include "corvan2/doc/replace/pagenumbers.h"

#include <gtest/gtest.h>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/edit/dktledit.h"
#include "dkd/save/dksave.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

std::string textOn(DKDoc* doc, int page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(dkDocGetPage(doc, page), stories), 0);
  return stories.empty() ? "" : istrtoUTF8(dkTLGetStr(*stories[0], 0, dkTLStoryEnd(*stories[0])));
}

}  // namespace

TEST(PageNumbers, FollowTheirPage) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 50 Td (Page ) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection caret{stories[0], dkTLStoryEnd(*stories[0]), dkTLStoryEnd(*stories[0])};
  // The 3 is added to the number of the page: index 0 is page 1, so this shows IV. The caret ends
  // up behind the number, and the next text follows it.
  ASSERT_EQ(vnkInsertPageNumber(caret, VNKNumberStyle::UpperRoman, 3), 0);
  ASSERT_EQ(dkTLInsertText(caret, u" of all"), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  EXPECT_EQ(textOn(edited.doc(), 0), "Page IV of all");

  // Saved and opened again, so that the number has to be known from the file and not from the
  // story above.
  const TempFolder folder;
  ASSERT_EQ(dkDocSave(edited.doc(), folder.file("numbered.pdf")), 0);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder.file("numbered.pdf"), {}, doc), 0);
  // The old page moves from index 0 to 1, and 1 + 1 + 3 gives V.
  ASSERT_TRUE(dkDocInsertBlankPage(doc.get(), 0, 200, 100));
  int count = 0;
  ASSERT_EQ(vnkDocUpdateNumbers(doc.get(), count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_EQ(textOn(doc.get(), 1), "Page V of all") << "what was typed beside it stays";
  ASSERT_EQ(vnkDocUpdateNumbers(doc.get(), count), 0);
  // `count` still holds the 1 of the call before; a number that is right already adds nothing.
  EXPECT_EQ(count, 1) << "nothing to do";
}

TEST(PageNumbers, AreWrittenInSeveralWays) {
  EXPECT_EQ(vnkPageNumberText(4, VNKNumberStyle::Simple, 0), u"5");
  EXPECT_EQ(vnkPageNumberText(4, VNKNumberStyle::UpperRoman, 10), u"XV");
  EXPECT_EQ(vnkPageNumberText(4, VNKNumberStyle::LowerRoman, -1), u"iv");
  // 0 + 1 - 1 is 0, for which there is no Roman number, so the text is empty.
  EXPECT_EQ(vnkPageNumberText(0, VNKNumberStyle::LowerRoman, -1), u"");
}
