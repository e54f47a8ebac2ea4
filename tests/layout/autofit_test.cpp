// Text that is made smaller and larger until it fits its box, and back.
#include "dkd/layout/dkautofit.h"

#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleylinks.h"
#include "tests/layout/flowingpage.h"

namespace {

// The first string has no "\n", so both lines are one paragraph, with baselines at 88 and 76.
const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n"};

// Stores the settings, fits the story and then brings the result to the page, and gives back the
// first error. Empty settings turn fitting off and lead back to the sizes as written.
int fit(FlowingPage& page, const DKTLAutofitSettings& settings) {
  if (const int error = dkTLStorySetAutofitSettings(page.story, settings)) return error;
  if (const int error = dkTLAutofit(page.story)) return error;
  return dkTLShow(page.story);
}
// Looks at the first character alone, which stands for the rest because these tests write their
// text in one size. The story must not be empty.
double sizeOf(const FlowingPage& page) {
  return page.story.styles[page.story.chars.front().style].size;
}
// What has no room gathers in the last frame of the chain, so that one tells for the whole story.
bool isOverset(const FlowingPage& page) {
  return page.story.galleys.back().overset;
}

}  // namespace

TEST(Autofit, TextShrinksWithWhatIsTypedAndComesBackAsItWas) {
  FlowingPage page(kText);
  DKTLStory& story = page.story;
  const Rect box = story.galleys[0].box;
  // 88 - 12 is the baseline of the second line and 3 points are left for what hangs below it. Two
  // lines fit and a third, at 64, does not.
  ASSERT_EQ(dkTLGalleyResize(story, 0, {box.top, box.left, 88 - 12 - 3, box.right}), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  const std::string before = page.Lines();
  ASSERT_EQ(fit(page, {.shrink = true, .shrinkFonts = true, .shrinkLeading = true}), 0);
  EXPECT_EQ(page.Lines(), before) << "there is room";

  // The longer paragraph needs a third line. Typing reflows and shows the text but does not fit
  // it, so it is overset until dkTLAutofit runs.
  page.Type(u"lazy", u" and very very tired old");
  EXPECT_TRUE(isOverset(page));
  ASSERT_EQ(dkTLAutofit(story), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  EXPECT_FALSE(isOverset(page)) << page.Lines();
  EXPECT_LT(sizeOf(page), 10);
  // Seven tenths of the written 10 points, the same bound that is reached below when the stored
  // limits are senseless.
  EXPECT_GE(sizeOf(page), 7);
  const double fitted = sizeOf(page);
  // Fitting has to start from the size as written and not from the fitted one; otherwise each run
  // would shrink the text further.
  ASSERT_EQ(dkTLAutofit(story), 0);
  EXPECT_NEAR(sizeOf(page), fitted, 1e-6) << "a second time changes nothing";

  // Takes back exactly the 24 characters typed above, so the text may return to its full size and
  // its old line breaks.
  page.Delete(u"lazy and very very tired old", 24);
  ASSERT_EQ(dkTLAutofit(story), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  EXPECT_EQ(page.Lines(), before);
  EXPECT_NEAR(sizeOf(page), 10, 1e-9);
  EXPECT_EQ(dkTLStoryGetTextScale(story), 1);
}

TEST(Autofit, OneParagraphShrinksWhileTheOthersStayWhereTheyAre) {
  FlowingPage page({"The quick brown fox jumps\n", "Sleeping dogs lie.\n"});
  DKTLStory& story = page.story;
  const Rect box = story.galleys[0].box;
  const double next = story.lines[1].y;
  // The box ends 3 points below the second paragraph's baseline. Once the first paragraph wraps,
  // the second would be pushed out.
  ASSERT_EQ(dkTLGalleyResize(story, 0, {box.top, box.left, next - 3, box.right}), 0);
  page.Type(u"jumps", u" over the dog");
  ASSERT_EQ(dkTLStorySetAutofitSettings(story, {.shrink = true, .shrinkFonts = true}), 0);
  // The paragraph number confines the fit to paragraph 0, which has to become small enough to
  // stand on one line again.
  ASSERT_EQ(dkTLAutofit(story, 0), 0);
  EXPECT_FALSE(isOverset(page)) << page.Lines();
  EXPECT_LT(sizeOf(page), 10);
  // Paragraph 1 must keep its size and its baseline, both while its neighbour is fitted and after
  // the fit has ended.
  const auto expectSame = [&] {
    EXPECT_NEAR(dkTLParaGetSize(story, 1), 10, 1e-6);
    EXPECT_NEAR(story.lines.back().y, next, 0.3) << "points, which nobody sees";
  };
  expectSame();
  page.Delete(u"jumps over the dog", 13);
  // Ends the fit and gives the paragraph its written size back, without another call of
  // dkTLAutofit.
  ASSERT_EQ(dkTLStoryEndAutofit(story), 0);
  EXPECT_NEAR(sizeOf(page), 10, 1e-6);
  expectSame();
}

TEST(Autofit, TextThatGoesOnInAnotherBoxIsAsLargeAsItWasWritten) {
  FlowingPage page(kText);
  // Splits and unlinks behind the first line, so page.story keeps one line in a frame of its own
  // and the second line becomes the story "own".
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 0), 0);
  DKTLStory own;
  ASSERT_EQ(dkTLUnlinkGalley(page.story, 1, own), 0);
  const Rect box = own.galleys[0].box;
  ASSERT_EQ(dkTLGalleyResize(own, 0, {box.top, box.left, 10, box.right}), 0);
  page.Type(u"quick", u" and really very");
  ASSERT_EQ(fit(page, {.shrink = true, .shrinkFonts = true}), 0);
  // Makes sure that the text really was shrunk; without this the check for 10 at the end would
  // prove nothing.
  ASSERT_LT(sizeOf(page), 10);
  // With a second frame behind it the text can flow on, so the reason to shrink is gone: it
  // returns to 10 points while the story still counts as fitted.
  ASSERT_EQ(dkTLLinkGalleys(page.story, own), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_NEAR(sizeOf(page), 10, 1e-6) << page.Lines();
  EXPECT_TRUE(dkTLStoryIsFitted(page.story));
}

TEST(Autofit, ShrinksNoFurtherThanItMay) {
  FlowingPage page(kText);
  page.Type(u"lazy", u" and very very very very very very very very very very very very very tired old");
  const Rect box = page.story.galleys[0].box;
  // Room for one line alone, at 88, with 3 points below its baseline, while the text needs
  // several.
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 88 - 3, box.right}), 0);
  // The limit is a share of the written size and not a number of points: 0.8 * 10 gives 8. Fitting
  // stops there and leaves the text overset.
  ASSERT_EQ(fit(page, {.shrink = true, .shrinkFonts = true, .limits = {.minFontSize = 0.8}}), 0);
  EXPECT_TRUE(isOverset(page));
  EXPECT_NEAR(sizeOf(page), 8, 1e-6);
  EXPECT_NEAR(dkTLStoryGetTextScale(page.story), 0.8, 1e-6);
}

TEST(Autofit, TextStretchesToFillItsBox) {
  FlowingPage page(kText);
  const Rect box = page.story.galleys[0].box;
  // 78 points of height for two lines that take about 24, so there is plenty to fill.
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 20, box.right}), 0);
  ASSERT_EQ(fit(page, {.stretch = true, .stretchFonts = true, .stretchLeading = true}), 0);
  EXPECT_FALSE(isOverset(page));
  EXPECT_GT(sizeOf(page), 12);
  const DKTLLine& last = page.story.lines.back();
  // The descent is negative, so adding it gives the lower edge of the last line, which has to end
  // less than 15 points above the bottom of the box at 20.
  EXPECT_LT(last.y + static_cast<double>(last.descent) - 20, 15) << page.Lines();
  ASSERT_EQ(fit(page, {}), 0);
  EXPECT_NEAR(sizeOf(page), 10, 1e-6);
}

TEST(Autofit, TextStandsAtTheTopInTheMiddleOrAtTheBottom) {
  FlowingPage page(kText);
  const Rect box = page.story.galleys[0].box;
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 20, box.right}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  const std::string top = page.Lines();
  // Aligns the text and measures the free space above the first line and below the last one, from
  // the top of the box at 98 and its bottom at 20.
  const auto align = [&](DKTLVAlign to) {
    EXPECT_EQ(dkTLStorySetVAlign(page.story, to), 0);
    EXPECT_EQ(dkTLShow(page.story), 0);
    const DKTLLine &first = page.story.lines.front(), &last = page.story.lines.back();
    return std::pair(98 - first.y - static_cast<double>(first.ascent), last.y + static_cast<double>(last.descent) - 20);
  };
  const auto [above, below] = align(DKTLVAlign::Middle);
  EXPECT_NEAR(above, below, 0.01);
  EXPECT_GT(above, 5);
  EXPECT_NEAR(align(DKTLVAlign::Bottom).second, 0, 0.01);
  page.Type(u"lazy", u" and very very tired old");
  // The typed words make another line, so the lines above have to move up for the last one to stay
  // on the bottom edge.
  EXPECT_NEAR(align(DKTLVAlign::Bottom).second, 0, 0.01) << "also when a line comes";
  // A frame whose text hangs on its bottom edge may not grow downwards; one with its text at the
  // top may.
  EXPECT_FALSE(dkTLGalleyCanGrow(page.story, page.story.galleys[0]));
  align(DKTLVAlign::Top);
  EXPECT_TRUE(dkTLGalleyCanGrow(page.story, page.story.galleys[0])) << "as usual";
}

TEST(Autofit, AdjustingChangesSpacingFirstAndGivesItBack) {
  FlowingPage page(kText, {.leading = 12});
  DKTLStory& story = page.story;
  const Rect box = story.galleys[0].box;
  ASSERT_EQ(dkTLGalleyResize(story, 0, {box.top, box.left, 88 - 12 - 3, box.right}), 0);
  ASSERT_EQ(dkTLShow(story), 0);
  const std::string before = page.Lines();
  DKTLAutofitSettings settings{.adjust = true, .limits = kDKTLAdjustLimits};
  // Allows changes of size as well, which the second, longer text needs. The settings must be read
  // back exactly as they were given, this one included.
  settings.fontSize = true;
  ASSERT_EQ(fit(page, settings), 0);
  EXPECT_EQ(page.Lines(), before) << "there is room";
  EXPECT_EQ(dkTLStoryGetAutofitSettings(story), settings);

  const auto fitAgain = [&] {
    EXPECT_EQ(dkTLAutofit(story), 0);
    EXPECT_EQ(dkTLShow(story), 0);
    EXPECT_FALSE(isOverset(page)) << page.Lines();
  };
  // A little too much text: it has to fit by spacing alone, so the size is compared for exactly
  // 10.
  page.Type(u"lazy", u" and old");
  page.Type(u"sleeps", u" so");
  fitAgain();
  EXPECT_EQ(sizeOf(page), 10);
  // Now spacing is not enough and the size has to give way, in steps of a whole point. The text
  // scale follows the rounded size, so 9 points would mean 0.9.
  page.Type(u"sleeps so", u" very very deeply here on the grass beside us");
  fitAgain();
  EXPECT_LT(sizeOf(page), 10);
  EXPECT_NEAR(sizeOf(page), std::round(sizeOf(page)), 1e-6) << "in whole points";
  EXPECT_NEAR(dkTLStoryGetTextScale(story), sizeOf(page) / 10, 1e-6);

  // 48 characters are both additions behind "sleeps", 3 and 45 long, and 8 are " and old". With
  // them gone, spacing and size must be as before.
  page.Delete(u"sleeps so very very deeply here on the grass beside us", 48);
  page.Delete(u"lazy and old", 8);
  fitAgain();
  EXPECT_EQ(page.Lines(), before);
  EXPECT_NEAR(sizeOf(page), 10, 1e-9);
}

TEST(Autofit, AdjustedLinesEndWhereTheirBoxDoes) {
  FlowingPage page(kText, {.leading = 12});
  const auto distance = [&] { return page.story.lines[0].y - page.story.lines[1].y; };
  ASSERT_EQ(dkTLStorySetVAlign(page.story, DKTLVAlign::Bottom), 0);
  const Rect box = page.story.galleys[0].box;
  // The second baseline is at 76, so the text has room and 10 points to spare. As long as
  // onlyIfOverset holds, nothing may change.
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 66, box.right}), 0);
  DKTLAutofitSettings settings{.adjust = true, .limits = kDKTLAdjustLimits};
  // With the spaces inside the lines left alone, filling the box has to show in the distance
  // between the lines.
  settings.wordSpace = settings.charSpace = false;
  ASSERT_EQ(fit(page, settings), 0);
  EXPECT_NEAR(distance(), 12, 1e-6) << "only text without room is changed";
  settings.onlyIfOverset = false;
  ASSERT_EQ(fit(page, settings), 0);
  const DKTLLine& last = page.story.lines.back();
  EXPECT_GT(distance(), 15);
  // The last line's lower edge meets the bottom of the box. As the text also hangs on that edge,
  // the distance above is what proves that the lines were spread.
  EXPECT_NEAR(last.y + static_cast<double>(last.descent), 66, 0.6);
  ASSERT_EQ(fit(page, {}), 0);
  EXPECT_NEAR(distance(), 12, 1e-6);
  // Fitting and its end must leave the alignment alone that was set before.
  EXPECT_EQ(dkTLGalleyGetVAlign(page.story.galleys[0]), DKTLVAlign::Bottom);
}

TEST(Autofit, BelievesNoLimitThatMakesNoSense) {
  FlowingPage page(kText);
  // The values go straight into the frame's dictionary and not through the setters, as limits that
  // come with a document would.
  DKDict* dict = dkTLGalleyOwnDict(page.story.galleys[0]);
  const auto put = [&](const char* key, double value) { dkDictPut(dict, dkNameCreate(key), DKObj(value)); };
  dkDictPut(dict, dkNameCreate("VAlign"), DKObj(dkNameCreate("Full")));
  for (const char* key : {"MinLeading", "TS", "LeadingAdjust"}) put(key, 0);
  // Taken at their word, such limits would let text shrink to nothing or turn negative. They have
  // to be put aside for the usual ones, which end at 7 points for text written in 10.
  for (const char* key : {"FontAdjust", "MinFontSize", "MinCharSpace"}) put(key, -1e30);
  for (const char* key : {"DoFontSize", "DoParaSpace"}) put(key, 1);
  const std::string before = page.Lines();
  page.Type(u"lazy", u" and very very very very very very very very very very very tired old");
  const Rect box = page.story.galleys[0].box;
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 88 - 3, box.right}), 0);
  ASSERT_EQ(dkTLAutofit(page.story), 0);
  EXPECT_TRUE(isOverset(page));
  EXPECT_NEAR(sizeOf(page), 7, 1e-6) << "by as much as is usual";
}

TEST(Autofit, LinesStayApartWhereSomebodyWantsThemExactlySo) {
  for (const bool exactly : {false, true}) {
    FlowingPage page({"The quick brown fox jumps over the", "lazy dog and sleeps.\n"},
                     {.leading = 12, .leadingMode = exactly ? DKTLLeading::Exactly : DKTLLeading::Multiple});
    page.Type(u"lazy", u" and very very tired old");
    const Rect box = page.story.galleys[0].box;
    ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, 88 - 12 - 3, box.right}), 0);
    ASSERT_EQ(fit(page, {.shrink = true, .shrinkFonts = true, .limits = {.minFontSize = 0.5}}), 0);
    // Without a clear change of size the distance would stay near 12 in both modes and the
    // comparison below would tell nothing.
    ASSERT_LT(sizeOf(page), 9.9);
    const double distance = page.story.lines[0].y - page.story.lines[1].y;
    // Compares two truths, so it fails as well when a multiple keeps its 12 points.
    EXPECT_EQ(std::abs(distance - 12) < 1e-6, exactly) << distance;
  }
}
