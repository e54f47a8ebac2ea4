// Fonts of hostile files end quickly, whatever their dictionaries say.
#include <gtest/gtest.h>

#include <chrono>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"

namespace {

// The page's font F, from object 5 on; 5 is the font.
std::unique_ptr<DKDoc> open(const std::vector<std::string>& objects) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 10 10 Td (A\\001\\002B) Tj ET", "/Font<</F 5 0 R>>");
  // Objects are numbered in the order they are added, so the strings of a case become 5, 6 and 7,
  // which its references count on.
  for (const std::string& object : objects) pdf.Add(object);
  std::unique_ptr<DKDoc> doc;
  // EXPECT rather than ASSERT, since ASSERT returns without a value and can't stand in a function
  // that returns one.
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  return doc;
}

DKFont* fontOf(DKDoc* doc) {
  return dkDocGetFont(doc, dkDictGet(dkDictGetDict(dkDocGetPage(doc, 0)->resources, DKN.Font), dkNameCreate("F")));
}

std::string stream(const std::string& content) {
  return "<</Length " + std::to_string(content.size()) + ">>\nstream\n" + content + "\nendstream";
}

}  // namespace

TEST(HostileFont, AnswersForEveryCode) {
  // Both beginnings are left open. A case adds the encoding and the closing brackets to this one,
  // and to the descendant the rest of the Ordering string, then the ends of CIDSystemInfo and of
  // the font.
  const std::string composite = "<</Type/Font/Subtype/Type0/BaseFont/X/DescendantFonts[6 0 R]/Encoding";
  const std::string descendant =
      "<</Type/Font/Subtype/CIDFontType2/BaseFont/X/CIDSystemInfo<</Registry(Adobe)/Ordering(";
  // Among these are names with slashes written as #2F, codes at the limits of 64 bits, widths and
  // arrays that contain themselves, a font that is its own descendant, and maps with huge ranges.
  const std::vector<std::vector<std::string>> files = {
      {"<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/..#2F..#2Fetc#2Fpasswd>>"},
      {composite + "/..#2F..#2F..#2F..#2Fetc#2Fpasswd>>", descendant + "../../../../etc/passwd)>>>>"},
      {"<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar -9223372036854775808/LastChar "
       "9223372036854775807/Widths[1]>>"},
      {"<</Type/Font/Subtype/TrueType/BaseFont/A/FirstChar 9223372036854775807/Widths[1 2 3]>>"},
      {"<</Type/Font/Subtype/Type3/FirstChar -9223372036854775808/Widths[1 2]/FontMatrix[0 0 0 0 0 0]/CharProcs 5 0 "
       "R>>"},
      {"<</Type/Font/Subtype/Type1/Encoding<</Differences[65/" + std::string(200000, '_') + "]>>>>"},
      {"<</Type/Font/Subtype/Type1/Encoding<</Differences[-5/a 9223372036854775807/b/c 255/d/e/f]>>>>"},
      {composite + "/Identity-H>>",
       descendant + "I)>>/W[0 [1 2] -9 99999999999 3 7 [8] 4 6 0 R 65535 [1 2 3]]/DW -1e300>>"},
      {composite + "/Identity-V>>", descendant + "I)>>/W 7 0 R/W2 7 0 R/DW2[1e99]>>", "[0 7 0 R 7 0 R 1 [7 0 R] 1]"},
      {"<</Type/Font/Subtype/Type0/DescendantFonts[5 0 R]/Encoding 5 0 R/ToUnicode 5 0 R/FontDescriptor 5 0 R>>"},
      {composite + " 7 0 R>>", descendant + "I)>>>>",
       stream("/X usecmap begincmap /X usecmap <00> <FFFFFFFFFF> endcidrange")},
      {"<</Type/Font/Subtype/Type1/BaseFont/A/ToUnicode 6 0 R>>",
       stream("<00> <FFFFFFFF> [<> 1 /a] endbfrange <00> 5 endbfchar")},
      {"<</Type/Font/Subtype/Type1/BaseFont 6 0 R/FontDescriptor<</FontFile3 7 0 R/Ascent 1e300>>>>", "6 0 R",
       stream("\x01\x00\x04\x01\xFF\xFF\xFF\xFF")},
  };
  for (std::size_t i = 0; i < files.size(); ++i) {
    SCOPED_TRACE(i);
    // Started before the document is opened, so that parsing counts towards the limit too.
    const auto start = std::chrono::steady_clock::now();
    const auto doc = open(files[i]);
    DKFont* font = fontOf(doc.get());
    ASSERT_TRUE(font);
    for (std::uint32_t code = 0; code < 65536; ++code) {
      const int length = font->kind() == DKFont::Kind::Composite ? 2 : 1;
      if (length == 1 && code > 255) break;
      // The high byte comes first, and a simple font gets just the last one: 0x41 is passed as 41,
      // while a composite font gets 00 41. Next must take exactly that many bytes, even where the
      // encoding is broken.
      const char bytes[2] = {static_cast<char>(code >> 8), static_cast<char>(code)};
      std::size_t at = 0;
      EXPECT_EQ(font->Next(std::string_view(bytes + 2 - length, static_cast<std::size_t>(length)), at).length, length);
      font->Unicode(code, length);
      // Glyphs are asked for at one code in 97, which makes 676 of the 65536 codes of a composite
      // font.
      if (code % 97 == 0) font->Glyph(code, length);
    }
    dkFontGetMappableChars(font);
    // The results are ignored, as these calls need only come back. The last character is the
    // highest in Unicode and takes two units in UTF-16.
    dkFontAddCharacters(font, u"A\u00E4\u0416\u4E00\U0010FFFF");
    dkFontTextToString(font, u"A\u00E4\u0416\u4E00\U0010FFFF");
    for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) dkFontListGetTypeText(entry);
    EXPECT_LT(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), 10);
  }
}

TEST(HostileFont, GlyphThatShowsItselfIsDrawnOnce) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 50 Tf 10 10 Td (AA) Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontBBox[0 0 1 1]/FontMatrix[1 0 0 1 0 0]/FirstChar 65/LastChar 65/Widths[1]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 6 0 R>>/Resources<</Font<</F 5 0 R>>>>>>");
  // The glyph paints a square half a unit wide, then shows its own letter eight times. Without a
  // stop at the inner text, drawing would call itself forever.
  pdf.AddStream("", "1 0 d0 0 0 .5 .5 re f BT /F 1 Tf (AAAAAAAA) Tj ET");
  const DrawnPage page(pdf);
  ASSERT_TRUE(page.ok());
  // At size 50 the square covers 10 to 35 both ways, and the second letter's, one width of 50
  // further, 60 to 85 across. The point at height 50 lies above both.
  EXPECT_EQ(page.At(20, 20), "000000");
  EXPECT_EQ(page.At(70, 20), "000000");
  EXPECT_EQ(page.At(20, 50), "FFFFFF");
}

// Programs as a careless or hostile file has them: cut off, or with bytes that say something else.
TEST(HostileFont, DamagedProgramsEndQuickly) {
  const std::pair<const char*, const char*> programs[] = {
      {"/usr/share/fonts/type1/urw-base35/NimbusRoman-Regular.t1", "FontFile"},
      {"/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf", "FontFile2"},
      {"/usr/share/fonts/opentype/urw-base35/NimbusRoman-Regular.otf", "FontFile3"}};
  // A fixed start gives the same damage in each run, so a failing round can be repeated. An added
  // or removed call of next changes the damage that follows.
  std::uint32_t random = 1;
  const auto next = [&](std::size_t limit) {
    random = random * 1664525 + 1013904223;
    // The low bits of such a generator repeat after few steps, so they are shifted out. The limit
    // must not be 0.
    return (random >> 8) % limit;
  };
  for (const auto& [path, key] : programs) {
    std::string sound;
    if (vnkReadFile(path, sound) != 0) continue;  // not installed
    for (int round = 0; round < 20; ++round) {
      SCOPED_TRACE(std::string(path) + " " + std::to_string(round));
      std::string program = sound;
      // Rounds 4, 9, 14 and 19 cut the program at a random length, which may be 0.
      if (round % 5 == 4) program.resize(next(program.size()));
      // Tables and their lengths come first, and have their own rounds.
      const std::size_t reach = round % 2 ? std::min<std::size_t>(program.size(), 2000) : program.size();
      // The bound is drawn again before each pass, so between 1 and 40 bytes are overwritten. An
      // empty program has a reach of 0, which ends the loop before next could divide by it.
      for (std::size_t i = 0; i < 1 + next(40) && reach; ++i) program[next(reach)] = static_cast<char>(next(256));
      PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 10 10 Td (Aa\\344) Tj ET", "/Font<</F 5 0 R>>");
      pdf.Add("<</Type/Font/Subtype/" + std::string(key == std::string("FontFile2") ? "TrueType" : "Type1") +
              "/BaseFont/X/FontDescriptor<</Flags 32/" + key + " 6 0 R>>>>");
      pdf.AddStream(key == std::string("FontFile3") ? "/Subtype/OpenType" : "", program);
      const auto start = std::chrono::steady_clock::now();
      std::unique_ptr<DKDoc> doc;
      // The PDF around the program is sound, so opening it must succeed whatever the damage.
      ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
      DKFont* font = fontOf(doc.get());
      dkFontGetMappableChars(font);
      DKFontFace* face = font->face();
      // There may be no face for a damaged program, so it is tested before its count is read. The
      // cap of 500 holds even if the program claims far more glyphs.
      for (unsigned glyph = 0; face && glyph < std::min(face->glyphCount(), 500u); ++glyph) {
        face->Outline(glyph);
        face->GlyphName(glyph);
      }
      dkFontAddCharacters(font, u"AŽЖ");
      // Drawn after characters were added, so the page meets the font as that call left it. What
      // it looks like doesn't matter here.
      EXPECT_TRUE(DrawnPage(doc.get(), 1).ok());
      EXPECT_LT(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), 10);
    }
  }
}

TEST(HostileFont, GlyphsThatShowEverMoreOthersEnd) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 50 Tf 10 10 Td (A) Tj ET", "/Font<</F 5 0 R>>");
  std::string names, procs;
  for (int i = 0; i < 12; ++i) {
    names += "/g" + std::to_string(i);
    // The font is object 5, so the procedure of g0 is object 6 and that of g11 is 17. The streams
    // must be added right after the font, in this order.
    procs += "/g" + std::to_string(i) + " " + std::to_string(i + 6) + " 0 R";
  }
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontMatrix[1 0 0 1 0 0]/FirstChar 65/LastChar "
      "65/Widths[0]/Encoding<</Differences[65" +
      names + "]>>/CharProcs<<" + procs + ">>/Resources<</Font<</F 5 0 R>>>>>>");
  // Each glyph shows the next one 30 times: A shows B, B shows C, down to L, whose M has no glyph.
  // Followed to the end, the last would be drawn 30 to the power of 11 times.
  for (int i = 0; i < 12; ++i)
    pdf.AddStream("", "0 0 d0 0 0 .5 .5 re f BT /F 1 Tf (" + std::string(30, static_cast<char>('B' + i)) + ") Tj ET");
  const auto start = std::chrono::steady_clock::now();
  const DrawnPage page(pdf);
  ASSERT_TRUE(page.ok());
  // The outermost glyph must still paint its own square, from 10 to 35, however early the nesting
  // is stopped.
  EXPECT_EQ(page.At(20, 20), "000000");
  EXPECT_LT(std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), 10);
}

// A band or a tile of the page may hold nothing but the part of a glyph that lies outside its cell.
TEST(Type3Font, GlyphsPaintBeyondTheirCells) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 1 Tf 10 10 Td (A) Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add(
      "<</Type/Font/Subtype/Type3/FontBBox[0 0 0 0]/FontMatrix[1 0 0 1 0 0]/FirstChar 65/LastChar 65/Widths[0]"
      "/Encoding<</Differences[65/a]>>/CharProcs<</a 6 0 R>>>>");
  // From the origin at 10, 10 the rectangle reaches from 110 to 160 across and from 30 to 80
  // upwards, far from a cell that has no width and an empty box.
  pdf.AddStream("", "0 0 d0 100 20 50 50 re f");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  // The area starts at 100, to the right of the glyph's origin, so a renderer that judged by
  // origin or width would leave the glyph out.
  params.area = {100, 0, 200, 100};
  std::unique_ptr<RipSurface> surface;
  ASSERT_EQ(ripRender(params, surface), 0);
  EXPECT_EQ(surface->at(130, 50)[0], 0);
  // Still left of the rectangle, which begins at 110, so the paper stays white.
  EXPECT_EQ(surface->at(105, 50)[0], 255);
}
