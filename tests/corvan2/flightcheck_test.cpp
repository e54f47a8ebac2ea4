// Text that has no room, and text that was made smaller for it, are known again when their file is opened.
#include "corvan2/dkflightcheck.h"

#include <gtest/gtest.h>

#include "corvan2/beginedit.h"
#include "corvan2/makeroom.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/save/dksave.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

namespace {

// Gives the first story of the page. The vector holds only pointers, so the reference stays good
// after it is gone, and at() throws if the page has no story.
DKTLStory& storyOn(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  return *stories.at(0);
}
// Reads the size of the first character only, so the story must not be empty.
double sizeOf(const DKTLStory& story) {
  return story.styles[story.chars[0].style].size;
}

// A rule below its second line leaves a text no room to grow.
class FlightCheck : public testing::Test {
 protected:
  // Inserts at position 3, just behind "One". The page itself doesn't change before vnkShowStory.
  void type(istrview text) {
    DKTLStory& story = storyOn(edited_.page());
    DKTLSelection at{&story, 3, 3};
    ASSERT_EQ(dkTLInsertText(at, text), 0);
    ASSERT_EQ(vnkShowStory(story), 0);
  }
  // The document that is returned was read from the file alone, so whatever a test finds in it
  // must have been saved.
  std::unique_ptr<DKDoc> reopened() {
    EXPECT_EQ(dkDocSave(edited_.doc(), folder_.file("text.pdf")), 0);
    std::unique_ptr<DKDoc> doc;
    EXPECT_EQ(dkDocOpen(folder_.file("text.pdf"), {}, doc), 0);
    return doc;
  }
  static std::vector<DKFlightCheckItem> check(DKDoc* doc) {
    std::vector<DKFlightCheckItem> items;
    EXPECT_EQ(dkFlightCheckRun(doc, false, nullptr, items), 0);
    return items;
  }

  // The lines stand at y 80 and 68, and the rule fills y 62 to 63. A third line, 12 points lower
  // at 56, would lie beyond it.
  const EditedPage edited_{PdfBuilder::Page(
      "BT /F 10 Tf 12 TL 10 80 Td (One two three four) Tj T* (five six seven eight.) Tj ET 10 62 90 1 re f",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>")};
  const TempFolder folder_;
};

}  // namespace

TEST_F(FlightCheck, FindsTextWithoutRoomAlsoLater) {
  EXPECT_TRUE(check(edited_.doc()).empty());
  type(u" and some more words that have no room");
  ASSERT_EQ(check(edited_.doc()).size(), 1);
  const auto doc = reopened();
  const std::vector<DKFlightCheckItem> items = check(doc.get());
  ASSERT_EQ(items.size(), 1);
  // The text kept its size, so nothing is reported as shrunk, only that it has no room.
  EXPECT_EQ(items[0].percent, 0);
  EXPECT_EQ(istrtoUTF8(items[0].text), "One and some more words that");
}

TEST_F(FlightCheck, FittedTextIsFittedOnWhenItsFileIsOpened) {
  DKTLStory& story = storyOn(edited_.page());
  ASSERT_EQ(dkTLStorySetAutofitSettings(story, {.shrink = true, .shrinkFonts = true, .limits = {.minFontSize = 0.5}}),
            0);
  type(u" and some more words that have no room");
  // type() has already shown the text at its full size, so it has to be shown again after it is
  // fitted, or the saved page would lack the smaller letters.
  ASSERT_EQ(dkTLAutofit(story), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  const double size = sizeOf(story);
  ASSERT_LT(size, 9);

  const auto doc = reopened();
  const std::vector<DKFlightCheckItem> items = check(doc.get());
  ASSERT_EQ(items.size(), 1);
  // The size was 10 at first, so a size of 8, for example, would be 100 - 80 = 20 percent smaller.
  EXPECT_NEAR(items[0].percent, 100 - 10 * size, 1);
  DKTLStory& again = storyOn(dkDocGetPage(doc.get(), 0));
  EXPECT_TRUE(dkTLStoryIsFitted(again));
  // The 38 typed characters take positions 3 to 40. Deleting from 4 up to 41 leaves only their
  // first blank, so the text is again about as long as at the start.
  DKTLSelection more{&again, 4, 41};
  ASSERT_EQ(dkTLSelectionDelete(more), 0);
  ASSERT_EQ(dkTLAutofit(again), 0);
  EXPECT_NEAR(sizeOf(again), 10, 0.01) << "it has room for its own size again";
}

TEST_F(FlightCheck, TextBesideOthersIsAlignedAndStaysSoInItsFile) {
  const EditedPage page(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (One) Tj 0 -60 Td (Other) Tj ET",
                                         "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2);
  DKTLStory& story = *stories[0];
  ASSERT_EQ(dkTLStorySetVAlign(story, DKTLVAlign::Bottom), 0);
  ASSERT_TRUE(dkTLStoryIsCurrent(*stories[1])) << "the page changes only when the text is shown";
  ASSERT_EQ(vnkShowStory(story), 0);
  ASSERT_EQ(dkDocSave(page.doc(), folder_.file("text.pdf")), 0);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpen(folder_.file("text.pdf"), {}, doc), 0);
  // The alignment is read from the story of the opened file, not from the one it was set on.
  EXPECT_EQ(dkTLGalleyGetVAlign(storyOn(dkDocGetPage(doc.get(), 0)).galleys[0]), DKTLVAlign::Bottom);
}
