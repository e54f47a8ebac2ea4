/*
 * Checks whether a font's codes draw the letters that the font claims for them. Each test builds a
 * one-page document in memory around a font, opens it, fetches the font by its object number and
 * puts the question to dkFontDrawsWhatItSays. The claim is bent through the ToUnicode map in the
 * first two tests, and the drawing is changed in the last one. The first and last tests take their
 * shapes from installed fonts and fail, rather than skip, where none is found.
 */
#include "dkd/font/dkletterforms.h"

#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkcff.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/object/dknames.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"

// The font says of some of its codes that they stand for another letter than the one that it draws.
TEST(LetterForms, ALetterThatLooksLikeAnotherOneIsKnown) {
  for (const char* name : {"Helvetica", "Times-Roman", "Courier"}) {
    const std::shared_ptr<DKFontFace> installed = dkFontFindInstalled({name, false, false, false, false, {}});
    ASSERT_TRUE(installed) << name;
    PdfBuilder pdf = PdfBuilder::Page("");
    const int program =
        pdf.AddStream("/Length1 " + std::to_string(installed->program().size()), std::string(installed->program()));
    // The code of "2" claims to be a 9 and the code of "n" a t; the map says nothing of the other
    // codes.
    const int map = pdf.AddStream("",
                                  "1 begincodespacerange<00><FF>endcodespacerange 2 beginbfchar"
                                  "<32><0039><6E><0074>endbfchar");
    // LastChar lies below FirstChar, so the empty list of widths covers no code at all.
    const int font = pdf.Add(
        "<</Type/Font/Subtype/TrueType/BaseFont/Own/Encoding/WinAnsiEncoding/FirstChar 32/LastChar 31/Widths[]"
        "/ToUnicode " +
        std::to_string(map) +
        " 0 R/FontDescriptor<</Type/FontDescriptor/FontName/Own/Flags 32"
        "/FontFile" +
        (installed->isTrueType() ? "2 " : "3 ") + std::to_string(program) + " 0 R>>>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKFont* own = dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(static_cast<std::uint32_t>(font), 0)));
    ASSERT_TRUE(own && own->embedded()) << name;
    // The answer must be no for exactly the two codes with a false claim.
    for (const char letter : std::string("0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"))
      EXPECT_EQ(dkFontDrawsWhatItSays(*own, static_cast<unsigned char>(letter), 1),
                std::string_view("2n").find(letter) == std::string_view::npos)
          << name << ' ' << letter;
  }
}

// The drawn figure stays a 9 while the claimed text changes. A full-width nine (ff19) counts as
// the same figure; a two in either width, the two characters "20" and the Arabic-Indic three
// (0663) don't.
TEST(LetterForms, NothingElseLooksLikeAFigure) {
  const struct {
    const char* said;  // of a nine
    bool sure;
  } cases[] = {{"0039", true}, {"0032", false}, {"ff19", true}, {"ff12", false}, {"00320030", false}, {"0663", false}};
  for (const auto& each : cases) {
    PdfBuilder pdf = PdfBuilder::Page("");
    const int map = pdf.AddStream("", "1 begincodespacerange<00><FF>endcodespacerange 1 beginbfchar<39><" +
                                          std::string(each.said) + ">endbfchar");
    const int font = pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding/ToUnicode " +
                             std::to_string(map) + " 0 R>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKFont* own = dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(static_cast<std::uint32_t>(font), 0)));
    EXPECT_EQ(dkFontDrawsWhatItSays(*own, '9', 1, true), each.sure) << each.said;
  }
}

TEST(LetterForms, ATurnedFigureIsKnown) {
  const std::shared_ptr<DKFontFace> face = dkFontFindInstalled({"Helvetica", false, false, false, false, {}});
  ASSERT_TRUE(face);
  for (const char drawn : {'2', '7', '5'}) {
    DKGlyphOutline outline = face->Outline(face->GlyphByUnicode(static_cast<unsigned char>(drawn)));
    // Turns the outline clockwise by about 20 degrees: (0, 1) goes to (0.34, 0.94). The size stays
    // nearly the same, as 0.94² + 0.34² is 0.9992. Both sums are made before the point is
    // overwritten, so the second still uses the old x.
    for (Point& each : outline.points) each = {0.94 * each.x + 0.34 * each.y, 0.94 * each.y - 0.34 * each.x};
    DKCompactFont program;
    // The glyph is called "two" whichever figure it draws, so the encoding leads the code of "2"
    // to a turned 2, 7 or 5.
    program.Create("Own", {{"two", 0, &outline, 1, 0.6}});
    PdfBuilder pdf = PdfBuilder::Page("");
    const int file = pdf.AddStream("/Subtype/Type1C", program.Write());
    const int font = pdf.Add(
        "<</Type/Font/Subtype/Type1/BaseFont/Own/Encoding/WinAnsiEncoding/FontDescriptor<</Type/FontDescriptor"
        "/FontName/Own/Flags 32/FontFile3 " +
        std::to_string(file) + " 0 R>>>>");
    std::unique_ptr<DKDoc> doc;
    ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    DKFont* own = dkDocGetFont(doc.get(), DKObj::Ref(dkRefMake(static_cast<std::uint32_t>(font), 0)));
    ASSERT_TRUE(own && own->embedded());
    // Without a ToUnicode map the claim follows from the encoding, and only the turned 2 bears it
    // out.
    EXPECT_EQ(dkFontDrawsWhatItSays(*own, '2', 1, true), drawn == '2') << drawn;
  }
}
