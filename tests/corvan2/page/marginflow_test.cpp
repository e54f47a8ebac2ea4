// What stands in the margin while the text beside it grows.
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

// Takes the number behind the first blank of what placeOf gives, without a fraction. For a word
// that isn't on the page placeOf gives an empty string: npos + 1 wraps to 0, stoi has nothing to
// read and throws, and the test fails there.
static int heightOf(const EditedPage& edited, istrview word) {
  const std::string place = placeOf(edited.page(), word);
  return std::stoi(place.substr(place.find(' ') + 1));
}

TEST(MarginFlow, NotesInTheMarginKeepNoTextFromTheirPage) {
  const EditedPage edited(pages("BT /F 5 Tf " + column(60, 90, 0, 14) + "ET",
                                "BT /F 5 Tf " + column(60, 90, 14, 9) + "1 0 0 1 25 78 Tm (aside) Tj ET"));
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 2);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"113"), "");
  // 60 is the left edge of the text. The note stands at 25, so a line that had gone to the margin
  // would be noticed here.
  EXPECT_EQ(placeOf(edited.page(1), u"113").substr(0, 3), "60 ") << placeOf(edited.page(1), u"113");
}

// In the margin, where all names end at one place.
static std::string name(const std::string& text, int height, int end = 56) {
  // Holds for letters as wide as n in Helvetica, such as a, b, d and e: "nnn" is 8.34 points wide
  // and begins at 47.66.
  constexpr double kLetter = 0.556 * 5;  // the width of each of their letters
  return "1 0 0 1 " + std::to_string(end - kLetter * static_cast<double>(text.size())) + " " + std::to_string(height) +
         " Tm (" + text + ") Tj ";
}

TEST(MarginFlow, NamesGoOneByOneThoughTheyStandBetweenLines) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf " + column(60, 90, 0, 10) + name("nnn", 90) + name("nnnn", 69) + name("nnnnn", 57) + "ET", kFonts));
  const int text = heightOf(edited, u"106"), below = heightOf(edited, u"nnnnn");
  Typed(edited, u"101 goes").Type(kSentence);
  // Heights count from the foot of the page, so what moves down gets a smaller one.
  EXPECT_LT(heightOf(edited, u"106"), text);
  EXPECT_EQ(below - heightOf(edited, u"nnnnn"), text - heightOf(edited, u"106"));
}

TEST(MarginFlow, ALongerNameTakesTheNamesBelowAndTheirTextAlong) {
  std::string text = "BT /F 5 Tf " + column(60, 94, 0, 2);
  // Gives nnna, nnnnb, nnnnnd and nnnnnne at 78, 68, 58 and 48, each level with its sentence. The
  // last letters tell the names apart; c is left out, for it is narrower.
  for (int i = 0; i < 4; ++i)
    text += "1 0 0 1 60 " + std::to_string(78 - 10 * i) + " Tm (Used for " + std::to_string(i) + ".) Tj " +
            name("nnn" + std::string(static_cast<std::size_t>(i), 'n') + "abde"[i], 78 - 10 * i);
  const EditedPage edited(PdfBuilder::Page(text + column(60, 38, 2, 4) + "ET", kFonts));
  const int own = heightOf(edited, u"for 1"), before = heightOf(edited, u"for 2");
  Typed(edited, u"nnnnb").Type(u" and more words than one line has");
  EXPECT_EQ(heightOf(edited, u"for 1"), own);
  EXPECT_LT(heightOf(edited, u"for 2"), before);
  EXPECT_EQ(heightOf(edited, u"nnnnnd"), heightOf(edited, u"for 2"));
  EXPECT_EQ(heightOf(edited, u"nnnnnne"), heightOf(edited, u"for 3"));
}

TEST(MarginFlow, NamesBesideSomeParagraphsMakeNoTableOfThem) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf " + column(60, 90, 0, 12) + name("nnno", 72) + name("nnnoo", 54) + name("nnnooo", 36) + "ET",
      kFonts));
  for (const VNKGalley& galley : vnkPageRead(edited.page())->galleys)
    EXPECT_TRUE(!galley.cell || galley.lines.size() == 1) << galley.lines.size();
}
