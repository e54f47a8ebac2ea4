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

// Old papers have their letters as dots, in fonts without a name: what looks bold or italic is it.
TEST(DocFonts, LettersOfDotsTellTheirLook) {
  // An "l" with feet, 100 dots high; each row moves it `lean` dots to the right of the one below.
  const auto styleOf = [](int thick, double lean, const std::string& said = {}) {
    std::string dots;
    for (int y = 0; y < 100; ++y) {
      std::string row(16, '\0');
      const int first = 20 + static_cast<int>(lean * (100 - y));
      for (int x = first; x < first + thick; ++x)
        row[static_cast<std::size_t>(x) / 8] |= static_cast<char>(128 >> x % 8);
      dots += row;
    }
    PdfBuilder pdf = PdfBuilder::Page(
        "BT /F 10 Tf 10 80 Td (l) Tj ET",
        "/Font<</F<</Type/Font/Subtype/Type3/FontBBox[0 0 128 100]/FontMatrix[.01 0 0 .01 0 0]/FirstChar 108/LastChar "
        "108/Widths[50]/Encoding<</Differences[108/l]>>/CharProcs<</l 5 0 R>>" +
            said + ">>>>");
    pdf.AddStream(
        "", "50 0 0 0 128 100 d1\nq\n128 0 0 100 0 0 cm\nBI\n/W 128\n/H 100\n/IM true\n/BPC 1\n/D [1 0]\nID " + dots +
                "\nEI\nQ");
    return readFile(pdf, {}).styles.at(0);
  };
  EXPECT_FALSE(styleOf(7, 0).bold);
  EXPECT_TRUE(styleOf(12, 0).bold);
  EXPECT_FALSE(styleOf(7, 0).italic);
  EXPECT_TRUE(styleOf(7, .25).italic);
  EXPECT_FALSE(styleOf(7, 0, "/FontDescriptor<</Flags 96/ItalicAngle -12>>").italic) << "whatever the file says";
}

// Some programs map these to what has their codes in Latin.
TEST(DocFonts, GreekLettersOfFormulasAreReadByTheirNames) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (\x12 x) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding<</Differences[18/theta]>>/ToUnicode 5 0 R>>>>");
  pdf.AddStream(
      "",
      "begincmap 1 begincodespacerange <00><ff> endcodespacerange 2 beginbfchar <12><00b9> <78><0078> endbfchar "
      "endcmap");
  EXPECT_EQ(istrtoUTF8(textOf(readFile(pdf).items.at(0))), "θ x");
}
