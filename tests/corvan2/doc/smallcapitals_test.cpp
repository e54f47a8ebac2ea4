/*
 * Embeds one font twice, the second time with capitals drawn for the codes of small letters, and
 * checks that the reader keeps the small letters and marks them as small capitals.
 */
#include "corvan2/doc/items/smallcapitals.h"

#include "tests/corvan2/readcontents.h"
#include "tests/support/tempfolder.h"

// The letters of the second font are drawn as capitals; "as" alone doesn't tell.
TEST(SmallCapitals, AreToldByTheirShapes) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 80 Td (The dog has a bed ) Tj /C 8 Tf (as the chief) Tj ET",
                                    "/Font<</F 5 0 R/C 6 0 R>>");
  std::string widths, capitals;
  // FirstChar 32 and LastChar 122 ask for 91 widths, one for each code from the blank to "z".
  for (char c = ' '; c <= 'z'; ++c) widths += " 600";
  // Differences count on from 97, so the code of "a" draws the glyph A, and so on to 122 for Z.
  for (char c = 'A'; c <= 'Z'; ++c) capitals += std::string("/") + c;
  const std::string font = "<</Type/Font/Subtype/TrueType/BaseFont/Sans/FirstChar 32/LastChar 122/Widths[" + widths +
                           "]/FontDescriptor<</Type/FontDescriptor/FontName/Sans/Flags 32/FontFile2 7 0 R>>";
  pdf.Add(font + "/Encoding/WinAnsiEncoding>>");
  pdf.Add(font + "/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[97" + capitals + "]>>/ToUnicode 8 0 R>>");
  pdf.AddStream("", readWholeFile("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"));
  // By this map 61 is still "a", so neither code nor character shows that a capital is drawn.
  pdf.AddStream("", "2 beginbfrange <20> <20> <0020> <61> <7A> <0061> endbfrange");
  const VNKContent content = readFile(pdf);
  ASSERT_EQ(content.items.size(), 1U);
  istr found;
  for (const TextRun& run : std::get<ParaInfo>(content.items[0].what).runs)
    if (content.styles[static_cast<std::size_t>(run.style)].smallCapitals) found += run.text;
  EXPECT_EQ(found, u"as the chief");
}
