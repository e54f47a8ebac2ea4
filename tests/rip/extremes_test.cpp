// Sizes and numbers beyond all measure neither crash nor use up the memory.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/drawnpage.h"

namespace {

// No double reaches this, as the type ends near 1.8e308. The tests write it into a page box as
// text.
const std::string kEndless(400, '9');
const std::string kLargest = "1" + std::string(308, '0');  // still a number, but no product of it is

// A page whose pixels at one to a point are more than one surface may hold.
PdfBuilder largePage() {
  // Red covers the lower half of what becomes a page of 20000 by 20000, so 10000 of its 20000 rows
  // are red.
  PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 20000 10000 re f");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 20000 20000]>>");
  return pdf;
}

}  // namespace

TEST(Extremes, LargePagesComeInBands) {
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(largePage().File()), {}, doc), 0);
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  std::unique_ptr<RipSurface> whole;
  // At one pixel to a point the page has 400 million pixels, and rendering it in one piece must
  // return the error instead of a surface.
  EXPECT_EQ(ripRender(params, whole), VNK_LIMIT);

  params.area = {100, 0, 110, 20000};  // few columns of it, so that the test is quick
  int rows = 0, red = 0;
  // Bands have to come from the top down without gap or overlap: each begins where the last one
  // ended, and that row is kept in `rows`. Returning 0 asks for the next band.
  EXPECT_EQ(ripRenderBands(params,
                           [&](RipSurface& band) {
                             EXPECT_EQ(band.box().top, rows);
                             // Rows and columns count from the page's corner, not the band's, and
                             // 100 is the first column of the area. Green is 255 on paper and 0 on
                             // red, so each red row adds one.
                             for (int y = band.box().top; y < band.box().bottom; ++y) red += band.at(100, y)[1] == 0;
                             rows = band.box().bottom;
                             return 0;
                           }),
            0);
  EXPECT_EQ(rows, 20000);
  EXPECT_EQ(red, 10000);
  // An error from the callback ends the work and comes back as the result.
  EXPECT_EQ(ripRenderBands(params, [](RipSurface&) { return VNK_WRITE_FAILED; }), VNK_WRITE_FAILED);
}

TEST(Extremes, PageBoxesWithoutSenseStillGiveAPage) {
  // In turn: a box without area, corners in reverse order, a number too few, a right edge beyond a
  // double, and both sides beyond it.
  for (const std::string& box : {std::string("0 0 0 0"), std::string("200 100 0 0"), std::string("0 0 10"),
                                 "0 0 " + kEndless + " 100", "-" + kEndless + " 0 " + kEndless + " 100"}) {
    SCOPED_TRACE(box.substr(0, 20));
    PdfBuilder pdf = PdfBuilder::Page("0 0 50 50 re f");
    pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[" + box + "]>>");
    EXPECT_TRUE(DrawnPage(pdf).ok());
  }
}

TEST(Extremes, ShadingsWithEnormousCoordinatesEnd) {
  // The last brackets close the shading's own dictionary, which is opened where the string is
  // inserted.
  const std::string function = "/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 0 1]/N 1>>/Extend[true true]>>";
  // The axis of the first runs to 1e308 both ways, so the square of its length overflows. The
  // second has two circles with that same radius.
  const std::string resources = "/Shading<</A<</ShadingType 2/ColorSpace/DeviceRGB/Coords[0 0 " + kLargest + " " +
                                kLargest + "]" + function + "/R<</ShadingType 3/ColorSpace/DeviceRGB/Coords[0 0 " +
                                kLargest + " 9 9 " + kLargest + "]" + function + ">>";
  EXPECT_TRUE(DrawnPage(PdfBuilder::Page("/A sh /R sh", resources)).ok());
}

TEST(Extremes, TallImagesWithWideMasksAreDrawn) {
  PdfBuilder pdf = PdfBuilder::Page("100 0 0 100 0 0 cm /I Do", "/XObject<</I 5 0 R>>");
  const std::string grey = "/Subtype/Image/BitsPerComponent 8/ColorSpace/DeviceGray";
  // Bringing image and mask to one common size would take 1000000 by 1000000 samples. The mask is
  // opaque throughout, so the black image must show in its square of 100 units.
  pdf.AddStream(grey + "/Width 1/Height 1000000/SMask 6 0 R", std::string(1000000, '\0'));
  pdf.AddStream(grey + "/Width 1000000/Height 1", std::string(1000000, '\xFF'));
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(50, 50), "000000");
  EXPECT_EQ(page.At(150, 50), "FFFFFF");
}

// A soft mask that was made for a small group serves an object elsewhere as well.
TEST(Extremes, SoftMasksHoldBeyondTheGroupThatNeededThemFirst) {
  PdfBuilder pdf = PdfBuilder::Page("/H gs /F Do /N gs /M gs 1 0 0 rg 0 0 200 100 re f",
                                    "/XObject<</F 5 0 R>>/ExtGState<</H<</ca 0.5>>/N<</ca 1>>/M 7 0 R>>");
  // The form is 20 units high and uses the mask first. A mask kept only for that strip would be
  // missing at height 50, where the page's own rectangle needs it.
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 200 20]/Group<</S/Transparency>>/Resources<</ExtGState<</M 7 0 R>>>>",
      "/M gs 0 0 200 20 re f");
  // The box cuts the white at 150. Beyond it the group's luminosity is that of black, so the mask
  // hides the red at 180.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 150 100]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 0 200 100 re f");
  pdf.Add("<</SMask<</S/Luminosity/G 6 0 R>>>>");
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(100, 50), "FF0000");
  EXPECT_EQ(page.At(180, 50), "FFFFFF");
}
