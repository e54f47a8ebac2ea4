// Forms whose boxes are lost when their text flows.
#include <algorithm>

#include "tests/corvan2/readcontents.h"
#include "tests/corvan2/tablepages.h"

TEST(FormBoxes, AreLostWhereNoTableShowsThem) {
  using tablepages::line, tablepages::text, tablepages::upright;
  // Behind the form there may be pages of instructions.
  const auto isDesigned = [](const std::string& lines, int fields, int others = 0) {
    // The fields are the first objects added and so begin at 5; the further pages follow them at 5
    // + fields.
    std::string annots;
    for (int i = 0; i < fields; ++i) annots += std::to_string(5 + i) + " 0 R ";
    PdfBuilder pdf = withAnnots(lines + text(12, 80, "Name") + text(12, 60, "Town") + text(62, 80, "Born"), annots);
    for (int i = 0; i < fields; ++i)
      pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/DA(/F 5 Tf)/Rect[112 " + std::to_string(10 + 15 * i) + " 148 " +
              std::to_string(20 + 15 * i) + "]>>");
    std::string kids = "3 0 R";
    for (int i = 0; i < others; ++i) {
      pdf.Add("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Resources<<" + kFonts + ">>>>");
      kids += " " + std::to_string(5 + fields + i) + " 0 R";
    }
    // The tree of pages is written anew, as both its list and its count must include the added
    // pages.
    pdf.Replace(2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(1 + others) + ">>");
    const VNKContent content = readFile(pdf, {.sides = true, .grounds = true}, static_cast<std::size_t>(1 + others));
    // Counts the pages marked as designed, so 2 means that the instructions are marked along with
    // the form.
    return std::ranges::count_if(content.pages, &VNKPageLook::designed);
  };
  const std::string sides = upright(10, 10, 90) + upright(60, 10, 90) + upright(110, 10, 90) + upright(150, 10, 90);
  std::string rows;
  for (const int y : {10, 30, 50, 70, 90}) rows += line(10, y, 150);
  EXPECT_EQ(isDesigned(sides, 5), 1);
  EXPECT_EQ(isDesigned(sides, 0), 0) << "nobody fills it in";
  // Two more uprights part the column from 48 to 60 into narrow boxes, which tell of a form even
  // without fields.
  EXPECT_EQ(isDesigned(sides + upright(48, 10, 90) + upright(54, 10, 90), 0), 1) << "it was, and is printed";
  EXPECT_EQ(isDesigned(sides + rows, 5), 0) << "a table keeps its lines";
  EXPECT_EQ(isDesigned(sides, 5, 1), 2) << "its instructions stay with it";
  // With two pages of instructions to one of form, only the form itself is still marked.
  EXPECT_EQ(isDesigned(sides, 5, 2), 1) << "but there is more to read than to fill in";
}
