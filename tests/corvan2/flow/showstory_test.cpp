// Typed text on its way to the page, with room for it or without.
#include "tests/corvan2/readpages.h"

// The steps build on each other: a small insertion, its removal letter by letter, then a large
// insertion and its removal at once. `at` is carried through all of them, so none can be left out
// or moved alone.
TEST(Analysis, WhatIsTypedPushesTextThroughAllPages) {
  const EditedPage edited(longText());
  std::string before = textOfAll(edited);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLStory& story = *stories.at(0);
  EXPECT_LT(story.galleys.size(), 1u * kLongText) << "nobody needs the others yet";
  DKTLSelection at{&story, 5, 5};
  ASSERT_EQ(dkTLInsertText(at, u"and here is more than a line of it "), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  // To show the story, the text must be pushed on to the last page, so now every page has its
  // galley. The factor 1u makes the count unsigned, like the size it is compared with.
  EXPECT_EQ(story.galleys.size(), 1u * kLongText);
  before.insert(5, "and here is more than a line of it ");
  EXPECT_EQ(textOfAll(edited), before);
  // A line without room may exist only in the last galley, since on any page before that it could
  // go on to the next one.
  for (const DKTLLine& line : story.lines)
    EXPECT_TRUE(!(line.flags & DKTL_LINE_OVERSET) || line.galley + 1 == kLongText) << "page " << line.galley;
  // The inserted text has 35 characters, and the insertion left `at` behind them. So 35 single
  // steps take out just what was typed.
  for (int i = 0; i < 35; ++i) ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_EQ(story.lines.back().flags & DKTL_LINE_OVERSET, 0);

  // Whole pages are empty when so much goes at once.
  const std::string shown = textOfAll(edited), places = linesOf(edited.page());
  istr words;
  for (int i = 0; i < 40; ++i) words += u"and here is more than a line of it ";
  ASSERT_EQ(dkTLInsertText(at, words), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  // After the insertion `at` stands behind the 40 * 35 = 1400 new characters. Setting `first` back
  // to 5 selects all of them, and the rest of the text stays.
  at.first = 5;
  ASSERT_EQ(dkTLSelectionDelete(at), 0);
  ASSERT_EQ(vnkShowStory(story), 0);
  EXPECT_EQ(textOfAll(edited), shown);
  // The same text alone isn't enough: the lines must also be back at their old places, after whole
  // pages had been moved on.
  EXPECT_EQ(linesOf(edited.page()), places);
}

TEST(Analysis, TextGrowsDownToWhatIsSeenBelowIt) {
  // The text begins at 90 and "foot" stands at 10, further right. The rectangle between them
  // covers 40 to 70 in height and belongs to the layer, which is object 5. `hidden` goes into the
  // list of layers that are off, and `clip` limits what is painted.
  const auto lowest = [](const char* hidden, const std::string& clip = "") {
    PdfBuilder pdf =
        PdfBuilder::Page("BT /F 5 Tf 10 90 Td (Text at the top) Tj 80 -80 Td (foot) Tj ET /OC /Layer BDC " + clip +
                             " 0 40 30 30 re f EMC",
                         std::string(kFonts) + "/Properties<</Layer 5 0 R>>");
    pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[" + std::string(hidden) + "]>>>>>>");
    pdf.Add("<</Type/OCG/Name(Layer)>>");
    const EditedPage edited(pdf);
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    return stories.at(0)->galleys.at(0).lowest;
  };
  // The frame may grow down to the top of what is seen: 40 + 30 = 70 for the whole rectangle. The
  // clip leaves only what is below 50, so the frame gains 20 points. With the layer off the
  // rectangle doesn't count at all.
  EXPECT_NEAR(lowest(""), 70, 0.1) << "there is a picture";
  EXPECT_LT(lowest("5 0 R"), 20) << "its layer is off";
  EXPECT_NEAR(lowest("", "0 0 30 50 re W n"), 50, 0.1) << "more of it is not seen";
}

TEST(ShowStory, AnEditThatFailsLeavesPageAndStoryAsTheyWere) {
  const EditedPage edited(pageWith("10 90 Td (Some words that are to stay) Tj"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  // The edit changes the story first and reports an error after that, so there is something to
  // undo. Should the insertion itself fail, 0 is returned and the check for VNK_PERMISSION fails,
  // so the test can't pass without a real change.
  const auto failing = [](DKTLStory& story) -> int {
    DKTLSelection at{&story, 4, 4};
    return dkTLInsertText(at, u" more") ? 0 : VNK_PERMISSION;
  };
  std::vector<DKTLDamage> damage;
  EXPECT_EQ(vnkChangeStory(*stories[0], failing, &damage), VNK_PERMISSION);
  EXPECT_TRUE(damage.empty());
  EXPECT_EQ(read(edited.page()), "Some words that are to stay#");
}

TEST(ShowStory, TextWithoutRoomStaysWithItsFrameWhenItIsReplaced) {
  // Lines are 6 apart, at 90 and 84, and the rectangle has its top at 80. Two lines fit above it,
  // and a third at 78 would run into it.
  EditedPage edited(
      pageWith("6 TL 10 90 Td (Some text that stands at the head of the page,) Tj T* (and in the second "
               "line it goes on here.) Tj ET 0 70 200 10 re f BT"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  DKTLSelection at{stories[0], 4, 4};
  ASSERT_EQ(dkTLInsertText(at,
                           u" more text that leaves no room for all of the rest, and still more of it than smaller "
                           u"letters could spare, in"),
            0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  ASSERT_EQ(linesOf(edited.page()), "90 84 78! 72! # ");
  DKReplaceCount count;
  // Both phrases have 7 letters, so the line breaks needn't change. What is tested is that the
  // lines without room, marked with !, are still known as part of this text after the replacement
  // and after saving.
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"goes on"}, u"runs on"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  edited.SaveAndReopen(false);
  EXPECT_EQ(linesOf(edited.page()), "90 84 78! 72! # ");
}

TEST(ShowStory, NothingIsReplacedByWhatHasNoRoom) {
  // The page is the same as above, with room for two lines only. "top" is shorter than "head" and
  // must be accepted, which shows that replacing works here before the long text is refused.
  PdfBuilder pdf = pageWith(
      "6 TL 10 90 Td (Some text that stands at the head of the page,) Tj T* (and in the second "
      "line it goes on here.) Tj ET 0 70 200 10 re f BT");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // No text goes on among fields, and else it would behind the last page.
  pdf.Add("<</Type/Page/Parent 2 0 R/Annots[<</Subtype/Widget/FT/Tx/T(Name)/Rect[10 10 90 20]>>]>>");
  const EditedPage edited(pdf);
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"head"}, u"top"}, count), 0);
  EXPECT_EQ(count.replaced, 1);
  const std::string before = linesOf(edited.page());
  istr more = u"second one";
  for (int i = 0; i < 100; ++i) more += u" and the next";
  // The new text is over 1300 characters long. It must count as collided, not as overset, and
  // `before` was taken after the first replacement, so that one has to remain.
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"second"}, more}, count), 0);
  EXPECT_EQ(count.overset, 0);
  EXPECT_EQ(count.collided, 1);
  EXPECT_EQ(linesOf(edited.page()), before);
}

TEST(ShowStory, WhatThePageHasNoRoomForIsHidden) {
  const EditedPage edited(
      pageWith("6 TL 10 90 Td (The first of two texts) Tj 0 -30 Td (and the other one, which) Tj "
               "T* (stands right below it) Tj"));
  // Each call reads the stories again and gives one string: the heights of the visible lines, then
  // ! for a story whose first galley has text without room and # for one that has none. Lines
  // without room are left out, so the string grows only by what can be seen.
  const auto seen = [&] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    std::string all;
    for (const DKTLStory* story : stories) {
      for (const DKTLLine& line : story->lines) {
        if (line.flags & DKTL_LINE_OVERSET) continue;
        EXPECT_GT(line.y, 0) << "it would be off the page";
        all += std::to_string(std::lround(line.y)) + " ";
      }
      all += story->galleys[0].overset ? "! " : "# ";
    }
    return all;
  };
  const std::string before = seen();
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2);
  // Position 9 is the end of "The first". The 60 pieces of 14 characters make 840, far more than
  // the page can hold.
  DKTLSelection at{stories[0], 9, 9};
  istr many;
  for (int i = 0; i < 60; ++i) many += u" and then some";
  ASSERT_EQ(dkTLInsertText(at, many), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  const std::string full = seen();
  // Only the story that was typed in may lack room. The other one below it must keep all of its
  // lines.
  EXPECT_EQ(std::count(full.begin(), full.end(), '!'), 1) << full;
  EXPECT_GT(full.size(), before.size()) << "there is room for some of it";
  // The insertion left `at` behind the new words, so this selects just them. The page must then
  // look as it did at the start, with nothing left hidden or moved.
  at.first = 9;
  ASSERT_EQ(dkTLSelectionDelete(at), 0);
  ASSERT_EQ(vnkShowStory(*stories[0]), 0);
  EXPECT_EQ(seen(), before);
}

TEST(NewTextBox, KeepsItsWidthWhileOthersAreTypedIn) {
  const EditedPage edited(pageWith("10 90 Td (One text) Tj"));
  DKTLSelection at;
  DKFont* font = dkDocGetDefaultFont(edited.doc());
  // The box reaches from 50 to 90, so it is 40 wide, much more than its one letter needs. `at`
  // comes back as the place to type on, and its story is used below, after the page has been asked
  // for its stories again.
  ASSERT_EQ(vnkPageNewTextBox(edited.page(), {60, 50, 50, 90}, font, 10, u"N", at), 0);
  const auto widthOf = [&] {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    EXPECT_EQ(stories.size(), 2);
    // The new box is expected behind the text that was there before, hence the last story.
    return stories.back()->galleys[0].box.width();
  };
  EXPECT_EQ(widthOf(), 40);
  ASSERT_EQ(dkTLInsertText(at, u"ew words flow on"), 0);
  ASSERT_EQ(vnkShowStory(*at.story), 0);
  // More than one line shows that the text broke at the width of the box rather than making it
  // wider.
  EXPECT_GT(at.story->lines.size(), 1);
  EXPECT_EQ(widthOf(), 40);
}
