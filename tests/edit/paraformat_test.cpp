// Formats of paragraphs: what a selection has, and setting it.
#include "dkd/edit/dkparaformat.h"

#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "tests/layout/flowingpage.h"

namespace {

// Each string is one line as it stands on the page, and a "\n" ends a paragraph. So the first two
// strings are paragraph 0 and the third is paragraph 1.
const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};
constexpr char kBefore[] =
    "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph stands here.|";

// The range runs from behind one word to behind the other. With the same word twice it is empty,
// and the format still goes to the whole paragraph around it.
void set(FlowingPage& page, istrview from, istrview to, const DKTLParaFormat& format) {
  DKTLSelection range{&page.story, page.Behind(from).last, page.Behind(to).last};
  // A failed ASSERT leaves only this helper, not the test that called it.
  ASSERT_EQ(dkTLSelectSetParaFormat(range, format), 0);
  // Writes the change to the page, which the tests that compare Tree() or read stored properties
  // depend on.
  ASSERT_EQ(dkTLShow(page.story), 0);
}

// Where the first line that shows something of a paragraph begins on the page.
double leftOf(const FlowingPage& page, std::size_t line) {
  return page.story.lines[line].shown.x;
}

}  // namespace

TEST(ParaFormat, LinesTakeTheirNewRoomAndTheOldOneAgain) {
  FlowingPage page(kText);
  const std::string tree = page.Tree();
  set(page, u"quick", u"quick", {.start = 30, .first = -10});
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps|76 over the lazy dog and sleeps.|64 Another paragraph stands here.|");
  EXPECT_DOUBLE_EQ(leftOf(page, 0), 40);
  EXPECT_DOUBLE_EQ(leftOf(page, 1), 50);
  EXPECT_DOUBLE_EQ(leftOf(page, 2), 20);
  set(page, u"quick", u"quick", {.start = 0, .first = 0});
  EXPECT_EQ(page.Lines(), kBefore);
  // Equal line breaks are not enough: the page's tree has to be what it was before the first
  // change.
  EXPECT_EQ(page.Tree(), tree);
}

TEST(ParaFormat, AlignmentComesAndGoesWithoutATrace) {
  for (const DKTLAlign align : {DKTLAlign::Centre, DKTLAlign::Right, DKTLAlign::Justify}) {
    FlowingPage page(kText);
    const std::string tree = page.Tree();
    // Taken before the change, as it is the line's own width that decides how much white is left
    // over.
    const double width = page.story.lines[1].width;
    set(page, u"quick", u"Another", {.align = align});
    EXPECT_EQ(page.Lines(), kBefore) << static_cast<int>(align);
    const double white = align == DKTLAlign::Justify ? 0 : align == DKTLAlign::Right ? 160 - width : (160 - width) / 2;
    EXPECT_NEAR(leftOf(page, 1), 20 + white, 1e-6);
    const double filled = align == DKTLAlign::Justify ? 160 : page.story.lines[0].width;
    EXPECT_NEAR(page.story.lines[0].width, filled, 0.01);
    set(page, u"quick", u"Another", {.align = DKTLAlign::Left});
    EXPECT_EQ(page.Tree(), tree) << static_cast<int>(align);
  }
}

// A line that ends in the middle of a word says nothing about where the word may end one.
TEST(ParaFormat, WithoutHyphensPartedWordsGoToTheNextLineWhole) {
  FlowingPage page({"The quick brown foxes roam for bet-", "ter days and more of them.\n"},
                   {.align = DKTLAlign::Justify});
  set(page, u"quick", u"quick", {.hyphenate = false});
  EXPECT_EQ(page.Lines(), "88 The quick brown foxes roam for|76 better days and more of them.|");
}

// Fields that a call does not name keep their value, so the second call moves the last line while
// the paragraph stays justified.
TEST(ParaFormat, TheLastLineOfAJustifiedParagraphIsFilledOrMoved) {
  FlowingPage page(kText);
  const std::string tree = page.Tree();
  const double width = page.story.lines[1].width;
  set(page, u"quick", u"quick", {.align = DKTLAlign::Justify, .lastLine = DKTLLastLine::Fill});
  EXPECT_NEAR(page.story.lines[1].width, 160, 0.01);
  set(page, u"quick", u"quick", {.lastLine = DKTLLastLine::Right});
  // The frame's right edge is 20 + 160 = 180.
  EXPECT_NEAR(leftOf(page, 1), 180 - width, 0.01);
  page.Type(u"lazy", u" old");
  // A line held at the right grows to the left, so typing moves its beginning.
  EXPECT_LT(leftOf(page, 1), 180 - width - 10);
  page.Delete(u" old", 4);
  set(page, u"quick", u"quick", {.align = DKTLAlign::Left});
  // Only the alignment was set back, not lastLine, and still the tree has to match.
  EXPECT_EQ(page.Tree(), tree);
}

// The second paragraph stands its own leading of 12 and the space of 6 below the first one's last
// line: 68 - 18 = 50. When typing adds a line at 48, it moves on to 30.
TEST(ParaFormat, SpacingMovesWhatStandsBelow) {
  FlowingPage page(kText, {.leading = 12});
  const std::string tree = page.Tree();
  set(page, u"quick", u"quick", {.leading = 20, .spaceAfter = 6});
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|68 lazy dog and sleeps.|50 Another paragraph stands here.|");
  page.Type(u"lazy dog", u" with all of its many friends");
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|68 lazy dog with all of its many friends|48 and sleeps.|"
            "30 Another paragraph stands here.|");
  page.Delete(u" with all of its many friends", 29);
  set(page, u"quick", u"quick", {.leading = 12, .spaceAfter = 0});
  EXPECT_EQ(page.Tree(), tree);
}

// Leading is set first and the letters shrink to 8 afterwards. A multiple follows them, 1.2 * 8 =
// 9.6, and an exact leading stays. AtLeast gives way only when it is too small: 12 holds, but 5
// becomes 8.
TEST(ParaFormat, LinesStandApartAsTheirLettersWantIt) {
  const struct {
    DKTLLeading mode;
    double leading, distance;
  } cases[] = {{DKTLLeading::Multiple, 12, 9.6},
               {DKTLLeading::Exactly, 12, 12},
               {DKTLLeading::AtLeast, 12, 12},
               {DKTLLeading::AtLeast, 5, 8}};
  for (const auto& each : cases) {
    FlowingPage page(kText, {.leading = 12});
    set(page, u"quick", u"quick", {.leading = each.leading, .leadingMode = each.mode});
    DKTLSelection para{&page.story, 0, page.story.paras[0].end};
    ASSERT_EQ(dkTLSelectSetFormat(para, {.size = 8}), 0);
    EXPECT_NEAR(page.story.lines[0].y - page.story.lines[1].y, each.distance, 0.01) << static_cast<int>(each.mode);
    // The file says so, too.
    ASSERT_EQ(dkTLShow(page.story), 0);
    const DKTLParaProps stored = dkParaPropsRead(page.story.lines[0].texts.at(0)->layout->para);
    EXPECT_EQ(stored.leadingMode, each.mode);
    // A multiple is stored as the distance it comes to, while AtLeast keeps the 5 asked for even
    // though the lines stand 8 apart.
    EXPECT_NEAR(stored.leading, each.mode == DKTLLeading::Multiple ? 9.6 : each.leading, 0.001);
  }
}

TEST(ParaFormat, EachParagraphSpacesItsLinesByItsOwnLetters) {
  const std::vector<std::string> text = {"A title in two", "lines.\n", "The quick brown fox jumps over the",
                                         "lazy dog.\n"};
  FlowingPage page(text, {.leading = 12});
  DKTLStory& story = page.story;
  DKTLSelection title{&story, 0, story.paras[0].end}, all{&story, 0, dkTLStoryEnd(story)};
  ASSERT_EQ(dkTLSelectSetFormat(title, {.size = 15}), 0);
  ASSERT_EQ(dkTLSelectSetParaFormat(all, {.lines = 1.5, .leadingMode = DKTLLeading::Multiple}), 0);
  // 1.5 lines of 1.2 * 15 make 27; the body, whose line was 12, gets 18.
  EXPECT_NEAR(story.paras[0].props.leading, 27, 0.01);
  EXPECT_NEAR(story.paras[1].props.leading, 18, 0.01);
  EXPECT_NEAR(dkTLSelectGetParaFormat(all).lines.value_or(0), 1.5, 0.01);
  // The paragraphs share 1.5 lines but not the distance, 27 against 18, so leading has no common
  // value.
  EXPECT_FALSE(dkTLSelectGetParaFormat(all).leading);
  // The end of paragraph 0 already belongs to paragraph 1, so the title keeps its multiple.
  DKTLSelection body{&story, story.paras[0].end, dkTLStoryEnd(story)};
  ASSERT_EQ(dkTLSelectSetParaFormat(body, {.leading = 20, .leadingMode = DKTLLeading::Exactly}), 0);
  // One step goes by each paragraph's mode: the multiple grows by a tenth of itself, 27 to 29.7,
  // the exact one by a point, 20 to 21.
  ASSERT_EQ(dkTLSelectStepLeading(all, true), 0);
  EXPECT_NEAR(story.paras[0].props.leading, 29.7, 0.01) << "a tenth";
  EXPECT_NEAR(story.paras[1].props.leading, 21, 0.01) << "a point";
  ASSERT_EQ(dkTLSelectStepLeading(all, false), 0);
  EXPECT_NEAR(story.paras[1].props.leading, 20, 0.01);
}

TEST(ParaFormat, WhatIsLeftOfAParagraphKeepsItsFormat) {
  for (const bool fromStart : {true, false}) {
    FlowingPage page(kText, {.leading = 12});
    set(page, u"quick", u"quick", {.align = DKTLAlign::Centre, .start = 30, .leading = 20});
    // From 0 nothing of the first paragraph is left, so the rest of the second keeps its own
    // format. From behind "lazy dog" the first paragraph's beginning stays, and the joined
    // paragraph takes its format.
    DKTLSelection range{&page.story, fromStart ? 0 : page.Behind(u"lazy dog").last, page.Behind(u"Another ").last};
    ASSERT_EQ(dkTLSelectionDelete(range), 0);
    ASSERT_EQ(dkTLShow(page.story), 0);
    ASSERT_EQ(page.story.paras.size(), 1u);
    EXPECT_EQ(page.story.paras[0].props.align, fromStart ? DKTLAlign::Left : DKTLAlign::Centre);
    EXPECT_NEAR(page.story.paras[0].props.leading, fromStart ? 12 : 20, 0.01);
    if (fromStart) {
      // The indent of 30 must go with the deleted paragraph.
      EXPECT_NEAR(page.story.lines[0].x, page.story.galleys[0].box.left, 0.1);
    }
  }
  FlowingPage page(kText, {.leading = 12});
  set(page, u"quick", u"quick", {.align = DKTLAlign::Centre});
  DKTLSelection range{&page.story, 0, page.Behind(u"Another").last};
  // Unlike a plain deletion from 0, typing over the range keeps the format of the paragraph where
  // it began.
  ASSERT_EQ(dkTLInsertText(range, u"A title for the"), 0);
  EXPECT_EQ(page.story.paras[0].props.align, DKTLAlign::Centre) << "what takes its place is as it was";
}

// A field is empty where the paragraphs differ and holds the value where they agree, so a start of
// 0 is an answer and not a missing one.
TEST(ParaFormat, ASelectionHasWhatAllOfItsParagraphsHave) {
  FlowingPage page(kText);
  set(page, u"Another", u"Another", {.align = DKTLAlign::Centre, .spaceAfter = 4});
  const DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  const DKTLParaFormat format = dkTLSelectGetParaFormat(all);
  EXPECT_FALSE(format.align);
  EXPECT_FALSE(format.spaceAfter);
  EXPECT_EQ(format.start, 0.0);
  EXPECT_EQ(dkTLSelectGetParaFormat(page.Behind(u"Another")).align, DKTLAlign::Centre);
}

TEST(ParaFormat, IndentsStayWithinTheFrame) {
  FlowingPage page(kText);
  set(page, u"quick", u"quick", {.start = 10, .first = 5});
  DKTLSelection all{&page.story, 0, dkTLStoryEnd(page.story)};
  // 10 - 20 would lie outside the frame, so start stops at 0. The first line's own indent is left
  // as it is.
  ASSERT_EQ(dkTLSelectIndent(all, -20), 0);
  EXPECT_EQ(page.story.paras[0].props.start, 0);
  EXPECT_EQ(page.story.paras[0].props.first, 5);
  EXPECT_EQ(page.story.paras[1].props.start, 0);
  // Values that make no sense are refused with a result other than 0.
  EXPECT_NE(dkTLSelectSetParaFormat(all, {.start = std::nan("")}), 0);
  EXPECT_NE(dkTLSelectSetParaFormat(all, {.leading = -3}), 0);
}

TEST(ParaFormat, LinesKeepAFixedWidthWhateverTheirFrameDoes) {
  FlowingPage page(kText);
  DKTLSelection first = page.Behind(u"quick");
  ASSERT_EQ(dkTLSelectSetLinesFixed(first, true), 0);
  EXPECT_EQ(dkTLSelectGetParaFormat(first).fixedWidth, true);
  const Rect box = page.story.galleys[0].box;
  // The frame shrinks from 160 to 110. Paragraph 0 keeps its breaks, while paragraph 1, which is
  // not fixed, wraps.
  ASSERT_EQ(dkTLGalleyResize(page.story, 0, {box.top, box.left, box.bottom, box.right - 50}), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  constexpr char kFixed[] =
      "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph|52 stands here.|";
  EXPECT_EQ(page.Lines(), kFixed);
  EXPECT_GT(dkParaPropsRead(page.story.lines[0].texts.at(0)->layout->para).width, 150) << "the file says so";
  ASSERT_EQ(dkTLSelectSetLinesFixed(first, false), 0);
  ASSERT_EQ(dkTLShow(page.story), 0);
  // Once released, the paragraph is broken again for the narrow frame.
  EXPECT_NE(page.Lines(), kFixed);
}

// Tw is PDF's word spacing, so the line comes with widened blanks. The indent leaves it 160 - 30 =
// 130, and it has to end behind "jumps ".
TEST(ParaFormat, AnIndentLeavesTheBlanksOfAJustifiedLine) {
  FlowingPage page(kText, {.align = DKTLAlign::Justify}, "0.3 Tw ");
  set(page, u"quick", u"quick", {.first = 30});
  EXPECT_EQ(page.story.lines[0].end, page.Behind(u"jumps ").last) << page.Lines();
}
