/*
 * Makes small PDFs whose ToUnicode maps say too little or something odd about ligatures, and
 * compares the text that the font tells for its codes. One test embeds an installed font and uses
 * its glyph numbers as codes, so that map, widths and program can be set against each other. The
 * other has glyph names and no program. Both read the font from the first object of an EditedPage.
 */
#include "dkd/font/dkligatures.h"

#include <gtest/gtest.h>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "global/icharencode.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

// The map calls "fi" and "fl" by their last letters, or not at all, and has "L" for an "l": that one is as wide as
// "fl", too. It has no nought, which is as wide as "ti"; the program of the font may know it.
static std::string readWithMap(bool hasLigatures, bool programKnows = true,
                               const std::string& file = "liberation/LiberationSerif-Regular.ttf") {
  std::string program = readWholeFile("/usr/share/fonts/truetype/" + file);
  const std::shared_ptr<DKFontFace> face = DKFontFace::FromMemory(program);
  if (!face) return "no font";
  // Seven of the eight characters have a letter told, two of them ligatures: the count must fit
  // the lines that the loop adds.
  std::string widths, map = hasLigatures ? "7 beginbfchar" : "5 beginbfchar";
  std::vector<unsigned> glyphs;
  const std::pair<char32_t, char> letters[] = {{'f', 'f'},    {'i', 'i'}, {'l', 'l'}, {0xFB01, 'i'},
                                               {0xFB02, 'l'}, {'L', 'l'}, {'t', 't'}, {'0', 0}};
  for (const auto& [character, told] : letters) {
    glyphs.push_back(face->GlyphByUnicode(character));
    char line[40];
    std::snprintf(line, sizeof line, " <%04X> <%04X>", glyphs.back(), static_cast<unsigned>(told));
    if (told && (hasLigatures || character < 0xFB00)) map += line;
    // Widths are thousandths of the font size after the glyph's number: an advance of 0.5 for
    // glyph 70 becomes 70[500].
    widths +=
        std::to_string(glyphs.back()) + "[" + std::to_string(std::lround(1000 * face->Advance(glyphs.back()))) + "]";
  }
  // The directory of tables comes first in a program, so the first match is the entry there. A new
  // name of equal length leaves the offsets as they were.
  for (const char* table : {"cmap", "post"})
    if (!programKnows) program.replace(program.find(table), 4, "none");
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 80 Td <0001> Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type0/BaseFont/Text/Encoding/Identity-H/DescendantFonts[6 0 R]/ToUnicode 8 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/CIDFontType2/BaseFont/Text/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
      "/Supplement 0>>/W[" +
      widths +
      "]/CIDToGIDMap/Identity/FontDescriptor<</Type/FontDescriptor/FontName/Text"
      "/Flags 4/FontFile2 7 0 R>>>>");
  pdf.AddStream("", program);
  pdf.AddStream("", map + " endbfchar");
  const EditedPage edited(pdf);
  const auto* text = static_cast<const DKText*>(edited.At(0));
  std::string read;
  // A code that nothing explains adds just the space, hence the two spaces at the end of some
  // expected lines.
  for (const unsigned glyph : glyphs) read += istrtoUTF8(text->font->Unicode(glyph, 2)) + " ";
  return read;
}

TEST(Ligatures, AreMoreThanTheLetterThatTheirMapTells) {
  EXPECT_EQ(readWithMap(true), "f i l fi fl l t 0 ");
  EXPECT_EQ(readWithMap(false), "f i l fi fl l t 0 ");
  EXPECT_EQ(readWithMap(false, false), "f i l fi fl l t  ");
  EXPECT_EQ(readWithMap(false, false, "crosextra/Carlito-BoldItalic.ttf"), "f i l fi fl l t  ") << "without a dot";
}

TEST(Ligatures, HaveTheirNamesWhereTheMapTellsAKey) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 80 Td (!a) Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type1/BaseFont/Text/FirstChar 33/LastChar 33/Widths[599]/ToUnicode 6 0 R"
      "/Encoding<</Type/Encoding/Differences[33/ff/fi]>>>>");
  // At code 33 the name ff wins over the arrow U+21B5; at code 34 the map's f wins over the name
  // fi.
  pdf.AddStream("", "2 beginbfchar <21> <21B5> <22> <0066> endbfchar");
  const EditedPage edited(pdf);
  const auto* text = static_cast<const DKText*>(edited.At(0));
  ASSERT_TRUE(text);
  EXPECT_EQ(text->font->Unicode('!', 1), u"ff");
  EXPECT_EQ(text->font->Unicode('"', 1), u"f") << "a letter may be meant";
}
