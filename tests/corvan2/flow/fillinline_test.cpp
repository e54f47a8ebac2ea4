// Labels with a line to fill in behind them.
#include "dkd/form/dkannotlist.h"
#include "tests/corvan2/flowingpages.h"

namespace {

constexpr char kCourier[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Five of them below each other, with letters of 3 points.
PdfBuilder form(const std::string& value = "") {
  std::string content = "0.5 w ", fields;
  for (const auto& [y, label] : {std::pair(75, "Name"), {60, "Town"}, {45, "Road"}, {30, "Date"}, {15, "Sign"}}) {
    const std::string base = std::to_string(y);
    content += "BT /F 5 Tf 10 " + base + " Td (" + label + ") Tj ET 26 " + base + " m 180 " + base + " l S ";
    fields += "<</Subtype/Widget/FT/Tx/T(" + std::string(label) + ")/V(" + value + ")/Rect[26 " + base + " 180 " +
              std::to_string(y + 9) + "]>>";
  }
  PdfBuilder pdf = PdfBuilder::Page(content, kCourier);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kCourier) + ">>/Annots[" +
                     fields + "]>>");
  return pdf;
}

// Where the second field and its line begin.
std::pair<long, long> beginOf(const EditedPage& page) {
  Rect field;
  EXPECT_TRUE(dkAnnotGetRect(dkPageGetAnnot(page.page(), 1), field));
  for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
    if (each->kind == DKVisualKind::Path && std::fabs(rectCentre(each->bbox).y - 60) < 1)
      return {std::lround(field.left), std::lround(static_cast<const DKPathObject*>(each)->path.points[0].x)};
  return {};
}

}  // namespace

TEST(FillInLine, BeginsBehindALongerLabel) {
  const EditedPage page(form());
  const std::string road = placeOf(page.page(), u"Road");
  Typed typed(page, u"Town");
  typed.Type(u" and country");
  EXPECT_EQ(beginOf(page), std::pair(60L, 60L));
  EXPECT_EQ(placeOf(page.page(), u"Road"), road);
  typed.Delete(12);
  EXPECT_EQ(beginOf(page), std::pair(26L, 26L));
}

TEST(FillInLine, KeepsHalfOfItsWidthAndWhatIsWrittenThere) {
  const EditedPage page(form()), filled(form("Bristol"));
  Typed(page, u"Town").Type(u" or city, with its code, where you live now");
  EXPECT_EQ(beginOf(page), std::pair(26L, 26L));
  Typed(filled, u"Town").Type(u" and country");
  EXPECT_EQ(beginOf(filled), std::pair(26L, 26L));
}
