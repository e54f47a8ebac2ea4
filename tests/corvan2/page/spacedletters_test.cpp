// Titles that are set wide, and whose letters are drawn one by one, are words.
#include <gtest/gtest.h>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/visual/dkpagetext.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";
constexpr double kSize = 10;

// Advance widths of Helvetica in ems. They have to match the font, or the gaps that the tests ask
// for come out wrong.
double widthOf(char c) {
  constexpr std::pair<char, double> kWidths[] = {{' ', 0.278}, {'I', 0.278}, {'M', 0.833}, {'E', 0.667},
                                                 {'N', 0.722}, {'U', 0.722}, {'L', 0.556}, {'T', 0.611},
                                                 {'O', 0.778}, {'B', 0.667}, {'A', 0.667}, {'R', 0.722}};
  for (const auto& [letter, width] : kWidths)
    if (letter == c) return width;
  return 0.5;
}

// Each letter by itself; `white` ems stand behind it, or its middle is `pitch` ems from the next one.
std::string drawn(std::string_view text, double white, double pitch = 0) {
  std::string content = "BT /F 10 Tf 10 50 Td ";
  for (std::size_t i = 0; i < text.size(); ++i) {
    content += std::string("(") + text[i] + ") Tj ";
    if (i + 1 == text.size()) break;
    const double wide = widthOf(text[i]);
    const double step = pitch > 0 ? pitch + (wide - widthOf(text[i + 1])) / 2 : wide + white;
    content += std::to_string(step * kSize) + " 0 Td ";
  }
  return content + "ET";
}

std::string read(DKPage* page) {
  return istrtoUTF8(vnkPageGetText(page).text);
}

}  // namespace

TEST(SpacedLetters, AreWords) {
  // The widest gap, 0.5 ems, is wider than Helvetica's space of 0.278, so a fixed limit for gaps
  // would break the words up.
  for (const double white : {0.06, 0.2, 0.3, 0.5}) {
    EditedPage edited(PdfBuilder::Page(drawn("MENU LIMONE", white), kFonts));
    EXPECT_EQ(read(edited.page()), "MENU LIMONE") << white;
  }
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(drawn("BAR", 0.3), kFonts)).page()), "BAR");
}

TEST(SpacedLetters, InBoxesAreNoWords) {
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(drawn("LIMONE", 0, 1.2), kFonts)).page()), "L I M O N E");
  // Letters of one width have even gaps and even middles at once, here 0.667 + 0.4 = 1.067 ems
  // from E to E, and such a row counts as boxes.
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(drawn("LEEEEEEEE", 0.4), kFonts)).page()), "L E E E E E E E E");
}

TEST(SpacedLetters, StayApartWhenTheyAreChanged) {
  EditedPage edited(PdfBuilder::Page(drawn("MENU LIMONE", 0.3), kFonts));
  DKReplaceCount count;
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"LIMONE"}, u"MELONE AL BAR"}, count, 0), 0);
  EXPECT_EQ(count.replaced, 1);
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_EQ(istrtoUTF8(text.text), "MENU MELONE AL BAR");
  for (std::size_t i = 1; i < text.text.size(); ++i) {
    // Gaps beside a space are left out, and the others have to keep the 0.3 ems of the old title,
    // which is 3 points at size 10.
    if (text.text[i] == u' ' || text.text[i - 1] == u' ') continue;
    EXPECT_NEAR(text.boxes[i].left - text.boxes[i - 1].right, 3, 0.1) << i;
  }
}

// Rows begin with the same word, and browsers draw its letters a hair apart.
TEST(SpacedLetters, StandBelowTheirLikeWithinWords) {
  std::string content;
  for (int row = 0; row < 5; ++row) {
    std::string line = drawn("MUTUAL", 0.002);
    // Only the start of the line is changed, from y 50 to 20, 34, 48, 62 and 76. The steps are the
    // same in each row, so equal letters stand exactly above each other and form columns, which
    // must not split the words.
    content += line.replace(line.find(" 50 Td"), 6, " " + std::to_string(20 + 14 * row) + " Td") + " ";
  }
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(content, kFonts)).page()), "MUTUAL MUTUAL MUTUAL MUTUAL MUTUAL");
}
