// By which names other programs are told of a document's fonts.
#include "corvan2/doc/items/docfonts.h"

#include "tests/corvan2/readcontents.h"

// Office programs print one weight of a font that has all of them in one file: headings would lose theirs.
TEST(DocFonts, WeightsOfAVariableFontAreThoseOfAnother) {
  const auto familyOf = [](const char* font, bool variable) {
    const VNKContent content =
        readFile(PdfBuilder::Page("BT /F 10 Tf 10 80 Td (Bold words) Tj ET",
                                  std::string("/Font<</F<</Type/Font/Subtype/TrueType/BaseFont/") + font + ">>>>"),
                 {.variableFonts = variable});
    return content.styles.at(0).bold ? content.styles[0].family : "not bold";
  };
  EXPECT_EQ(familyOf("Inter-Bold", true), "Inter");
  EXPECT_EQ(familyOf("Inter-Bold", false), "Arial");
  EXPECT_EQ(familyOf("DejaVuSans-Bold", false), "DejaVu Sans");
}
