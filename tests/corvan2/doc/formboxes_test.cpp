// Forms whose boxes are lost when their text flows.
#include "tests/corvan2/readcontents.h"
#include "tests/corvan2/tablepages.h"

TEST(FormBoxes, AreLostWhereNoTableShowsThem) {
  using tablepages::line, tablepages::text, tablepages::upright;
  const auto isDesigned = [](const std::string& lines, int fields) {
    std::string annots;
    for (int i = 0; i < fields; ++i) annots += std::to_string(5 + i) + " 0 R ";
    PdfBuilder pdf = withAnnots(lines + text(12, 80, "Name") + text(12, 60, "Town") + text(62, 80, "Born"), annots);
    for (int i = 0; i < fields; ++i)
      pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/DA(/F 5 Tf)/Rect[112 " + std::to_string(10 + 15 * i) + " 148 " +
              std::to_string(20 + 15 * i) + "]>>");
    return readFile(pdf, {.sides = true, .grounds = true}).pages.at(0).designed;
  };
  const std::string sides = upright(10, 10, 90) + upright(60, 10, 90) + upright(110, 10, 90) + upright(150, 10, 90);
  std::string rows;
  for (const int y : {10, 30, 50, 70, 90}) rows += line(10, y, 150);
  EXPECT_TRUE(isDesigned(sides, 5));
  EXPECT_FALSE(isDesigned(sides, 0)) << "nobody fills it in";
  EXPECT_FALSE(isDesigned(sides + rows, 5)) << "a table keeps its lines";
}
