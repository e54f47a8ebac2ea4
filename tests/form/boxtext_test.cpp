// Texts in boxes, as fields and text boxes show them.
#include <gtest/gtest.h>

#include "dkd/content/dkcolour.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/form/dkboxtext.h"

namespace {

// Sets texts into boxes with dkBoxTextAdd(), which writes content and fonts into a DKLookContent
// and returns the size it used, and compares sizes, line breaks and positions.
// dkBoxTextGetPlaces() takes the same text, settings and box and tells where the caret can stand.
// Lines are counted by their Tm operators, so the count relies on one text matrix for each line.
// Where the style names no size, the layout picks one that fits.
std::size_t linesIn(const DKLookContent& look) {
  std::size_t count = 0;
  for (std::size_t at = 0; (at = look.content.find(" Tm\n", at)) != look.content.npos; ++at) ++count;
  return count;
}

}  // namespace

TEST(BoxText, DefaultAppearancesAreReadAsContent) {
  // Of two colours the last counts, as it would when drawn, so 0.5 g is dropped. In the name #20
  // stands for a blank, and it is written that way again.
  const DKTextStyle style = dkTextStyleRead("0.5 g/My#20Font 9.5 Tf 1 0 .25 rg");
  EXPECT_EQ(style.font, "My Font");
  EXPECT_EQ(style.size, 9.5);
  EXPECT_EQ(style.colour, "1 0 0.25 rg");
  EXPECT_EQ(dkTextStyleWrite(style), "/My#20Font 9.5 Tf 1 0 0.25 rg");
  // Strings, dictionaries and arrays that never close must not stop the reading; the size simply
  // stays 0.
  EXPECT_EQ(dkTextStyleRead("(broken Tf << [").size, 0);
  EXPECT_EQ(dkTextStyleGetColour(style), (DKRGB{1, 0, 0.25F}));
  EXPECT_EQ(dkTextStyleGetColour(dkTextStyleRead("/F 9 Tf 1 g")), (DKRGB{1, 1, 1}));
  EXPECT_EQ(dkTextStyleGetColour({"Helv", 9, ""}), DKRGB());
}

TEST(BoxText, SizesThatAreLeftOpenFitTheBox) {
  const auto doc = dkDocCreate(200, 100);
  const auto sizeOf = [&](istrview text, bool several, const Rect& box) {
    DKBoxText how;
    how.several = several;
    DKLookContent look;
    return dkBoxTextAdd(doc.get(), text, how, box, look);
  };
  EXPECT_EQ(sizeOf(u"Oslo", false, {20, 0, 0, 200}), 16);
  EXPECT_EQ(sizeOf(u"Oslo", false, {0.4, 0, 0, 200}), 8);
  const double smaller = sizeOf(u"Oslo and all that lies around it", false, {20, 0, 0, 100});
  EXPECT_LT(smaller, 12);
  EXPECT_GT(smaller, 4);
  // Sizes do not go below 4, even where the text is still far too long for the box.
  EXPECT_EQ(sizeOf(istr(500, u'm'), false, {20, 0, 0, 100}), 4);
  EXPECT_EQ(sizeOf(u"a\nb", true, {50, 0, 0, 200}), 10);
  // Five lines of 10 points would fill all 50 points before any spacing, so the size has to
  // shrink; two lines keep 10.
  EXPECT_LT(sizeOf(u"a\nb\nc\nd\ne", true, {50, 0, 0, 200}), 10);
}

TEST(BoxText, LinesBreakAtBlanksAndOnceAtEachEnd) {
  const auto doc = dkDocCreate(200, 100);
  DKBoxText how;
  how.several = true;
  how.style.size = 10;
  const auto count = [&](istrview text, double width) {
    DKLookContent look;
    dkBoxTextAdd(doc.get(), text, how, {100, 0, 0, width}, look);
    return linesIn(look);
  };
  // \r\n is one break, not two, so there are four lines and no empty one among them.
  EXPECT_EQ(count(u"one\r\ntwo\rthree\nfour", 200), 4u);
  EXPECT_EQ(count(u"mmm mmm mmm", 40), 3u);
  EXPECT_EQ(count(istr(9, u'm'), 40), 3u) << "a word that is longer than a line goes on below";
  // Where not even one letter fits, each line still has to take one, or the layout would not get
  // on.
  EXPECT_EQ(count(u"a b", 0), 2u) << "no room at all";
  how.several = false;
  // A field of one line does not start a new one at a break in its text.
  EXPECT_EQ(count(u"one\r\ntwo", 200), 1u);
}

// Where most programs put them: texts that are there stay in place when something is typed.
TEST(BoxText, TextsStandWhereOthersPutThem) {
  const auto doc = dkDocCreate(200, 100);
  DKBoxText how;
  how.style = dkTextStyleRead("/Helv 12 Tf 0 g");
  how.border = 1;
  const auto contentOf = [&](const Rect& box) {
    DKLookContent look;
    dkBoxTextAdd(doc.get(), u"Oslo", how, box, look);
    return look.content;
  };
  // The last two numbers of Tm are the start of the baseline. In the tall box below, it lies
  // 733.621 - 717.749 = 15.872 under the top edge, so several lines start from above.
  EXPECT_NE(contentOf({22, 0, 0, 150}).find("1 0 0 1 2 6.548 Tm"), std::string::npos) << contentOf({22, 0, 0, 150});
  how.several = true;
  EXPECT_NE(contentOf({733.621, 0, 0, 300}).find("1 0 0 1 2 717.749 Tm"), std::string::npos);
}

TEST(BoxText, TheCaretStandsBetweenTheLetters) {
  const auto doc = dkDocCreate(200, 100);
  DKBoxText how;
  how.style = dkTextStyleRead("/Cour 10 Tf 0 g");
  how.several = true;
  const istr text = u"one two\n\U0001F600x\n";
  const std::vector<DKCaretPlace> places = dkBoxTextGetPlaces(doc.get(), text, how, {100, 0, 0, 40});
  std::vector<std::pair<std::size_t, int>> lines;  // the last place of each
  for (const DKCaretPlace& place : places) {
    if (lines.empty() || lines.back().second != place.line) lines.push_back({0, place.line});
    lines.back().first = place.at;
  }
  // At 10 points each Courier letter is 6 wide, so "one two" needs 42 of 40 and breaks at the
  // blank, at 3. The break at 7 ends the second line. The emoji takes the two units 8 and 9 with
  // no place between them, x is 10, and the last break at 11 leaves an empty line with the place
  // 12.
  EXPECT_EQ(lines, (std::vector<std::pair<std::size_t, int>>{{3, 0}, {7, 1}, {11, 2}, {12, 3}}));
  EXPECT_DOUBLE_EQ(places[2].foot.x - places[1].foot.x, 6);
}

TEST(BoxText, LettersThatTheFontLacksAreSetInOthers) {
  const auto doc = dkDocCreate(200, 100);
  DKBoxText how;
  how.style = dkTextStyleRead("/Helv 10 Tf 0 g");
  DKLookContent look;
  dkBoxTextAdd(doc.get(), u"Oslo żółć", how, {20, 0, 0, 200}, look);
  ASSERT_EQ(look.fonts.size(), 2u);
  EXPECT_EQ(look.fonts[0].name, "Helv");
  EXPECT_TRUE(look.fonts[1].font->embedded());
  // The run in Helv includes the blank and ends right before the first letter that it lacks.
  EXPECT_NE(look.content.find("(Oslo ) Tj"), look.content.npos);
}

TEST(BoxText, WordsThatAreReadFromTheRightStandThere) {
  const auto doc = dkDocCreate(200, 100);
  DKBoxText how;
  how.style.size = 10;
  how.several = true;
  // The caret before each letter and at the end, as its line and whether it stands to the right of the next one.
  const auto places = [&](istrview text, double width) {
    std::string all;
    const std::vector<DKCaretPlace> found = dkBoxTextGetPlaces(doc.get(), text, how, {100, 0, 0, width});
    // Each place is compared with the next, so there is one sign fewer than there are places:
    // three letters have four places and give three signs.
    for (std::size_t i = 0; i + 1 < found.size(); ++i)
      all += found[i].line != found[i + 1].line ? '|' : found[i].foot.x > found[i + 1].foot.x ? '<' : '>';
    return all;
  };
  EXPECT_EQ(places(u"abc", 200), ">>>");
  EXPECT_EQ(places(u"אבג", 200), "<<<");
  // Lines are broken in the order of reading, and only then is each one turned. Turning the whole
  // text first would put the second word on top.
  EXPECT_EQ(places(u"אבג דהו", 25), "<<<|<<<") << "the first word is on the first line";
}
