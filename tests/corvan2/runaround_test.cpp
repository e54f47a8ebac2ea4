// Text that was set around a picture is one paragraph, and what is typed into it runs around that picture too.
#include <gtest/gtest.h>

#include "corvan2/beginedit.h"
#include "corvan2/makeroom.h"
#include "dkd/edit/dktledit.h"
#include "tests/visual/editedpage.h"

namespace {

// Lines of 100 points; a picture stands at the right of the second to the fifth.
constexpr char kText[] =
    "BT /F 5 Tf 6 TL 10 90 Td (It was late in the evening when the last of) Tj T* (the guests had left, and the) Tj "
    "T* (old man sat down beside) Tj T* (the window to read what) Tj T* (had come for him in the) Tj "
    "T* (morning. He had carried it in his pocket for) Tj T* (the whole of the day.) Tj ET ";

// What a story looks like on the page, so that its state before and after an edit can be compared.
struct Seen {
  std::vector<double> ends;  ///< of lines, from the frame's left edge
  std::size_t paras;
};
// Begins editing anew, so the lines come from what the page holds now and not from a story that is
// still in memory. Only the first story is looked at.
Seen lookAt(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  Seen seen{{}, stories[0]->paras.size()};
  for (const DKTLLine& line : stories[0]->lines) seen.ends.push_back(line.x + line.width);
  return seen;
}

}  // namespace

TEST(Runaround, TypedTextLeavesThePictureItsPlace) {
  // The black box reaches from 78 to 110 across and from 63 to 85 in height. Lines stand at 90,
  // 84, 78, 72, 66, 60 and 54, so those with index 1 to 4 are beside it.
  const EditedPage edited(PdfBuilder::Page(std::string(kText) + "78 63 32 22 re f",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  const Seen before = lookAt(edited.page());
  ASSERT_EQ(before.paras, 1);
  ASSERT_EQ(before.ends.size(), 7);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // An empty selection behind "It was", which has six characters.
  DKTLSelection at{stories[0], 6, 6};
  ASSERT_EQ(dkTLInsertText(at, u" already, I must say, very"), 0);
  // The page shows an edit only after this call, and lookAt reads the page.
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  const Seen after = lookAt(edited.page());
  ASSERT_GT(after.ends.size(), 7);
  for (std::size_t i = 0; i < after.ends.size(); ++i) {
    const bool beside = i >= 1 && i <= 4;
    EXPECT_LT(after.ends[i], beside ? 78 : 112) << i;
  }
  EXPECT_GT(after.ends[5], 85) << "below the picture lines are long again";

  // Only the start is set back. The test counts on the selection ending behind the typed text, so
  // that just this text is deleted and the lines must end exactly where they did.
  at.first = 6;
  ASSERT_EQ(dkTLSelectionDelete(at), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  EXPECT_EQ(lookAt(edited.page()).ends, before.ends);
}

TEST(Runaround, TextIsNeverPushedFromWhatItIsPrintedOn) {
  // Grounds under the whole text, under its right part, and a speck behind the start of the second
  // line. They are drawn before the text, and none may become a shape that it runs around.
  for (const char* ground : {"5 40 108 60 re f", "60 40 50 60 re f", "9 85 3 4 re f"}) {
    const EditedPage edited(PdfBuilder::Page("0.9 g " + std::string(ground) + " 0 g " + kText,
                                             "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    for (const DKTLStory* story : stories)
      for (const DKTLGalley& galley : story->galleys) EXPECT_TRUE(galley.around.empty()) << ground;
  }
}
