// Letters of scripts that join and change places are typed one by one, and read as they were typed.
#include "dkd/font/dkfont.h"
#include "tests/layout/flowingpage.h"

namespace {

// The story begins as One and a line end, with the caret at 3, between the two. Each test types a
// space first, which lands at index 3.
class Shaping : public testing::Test {
 protected:
  void type(istrview text) {
    // istrNext moves at on by itself, so a character of two units is typed as one.
    for (std::size_t at = 0; at < text.size();) ASSERT_EQ(dkTLInsertChar(caret_, istrNext(text, at)), 0);
    ASSERT_EQ(dkTLShow(page_.story), 0);
  }
  std::string text() { return istrtoUTF8(dkTLGetStr(page_.story, 0, dkTLStoryEnd(page_.story))); }
  // What shows the letters behind the first word.
  std::vector<const DKTLChar*> letters() {
    std::vector<const DKTLChar*> all;
    // Index 3 is the typed space.
    for (std::uint32_t i = 4; i < dkTLStoryEnd(page_.story); ++i) all.push_back(&page_.story.chars[i]);
    return all;
  }

  FlowingPage page_{{"One\n"}};
  DKTLSelection caret_{&page_.story, 3, 3};
};

}  // namespace

TEST_F(Shaping, AVowelSignStandsBeforeItsConsonantAndIsReadBehindIt) {
  type(u" \u0939");
  ASSERT_EQ(letters().size(), 1);
  // Copied before more is typed, since the pointers lead into chars, which an insertion can move.
  const std::uint32_t ha = letters()[0]->code;
  type(u"\u093F");
  EXPECT_EQ(text(), "One \u0939\u093F");
  ASSERT_EQ(letters().size(), 2);
  DKFont* font = page_.story.styles[letters()[0]->style].font;
  // The consonant's glyph has moved to the second place, while text() still gives it first.
  EXPECT_EQ(font->Glyph(letters()[1]->code, 2).glyph, font->Glyph(ha, 2).glyph);
  EXPECT_EQ(caret_.last, 6) << "behind the syllable";
  EXPECT_EQ(dkTLStepLeft(page_.story, 6), 4) << "no caret stands within it";
}

TEST_F(Shaping, LettersGoOneByOne) {
  type(u" \u0939\u093F\u0928\u094D\u0926\u0940");
  const std::size_t shown = letters().size();
  EXPECT_LT(shown, 6) << "some are joined";
  for (const char* left : {"One \u0939\u093F\u0928\u094D\u0926", "One \u0939\u093F\u0928\u094D",
                           "One \u0939\u093F\u0928", "One \u0939\u093F", "One \u0939", "One "}) {
    // Every call takes one typed character, even where several share a glyph.
    ASSERT_EQ(dkTLDeleteChar(caret_, true), 0);
    EXPECT_EQ(text(), left);
  }
}
