// What people write on rows of underscores and dots.
#include "dkd/edit/dkfillblank.h"
#include "tests/layout/flowingpage.h"

namespace {

// These tests type on rows of underscores and dots, and check that the row gives up as much length
// as the words take, so that the text behind it stays where it was, and that it returns when they
// are deleted. A place is measured as the column behind some words, before and after typing. The
// shown lines, and in one test the page's tree, tell whether everything came back. Other tests
// show where this must not happen, as with names that have an underscore in them.
double placeBehind(FlowingPage& page, istrview words) {
  return dkTLGetColumn(page.story, {page.Behind(words).last, false});
}

// The one that a click in the middle of a blank leads to.
std::uint32_t clickOn(const FlowingPage& page, std::uint32_t first, std::uint32_t end) {
  // The point is halfway between both ends of the blank and 1 above the foot of the letters. The
  // answer is expected to be the start of the blank, not the sign under the point.
  const Point left = dkTLGetCaret(page.story, {first}).foot, right = dkTLGetCaret(page.story, {end}).foot;
  return dkTLCharNearest(page.story, page.page(), {(left.x + right.x) / 2, left.y + 1}).at;
}

}  // namespace

TEST(FillBlank, WordsStandOnALineThatKeepsItsLength) {
  const struct {
    const char* line;
    istrview before, behind;
  } cases[] = {{"I, ______________, born on ________, agree.\n", u"I, ", u" born"},
               {"We, .............................. of this town, are here.\n", u"We, ", u" of this"},
               {"________________________\n", u"", u"\n"}};
  for (const auto& [line, label, behind] : cases) {
    FlowingPage page({line});
    const std::string before = page.Lines(), tree = page.Tree();
    const double place = placeBehind(page, behind);
    // The label begins the story, so its length is also the position of the blank: 3 for "I, " and
    // 0 for the line that has no label.
    const auto first = static_cast<std::uint32_t>(label.size());
    DKTLSelection at{&page.story, first, first};
    EXPECT_EQ(clickOn(page, first, first + 14), first) << line;
    // Letter after letter, as people do.
    for (const ichar letter : istrview(u"Ann Lee")) ASSERT_EQ(dkTLInsertChar(at, letter), 0);
    ASSERT_EQ(dkTLShow(page.story), 0);
    const std::string shown = page.Lines();
    EXPECT_NE(shown.find("Ann Lee"), std::string::npos) << shown;
    // What follows the blank may move by no more than a tenth of a point.
    EXPECT_NEAR(placeBehind(page, behind), place, 0.1) << shown;
    // "Ann Lee" has seven characters, and they are deleted backwards from where typing ended.
    for (int i = 0; i < 7; ++i) ASSERT_EQ(dkTLDeleteChar(at, true), 0);
    ASSERT_EQ(dkTLShow(page.story), 0);
    EXPECT_EQ(page.Lines(), before);
    EXPECT_EQ(page.Tree(), tree);
  }
}

TEST(FillBlank, ALineComesBackAsLongAsItWasWhenItWasTooShort) {
  constexpr istrview kName = u"Alexandra Lee-Harrington";
  FlowingPage page({"I, ______, of ______.\n"});
  const std::string before = page.Lines();
  page.Type(u"of ", u"York");
  // The name has 24 letters for a blank of six signs, so the line has to grow. One underscore is
  // left behind the name, from which the blank can be restored.
  page.Type(u"I, ", kName);
  EXPECT_NE(page.Lines().find("Harrington_, of"), std::string::npos) << page.Lines();
  page.Delete(kName, static_cast<int>(kName.size()));
  page.Delete(u"York", 4);
  // Both blanks must get their six signs back, although one was used up by the name and the other
  // had room for its word.
  EXPECT_EQ(page.Lines(), before);
}

TEST(FillBlank, OtherSignsAreNone) {
  // An underscore within a name and three dots between words are no blanks to write on, though a
  // real one stands at the end of the same line.
  FlowingPage page({"Open my_file and go on. Wait ... here: ____\n"});
  page.Type(u"my", u"own");
  page.Type(u"go on", u" and on and on");
  page.Type(u"Wait ", u"a bit ");
  EXPECT_NE(page.Lines().find("myown_file"), std::string::npos) << page.Lines();
  page.Delete(u"myown", 3);
  // The words searched for have 13 characters; the fourteenth is the blank before them, which was
  // typed too.
  page.Delete(u"and on and on", 14);
  page.Delete(u"a bit ", 6);
  EXPECT_NE(page.Lines().find("my_file and go on. Wait ... here"), std::string::npos) << page.Lines();
}

TEST(FillBlank, WhoTypesUnderscoresWantsALongerLine) {
  FlowingPage page({"I, ______, agree.\n"});
  // Signs of the blank's own kind add to it: six and four make ten.
  page.Type(u"I, ", u"____");
  EXPECT_NE(page.Lines().find("I, __________, agree."), std::string::npos) << page.Lines();
}
