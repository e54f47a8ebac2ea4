// Signs whose font says nothing of them, as printer drivers write it.
#include <hb-subset.h>

#include "corvan2/page/basics/straysigns.h"
#include "tests/corvan2/readcontents.h"
#include "tests/support/tempfolder.h"

namespace {

// An installed font with these characters only, whose glyphs count from 1 and have neither names nor characters.
std::string programOf(const char* path, std::u16string_view characters) {
  hb_blob_t* file = hb_blob_create_from_file(path);
  hb_face_t* face = hb_face_create(file, 0);
  hb_subset_input_t* input = hb_subset_input_create_or_fail();
  for (const char16_t character : characters) hb_set_add(hb_subset_input_unicode_set(input), character);
  for (const char* table : {"cmap", "post"})
    hb_set_add(hb_subset_input_set(input, HB_SUBSET_SETS_DROP_TABLE_TAG), hb_tag_from_string(table, -1));
  hb_face_t* few = hb_subset_or_fail(face, input);
  hb_blob_t* program = hb_face_reference_blob(few);
  unsigned length = 0;
  const char* bytes = hb_blob_get_data(program, &length);
  std::string result(bytes, length);
  hb_blob_destroy(program);
  hb_face_destroy(few);
  hb_subset_input_destroy(input);
  hb_face_destroy(face);
  hb_blob_destroy(file);
  return result;
}

// `key`: the letter that the first sign is called by, in hexadecimal digits.
istr readWith(std::u16string_view characters, const std::string& content, const std::string& name = "MSTT31",
              const std::string& key = "") {
  PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/G 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type0/BaseFont/" + name + "/Encoding/Identity-H/DescendantFonts[6 0 R]" +
          (key.empty() ? "" : "/ToUnicode 8 0 R") + ">>");
  pdf.Add(
      "<</Type/Font/Subtype/CIDFontType2/BaseFont/MSTT31/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)"
      "/Supplement 0>>/DW 600/CIDToGIDMap/Identity/FontDescriptor<</Type/FontDescriptor/FontName/MSTT31/Flags 4"
      "/FontFile2 7 0 R>>>>");
  pdf.AddStream("", programOf("/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf", characters));
  pdf.AddStream("",
                "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 beginbfchar <0001> <" + key + "> endbfchar");
  const VNKContent read = readFile(pdf);
  return read.items.empty() ? istr() : textOf(read.items[0]);
}

}  // namespace

TEST(StraySigns, AreReadByTheirLooks) {
  const std::string text = "BT /F 10 Tf 10 80 Td (10 ) Tj /G 10 Tf <0001> Tj /F 10 Tf (g/kg) Tj ET";
  for (const char16_t sign : std::u16string(u"µ±•Ω≤")) {
    const istr found = readWith(std::u16string(1, sign), text);
    EXPECT_EQ(found, u"10 " + istr(1, sign) + u"g/kg") << static_cast<int>(sign);
  }
}

// Printer drivers draw what a font of their own lacks, and give it the numbers from 0 on.
TEST(StraySigns, AreReadWhereTheFileDrawsThem) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /D 10 Tf 10 80 Td <01> Tj /F 10 Tf ( Terms of l) Tj /D 10 Tf <00> Tj /F 10 Tf (arte) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/D<</Type/Font/Subtype/Type3/FontBBox[0 0 700 750]"
      "/FontMatrix[.001 0 0 .001 0 0]/FirstChar 0/LastChar 1/Widths[250 586]/Encoding<</Differences[0/0/1]>>"
      "/CharProcs<</0 5 0 R/1 6 0 R>>>>>>");
  pdf.AddStream("", "250 0 75 451 175 667 d1 175 667 m 175 567 l 109 451 l 75 451 l 124 567 l 75 567 l 75 667 l h f");
  pdf.AddStream("", "586 0 99 220 488 280 d1 488 280 m 488 220 l 99 220 l 99 280 l h f");
  const VNKContent read = readFile(pdf);
  EXPECT_EQ(textOf(read.items.at(0)), u"– Terms of l’arte");
}

TEST(StraySigns, AreWhatTheFileSays) {
  EXPECT_EQ(readWith(u"□", "BT /F 10 Tf 10 80 Td (low) Tj /Span<</ActualText<FEFF0029>>>BDC /G 10 Tf <0001> Tj EMC ET"),
            u"low)");
  EXPECT_EQ(readWith(u"□", "BT 10 80 Td /Span<</ActualText(25)>>BDC /G 10 Tf <00010001> Tj EMC ET"), u"25")
      << "and no picture, though the font tells nothing";
}

// Word processors say so of the high ones in formulas.
TEST(StraySigns, BracketsAreNoBlanks) {
  const std::string text = "BT /F 10 Tf 10 80 Td (f) Tj /G 10 Tf <0001> Tj /F 10 Tf (x) Tj ET";
  EXPECT_EQ(readWith(u"(", text, "MSTT31", "0020"), u"f(x");
  EXPECT_EQ(readWith(u")", text, "MSTT31", "0020"), u"f)x");
  EXPECT_EQ(readWith(u"[", text, "MSTT31", "0020"), u"f x");
}

// Such fonts call an arrow "G", for it is on that key.
TEST(StraySigns, OfFontsOfSignsAreNoLetters) {
  const std::string text = "BT /F 10 Tf 10 80 Td (Number ) Tj /G 10 Tf <0001> Tj ET";
  EXPECT_EQ(readWith(u"►", text, "AKCADJ+QuickPi", "0047"), u"Number ►");
  EXPECT_EQ(readWith(u"●", text, "AKCADJ+Super-Symbols", "0063"), u"Number ●");
  EXPECT_EQ(readWith(u"G", text, "AKCADJ+QuickPi", "0047"), u"Number G");
  EXPECT_EQ(readWith(u"►", text, "AKCADJ+Quick", "0047"), u"Number G") << "a font of letters";
}

// A whole text of such letters would have wrong ones among them.
TEST(StraySigns, AreFew) {
  EXPECT_EQ(
      readWith(u"abcdefghijklmnopqrstuvwxyzµ", "BT /F 10 Tf 10 80 Td (10 ) Tj /G 10 Tf <0001> Tj /F 10 Tf (g) Tj ET"),
      u"10 g");
}
