// Frames are resized, parted and joined by hand, and no text is lost.
#include "dkd/layout/dkgalley.h"

#include "dkd/document/dksettings.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/layout/dkgalleylinks.h"
#include "dkd/layout/dkrunaround.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/layout/flowingpage.h"

namespace {

// Two paragraphs, the first of them on two lines, in a frame 160 points wide.
const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};
// What Lines() gives for the untouched page. Tests compare with it after undoing a change, so that
// text, breaks and baselines must all come back.
constexpr char kAsItWas[] =
    "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph stands here.|";

// Resizing lays the story out anew, and dkTLShow then brings it to the page; Lines() reads the
// page and would otherwise show the old state.
int resize(FlowingPage& page, std::uint32_t galley, const Rect& box) {
  const int error = dkTLGalleyResize(page.story, galley, box);
  return error ? error : dkTLShow(page.story);
}

}  // namespace

TEST(Galley, TextFlowsAnewWhenAnEdgeIsDragged) {
  FlowingPage page(kText);
  const Rect box = page.story.galleys[0].box;
  // From 160 points of width to 100, which turns three lines into five.
  ASSERT_EQ(resize(page, 0, {box.top, box.left, box.bottom, 120}), 0);
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox|76 jumps over the lazy|64 dog and sleeps.|52 Another paragraph|40 stands here.|");
  ASSERT_EQ(resize(page, 0, box), 0);
  EXPECT_EQ(page.Lines(), kAsItWas);
  // 80 to 180 is again 100 points wide, so the breaks are those of the narrow frame above, with
  // each line starting at 80.
  ASSERT_EQ(resize(page, 0, {box.top, 80, box.bottom, 180}), 0);  // from the left
  EXPECT_EQ(page.story.lines[0].x, 80);
  EXPECT_EQ(page.Lines().substr(0, 25), "88 The quick brown fox|76");
  // The first baseline keeps its distance of 10 points from the top edge, so it follows from 88 to
  // 78.
  ASSERT_EQ(resize(page, 0, {box.top - 10, box.left, box.bottom, box.right}), 0);
  EXPECT_EQ(page.Lines().substr(0, 14), "78 The quick b");
  page.SaveAndReopen(false);
}

// Text flows to other pages with them.
TEST(Galley, WhatIsNotedOfAFrameOutlivesItsPage) {
  FlowingPage page(kText);
  DKDoc* doc = page.page()->doc;
  DKTLGalley& galley = page.story.galleys[0];
  // Made in the pool of the page's content, which does not live as long as the document.
  DKDict* stored = dkDictCreate(doc, dkPageGetContent(page.page())->pool);
  dkArrayAppend(dkDictMakeArray(stored, DKN.Kids), DKObj(7));
  galley.dict = stored;
  // Both ways to a dictionary of the frame's own must copy deeply: an array inside has to be in
  // the document's pool too, or it would still point into memory that goes with the page.
  for (const DKDict* own : {dkTLFramePutOver(doc, stored), static_cast<const DKDict*>(dkTLGalleyOwnDict(galley))}) {
    const DKArray* array = dkDictGetArray(own, DKN.Kids);
    ASSERT_EQ(dkArrayGet(array, 0).asInt(), 7);
    EXPECT_EQ(array->pool, &doc->pool);
  }
}

TEST(Galley, WhatHasNoRoomInASmallFrameComesBack) {
  FlowingPage page(kText);
  const Rect box = page.story.galleys[0].box;
  // The baselines at 88 and 76 have room above 72, the one at 64 does not.
  ASSERT_EQ(resize(page, 0, {box.top, box.left, 72, box.right}), 0);
  EXPECT_TRUE(page.story.galleys[0].overset);
  // Text rendering mode 3 draws nothing in PDF. The line without room stays on the page as
  // invisible text, so nothing is lost and it can be shown again.
  EXPECT_EQ(page.story.lines.back().texts.front()->mode, 3);
  ASSERT_EQ(resize(page, 0, {box.top, box.left, 40, box.right}), 0);
  EXPECT_FALSE(page.story.galleys[0].overset);
  EXPECT_EQ(page.Lines(), kAsItWas);
}

TEST(Galley, FramesOfAGivenHeightGrowWhereAllDo) {
  const DKSettingsScope settings;
  for (const bool grow : {false, true}) {
    dkSettings().growAllBoxes = grow;
    FlowingPage page(kText);
    const Rect box = page.story.galleys[0].box;
    // Three lines just fit, the last at 64. The words typed next make a fourth, which either lets
    // the frame grow or leaves it overset.
    ASSERT_EQ(resize(page, 0, {box.top, box.left, 60, box.right}), 0);
    page.Type(u"sleeps", u" all day long and half of the night");
    EXPECT_EQ(page.story.galleys[0].overset, !grow);
  }
}

TEST(Galley, AFrameIsNeverTooSmallToBeSeen) {
  FlowingPage page(kText);
  // The right edge lies left of the left one and the height is 1 point. Such a box is corrected to
  // at least 10 by 10, whereas a bottom far off any page is refused with an error.
  ASSERT_EQ(resize(page, 0, {98, 20, 97, 18}), 0);
  EXPECT_GE(page.story.galleys[0].box.width(), 10);
  EXPECT_GE(page.story.galleys[0].box.height(), 10);
  EXPECT_NE(resize(page, 0, {98, 20, -1e9, 100}), 0);
}

TEST(Galley, ParagraphsGetFramesOfTheirOwnAndOneAgain) {
  FlowingPage page(kText);
  // One frame for each paragraph, without moving a line. The second frame then holds a single
  // paragraph, so splitting it again is an error.
  ASSERT_EQ(dkTLGalleySplitParas(page.story, 0), 0);
  ASSERT_EQ(page.story.galleys.size(), 2);
  EXPECT_EQ(page.Lines(), kAsItWas);
  EXPECT_NE(dkTLGalleySplitParas(page.story, 1), 0);
  // Text that has no room in the first one goes on in the second.
  page.Type(u"sleeps", u" all day long and half of the night");
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|76 lazy dog and sleeps all day long|64 and half of the night.|"
            "52 Another paragraph stands here.|");
  // The word given is the whole of what was typed, 35 characters, so the deletion ends right
  // behind "sleeps".
  page.Delete(u" all day long and half of the night", 35);
  EXPECT_EQ(page.Lines(), kAsItWas);
  // Receives the number of frames that could not be joined; that alone is not an error.
  int apart = 0;
  ASSERT_EQ(dkTLChainJoinGalleys(page.story, apart), 0);
  EXPECT_EQ(apart, 0);
  EXPECT_EQ(page.story.galleys.size(), 1);
  EXPECT_NE(dkTLChainJoinGalleys(page.story, apart), 0) << "nothing is left to join";
  // A word in the first paragraph sets its lines anew, and the second paragraph keeps its place in
  // the joined frame.
  page.Type(u"quick", u" little");
  EXPECT_EQ(page.Lines(),
            "88 The quick little brown fox jumps|76 over the lazy dog and sleeps.|64 Another paragraph stands here.|");
}

TEST(Galley, FramesThatCannotBeJoinedDoNotKeepTheOthersApart) {
  FlowingPage page(kText);
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 0), 0);
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 1), 0);
  ASSERT_EQ(page.story.galleys.size(), 3);
  // Moves the third frame 50 points sideways through its matrix. The first two must still become
  // one, which leaves two frames and one that stays apart.
  page.story.galleys[2].turn.e += 50;  // another column
  int apart = 0;
  ASSERT_EQ(dkTLChainJoinGalleys(page.story, apart), 0);
  EXPECT_EQ(apart, 1);
  EXPECT_EQ(page.story.galleys.size(), 2);
}

TEST(Galley, ParagraphsThatComeIntoAWiderFrameAreSetAnew) {
  FlowingPage page(kText, {.leading = 12});
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 0), 0);
  const Rect first = page.story.galleys[0].box, second = page.story.galleys[1].box;
  // The first paragraph now runs through frames of two widths: its first line keeps 160 points,
  // and the rest is broken anew for 90.
  ASSERT_EQ(resize(page, 1, {second.top, second.left, 0, 110}), 0);
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|76 lazy dog and|64 sleeps.|52 Another paragraph|40 stands here.|");
  ASSERT_EQ(resize(page, 0, {first.top, first.left, first.bottom, 100}), 0);
  EXPECT_EQ(page.Lines().substr(0, 20), "88 The quick brown|7");
}

TEST(Galley, LinesThatWereTooLargeForTheirFrameComeBackToTheirPlace) {
  FlowingPage page(kText, {.leading = 12});
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 1), 0);
  for (const double size : {15.0, 10.0}) {
    // Both carets lie behind their words, so the selection begins after "lazy " and covers just
    // "dog".
    DKTLSelection word{&page.story, page.Behind(u"lazy ").last, page.Behind(u"dog").last};
    ASSERT_EQ(dkTLSelectSetFormat(word, {.size = size}), 0);
    ASSERT_EQ(dkTLShow(page.story), 0);
    // At 15 points the line is too high for the first frame and moves to the second; at 10 it must
    // return and not stay where it went.
    EXPECT_EQ(page.story.lines[1].galley, size > 10 ? 1 : 0);
  }
  EXPECT_EQ(page.Lines(), kAsItWas);
}

TEST(GalleyLinks, AFrameLeavesItsStoryAndComesBack) {
  FlowingPage page(kText, {.leading = 12});
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 0), 0);  // in the middle of a paragraph
  DKTLStory own;
  ASSERT_EQ(dkTLUnlinkGalley(page.story, 1, own), 0);
  EXPECT_EQ(page.Lines(), kAsItWas);
  ASSERT_EQ(page.story.galleys.size(), 1);
  // Unlinking inside a paragraph ends it there: the first story gets a "\n" of its own, and the
  // rest begins a paragraph in the other.
  EXPECT_EQ(dkTLGetStr(page.story, 0, 100), u"The quick brown fox jumps over the\n");
  EXPECT_EQ(dkTLGetStr(own, 0, 100), u"lazy dog and sleeps.\nAnother paragraph stands here.\n");
  // The refused call must leave "own" as it is, since it is linked again below.
  EXPECT_NE(dkTLUnlinkGalley(page.story, 0, own), 0) << "it stands alone";

  page.Type(u"quick", u" and really very brown");
  EXPECT_TRUE(page.story.galleys[0].overset) << "it no longer flows on";
  // The overset words flow into the frame that is joined on. The paragraph end made by unlinking
  // stays, so "lazy dog" begins a new line.
  ASSERT_EQ(dkTLLinkGalleys(page.story, own), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_FALSE(page.story.galleys[0].overset);
  EXPECT_EQ(page.Lines(),
            "88 The quick and really very brown|76 brown fox jumps over the|64 lazy dog and sleeps.|"
            "52 Another paragraph stands here.|");
  page.SaveAndReopen(false);
}

TEST(GalleyLinks, AFrameTakesTheLinesUnderItsWordsAlong) {
  FlowingPage page(kText, {.leading = 12});
  DKTLSelection word{&page.story, page.Behind(u"Another ").last, page.Behind(u"paragraph").last};
  // An underline is drawn apart from the letters, so the frame that leaves has to take that along
  // as well.
  ASSERT_EQ(dkTLSelectSetFormat(word, {.underline = DKTLLineStyle{.on = true}}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  ASSERT_EQ(dkTLGalleySplitAfter(page.story, 0), 0);
  DKTLStory own;
  ASSERT_EQ(dkTLUnlinkGalley(page.story, 1, own), 0);
  // Shows the old story first and then the new one. Neither may still count on a line that went
  // with the other.
  page.Type(u"quick", u" and brown");
  EXPECT_EQ(dkTLShow(own), 0);
}

TEST(GalleyLinks, TextWithoutRoomGoesOnInAnEmptyFrame) {
  FlowingPage page(kText, {.leading = 12});
  // Lets the first frame take baselines down to 76, so lines at 88 and 76 stay and the third has
  // no room. The typing that follows makes the story notice.
  page.story.galleys[0].lowest = page.story.galleys[0].filled = 76;
  page.Type(u"quick", u"er");
  ASSERT_TRUE(page.story.galleys[0].overset);
  DKTLGalley galley;
  galley.page = page.page();
  // Lower on the same page and 80 points wide, half the width of the first frame, so the paragraph
  // that moves there breaks into three lines.
  galley.box = {50, 120, 0, 200};
  ASSERT_EQ(dkTLAddGalley(page.story, galley), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  EXPECT_FALSE(page.story.galleys[0].overset);
  EXPECT_EQ(page.story.lines.back().x, 120);
  EXPECT_EQ(page.Lines(),
            "88 The quicker brown fox jumps over|76 the lazy dog and sleeps.|41 Another|29 paragraph stands|17 here.|");
}
