// Headings that a line goes on behind, from the middle of their letters: many CVs have them.
#include "tests/corvan2/readpages.h"

TEST(Sections, BeginWithAHeadingThatALineGoesOnBehind) {
  const std::string text =
      "BT /F 7 Tf 10 80 Td (Education) Tj /F 5 Tf 0 -10 Td (2012 to 2015) Tj 40 0 Td (Business management) Tj 0 -7 Td "
      "(University of York) Tj -40 -16 Td /F 7 Tf (Skills) Tj /F 5 Tf 0 -10 Td (Bookkeeping and more) Tj ET ";
  const std::string lines = "48 82 140 .5 re f 32 49 156 .5 re f ";
  EXPECT_EQ(read(EditedPage(PdfBuilder::Page(text + lines, kFonts)).page()),
            "Education#2012 to 2015#Business management University of York#Skills|Bookkeeping and more#");
}
