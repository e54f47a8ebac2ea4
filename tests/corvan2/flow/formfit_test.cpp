// A paragraph that is edited gets smaller letters where its text goes on in another frame that is full; the others keep
// theirs.
#include "corvan2/flow/net/formfit.h"

#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dkreflow.h"
#include "tests/corvan2/flowingpages.h"

TEST(FormFit, TextThatGoesOnToAFullFrameIsFittedThere) {
  std::string texts = "BT /F 10 Tf 12 TL 1 0 0 1 40 700 Tm ";
  for (int line = 0; line < 8; ++line)
    texts += "(" + std::string(line % 2 ? "and ends here." : "One of four paragraphs that has two lines of text") +
             ") Tj T* ";
  const EditedPage edited(letterPage(texts + "ET"));
  DKTLSelection at = placeBehind(edited.page(), u"four");
  DKTLStory& story = *at.story;
  ASSERT_EQ(story.lines.size(), 8U);
  ASSERT_EQ(story.paras.size(), 4U);
  DKTLGalley next = story.galleys.front();
  next.dict = nullptr;
  // The box has its top at 500 and its bottom at 472, so it has room for just two lines that are
  // 12 apart.
  next.box = {500, 40, 472, next.box.right};
  next.lowest = next.foot = next.box.bottom;
  next.filled = next.lowest + 4;
  DKTLGalley& first = story.galleys.front();
  // 700 - 5 * 12 = 640 is the baseline of the sixth line. The frame ends 4 below it, so the last
  // of the four paragraphs, lines seven and eight, goes to the second frame and fills it.
  first.filled = 700 - 5 * 12;
  first.box.bottom = first.foot = first.lowest = first.filled - 4;
  dkTLPutGalley(story, next);
  ASSERT_EQ(dkTLReflowFrames(story), 0);
  ASSERT_EQ(story.lines.back().galley, 1U);
  ASSERT_FALSE(story.galleys.back().overset);
  VNKFormFit fit(story);
  // The words make the first paragraph longer, which pushes a line into the full second frame.
  ASSERT_EQ(dkTLInsertText(at, u" or five or more of these, and some more words for that"), 0);
  ASSERT_TRUE(story.galleys.back().overset);
  ASSERT_EQ(fit.ShrinkOnly(0.7, story.galleys.front().lowest), 0);
  EXPECT_FALSE(story.galleys.back().overset);
  // Only the edited paragraph gives way; the last one keeps size 10 although it stands in the
  // frame that was too full.
  EXPECT_LT(story.lines.front().size, 10);
  EXPECT_EQ(story.lines.back().size, 10);
  ASSERT_EQ(fit.TakeBackOnly(), 0);
  EXPECT_EQ(story.lines.front().size, 10);
}
