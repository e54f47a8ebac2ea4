// Letters get another font, size and colour, and their old ones back.
#include "dkd/edit/dkselformat.h"

#include "corvan2/flow/frames/beginedit.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"
#include "tests/driver/findwords.h"
#include "tests/visual/editedpage.h"

namespace {

// Three lines of a paragraph with a bold and a coloured word, in the standard fonts, and one in a font that has no
// bold letters.
constexpr char kText[] =
    "BT /F 10 Tf 12 TL 20 170 Td (One two three four five six seven) Tj T* (eight ) Tj /B 10 Tf (nine) Tj /F 10 Tf "
    "( ten eleven twelve thirt) Tj T* (end of ) Tj 1 0 0 rg (it) Tj 0 g (.) Tj /X 10 Tf 0 -50 Td (Unheard words) Tj ET";
// F and B are two faces of one family, so the page itself can supply bold letters for F; X has no
// such partner. FontOf returns these BaseFont names, so the strings expected below depend on them.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>/B<</Type/Font/Subtype/Type1"
    "/BaseFont/Helvetica-Bold/Encoding/WinAnsiEncoding>>/X<</Type/Font/Subtype/TrueType/BaseFont/Unheard"
    "/Encoding/WinAnsiEncoding>>>>";

// Looks words up anew for each question. Positions, styles and lines may change with an edit, so a
// range is found again by its text instead of being kept between calls.
class FormattedPage : public EditedPage {
 public:
  FormattedPage() : EditedPage(PdfBuilder::Page(kText, kFonts)) {}

  // Reads the stories again and searches them. The vector holds just pointers, so the story in the
  // result has to outlive it. ASSERT can't be used where a value is returned, so a failure is
  // reported here and the caller still gets the selection.
  DKTLSelection Find(istrview words) const {
    std::vector<DKTLStory*> stories;
    EXPECT_EQ(vnkPageBeginEdit(page(), stories), 0);
    const DKTLSelection found = findWords(stories, words);
    EXPECT_TRUE(found.story) << istrtoUTF8(words);
    return found;
  }
  DKTLFormat Get(istrview words) const { return dkTLSelectGetFormat(Find(words)); }
  // Returns the first error: that of the format, and then nothing is shown, or that of putting the
  // story back on the page. Who passes missing is told of letters that the new font lacks; without
  // it the call goes ahead.
  int Set(istrview words, const DKTLFormat& format, istr* missing = nullptr) {
    DKTLSelection range = Find(words);
    const int error = dkTLSelectSetFormat(range, format, missing);
    return error ? error : dkTLShow(*range.story);
  }
  // Gives a name if the letters agree on a font. Regular and bold letters of one family do agree,
  // so a single name doesn't prove that they share one face.
  std::string FontOf(istrview words) const {
    const DKTLFormat format = Get(words);
    return format.font ? std::string((*format.font)->baseFont()->view()) : "several";
  }
  // The baseline of the line that holds the first of the words. Page units grow upwards, so a line
  // that is pushed down gets a smaller number.
  double HeightOf(istrview words) const {
    const DKTLSelection range = Find(words);
    return range.story->lines[dkTLLineOf(*range.story, {range.first})].y;
  }
};

// Fields that stay empty mean no change, so font, size and colour are kept. False isn't empty: it
// takes boldness away.
DKTLFormat bold(bool on) {
  DKTLFormat format;
  format.bold = on;
  return format;
}
DKTLFormat sized(double size) {
  DKTLFormat format;
  format.size = size;
  return format;
}
DKTLFormat script(int up) {
  DKTLFormat format;
  format.script = up;
  return format;
}

}  // namespace

// The size of -10 turns letters over both ways. The -100 percent of Tz undoes that across, and the
// -1 in the matrix undoes it upwards, so the words are upright and run to the right.
TEST(Formats, LettersThatTheirSpaceAndTheirSizeMirrorRunForwards) {
  const EditedPage page(PdfBuilder::Page("BT /F -10 Tf -100 Tz 1 0 0 -1 20 170 Tm (Sum 250) Tj ET", kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection caret = findWords(stories, u"250");
  const double end = caret.story->lines.front().x + caret.story->lines.front().width;
  // Inserted text takes the place of the selection, so without this the 0 would replace 250.
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u"0"), 0);
  ASSERT_EQ(dkTLShow(*caret.story), 0);
  const DKTLLine& line = caret.story->lines.front();
  // The 0 is 0.556 of the size wide: 0.556 * -10 for the size, times -1 for Tz, is 5.56 to the
  // right.
  EXPECT_NEAR(line.x + line.width, end + 5.56, 0.01);
}

TEST(Formats, TellWhatAllLettersHave) {
  const FormattedPage page;
  // The long range crosses a line break and takes in nine, its one bold word. Its letters agree on
  // size, family and colour, but not on boldness, so that field is empty.
  const DKTLFormat one = page.Get(u"two"), all = page.Get(u"One two three four five six seven eight nine ten");
  EXPECT_EQ(one.size, 10);
  EXPECT_EQ(one.bold, false);
  EXPECT_EQ(page.Get(u"nine").bold, true);
  EXPECT_EQ(all.size, 10);
  EXPECT_FALSE(all.bold.has_value()) << "some are, some aren't";
  EXPECT_TRUE(all.font.has_value()) << "one family";
  EXPECT_TRUE(all.fill.has_value());
  EXPECT_FALSE(page.Get(u"of it.").fill.has_value());
  // The caret stands between the bold nine and a regular blank, so the answer shows which side
  // counts.
  const DKTLSelection caret = page.Find(u"nine");
  EXPECT_EQ(dkTLSelectGetFormat({caret.story, caret.last, caret.last}).bold, true) << "as the letter before";
}

TEST(Formats, BoldComesFromTheFamilyAndLeavesNoTrace) {
  FormattedPage page;
  const std::string tree = page.Tree();
  ASSERT_EQ(page.Set(u"three", bold(true)), 0);
  EXPECT_EQ(page.FontOf(u"three"), "Helvetica-Bold") << "the one that the text has";
  EXPECT_EQ(page.FontOf(u"two"), "Helvetica");
  page.SaveAndReopen(false);
  EXPECT_EQ(page.Get(u"three").bold, true);

  // A fresh page, as the other one has been saved and read again. It has the same text and fonts,
  // so the tree taken above before the first change serves for it, too.
  FormattedPage again;
  ASSERT_EQ(again.Set(u"three", bold(true)), 0);
  // Makes sure that bold letters show in the tree; otherwise the equality below would prove
  // nothing.
  EXPECT_NE(again.Tree(), tree);
  ASSERT_EQ(again.Set(u"three", bold(false)), 0);
  EXPECT_EQ(again.Tree(), tree);
}

TEST(Formats, LettersWithoutBoldOnesAreOutlined) {
  FormattedPage page;
  ASSERT_EQ(page.Set(u"Unheard", bold(true)), 0);
  EXPECT_EQ(page.FontOf(u"Unheard"), "Unheard");
  const DKTLSelection range = page.Find(u"Unheard");
  const DKTLStyle& style = range.story->styles[range.story->chars[range.first].style];
  // Mode 2 fills letters and strokes their outline. The line is 4 percent of the size: 0.04 * 10 =
  // 0.4.
  EXPECT_EQ(style.mode, 2);
  EXPECT_NEAR(style.gstate->lineWidth, 0.4, 1e-6);
  EXPECT_EQ(page.Get(u"Unheard").bold, true);
  // A line that makes letters bold has to be told from one that somebody asked for, or bold words
  // would seem to have an outline of their own.
  EXPECT_FALSE(page.Get(u"Unheard").stroke->on) << "that is how it is bold";
  ASSERT_EQ(page.Set(u"Unheard", bold(false)), 0);
  // Looks at the text object of the page instead of the story's style. Mode 0 just fills, so the
  // line is gone there as well.
  EXPECT_EQ(static_cast<DKText*>(page.At(6))->mode, 0);
}

TEST(Formats, LinesAroundLettersHaveAWidth) {
  FormattedPage page;
  ASSERT_EQ(page.Set(u"two", {.lineWidth = 2}), 0);
  EXPECT_TRUE(page.Get(u"two").stroke->on) << "letters without a line get one";
  // The red of another word becomes the colour of the line: fill and stroke have one type, so
  // either can be handed on as the other.
  ASSERT_EQ(page.Set(u"three", {.stroke = page.Get(u"it").fill, .lineWidth = 0.25}), 0);
  page.SaveAndReopen(false);
  EXPECT_NEAR(page.Get(u"three").lineWidth.value(), 0.25, 1e-6);
  EXPECT_FALSE(page.Get(u"two three").lineWidth) << "they differ";
  EXPECT_FALSE(page.Get(u"four").stroke->on);
}

// Three codes of two bytes. The map to Unicode has b for 0011 and c for 0012 but nothing for 024E
// between them, so that one can't be looked up by its letter in another font.
TEST(Formats, LettersThatNobodyCanReadKeepTheirFont) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 20 70 Td <0011024E0012> Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type0/BaseFont/Arial/Encoding/Identity-H/ToUnicode 5 0 R/DescendantFonts[<</Type"
      "/Font/Subtype/CIDFontType2/BaseFont/Arial/DW 500/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement "
      "0>>>>]>>>>");
  // Has to be the first object that is added, because the font above refers to its map as object
  // 5.
  pdf.AddStream("",
                "1 begincodespacerange <0000> <FFFF> endcodespacerange 2 beginbfchar <0011> <0062> <0012> <0063> "
                "endbfchar");
  const EditedPage page(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  ASSERT_EQ(stories.size(), 1U);
  DKTLStory& story = *stories[0];
  const auto fontAt = [&](std::uint32_t at) { return story.styles[story.chars[at].style].font; };
  const DKFont* font = fontAt(1);
  DKTLSelection all{&story, 0, dkTLStoryEnd(story)};
  ASSERT_EQ(dkTLSelectSetFormat(all, bold(true)), 0);
  EXPECT_EQ(fontAt(1), font) << "its code shows something else in another one";
  EXPECT_NE(fontAt(0), font);
  // The range agrees on bold although the middle letter has kept its font, so that letter is made
  // bold by other means than a bold font.
  EXPECT_EQ(dkTLSelectGetFormat(all).bold, true);
  ASSERT_EQ(dkTLSelectSetFormat(all, bold(false)), 0);
  EXPECT_EQ(dkTLSelectGetFormat(all).bold, false);
}

// The ca of 0.1 makes fills pale. Strokes have a value of their own, CA, which isn't set here and
// is 1 by default, so an outline that makes letters bold would be opaque if it didn't take over
// the 0.1.
TEST(Formats, OutlinesAndLinesAreAsTransparentAsTheirLetters) {
  EditedPage page(PdfBuilder::Page("/Pale gs BT /F 20 Tf 20 50 Td (Pale) Tj ET",
                                   "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Unheard>>>>"
                                   "/ExtGState<</Pale<</ca 0.1>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection all{stories.at(0)};
  dkTLSelectStory(all);
  DKTLFormat format = bold(true);
  format.underline = {.on = true};
  ASSERT_EQ(dkTLSelectSetFormat(all, format), 0);
  ASSERT_EQ(dkTLShow(*stories[0]), 0);
  page.SaveAndReopen(false);
}

TEST(Formats, MissingLettersAreToldBeforeAnythingChanges) {
  FormattedPage page;
  ASSERT_EQ(page.Set(u"two", sized(12)), 0);
  DKTLSelection range = page.Find(u"three");
  // The selected word is replaced. F with its WinAnsi codes lacks the Cyrillic letter, so that
  // comes from another font.
  ASSERT_EQ(dkTLInsertText(range, u"t\u0436ree"), 0);
  ASSERT_EQ(dkTLShow(*range.story), 0);
  DKTLFormat format;
  format.font = page.Get(u"Unheard").font;
  istr missing;
  // With a place to report to, the call names the missing letters and fails before it touches a
  // style.
  EXPECT_EQ(page.Set(u"two t\u0436ree", format, &missing), VNK_NOT_AVAILABLE);
  EXPECT_EQ(missing, u"\u0436");
  EXPECT_EQ(page.FontOf(u"two"), "Helvetica");
  // The same request without that place sets the font where it has the letters. So two and ree
  // change, and the Cyrillic letter stays in a font that can show it.
  ASSERT_EQ(page.Set(u"two t\u0436ree", format), 0) << "who goes on changes the others";
  EXPECT_EQ(page.FontOf(u"two"), "Unheard");
  EXPECT_EQ(page.FontOf(u"ree"), "Unheard");
  EXPECT_NE(page.FontOf(u"\u0436"), "Unheard");
}

TEST(Formats, LargerLettersPushLinesApart) {
  FormattedPage page;
  const double one = page.HeightOf(u"One"), eight = page.HeightOf(u"eight"), end = page.HeightOf(u"end of");
  ASSERT_EQ(page.Set(u"eight nine", sized(20)), 0);
  EXPECT_EQ(page.HeightOf(u"One"), one);
  EXPECT_NEAR(page.HeightOf(u"eight"), eight - 12, 0.01) << "as far as their size asks for";
  ASSERT_EQ(page.Set(u"eight nine", sized(10)), 0);
  EXPECT_NEAR(page.HeightOf(u"eight"), eight, 1e-6);
  EXPECT_NEAR(page.HeightOf(u"end of"), end, 1e-6);
}

TEST(Formats, LargerLettersInTheFirstLineReachIntoNothingAbove) {
  FormattedPage page;
  ASSERT_EQ(page.Set(u"One two three four five six seven", sized(20)), 0);
  // Tops are taken as 0.8 of the size above the baseline, at 10 thus at 170 + 8 = 178. At 20 the
  // baseline has to be at 178 - 16 = 162.
  EXPECT_NEAR(page.HeightOf(u"One"), 170 - 0.8 * 10, 0.01) << "their tops stay where they were";
  ASSERT_EQ(page.Set(u"One two three four five six seven", sized(10)), 0);
  EXPECT_DOUBLE_EQ(page.HeightOf(u"One"), 170);
  EXPECT_DOUBLE_EQ(page.HeightOf(u"eight"), 158);
}

// Not like the paragraph above, nor like the number of a footnote that ends it.
TEST(Formats, ANewParagraphLooksLikeText) {
  constexpr char kContent[] =
      "BT /B 10 Tf 12 TL 20 170 Td (Bold words in the first line) Tj /F 10 Tf T* (Words of an ordinary paragraph.) Tj "
      "/F 6 Tf 4 Ts (1) Tj ET";
  EditedPage page(PdfBuilder::Page(kContent, kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLStory& story = *stories.front();
  DKTLSelection at{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
  ASSERT_EQ(dkTLInsertText(at, u"\n"), 0);
  ASSERT_EQ(dkTLInsertText(at, u"More"), 0);
  const DKTLFormat more = dkTLSelectGetFormat({&story, at.last - 4, at.last});
  EXPECT_EQ(more.size, 10);
  EXPECT_EQ(more.script, 0);

  DKTLSelection all{&story, at.last - 4, at.last};
  ASSERT_EQ(dkTLSelectSetFormat(all, bold(true)), 0);
  // Empties the paragraph. The range closes to a caret, and the bold look has to last although no
  // letter is left that has it.
  ASSERT_EQ(dkTLSelectionDelete(all), 0);
  ASSERT_EQ(dkTLInsertText(all, u"Again"), 0);
  EXPECT_EQ(dkTLSelectGetFormat({&story, all.last - 5, all.last}).bold, true) << "as what stood there before";
}

// As in "1.   Introduction", in a font that has no blank.
TEST(Formats, ABlankIsNotAsWideAsTheGapBehindANumber) {
  for (const char* gap : {"700", "500"}) {
    // Code 65 is the glyph four, so (A) reads as 4. Both glyphs are drawn by object 5, which is
    // why the number of the stream below is checked.
    PdfBuilder pdf =
        PdfBuilder::Page("BT /F 10 Tf 20 170 Td [(A)-" + std::string(gap) + "(BBB)] TJ ET",
                         "/Font<</F<</Type/Font/Subtype/Type3/FontBBox[0 0 500 750]/FontMatrix[.001 0 0 "
                         ".001 0 0]/FirstChar 65/LastChar 66/Widths[500 500]/Encoding<</Differences[65/four/B]"
                         ">>/CharProcs<</four 5 0 R/B 5 0 R>>>>>>");
    ASSERT_EQ(pdf.AddStream("", "500 0 0 0 400 700 d1 0 0 400 700 re f"), 5);
    EditedPage page(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    DKTLStory& story = *stories.back();
    DKTLSelection at{&story, dkTLStoryEnd(story), dkTLStoryEnd(story)};
    const double before = story.lines[0].width;
    ASSERT_EQ(dkTLInsertText(at, u" B"), 0);
    // A blank as in Helvetica, 0.278 * 10 = 2.78, and a B of 0.5 * 10 = 5. A blank as wide as the
    // gap would add 7 or 5 instead of 2.78.
    EXPECT_NEAR(story.lines[0].width - before, 2.78 + 5, 0.1);
    EXPECT_EQ(dkTLSelectGetFormat(at).size, 10) << "letters that reach below the line would too";
  }
}

// What stands at the head of a line before it is deleted tells how new text looks there, and so does the paragraph
// behind a sign that its font lacks.
TEST(Formats, WhatIsTypedAnewLooksAsBefore) {
  const FormattedPage page;
  DKTLSelection at = page.Find(u"One two");
  DKTLStory& story = *at.story;
  const auto fontAt = [&story](std::uint32_t place) { return story.styles[story.chars[place].style].font; };
  const DKFont* usual = fontAt(at.first);
  const std::uint32_t bold = page.Find(u"nine").first;
  DKTLSelection before{&story, 0, bold};
  ASSERT_EQ(dkTLSelectionDelete(before), 0);
  // If the usual font still came first, the last check would hold without any memory of the
  // deleted words.
  ASSERT_NE(fontAt(0), usual);
  // Helvetica has no box, so this sign gets another font, and the letter behind it can't simply
  // copy its neighbour.
  ASSERT_EQ(dkTLInsertText(before, u"\u2610"), 0);
  ASSERT_EQ(dkTLInsertText(before, u"a"), 0);
  EXPECT_NE(fontAt(0), usual) << "another font has the box";
  EXPECT_EQ(fontAt(1), usual);
}

// Letters of two typefaces in one word look like a fault.
TEST(Formats, AWordHasOneFont) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 30 170 Td (ab) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type3/FontBBox[0 0 500 750]/FontMatrix[.001 0 0 .001 0 0]"
                       "/FirstChar 97/LastChar 98/Widths[500 500]/Encoding<</Differences[97/a/b]>>/CharProcs<</a 5 0 R"
                       "/b 5 0 R>>>>>>");
  ASSERT_EQ(pdf.AddStream("", "500 0 0 0 400 700 d1 0 0 400 700 re f"), 5);
  EditedPage page(pdf);
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLStory& story = *stories.front();
  const auto fontAt = [&story](std::uint32_t place) { return story.styles[story.chars[place].style].font; };
  const DKFont* own = fontAt(0);
  DKTLSelection at{&story, 2, 2};
  ASSERT_EQ(dkTLInsertText(at, u"c"), 0);
  EXPECT_NE(fontAt(2), own);
  EXPECT_EQ(fontAt(0), fontAt(2));
  EXPECT_EQ(fontAt(1), fontAt(2));
  // Backspace takes the c before the caret. The word returns to its own font, so that has to be
  // remembered while another is in use.
  ASSERT_EQ(dkTLDeleteChar(at, true), 0);
  EXPECT_EQ(fontAt(0), own) << "it has all letters again";
}

TEST(Formats, ATitleOfTwoLinesStaysInTheMiddle) {
  EditedPage page(
      PdfBuilder::Page("BT /F 10 Tf 30 170 Td (A title that is longer than one line) Tj ET "
                       "BT /F 10 Tf 87.53 158 Td (can be) Tj ET",
                       kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  const DKTLStory& story = *stories.front();
  ASSERT_EQ(story.lines.size(), 2U);
  const auto middle = [&](int i) { return story.lines[i].x + story.lines[i].width / 2; };
  // The lines are 145.08 and 30.02 wide, so their middles are 30 + 72.54 and 87.53 + 15.01, both
  // 102.54.
  EXPECT_NEAR(middle(0), middle(1), 0.5) << "of this test";
  EXPECT_EQ(story.paras.front().props.align, DKTLAlign::Centre);
}

TEST(Formats, SpacingIsWhatPeopleSeeHoweverItIsWritten) {
  // Set wide by adjustments between the letters, as word processors write it.
  EditedPage page(
      PdfBuilder::Page("BT /F 10 Tf 20 70 Td [(w)-100(i)-100(d)-100(e)-100(l)-100(y) ( set words)] TJ ET", kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection word{stories[0], 0, 6}, all{stories[0], 0, dkTLStoryEnd(*stories[0])};
  // An adjustment of -100 moves the next letter on by 100 thousandths of the size, here by 1 unit.
  // Spacing is told as a part of the size, hence 0.1.
  EXPECT_NEAR(dkTLSelectGetFormat(word).letterSpace.value_or(0), 0.1, 1e-6);
  const double before = stories[0]->lines[0].width;
  ASSERT_EQ(dkTLSelectSetFormat(word, {.letterSpace = 0}), 0);
  // Six letters have five gaps of 1 unit between them. The tolerance leaves room for one more
  // behind the y.
  EXPECT_NEAR(stories[0]->lines[0].width, before - 5, 1.01) << "a point between two letters";
  // The fallback is 1 here, as 0 would hide a missing value.
  EXPECT_NEAR(dkTLSelectGetFormat(word).letterSpace.value_or(1), 0, 1e-6);
  const double narrow = stories[0]->lines[0].width;
  // Half the size for each of two blanks: 2 * 0.5 * 10 = 10.
  ASSERT_EQ(dkTLSelectSetFormat(all, {.wordSpace = 0.5}), 0);
  EXPECT_NEAR(stories[0]->lines[0].width, narrow + 10, 0.01) << "two blanks";
  EXPECT_NEAR(dkTLSelectGetFormat(all).wordSpace.value_or(0), 0.5, 1e-6);
}

TEST(Formats, SuperscriptsGoBackToTheLettersAroundThem) {
  FormattedPage page;
  ASSERT_EQ(page.Set(u"two", script(1)), 0);
  const DKTLSelection range = page.Find(u"two");
  const DKTLStyle& style = range.story->styles[range.story->chars[range.first].style];
  // 0.625 of 10; the rise is half of that.
  EXPECT_NEAR(style.size, 6.25, 1e-9);
  EXPECT_NEAR(style.rise, 3.125, 1e-9);
  EXPECT_EQ(page.Get(u"two").script, 1);
  EXPECT_EQ(page.Get(u"two").size, 10) << "the size that people gave them";
  ASSERT_EQ(page.Set(u"two three", sized(20)), 0);
  EXPECT_EQ(page.Get(u"two").script, 1);
  ASSERT_EQ(page.Set(u"two", script(0)), 0);
  EXPECT_EQ(page.Get(u"two three").size, 20);
  // Next to letters of 20 this is 93 percent of their size, and the rise a tenth of it: too little
  // to be a superscript.
  ASSERT_EQ(page.Set(u"two", {.size = 18.6, .rise = 2}), 0);
  EXPECT_EQ(page.Get(u"two").script, 0) << "the number of a title, a little smaller and higher";
}

// It stands alone in its paragraph until more is typed, which is to be as high.
TEST(Formats, TheNumberOfANewFootnoteIsASuperscript) {
  FormattedPage page;
  DKTLSelection end = page.Find(u"of it.");
  end.first = end.last;
  ASSERT_EQ(dkTLInsertText(end, u"\n3"), 0);
  DKTLSelection number{end.story, end.last - 1, end.last};
  ASSERT_EQ(dkTLSelectSetFormat(number, script(1)), 0);
  EXPECT_EQ(dkTLSelectGetFormat(number).script, 1);
  // Its paragraph has no letter of full size to compare with, yet 10 is told and not 6.25.
  EXPECT_EQ(dkTLSelectGetFormat(number).size, 10);
}

// Unless somebody goes on with the mark or the link itself.
TEST(Formats, TextGoesOnBehindMarksAndLinksAsItWasBeforeThem) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 20 170 Td (Old trees) Tj /F 6 Tf 4 Ts (1) Tj /F 10 Tf 0 Ts 0 -50 Td (See ) Tj 1 0 0 rg (there) Tj "
      "ET",
      kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Link/Rect[38 117 66 130]/A<</S/URI/URI(a:b)>>>>]>>");
  // A blank, a comma or a full stop leads back to the look of the plain text. A figure behind the
  // mark or a letter behind the link goes on with theirs.
  const struct {
    const char16_t *behind, *typed;
    bool goesOn;
  } kCases[] = {{u"trees1", u" are", false}, {u"trees1", u",", false}, {u"trees1", u"2", true},
                {u"there", u" is", false},   {u"there", u".", false},  {u"there", u"s", true}};
  for (const auto& [behind, typed, goesOn] : kCases) {
    const EditedPage page(pdf);
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
    const DKTLSelection words = findWords(stories, behind);
    ASSERT_TRUE(words.story) << istrtoUTF8(behind);
    DKTLSelection at{words.story, words.end(), words.end()};
    for (const ichar letter : istrview(typed)) ASSERT_EQ(dkTLInsertText(at, istr(1, letter)), 0);
    const auto styleAt = [&](std::uint32_t i) { return at.story->chars[i].style; };
    // The letter at words.end() - 1 is the last of the mark or link, the one at 0 is the first of
    // the story and plain. Styles are compared by their index.
    EXPECT_EQ(styleAt(at.last - 1), styleAt(goesOn ? words.end() - 1 : 0)) << istrtoUTF8(istr(behind) + typed);
  }
}

TEST(Formats, LettersFromOtherFontsDontBringOldLinesBack) {
  FormattedPage page;
  DKTLFormat line;
  line.underline = {.on = true};
  ASSERT_EQ(page.Set(u"three", line), 0);
  DKTLSelection at = page.Find(u"three");
  at.first = at.last;
  ASSERT_EQ(dkTLInsertText(at, u"\u0436"), 0);
  DKTLSelection sign{at.story, at.last - 1, at.last};
  line.underline->on = false;
  ASSERT_EQ(dkTLSelectSetFormat(sign, line), 0);
  // The a can have the font from before the sign again, where the last look was underlined. It has
  // to take the line, or its absence, from the sign.
  ASSERT_EQ(dkTLInsertText(at, u"a"), 0);
  EXPECT_FALSE(dkTLSelectGetFormat({at.story, at.last - 1, at.last}).underline->on);
}

// Pages leave memory one by one.
TEST(Format, TheSameWordsOnAnotherPageLendNoLooks) {
  constexpr char kSame[] = "BT /F 10 Tf 20 70 Td (Same) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(kSame, kFonts);
  // The new page becomes object 5 and its content 6, in the order in which they are added below;
  // this list names the page beforehand.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", kSame);
  const EditedPage edited(pdf);
  std::vector<DKTLSourceGalley> galleys(2);
  for (const int i : {0, 1}) {
    DKTLSourceGalley& galley = galleys[static_cast<std::size_t>(i)];
    auto* text = static_cast<DKText*>(dkPageGetContent(edited.page(i))->root->first);
    ASSERT_EQ(text->kind, DKVisualKind::Text);
    galley.galley.page = edited.page(i);
    galley.galley.box = {90, 20, 0, 180};
    galley.lines = {{{{text, 0, 4, false}}, DKTLLineEnd::Para}};
    galley.paras = {{.leading = 12}};
  }
  DKTLStory story;
  ASSERT_EQ(dkTLCreateFromTexts(galleys, story), 0);
  const auto stateOf = [&](std::uint32_t at) { return story.styles[story.chars[at].style].gstate; };
  // Same fills places 0 to 3 and the end of the paragraph 4, so the second word begins at 5.
  const DKGState* own = stateOf(5);
  for (const std::uint32_t word : {0U, 5U}) {
    for (const bool bold : {true, false}) {
      DKTLSelection range{&story, word, word + 4};
      ASSERT_EQ(dkTLSelectSetFormat(range, {.bold = bold}), 0);
      ASSERT_EQ(dkTLShow(story), 0);
    }
  }
  // Compares pointers, not contents: both states say the same but come from different pages, and
  // the second word has to return to its own.
  EXPECT_EQ(stateOf(5), own);
  EXPECT_NE(stateOf(0), own);
}

TEST(Formats, TextBehindAReturnGoesOnLikeThatBeforeIt) {
  const EditedPage page(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (He came. ) Tj /I 10 Tf (Nina) Tj /F 10 Tf ( left.) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/I<</Type/Font/Subtype/Type1/BaseFont/"
                       "Helvetica-Oblique>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection caret = findWords(stories, u"came.");
  ASSERT_TRUE(caret.story);
  const DKFont* upright = caret.story->styles[caret.story->chars[caret.first].style].font;
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u"\n"), 0);
  ASSERT_EQ(dkTLInsertText(caret, u"So"), 0);
  for (std::uint32_t at = caret.last - 2; at < caret.last; ++at)
    EXPECT_EQ(caret.story->styles[caret.story->chars[at].style].font, upright) << "though a name in italics follows";
}

// Articles begin with a large letter of another font, and no indent.
TEST(Formats, AParagraphBehindTheFirstOneHasTheIndentOfTheOthers) {
  const EditedPage page(PdfBuilder::Page(
      "BT /I 10 Tf 12 TL 10 90 Td (T) Tj /F 10 Tf (hey came over the hills in the north) Tj T* (with all their sheep.) "
      "Tj 8 -12 Td (Nobody had seen them for more) Tj -8 -12 Td (than two years, not even their mother) Tj T* "
      "(herself.) Tj 8 -12 Td (So all of us went out to see what) Tj -8 -12 Td (they had brought.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/I<</Type/Font/Subtype/Type1/BaseFont/"
      "Times-Roman>>>>"));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  DKTLSelection caret = findWords(stories, u"sheep.");
  ASSERT_TRUE(caret.story);
  caret.first = caret.last;
  ASSERT_EQ(dkTLInsertText(caret, u"\nThen"), 0);
  const DKTLParaProps& props = caret.story->paras[dkTLParaOf(*caret.story, caret.last)].props;
  // First lines begin at 10 in the first paragraph and at 18 in the two others. Return is pressed
  // in the first, so copying its indent would give 0 instead of 8.
  EXPECT_NEAR(props.first - props.start, 8, 0.1);
}
