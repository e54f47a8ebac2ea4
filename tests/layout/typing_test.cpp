// Typing and deleting in text that flows.
#include "tests/layout/flowingpage.h"

namespace {

const std::vector<std::string> kText = {"The quick brown fox jumps over the", "lazy dog and sleeps.\n",
                                        "Another paragraph stands here.\n"};

}  // namespace

TEST(Typing, WordsFlowOnAndTheRestMovesDown) {
  FlowingPage page(kText);
  const std::string before = page.Lines();
  EXPECT_EQ(before, "88 The quick brown fox jumps over the|76 lazy dog and sleeps.|64 Another paragraph stands here.|");
  page.Type(u"quick", u" little");
  EXPECT_EQ(page.Lines(),
            "88 The quick little brown fox jumps|76 over the lazy dog and sleeps.|64 Another paragraph stands here.|");
  page.Type(u"lazy dog", u", the cat, the mouse");
  EXPECT_EQ(page.Lines(),
            "88 The quick little brown fox jumps|76 over the lazy dog, the cat, the|64 mouse and sleeps.|"
            "52 Another paragraph stands here.|");
  page.SaveAndReopen(false);
}

TEST(Typing, WhatIsDeletedAgainLeavesNoTrace) {
  FlowingPage page(kText);
  std::vector<DKMatrix> places;
  const std::string before = page.Lines(), tree = page.Tree();
  const DKText copy = *static_cast<DKText*>(page.At(2));
  page.Type(u"quick", u" and very much too small");
  EXPECT_NE(page.Lines(), before);
  page.Delete(u" and very much too small", 24);
  EXPECT_EQ(page.Lines(), before);
  EXPECT_EQ(page.Tree(), tree);
  const auto* now = static_cast<DKText*>(page.At(2));
  EXPECT_EQ(now->pieces, copy.pieces);
  EXPECT_EQ(now->matrix.f, copy.matrix.f);
}

TEST(Typing, ParagraphsArePartedAndJoined) {
  FlowingPage page(kText);
  const std::string before = page.Lines();
  page.Type(u"fox", u"\n");
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox|76  jumps over the lazy dog and|64 sleeps.|52 Another paragraph stands here.|");
  page.Delete(u"fox\n", 1);
  EXPECT_EQ(page.Lines(), before);
  page.Delete(u"sleeps.\n", 1);
  EXPECT_EQ(page.Lines(),
            "88 The quick brown fox jumps over the|76 lazy dog and sleeps.Another|64 paragraph stands here.|");
}

TEST(Typing, HyphensThatOnlyPartedAWordVanish) {
  FlowingPage page({"The quick brown fox will now con-", "duct the music of the lazy dog.\n"});
  page.Type(u"quick", u" red");
  EXPECT_EQ(page.Lines(), "88 The quick red brown fox will now|76 conduct the music of the lazy dog.|");
  page.Delete(u" red", 4);
  EXPECT_EQ(page.Lines(), "88 The quick brown fox will now con-|76 duct the music of the lazy dog.|");
}
