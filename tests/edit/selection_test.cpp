// Where the caret can stand in text, how it steps, and what is selected; on stories made by hand, without a page.
#include "dkd/edit/dksel.h"

#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dkkerning.h"
#include "dkd/font/dkfont.h"

namespace {

// Letters are 10 points wide and lines 15 apart, the first one at y = 100 from 0 on. In the text "|" ends a line and
// "\n" a paragraph; "\v" is a break within one, "-|" is a hyphen that only parts a word, "^" a letter of a list's
// label.
class HandStory {
 public:
  // The galley keeps the address of page_, so a copied or moved HandStory would still point to the
  // page of the first one. End the text with "\n": letters after the last "|" or "\n" come into no
  // line, and those after the last "\n" into no paragraph.
  explicit HandStory(istrview text, DKMatrix turn = {}) {
    DKTLGalley galley;
    galley.page = &page_;
    galley.turn = turn;
    galley.box = {110, 0, 0, 200};
    story.galleys.push_back(galley);
    for (std::size_t i = 0; i < text.size(); ++i) {
      // A "|" adds no letter and takes no index: in "abc|def" the d is letter 3.
      if (text[i] == u'|') {
        endLine();
        continue;
      }
      DKTLChar c;
      c.code = text[i], c.unit = text[i], c.length = 1, c.advance = 10;
      if (text[i] == u'\n') c.code = kNoCode, c.advance = 0, c.flags = DKTL_PARA_END;
      if (text[i] == u'\v') c.code = kNoCode, c.advance = 0, c.flags = DKTL_LINE_BREAK;
      if (text[i] == u' ') c.flags = DKTL_BLANK;
      if (text[i] == u'\t') c.flags = DKTL_TAB;
      if (text[i] == u'^') c.flags = DKTL_LABEL;
      // The sign that follows decides: in "2017-2019" no "|" comes after the "-", so it stays a
      // plain letter.
      if (text[i] == u'-' && i + 1 < text.size() && text[i + 1] == u'|') c.flags = DKTL_SOFT_HYPHEN;
      story.chars.push_back(c);
      if (text[i] != u'\n') continue;
      // The paragraph's end is already among the letters here, so it is the last letter of its
      // line, and both line and paragraph end one past it: at 3 for "ab\n".
      endLine();
      story.paras.push_back({count(), {}, nullptr});
    }
  }

  const DKPage* page() const { return &page_; }
  DKTLStory story;

 private:
  std::uint32_t count() const { return static_cast<std::uint32_t>(story.chars.size()); }
  // A line begins where the one before ended, so no letter is left out between them; y goes 100,
  // 85, 70. The width is the sum of the advances at this moment: an adjust or a gap that a test
  // sets later doesn't change it.
  void endLine() {
    DKTLLine line;
    line.first = story.lines.empty() ? 0 : story.lines.back().end;
    line.end = count();
    line.y = 100 - 15.0 * static_cast<double>(story.lines.size());
    line.ascent = 10, line.descent = -3;
    for (std::uint32_t i = line.first; i < line.end; ++i) line.width += story.chars[i].advance;
    story.lines.push_back(std::move(line));
  }
  DKPage page_;
};

// All places that steps from `from` reach, in one direction.
std::vector<std::uint32_t> steps(const DKTLStory& story, std::uint32_t from,
                                 std::uint32_t (*step)(const DKTLStory&, std::uint32_t)) {
  std::vector<std::uint32_t> places{from};
  // A step that stays where it is ends the row. The limit of 100 is for a step that runs in a
  // circle: the test then fails at the comparison and doesn't hang.
  for (std::uint32_t next; (next = step(story, places.back())) != places.back() && places.size() < 100;)
    places.push_back(next);
  return places;
}

using Places = std::vector<std::uint32_t>;

// Widens the selection in place and gives its text as UTF-8. first may lie behind last, as after
// dragging to the left.
std::string selected(HandStory& text, std::uint32_t first, std::uint32_t last, void (*widen)(DKTLSelection&)) {
  DKTLSelection selection{&text.story, first, last};
  widen(selection);
  return istrtoUTF8(dkTLSelectionGetText(selection));
}

}  // namespace

TEST(TextPlaces, ArrowsPassWhatOnlyPartsWordsAndLabels) {
  //                    012 3456 789
  const HandStory text(u"ac-|de \n^f\n");
  // The hyphen is passed together with the letter next to it: from 2 to 4 going right, from 3 to 1
  // going left. So each direction leaves out another side of it. The label at 7 is passed both
  // ways, between 6 and 8.
  EXPECT_EQ(steps(text.story, 0, dkTLStepRight), (Places{0, 1, 2, 4, 5, 6, 8, 9}));
  EXPECT_EQ(steps(text.story, 9, dkTLStepLeft), (Places{9, 8, 6, 5, 4, 3, 1, 0}));
}

TEST(TextPlaces, WordsAreAsPeopleSeeThem) {
  //                   0         1          2
  //                   012345678901234567 8901234
  const HandStory text(u"don't, stop con-|duct\nit 'now'\n");
  // The apostrophe in "don't" parts nothing, but the quote at 24 is passed on the way to the n at
  // 25. The end of a paragraph, 20, is a stop of its own, and the parted "conduct" is one word.
  EXPECT_EQ(steps(text.story, 0, dkTLWordRight), (Places{0, 7, 12, 20, 21, 25, 29}));
  EXPECT_EQ(steps(text.story, 29, dkTLWordLeft), (Places{29, 25, 21, 20, 12, 7, 0}));
  //                       0123456789
  const HandStory dish(u"Soup, hot\t4.20\n");
  // The tab at 9 is a stop, and so is the 2 at 12: stepping by words parts a number at its point,
  // unlike a double click.
  EXPECT_EQ(steps(dish.story, 0, dkTLWordRight), (Places{0, 6, 9, 10, 12, 14}));
}

TEST(TextPlaces, APointLeadsToThePlaceBetweenTwoLetters) {
  HandStory text(u"abc |def\n");
  const auto at = [&](double x, double y) { return dkTLCharNearest(text.story, text.page(), {x, y}); };
  EXPECT_EQ(at(-50, 100), (DKTLPlace{0, false}));
  // The places beside the b are at x = 10 and 20, so the middle of the letter, 15, parts the
  // clicks at 14 and 16.
  EXPECT_EQ(at(14, 100), (DKTLPlace{1, false}));
  EXPECT_EQ(at(16, 100), (DKTLPlace{2, false}));
  EXPECT_EQ(at(190, 104), (DKTLPlace{3, false})) << "before the blank, where people go on typing";
  // The height chooses the line: 87 is nearest to the second one, at y = 85. Place 7 is before the
  // paragraph's end.
  EXPECT_EQ(at(190, 87), (DKTLPlace{7, false}));

  DKTLPlace place;
  DKTLStory* stories[] = {&text.story};
  EXPECT_EQ(dkTLFindNearest(stories, text.page(), {190, 100}, 2, place), &text.story) << "right of a short line";
  // The galley's box ends at 110, so this point is 5 above it, more than the 2 allowed. The point
  // before was inside, as the box is 200 wide.
  EXPECT_EQ(dkTLFindNearest(stories, text.page(), {10, 115}, 2, place), nullptr);
  // Just as empty as the story's page, yet another one.
  const DKPage other;
  EXPECT_EQ(dkTLFindNearest(stories, &other, {10, 100}, 2, place), nullptr);
}

TEST(TextPlaces, ALineThatPartsAWordHasAnEndOfItsOwn) {
  const HandStory text(u"abc|def\n");
  // Without a blank at the break, place 3 is both after the c and before the d. The flag tells
  // them apart: true means the end of the upper line, at x = 30, false the start of the lower one,
  // at x = 0.
  const DKTLPlace end = dkTLLineEnd(text.story, 0);
  EXPECT_EQ(end, (DKTLPlace{3, true}));
  EXPECT_EQ(dkTLLineOf(text.story, end), 0U);
  EXPECT_EQ(dkTLLineOf(text.story, {3, false}), 1U);
  EXPECT_DOUBLE_EQ(dkTLGetCaret(text.story, end).foot.x, 30);
  EXPECT_DOUBLE_EQ(dkTLGetCaret(text.story, {3, false}).foot.x, 0);
  EXPECT_EQ(dkTLPlaceInColumn(text.story, 0, 500), end);
}

TEST(TextPlaces, TheCaretIsTurnedWithTheText) {
  const HandStory text(u"abc\n", {0, 1, -1, 0, 300, 0});  // runs upward
  const DKTLCaret caret = dkTLGetCaret(text.story, {2, false});
  EXPECT_EQ(caret.page, text.page());
  // The matrix takes (x, y) to (300 - y, x). Before the turn the caret is at x = 20, from the
  // descent at 97 to the ascent at 110, which gives (203, 20) and (190, 20).
  EXPECT_TRUE(pointsNear(caret.foot, {203, 20}, 1e-6));
  EXPECT_TRUE(pointsNear(caret.head, {190, 20}, 1e-6));
  EXPECT_EQ(dkTLCharNearest(text.story, text.page(), {200, 21}).at, 2U);
}

TEST(TextPlaces, JustifiedBlanksAreAsWideAsTheyAreShown) {
  HandStory text(u"a b |c\n");
  text.story.lines[0].gap = 7;
  text.story.styles.push_back({});
  text.story.styles[0].size = 10;
  // An adjust counts in thousandths of the font size and is taken off the advance, so a negative
  // one widens: 200 / 1000 * 10 = 2. That is why the style needs its size.
  text.story.chars[0].adjust = -200;  // 2 points
  EXPECT_DOUBLE_EQ(dkTLGetCaret(text.story, {2, false}).foot.x, 10 + 2 + 10 + 7);
}

// Who clicks on a date or a price wants to type a new one.
TEST(TypedLetters, StandAsTheSamePairsDoInTheText) {
  // Gives the adjusts from the letter before the typed ones on, because the space of a pair is
  // kept at its first letter. first must therefore be 1 or more.
  const auto adjustOf = [](istrview text, const std::vector<double>& adjusts, std::uint32_t first, std::uint32_t end) {
    HandStory hand(text);
    hand.story.styles.emplace_back();
    for (std::size_t i = 0; i < adjusts.size(); ++i) hand.story.chars[i].adjust = adjusts[i];
    for (std::uint32_t i = first; i < end; ++i) hand.story.chars[i].flags |= DKTL_TYPED;
    dkTLKernTyped(hand.story, first, end);
    std::vector<double> found;
    for (std::uint32_t i = first - 1; i < end; ++i) found.push_back(hand.story.chars[i].adjust);
    return found;
  };
  using Adjusts = std::vector<double>;
  //                    0123456 789
  EXPECT_EQ(adjustOf(u"AVAL oAVA\n", {80, 70, 0, 0, 0, 0}, 6, 9), (Adjusts{0, 80, 70, 0})) << "kerned";
  // 264 is too much for kerning, so the typed A before V gets 0, while the 70 of V before A is
  // still taken over.
  EXPECT_EQ(adjustOf(u"AVAL oAVA\n", {264, 70, 0, 0, 0, 0}, 6, 9), (Adjusts{0, 0, 70, 0})) << "on each other";
  // Neither "bx" nor "xx" stands in the text before, so the typed letters get the -200 that the
  // others share. The last one keeps 0.
  EXPECT_EQ(adjustOf(u"abcabxx\n", {-200, -200, -200, -200, 0}, 5, 7), (Adjusts{-200, -200, 0})) << "set wide";
}

// Programs that justify give the blank before a word and its first letter the same space, and take it back from that.
TEST(TypedLetters, SpaceThatIsTakenBackIsNoKerning) {
  HandStory hand(u"AV oAV\n");
  hand.story.styles.resize(2);
  for (DKTLStyle& style : hand.story.styles) style.size = 10;
  hand.story.styles[1].charSpace = 4;
  hand.story.chars[0].style = 1;
  // At size 10 the charSpace of 4 points is 400 thousandths. Of the 480 only 80 are left as
  // kerning, and these go to the typed A.
  hand.story.chars[0].adjust = 480;
  hand.story.chars[4].flags |= DKTL_TYPED;
  hand.story.chars[5].flags |= DKTL_TYPED;
  dkTLKernTyped(hand.story, 4, 6);
  EXPECT_DOUBLE_EQ(hand.story.chars[4].adjust, 80);
}

TEST(TextSelection, ADoubleClickTakesWholeNumbers) {
  struct Case {
    const char16_t* text;
    std::uint32_t at;
    const char* whole;
  };
  // A sign joins digits when the whole reads as a number, a date or a time. The point that ends a
  // sentence stays out, and so does the hyphen between two years or in a telephone number. The
  // place may be on a sign, as in the second case, or behind the last digit, as at 17:30.
  for (const auto& [text, at, whole] : std::initializer_list<Case>{
           {u"has 3.94 MB\n", 4, "3.94"},
           {u"on 16.02.2017.\n", 8, "16.02.2017"},
           {u"at 1,234.50, or\n", 4, "1,234.50"},
           {u"at 17:30\n", 8, "17:30"},
           {u"on 2026-12-24.\n", 12, "2026-12-24"},
           {u"in 2017-2019\n", 4, "2017"},
           {u"555-123-4567\n", 0, "555"},
           {u"end 5. Next\n", 4, "5"},
           {u"one.two\n", 0, "one"},
       }) {
    HandStory story(text);
    EXPECT_EQ(selected(story, at, at, dkTLSelectWordOrNumber), whole);
  }
  HandStory story(u"has 3.94 MB\n");
  EXPECT_EQ(selected(story, 4, 4, dkTLSelectWord), "3") << "for all others";
}

TEST(TextSelection, WordsWithoutBlanksAreSelectedOneByOne) {
  //                0123456789012345
  HandStory chinese(u"每月租金为人民币6,500元。\n");
  EXPECT_EQ(selected(chinese, 10, 10, dkTLSelectWordOrNumber), "6,500");
  EXPECT_EQ(selected(chinese, 2, 2, dkTLSelectWordOrNumber), "租金");
  // Both ends are widened: the drag stops at 9, within the number, and still takes all of it.
  EXPECT_EQ(selected(chinese, 5, 9, dkTLSelectWordOrNumber), "人民币6,500") << "dragged";
  HandStory japanese(u"当社の電気ケトルをお買い上げいただき、\n");
  EXPECT_EQ(selected(japanese, 6, 6, dkTLSelectWordOrNumber), "ケトル");
  EXPECT_EQ(dkTLWordRight(japanese.story, 5), 8U) << "Ctrl+Right";
  EXPECT_EQ(dkTLWordLeft(japanese.story, 8), 5U);
}

TEST(TextSelection, AnAccentDrawnOverItsLetterBelongsToTheWord) {
  //              0123456789
  HandStory name(u"Mr M\u00A8uller`s\n");
  name.story.styles.resize(1);
  name.story.styles[0].size = 10;
  // At size 10 this moves the next letter back by 10 points, the whole width of the mark, so the u
  // is drawn at the same x. The "`" has no such adjust and ends the word.
  name.story.chars[4].adjust = 1000;
  EXPECT_EQ(selected(name, 7, 7, dkTLSelectWordOrNumber), "M\u00A8uller") << "a mark beside a letter is none";
  EXPECT_EQ(steps(name.story, 3, dkTLStepRight)[2], 6U) << "no caret stands between them";
}

// Who types another name wants to keep the mark of its footnote.
TEST(TextSelection, ADoubleClickLeavesTheMarkOfAFootnote) {
  HandStory text(u"by Silva3, who\n");
  text.story.styles.resize(2);
  // Raises the digit by 3 points, which sets it apart from a digit that belongs to the word.
  text.story.styles[1].shape.f = 3;
  text.story.chars[8].style = 1;
  // Place 8 is between the name and its mark and counts for the name; the mark itself is taken
  // from behind, at 9.
  for (const std::uint32_t at : {3U, 7U, 8U}) EXPECT_EQ(selected(text, at, at, dkTLSelectWordOrNumber), "Silva") << at;
  EXPECT_EQ(selected(text, 9, 9, dkTLSelectWordOrNumber), "3");
}

// Word processors have a paragraph for each of them, and only these can be told from the page.
TEST(TextSelection, ALineOfProgramTextIsAParagraph) {
  //              0    5    10
  HandStory text(u"one\vtwo\vsix\nlast\n");
  // With keepLines a "\v" ends what is selected as a paragraph. Place 3, just before the break,
  // still belongs to "one".
  text.story.paras[0].props.keepLines = true;
  EXPECT_EQ(selected(text, 5, 5, dkTLSelectParagraph), "two\u2028");
  EXPECT_EQ(selected(text, 3, 3, dkTLSelectParagraph), "one\u2028");
  EXPECT_EQ(selected(text, 2, 5, dkTLSelectParagraph), "one\u2028two\u2028");
  EXPECT_EQ(selected(text, 9, 9, dkTLSelectParagraph), "six") << "the next paragraph doesn't join them";
}

TEST(TextSelection, WidensToWordsParagraphsAndTheStory) {
  //              0         1          2
  //              0123456789012345678 9012
  HandStory text(u"one, two con-|duct\nlast one\n");
  EXPECT_EQ(selected(text, 1, 1, dkTLSelectWord), "one");
  EXPECT_EQ(selected(text, 3, 3, dkTLSelectWord), "one") << "its last letter was meant";
  EXPECT_EQ(selected(text, 4, 4, dkTLSelectWord), ",") << "a sign stands for itself";
  EXPECT_EQ(selected(text, 14, 14, dkTLSelectWord), "conduct");
  // Dragged to the left: first is behind last, and both words are still taken whole, without the
  // hyphen.
  EXPECT_EQ(selected(text, 10, 6, dkTLSelectWord), "two conduct");
  EXPECT_EQ(selected(text, 17, 17, dkTLSelectWord), "conduct") << "at the end of the paragraph";
  EXPECT_EQ(selected(text, 2, 2, dkTLSelectParagraph), "one, two conduct\n");
  // Place 18 is the start of the next paragraph, where a selection of the whole first one ends.
  EXPECT_EQ(selected(text, 0, 18, dkTLSelectParagraph), "one, two conduct\n") << "not the next one too";
  // The end of the story's last paragraph isn't selected, so no "\n" follows.
  EXPECT_EQ(selected(text, 20, 20, dkTLSelectParagraph), "last one");
  EXPECT_EQ(selected(text, 20, 20, dkTLSelectStory), "one, two conduct\nlast one");
}

TEST(TextSelection, HasABoxForEachLineThatOverlapsNoOther) {
  HandStory text(u"abc |def |\n");
  text.story.lines[1].ascent = 30;  // large letters reach into the line above
  const std::vector<DKTLPageQuad> boxes = dkTLSelectionGetBBoxes({&text.story, 9, 1});
  ASSERT_EQ(boxes.size(), 3U);
  EXPECT_TRUE(rectEqual(rectFromQuad(boxes[0].quad), {110, 10, 97, 40}));
  // The second line would reach up to 85 + 30 = 115 but is cut at 97, where the box above ends.
  // Otherwise the two would overlap.
  EXPECT_TRUE(rectEqual(rectFromQuad(boxes[1].quad), {97, 0, 82, 40}));
  EXPECT_GT(rectFromQuad(boxes[2].quad).width(), 1) << "an empty paragraph is seen";
}

TEST(TextSelection, RichTextHoldsNoMarkupOfTheText) {
  const std::unique_ptr<DKDoc> doc = dkDocCreate(100, 100);
  DKDict* dict = dkDictCreate(doc.get(), doc->pool);
  // The name could close the attribute and open a tag. Its quote and angle brackets are dropped,
  // which leaves "Evilb", and "-Bold" becomes the weight.
  dkDictPut(dict, dkNameCreate("BaseFont"), DKObj(dkNameCreate("Evil\"><b>-Bold")));
  DKFont font(doc.get(), dict);
  HandStory text(u"<i>&\n");
  DKTLStyle style;
  style.font = &font;
  style.size = 12;
  text.story.styles.push_back(style);
  DKTLSelection all{&text.story};
  dkTLSelectStory(all);
  EXPECT_EQ(istrtoUTF8(dkTLSelectionGetRichText(all)),
            "<p><span style = \"font-family: Evilb;font-weight: bold;font-size: 12pt;color: #000000;\">"
            "&lt;i&gt;&amp;</span></p>");
  // The tag before the "+" is left out, and the name is parted at its capital letter. A new DKFont
  // is made for the changed dictionary.
  dkDictPut(dict, dkNameCreate("BaseFont"), DKObj(dkNameCreate("BAAAAA+LiberationSerif-Bold")));
  DKFont serif(doc.get(), dict);
  text.story.styles[0].font = &serif;
  EXPECT_NE(istrtoUTF8(dkTLSelectionGetRichText(all)).find("font-family: Liberation Serif;"), std::string::npos)
      << "other programs know it by that name";
}
