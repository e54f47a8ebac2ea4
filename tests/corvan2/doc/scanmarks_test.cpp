/*
 * Draws a scanned letter as one grey picture with invisible words over it, has it read and checks
 * which dark marks come out as pictures of their own. Scan keeps dots and words side by side:
 * Write adds to both, Dot to the picture only, and Kinds builds a new PDF from the present state.
 * So a test calls Kinds before it draws its marks and compares what comes after them with that.
 */
#include "corvan2/doc/content/scanmarks.h"

#include "corvan2/doc/items/itemtexts.h"
#include "tests/corvan2/readcontents.h"

namespace {

// A letter of 300 by 200 points with a picture of itself, a dot a point. Its words lie invisibly over their print.
// `strokes` draws what nobody could read.
class Scan {
 public:
  Scan() : dots_(300 * 200, '\xFF') {
    Write(20, 170, "Dear Anna, this is what we have found");
    Write(20, 155, "in the house that you have seen.");
    Write(20, 130, "Yours sincerely,");
    Write(20, 60, "Paul Miller");
  }

  // Four dots a letter zigzag over seven rows, so there is ink under the words: "Dear" at x 20
  // blackens columns 20 to 35.
  void Write(int x, int y, const std::string& text) {
    words_ += "BT 3 Tr /F 10 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + text + ") Tj ET ";
    for (int i = 0; i < 4 * static_cast<int>(text.size()); ++i) Dot(x + i, y + i % 7);
  }
  // y counts from the lower edge, rows from the upper one: y 0 is row 199. x has to stay below 300
  // and y within 0 to 199, for nothing checks them.
  void Dot(int x, int y) { dots_[static_cast<std::size_t>((199 - y) * 300 + x)] = '\0'; }

  std::string Kinds() const {
    PdfBuilder pdf = pagesOf({"q 300 0 0 200 0 0 cm /I Do Q " + words_});
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<</XObject<</I 5 0 R>>/Font<</F<</Type/Font/Subtype"
                "/Type1/BaseFont/Helvetica>>>>>>/MediaBox[0 0 300 200]>>");
    pdf.AddStream("/Type/XObject/Subtype/Image/Width 300/Height 200/ColorSpace/DeviceGray/BitsPerComponent 8", dots_);
    std::string found;
    // A left edge is rounded to tens, so that a picture found at 38 or 43 is "picture at 40" in
    // both cases.
    for (const DItem& item : readFile(pdf).items) {
      if (std::holds_alternative<PictureInfo>(item.what))
        found += "picture at " + std::to_string(std::lround(item.box.left / 10) * 10) + "|";
      else
        found += istrtoUTF8(vnkItemGetText(item)).substr(0, 5) + "|";
    }
    return found;
  }

 private:
  std::string dots_, words_;
};

}  // namespace

TEST(ScanMarks, ASignatureStaysAboveTheName) {
  Scan scan;
  const std::string plain = scan.Kinds();
  EXPECT_EQ(plain.find("picture"), std::string::npos) << plain;
  // The zigzag covers x 40 to 99 and y 88 to 110, between the greeting at 130 and the name at 60.
  for (int i = 0; i < 60; ++i)
    for (int thick = 0; thick < 2; ++thick) scan.Dot(40 + i, 88 + thick + (i * 3) % 24);
  const std::string name = "Paul ";
  std::string wanted = plain;
  wanted.insert(wanted.find(name), "picture at 40|");
  EXPECT_EQ(scan.Kinds(), wanted);
  scan.Write(45, 92, "| ,");
  EXPECT_EQ(scan.Kinds(), wanted) << "a few strokes that were taken for signs";
}

TEST(ScanMarks, LinesAndBlackenedWordsAreNone) {
  Scan scan;
  const std::string plain = scan.Kinds();
  for (int x = 40; x < 140; ++x) {
    // A solid block of 100 by 15 dots is the blackened word; the rows at 85, 95, 105 and 115 are
    // lines from x 160 to 259.
    for (int y = 85; y < 100; ++y) scan.Dot(x, y);
    for (int row = 0; row < 4; ++row) scan.Dot(x + 120, 85 + 10 * row);
  }
  EXPECT_EQ(scan.Kinds(), plain);
}
