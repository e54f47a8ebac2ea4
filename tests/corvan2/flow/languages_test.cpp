// Pages in other scripts, and letters that aren't what their codes say.
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dktlplace.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr std::string_view kFonts =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>";

std::string read(const EditedPage& edited) {
  return istrtoUTF8(vnkPageGetText(edited.page()).text);
}

}  // namespace

// One glyph stands for "x" in one place, and for "ski" in another.
TEST(Languages, MarksSayWhatLettersAre) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (a q and ) Tj /Span<</ActualText(ski)>>BDC (q) Tj EMC "
                       "( or ) Tj /Span<</ActualText(y)>>BDC (vw) Tj EMC ET",
                       kFonts));
  EXPECT_EQ(read(edited), "a q and ski or y");
  DKTLStory& story = onlyStory(edited);
  EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"a q and ski or y");
  EXPECT_EQ(dkTLStepRight(story, 8), 11) << "no caret stands within them";
  DKTLSelection at{&story, 0, 1};
  ASSERT_EQ(vnkChangeStory(story, [&](DKTLStory&) { return dkTLInsertText(at, u"one"); }), 0);
  EXPECT_EQ(read(edited), "one q and ski or y") << "they stay what they are";
  edited.SaveAndReopen(false);
  EXPECT_EQ(read(edited), "one q and ski or y");
}

TEST(Languages, MarksThatSpeakOfMoreThanAWordAreNoLetters) {
  const EditedPage edited(
      PdfBuilder::Page("/Span<</ActualText(one half of it)>>BDC BT /F 10 Tf 10 80 Td (1/2) Tj ET EMC", kFonts));
  EXPECT_EQ(read(edited), "1/2");
}

// Browsers print a soft hyphen as a blank and set the next letters back over it.
TEST(Languages, SignsThatNobodySeesPartNoWords) {
  for (const char* sign : {"00AD", "200B", "2060"}) {
    const auto unseen = [sign](const char* behind) {
      return std::string("/Span<</ActualText<FEFF") + sign + ">>>BDC ( ) Tj EMC " + behind;
    };
    EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (an inter) Tj " + unseen("37.9 0 Td (national ) Tj ") +
                                           unseen("37.6 0 Td (main) Tj ") +
                                           unseen("ET BT /F 10 Tf 105.9 80 Td (-) Tj ") +
                                           "ET BT /F 10 Tf 10 68 Td (tenance of all the things here) Tj ET",
                                       evenFont()));
    EXPECT_NE(vnkPageGetText(edited.page()).text.find(u"an international main"), istr::npos) << read(edited);
    DKTLStory& story = onlyStory(edited);
    EXPECT_EQ(dkTLGetStr(story, 0, dkTLStoryEnd(story)), u"an international maintenance of all the things here");
    typeBehind(edited.page(), u"an", u"y");
    edited.SaveAndReopen(false);
    EXPECT_NE(read(edited).find("any international main"), std::string::npos) << read(edited);
  }
}

// Where a font lacks letters, some programs draw them when the line is there already.
TEST(Languages, LettersOfASecondFontAreReadInTheirPlaces) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td [(m) -556 (n)] TJ 40 0 Td [(m) -556 (m)] TJ ET BT /G 10 Tf 18.5 80 Td (o) "
                       "Tj 40 0 Td (o) Tj ET",
                       kFonts));
  EXPECT_EQ(read(edited), "mon mom");
}

// Chinese paragraphs have no blanks: any line that has room for one more letter ends one. A comma, "D", may stand
// beyond the edge.
TEST(Languages, ChineseParagraphsEndWithTheirShortLines) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 88 Td (ABABABABAB) Tj 0 -12 Td (BABABABABAD) Tj 0 -12 Td (ABAC) Tj 0 -12 Td (BBABABABAB) Tj 0 "
      "-12 "
      "Td (BAC) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 65/LastChar 68/Widths[1000 1000 1000 300]"
      "/Encoding<</Differences[65/uni4E00/uni4E8C/uni3002/comma]>>>>>>"));
  DKTLStory& story = onlyStory(edited);
  EXPECT_EQ(story.paras.size(), 2);
  EXPECT_EQ(dkTLGetStr(story, 0, 25).find(u' '), istr::npos) << "lines are joined without blanks";
  EXPECT_NEAR(story.galleys.front().box.right, 110, 0.1);
}

// The first line of an item lacks one letter, for a comma goes with the next one. Its dash is of another font. Letters
// may be drawn one by one.
TEST(Languages, JapaneseLinesEndBeforeALetterWithItsComma) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /G 10 Tf 10 88 Td (- ) Tj /F 10 Tf 10 0 Td (ABABABABA) Tj 0 -12 Td (BDABABABAB) Tj 0 -12 Td (AB) Tj 0 -12 Td "
      "(A) Tj (B) Tj (A) Tj (B) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song-Bold/FirstChar 65/LastChar 68/Widths[1000 1000 1000 1000]"
      "/Encoding<</Differences[65/uni4E00/uni4E8C/uni3002/uni3001]>>>>/G<</Type/Font/Subtype/Type1/BaseFont/"
      "Helvetica>>>>"));
  const DKTLStory& story = onlyStory(edited);
  ASSERT_EQ(story.paras.size(), 2);
  EXPECT_EQ(story.paras[0].end, 24) << "one item has three lines";
}

// Typesetters take the white away that is the second half of a comma, "D", and of a closing bracket, "E".
TEST(Languages, ChineseLinesGoOnInTheWhiteBehindTheirCommas) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 88 Td (ABABABD) Tj 64 0 Td (ABE) Tj 24 0 Td (ABABABAB) Tj -88 -12 Td (BABABABABABABABAB) Tj 0 "
      "-12 "
      "Td (ABC) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 65/LastChar 69/Widths[1000 1000 1000 1000 1000]"
      "/Encoding<</Differences[65/uni4E00/uni4E8C/uni3002/uniFF0C/uniFF09]>>>>>>"));
  EXPECT_EQ(vnkPageRead(edited.page())->lines.size(), 3);
  EXPECT_EQ(onlyStory(edited).paras.size(), 1);
}

// No blank stands there, and yet white.
TEST(Languages, FiguresKeepTheWhiteBetweenThemAndChineseLetters) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 10 88 Td [(A) -300] TJ /G 10 Tf [(12) -300] TJ /F 10 Tf [(B) -300] TJ /G 10 Tf [(7) -300] TJ /F 10 "
      "Tf (B) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 65/LastChar 66/Widths[1000 1000]/Encoding<<"
      "/Differences[65/uni4E00/uni4E8C]>>>>/G<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKTLStory& story = onlyStory(edited);
  const double width = story.lines[0].width, figure = 5.56;
  DKTLSelection at{&story, 3, 3};
  for (const int more : {1, 2}) {
    ASSERT_EQ(dkTLInsertText(at, u"1"), 0);
    EXPECT_NEAR(story.lines[0].width, width + more * figure, 0.01);
  }
  for (const int more : {1, 0, -1}) {
    ASSERT_EQ(dkTLDeleteChar(at, true), 0);
    EXPECT_NEAR(story.lines[0].width, width + more * figure, 0.01);
  }
}

TEST(Languages, TitlesInFontsOfOneWidthAreNoProgramText) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 88 Td (ABAB) Tj 0 -14 Td (BAABBABAAB) Tj 0 -14 Td (ABBABAA) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Gothic/FirstChar 65/LastChar 66/Widths[1000 1000]"
                       "/FontDescriptor<</Type/FontDescriptor/FontName/Gothic/Flags "
                       "5>>/Encoding<</Differences[65/uni4E00/uni4E8C]>>>>>>"));
  EXPECT_EQ(onlyStory(edited).paras.size(), 2) << "the second line is full";
}

// Each paragraph has a direction of its own, and so has a bracket that is typed there.
TEST(Languages, EnglishAndHebrewStandBelowEachOther) {
  EditedPage edited(PdfBuilder::Page(
      "BT /G 10 Tf 10 88 Td (Please tell us by Friday) Tj 0 -12 Td (if you can come.) Tj /F 10 Tf 60 -24 "
      "Td (AB BAAB ABBA BA) Tj 35 -12 Td (BABA ABAB) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
      "/Encoding<</Differences[65/uni05D0/uni05D1]>>>>"
      "/G<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>>>"));
  typeBehind(edited.page(), u"tell", u" (all of)");
  typeBehind(edited.page(), u"\u05D0\u05D1\u05D1\u05D0", u" (\u05D1)");
  edited.SaveAndReopen(false);
  EXPECT_NE(read(edited).find("Please tell (all of) us by Friday if you can come."), std::string::npos) << read(edited);
  EXPECT_NE(read(edited).find("\u05D0\u05D1\u05D1\u05D0 (\u05D1) "), std::string::npos) << read(edited);
}

// The price stands in a cell of its own, with the sign of the currency at its left.
TEST(Languages, PricesAreReadAsTheirPageIs) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf 60 80 Td (BAAB BABA) Tj -50 -30 Td (S 64.00) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica"
                                           "/Encoding<</Differences[65/uni05D0/uni05D1 83/uni20AA]>>>>>>"));
  EXPECT_TRUE(read(edited).ends_with("64.00 \u20AA")) << read(edited);
}

// Some scripts need more room between their lines than Latin letters. Here no other lines tell it.
TEST(Languages, LinesStandAsFarApartAsTheirFontNeeds) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 10 80 Td (ABABA BABAB ABABA BABABA) Tj 0 -16 Td (BABAB ABAB) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/Lohit-Devanagari/FirstChar 32/LastChar 66"
                       "/Widths[300 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 500 500]"
                       "/Encoding<</Differences[65/uni0915/uni0917]>>>>>>"));
  EXPECT_EQ(onlyStory(edited).paras.size(), 1);
}

// The nearest Latin words of a text in another script show how others are set.
TEST(Languages, LatinWordsTakeTheFontOfOthers) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 10 Tf 20 80 Td (BA AB BAAB ) Tj /G 10 Tf (name ) Tj /F 10 Tf (BAAB BA AB ) Tj /H 10 Tf (code) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Kana/FirstChar 32/LastChar 66/Widths[300 0 0 0 0 0 0 0 0 0 0 0 0 0 "
      "0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 500 500]/Encoding<</Differences[65/uni0915/uni0917]>>>>"
      "/G<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>/H<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  DKTLStory& story = onlyStory(edited);
  for (const auto& [place, font] : {std::pair(24U, "Courier"), std::pair(3U, "Times-Roman")}) {
    DKTLSelection at{&story, place, place};
    ASSERT_EQ(dkTLInsertText(at, u"k"), 0);
    EXPECT_EQ(story.styles[story.chars[place].style].font->wish().name, font);
  }
}

// But a font that shows Latin words itself only lacks a letter, and the bold word behind it is no model.
TEST(Languages, LettersThatAFontLacksDontTakeTheLookOfTheNextWord) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (BA AB BAAB. ) Tj /G 10 Tf (name) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Plain/FirstChar 32/LastChar 66/Widths[300 0 0 0 0 "
                       "0 0 0 0 0 0 0 0 0 "
                       "300 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 500 500]/Encoding<</Differences[65/a/b]>>>>"
                       "/G<</Type/Font/Subtype/Type1/BaseFont/Times-Bold>>>>"));
  DKTLStory& story = onlyStory(edited);
  DKTLSelection at{&story, 12, 12};
  ASSERT_EQ(dkTLInsertText(at, u"k"), 0);
  EXPECT_FALSE(dkFontStyleIsBold(dkFontGetStyleCode(story.styles[story.chars[12].style].font)));
}

namespace {

// Shows the letters "A" and "B" and blanks only, as two characters by their names.
std::string fontWithTwoLetters(std::string_view name, std::string_view letters) {
  return "<</Type/Font/Subtype/TrueType/BaseFont/" + std::string(name) +
         "/FirstChar 32/LastChar 66/Widths[300 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 500 500]"
         "/Encoding<</Differences[65" +
         std::string(letters) + "]>>>>";
}

std::string fontOfTyped(const EditedPage& edited, std::uint32_t place, istrview text) {
  DKTLStory& story = onlyStory(edited);
  DKTLSelection at{&story, place, place};
  EXPECT_EQ(dkTLInsertText(at, text), 0);
  return story.styles[story.chars[at.last - 1].style].font->wish().name;
}

}  // namespace

// The author's program took from a second font what the first one lacks: a full stop for Hebrew, some accents.
TEST(Languages, LettersComeFromTheFontsThatTheirTextHasThemFrom) {
  const EditedPage stop(
      PdfBuilder::Page("BT /F 10 Tf 60 80 Td /G 10 Tf (.) Tj /F 10 Tf (BA AB BAAB) Tj ET",
                       "/Font<</F" + fontWithTwoLetters("Sefer", "/uni05D0/uni05D1") +
                           "/G<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding/WinAnsiEncoding>>>>"));
  EXPECT_EQ(fontOfTyped(stop, 11, u"\u05D0"), "Sefer") << "behind the full stop";
  const EditedPage accent(PdfBuilder::Page(
      "BT /F 10 Tf 20 80 Td (BA AB A) Tj /G 10 Tf (A) Tj /F 10 Tf (B AB) Tj ET",
      "/Font<</F" + fontWithTwoLetters("Plain", "/a/b") + "/G" + fontWithTwoLetters("Accents", "/lslash/b") + ">>"));
  EXPECT_EQ(fontOfTyped(accent, 2, u"\u0142"), "Accents");
}

// F has two letters, and G all of them.
static std::string besideWholeFont(const char* small, const std::string& whole) {
  return "/Font<</F" + fontWithTwoLetters(small, "/a/b") + "/G<</Type/Font/Subtype/TrueType/BaseFont/" + whole +
         "/Encoding/WinAnsiEncoding>>>>";
}

TEST(Languages, FiguresOfChineseTextsLookLikeOthersThere) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (BABA) Tj /G 10 Tf (20) Tj /F 10 Tf (ABAAB) Tj ET",
                       "/Font<</F" + fontWithTwoLetters("Song", "/uni4E00/uni4E8C") +
                           "/G<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSerif/Encoding/WinAnsiEncoding>>>>"));
  EXPECT_EQ(fontOfTyped(edited, 6, u"1"), "DejaVuSerif");
}

// The file has only those letters of a font that it shows: no full stop for the names of programs.
TEST(Languages, WordsBehindTheFullStopOfAnotherFontLookLikeIt) {
  const EditedPage edited(PdfBuilder::Page("BT /G 10 Tf 20 80 Td (See ) Tj /F 10 Tf (BAAB) Tj /G 10 Tf (, 25) Tj ET",
                                           besideWholeFont("Program", "DejaVuSans")));
  EXPECT_EQ(fontOfTyped(edited, 12, u"7"), "DejaVuSans");
  EXPECT_EQ(fontOfTyped(edited, 9, u" or"), "DejaVuSans");
}

// Fonts of icons have letters by name, but no words.
TEST(Languages, NumbersBehindAnIconKeepTheirFont) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (A) Tj /G 10 Tf ( 009-876) Tj ET", besideWholeFont("Icons", "Figures")));
  EXPECT_EQ(fontOfTyped(edited, 7, u"5"), "Figures");
}

// The font of the names has no digits.
TEST(Languages, PricesBehindATabKeepTheirFont) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (BAAB) Tj /G 10 Tf (44) Tj ET",
                       "/Font<</F" + fontWithTwoLetters("Names", "/a/b") +
                           "/G<</Type/Font/Subtype/TrueType/BaseFont/DejaVuSans/Encoding/WinAnsiEncoding>>>>"));
  DKTLStory& story = onlyStory(edited);
  DKTLSelection at{&story, 4, 4};
  ASSERT_EQ(dkTLInsertText(at, u"\t"), 0);
  at = {&story, 5, 7};
  ASSERT_EQ(dkTLInsertText(at, u"5"), 0);
  EXPECT_EQ(story.styles[story.chars[5].style].font->wish().name, "DejaVuSans");
}

// The letters of a file don't tell how they join, though it has them all. The installed font of their name does.
TEST(Languages, IndianLettersOfAFileAreJoinedAsItsFontDoes) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (AB AB AB) Tj ET",
                       "/Font<</F" + fontWithTwoLetters("Lohit-Devanagari", "/uni0930/uni0941") + ">>"));
  DKTLStory& story = onlyStory(edited);
  DKTLSelection at{&story, 8, 8};
  ASSERT_EQ(dkTLInsertText(at, u" \u0930\u0941"), 0);
  EXPECT_EQ(dkTLGetStr(story, at.last - 1, at.last), u"\u0930\u0941") << "one sign for both";
}

// Chinese letters are neither small nor capitals.
TEST(Languages, CentredChineseLinesOfAFootEndWhereTheirAuthorEndedThem) {
  std::string content = "BT /F 5 Tf ";
  int base = 80;
  for (const std::string line :
       {"ABABABABABABABABABA", "ABABABABABABA", "BABABABABABABABAB", "BABABABABABABABABABABAB"}) {
    const double left = 100 - 2.5 * static_cast<double>(line.size());
    content += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(base -= 7) + " Tm (" + line + ") Tj ";
  }
  const EditedPage edited(
      PdfBuilder::Page(content + "ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Song/FirstChar 65/LastChar 66/Widths[1000 1000]"
                       "/Encoding<</Differences[65/uni4E00/uni4E8C]>>>>>>"));
  EXPECT_EQ(onlyStory(edited).paras.size(), 4);
}
