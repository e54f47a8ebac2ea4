// Content comes out as the pixels that its operators ask for.
#include <gtest/gtest.h>

#include "dkd/document/dkdoc.h"
#include "dkd/font/dkcff.h"
#include "dkd/font/dkfontface.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisflags.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/drawnpage.h"

namespace {

// The place is in page units from the lower left corner, the colour six hex digits as `At` gives
// them.
struct Spot {
  double x, y;
  const char* colour;
};
// `resources` is what goes into the page's resource dictionary, and may be empty.
struct Case {
  const char* name;
  const char* content;
  const char* resources;
  std::vector<Spot> spots;
};

// Each entry is a page of its own. Some colours can be reckoned: black at 0.4 over yellow leaves
// 255 * 0.6 = 153, hence 999900. Yellow multiplied by cyan is green. A stencil paints where its
// bit is 0, so 40, with the bits 01 in front, colours the left half. Half of the light in
// calibrated colours is BC on the screen, not 80, as the screen's values are not linear.
const Case kCases[] = {
    {"filling rules",
     "0 0 60 60 re 20 20 20 20 re f 100 0 60 60 re 120 20 20 20 re f*",
     "",
     {{30, 30, "000000"}, {130, 30, "FFFFFF"}}},
    {"clips last until Q",
     "q 0 0 50 100 re W n 1 0 0 rg 0 0 200 100 re f Q 0 0 1 rg 100 0 50 50 re f",
     "",
     {{25, 50, "FF0000"}, {75, 50, "FFFFFF"}, {125, 25, "0000FF"}}},
    {"lines along the edge of their clip stay whole",
     "20.4 20.4 100 60 re W n 2 w 20.4 20.4 100 60 re S",
     "",
     {{20.5, 50, "000000"}, {120.2, 50, "000000"}, {18, 50, "FFFFFF"}, {122, 50, "FFFFFF"}}},
    {"filled lines without an area are rules",
     "20 50.5 m 80 50.5 l f 100.5 20 m 100.5 80 l h f 120 20.5 m 180 20.5 l 120 20.5 l f 20 80 m 20 80 l f "
     "q 120 80 m 180 80 l W n 0 0 200 100 re f Q",
     "",
     {{50, 50.5, "000000"}, {100.5, 50, "000000"}, {150, 20.5, "000000"}, {50, 53, "FFFFFF"}, {150, 80, "FFFFFF"}}},
    {"lines that are filled and then drawn have the colour of the drawing",
     "1 0 0 rg 20 50.5 m 80 50.5 l h f 0 w 20 50.5 m 80 50.5 l S",
     "",
     {{50, 50.5, "999999"}}},
    {"dashes", "10 w [20 20] 0 d 0 50 m 200 50 l S", "", {{10, 50, "000000"}, {30, 50, "FFFFFF"}, {50, 50, "000000"}}},
    {"dashes that begin before the line",
     "10 w [20 20] -10 d 0 50 m 200 50 l S",
     "",
     {{5, 50, "FFFFFF"}, {20, 50, "000000"}}},
    {"dots have no length",
     "20 w 1 J [0 50] 0 d 50 50 m 200 50 l S [] 0 d 20 20 m 20 20 l S 0 J 100 10 m 100 10 l S",
     "",
     {{50, 50, "000000"}, {75, 50, "FFFFFF"}, {100, 50, "000000"}, {20, 20, "000000"}, {100, 10, "FFFFFF"}}},
    {"glyphs that are little pages cannot clip",
     "BT /T 1 Tf 7 Tr (a) Tj ET 1 0 0 rg 100 0 50 50 re f",
     "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 9 9]/FontMatrix[1 0 0 1 0 0]/FirstChar 97/LastChar 97/Widths[9]"
     "/Encoding<</Differences[97/a]>>/CharProcs<<>>>>>>",
     {{125, 25, "FF0000"}}},
    {"lines in tiny units",
     "0.00001 0 0 0.00001 0 0 cm 1000000 w 1000000 5000000 m 19000000 5000000 l S",
     "",
     {{100, 50, "000000"}, {180, 50, "000000"}, {195, 50, "FFFFFF"}}},
    {"thin lines in stretched coordinates are thin both ways",
     "10 0 0 0.1 0 0 cm 0 w 2 505 m 17.95 505 l 17.95 905 l S",
     "",
     {{100, 50.5, "999999"}, {179.5, 70, "999999"}, {177, 70, "FFFFFF"}, {100, 52, "FFFFFF"}}},
    {"caps and joins", "20 w 2 J 50 50 m 100 50 l S", "", {{43, 50, "000000"}, {37, 50, "FFFFFF"}}},
    {"opacity and blend modes",
     "1 1 0 rg 0 0 200 100 re f /M gs 0 1 1 rg 0 0 100 100 re f /A gs 0 g 100 0 100 100 re f",
     "/ExtGState<</M<</BM/Multiply>>/A<</BM/Normal/ca 0.4>>>>",
     {{50, 50, "00FF00"}, {150, 50, "999900"}}},
    {"nothing blends with the paper",
     "/S gs 1 0 0 rg 0 0 100 100 re f 0 0 1 rg 50 0 100 100 re f",
     "/ExtGState<</S<</BM/Screen>>>>",
     {{25, 50, "FF0000"}, {75, 50, "FF00FF"}, {125, 50, "0000FF"}, {175, 50, "FFFFFF"}}},
    {"images stand upright",
     "100 0 0 100 0 0 cm BI /W 1 /H 2 /BPC 8 /CS /G /F /AHx ID 00C0> EI",
     "",
     {{50, 90, "000000"}, {50, 10, "C0C0C0"}}},
    {"all samples of an image that lies on its side count",
     "0 10 -10 0 20 0 cm BI /W 16 /H 1 /IM true /F /AHx ID AAAA> EI",
     "",
     {{15, 0.5, "9F9F9F"}}},
    {"stencils take the colour",
     "1 0 0 rg 100 0 0 100 0 0 cm BI /W 2 /H 1 /IM true /F /AHx ID 40> EI",
     "",
     {{20, 50, "FF0000"}, {80, 50, "FFFFFF"}}},
    {"axial shadings end where they should",
     "/S sh",
     "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Coords[50 0 150 0]/Extend[true false]/Function<</FunctionType 2"
     "/Domain[0 1]/C0[1 0 0]/C1[0 0 1]/N 1>>>>>>",
     {{20, 50, "FF0000"}, {180, 50, "FFFFFF"}}},
    {"device colours",
     "1 0 0 rg 0 0 50 50 re f 0.5 g 50 0 50 50 re f 0 0 0 0 k 100 0 50 50 re f",
     "",
     {{25, 25, "FF0000"}, {75, 25, "808080"}, {125, 25, "FFFFFF"}}},
    {"calibrated colours",
     "/C cs 0.5 0.5 0.5 sc 0 0 50 50 re f",
     "/ColorSpace<</C[/CalRGB<</WhitePoint[0.9505 1 1.089]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 "
     "0.0722 0.9505]>>]>>",
     {{25, 25, "BCBCBC"}}},
    {"calibrated colours without light",
     "/C cs 0.5 0.5 0.5 sc 0 0 50 50 re f",
     "/ColorSpace<</C[/CalRGB<</WhitePoint[0.9505 0 1]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 "
     "0.9505]>>]>>",
     {{25, 25, "808080"}}},
    {"an unknown operator is passed over", "frobnicate 1 0 0 rg 0 0 50 50 re f", "", {{25, 25, "FF0000"}}},
};

}  // namespace

TEST(Painting, FollowsTheOperators) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    const DrawnPage page(PdfBuilder::Page(c.content, c.resources));
    // This leaves the whole test, so after a page that fails the cases behind it are not run.
    ASSERT_TRUE(page.ok());
    for (const Spot& spot : c.spots) EXPECT_EQ(page.At(spot.x, spot.y), spot.colour) << spot.x << ", " << spot.y;
  }
}

// Neighbouring boxes on whole pixels leave no seam, at any of the usual resolutions.
TEST(Painting, BoxesJoinWithoutSeams) {
  // The boxes meet at 40 and 80, which are whole pixels at each of these scales: 40 * 1.25 is 50.
  for (const double scale : {1.0, 1.25, 2.0, 3.0}) {
    const DrawnPage page(PdfBuilder::Page("0 0 1 rg 0 0 40 100 re f 40 0 40 100 re f 80 0 40 100 re f"), scale);
    // A step of 1 / scale is one pixel, so no column is left out where a seam might be. The end at
    // 119 keeps clear of the outer edge at 120.
    for (double x = 1; x < 119; x += 1 / scale) ASSERT_EQ(page.At(x, 50), "0000FF") << x << " at " << scale;
  }
}

// A pattern's cell is painted everywhere and keeps its place on the page, whatever matrix holds.
TEST(Painting, TilesPatterns) {
  // The matrix moves the rectangle to 7 to 187 across, but must not touch the pattern.
  PdfBuilder pdf = PdfBuilder::Page("3 0 0 3 7 7 cm /Pattern cs /P scn 0 0 60 30 re f", "/Pattern<</P 5 0 R>>");
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 10 10]/XStep 20/YStep 20/Resources<<>>",
                "0 1 0 rg 0 0 10 10 re f");
  const DrawnPage page(pdf);
  // Cells of 10 units repeat every 20, so 25 and 45 are painted and 35 is a gap. Had the pattern
  // followed the matrix, 35 would be at (35 - 7) / 3 = 9.3, inside a cell, and 45 at 12.7, in a
  // gap.
  EXPECT_EQ(page.At(25, 25), "00FF00");
  EXPECT_EQ(page.At(35, 25), "FFFFFF");
  EXPECT_EQ(page.At(45, 45), "00FF00");
}

// Boxes may be many steps wide, with something to see in their last part only.
TEST(Painting, TilesThatReachOverManyOthersLoseNothing) {
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /P scn 0 0 200 100 re f", "/Pattern<</P 5 0 R>>");
  // The box is 100 by 60 with steps of 10, so up to 60 cells lie over one point. Painting only the
  // cells that begin near a point would lose the marks at the far ends.
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 60]/XStep 10/YStep 10/Resources<<>>",
                "1 0 0 rg 92 0 5 10 re f 0 0 1 rg 0 55 10 3 re f");
  const DrawnPage page(pdf);
  // Red from 92 to 97 comes again at 2 to 7 of every ten: 154.5 is at 4.5 and red, 158.5 at 8.5
  // and not. Blue from 55 to 58 shows at 5 to 8 of every ten upwards, so 56.5 is blue.
  EXPECT_EQ(page.At(154.5, 52), "FF0000");
  EXPECT_EQ(page.At(158.5, 52), "FFFFFF");
  EXPECT_EQ(page.At(158.5, 56.5), "0000FF");
}

// A form that sets no colour takes that of the page, whose pattern does not move with the form.
TEST(Painting, PatternsFromOutsideStayWhereTheyAre) {
  // The forms are drawn once as plain content and once as isolated groups, as a group may be
  // painted on a surface of its own.
  for (const char* group : {"", "/Group<</S/Transparency/I true>>"}) {
    PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /P scn /G gs /Outer Do",
                                      "/Pattern<</P 5 0 R>>/XObject<</Outer 6 0 R>>/ExtGState<</G<</ca .5>>>>");
    pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 10 100]/XStep 20/YStep 100/Resources<<>>",
                  "0 1 0 rg 0 0 10 100 re f");
    // Each form moves its content by 5, so Inner, called from Outer, lies 10 to the right. The
    // string holds only keys, to which Outer adds its resources.
    const std::string form = "/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Matrix[1 0 0 1 5 0]" + std::string(group);
    pdf.AddStream(form + "/Resources<</XObject<</Inner 7 0 R>>/Pattern<</P 5 0 R>>>>",
                  "0 0 90 50 re f /Inner Do /Pattern cs /P scn 100 0 90 100 re f");
    pdf.AddStream(form, "0 50 90 50 re f");
    const DrawnPage page(pdf);
    // Height 25 is filled by Outer and 75 by Inner. The page's stripe is from 20 to 30, so 27 has
    // paint and 32 has none. Moved by 5 or 10 it would reach from 25 or 30 and cover 32.
    for (const double y : {25.0, 75.0}) {
      EXPECT_NE(page.At(27, y), "FFFFFF") << group << y;
      EXPECT_EQ(page.At(32, y), "FFFFFF") << group << y;
    }
    // Set inside the form, the pattern shifts by 5 and its stripe goes from 125 to 135. So 122 is
    // bare and 132 painted, the reverse of the page's own stripes.
    EXPECT_EQ(page.At(122, 50), "FFFFFF") << "its own pattern moves with it";
    // With half opacity the stripe is not pure green, so it is only told from paper.
    EXPECT_NE(page.At(132, 50), "FFFFFF");
  }
}

TEST(Painting, PatternsWithoutABoxPaintNothing) {
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /P scn 0 0 50 50 re f 100 0 50 50 re f", "/Pattern<</P 5 0 R>>");
  // The cell has content and steps but no /BBox, so nothing says how large it is. The fills must
  // then leave the paper as it was.
  pdf.AddStream("/PatternType 1/PaintType 1/XStep 20/YStep 20/Resources<<>>", "0 0 10 10 re f");
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(25, 25), "FFFFFF");
  EXPECT_EQ(page.At(125, 25), "FFFFFF");
}

// Images with one bit a pixel are mostly shown much smaller than they are.
TEST(Painting, ScansAreAveraged) {
  std::string stripes;  // 67 pixels, of which the last three are white, in 9 bytes; of the others every second one is
  // A is 1010 and E0 is 11100000: sixteen A make 64 alternating pixels, then come three white ones
  // and five bits that only fill the byte.
  for (int y = 0; y < 64; ++y) stripes += "AAAAAAAAAAAAAAAAE0";
  const std::string data = " /W 67/H 64/BPC 1/F/AHx ID " + stripes + "> EI ";
  // 67 pixels over 16.75 units are four to each pixel of the page, two of them white, which makes
  // 80. The last part holds the three white ones only. The second picture is the same data as a
  // red stencil: its zeros paint, so half red over paper gives FF8080.
  const DrawnPage page(PdfBuilder::Page("q 16.75 0 0 16 0 0 cm BI /CS/G" + data +
                                        "Q q 1 0 0 rg 16.75 0 0 16 50 0 cm BI /IM true" + data + "Q"));
  EXPECT_EQ(page.At(5, 8), "808080");
  EXPECT_EQ(page.At(16, 8), "FFFFFF");
  EXPECT_EQ(page.At(55, 8), "FF8080");
  EXPECT_EQ(page.At(66, 8), "FFFFFF");
}

// A form as a transparency group, drawn over grey.
std::string inGroup(const std::string& keys, const std::string& content, double x) {
  // The grey below is 80, and the group as a whole is drawn at half opacity. `keys` goes into the
  // group's dictionary, and Clear and Screen are there for `content` to use.
  PdfBuilder pdf =
      PdfBuilder::Page("0.5 g 0 0 200 100 re f /G gs /F Do", "/XObject<</F 5 0 R>>/ExtGState<</G<</ca 0.5>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency" + keys +
                    ">>/Resources<</ExtGState<</Clear<</ca 0>>/Screen<</BM/Screen>>>>>>",
                content);
  return DrawnPage(pdf).At(x, 50);
}

TEST(Painting, GroupsKnockOutAndBlendWithTheirBackdrop) {
  // In a knockout group a later object takes away the earlier ones, even where it is clear itself.
  const std::string hole = "1 0 0 rg 0 0 200 100 re f q 0 0 150 100 re W n /Clear gs 0 0 100 100 re f Q";
  // The clear square removes the red below it, so the group is empty at 50 and the grey remains.
  // At 120 the red is left: halfway between 80 and FF is C0, between 80 and 00 it is 40.
  EXPECT_EQ(inGroup("/K true", hole, 50), "808080");
  EXPECT_EQ(inGroup("/K true", hole, 120), "C04040");
  // Without knockout a clear object changes nothing, and the red stays.
  EXPECT_EQ(inGroup("", hole, 50), "C04040");
  // Black changes nothing on a screen, unless the group knows nothing of what lies below it.
  const std::string blend = "/Screen gs 0 g 0 0 200 100 re f";
  EXPECT_EQ(inGroup("/I false", blend, 50), "808080");
  // Isolated, the black has nothing to blend with and stays black; at half opacity it takes 80
  // down to 40.
  EXPECT_EQ(inGroup("/I true", blend, 50), "404040");
}

TEST(Painting, ViewsOfOnePage) {
  PdfBuilder pdf = PdfBuilder::Page("1 0 0 rg 0 0 40 100 re f q 0 0 1 rg 100 0 50 100 re W n 100 0 60 100 re f Q");
  // Flags 36 are 4 for print and 32 for no view, so the first stamp appears on paper only. The
  // second has no flags and is therefore not printed.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<>>/Annots[<</Subtype/Stamp/F 36/Rect[50 0 90 100]"
              "/AP<</N 5 0 R>>>><</Subtype/Stamp/Rect[160 0 200 100]/AP<</N 5 0 R>>>>]>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 40 100]", "0 1 0 rg 0 0 40 100 re f");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  // Every call renders the page anew with `params` as they are at that moment, so a change to them
  // shows in the next call. Channel 0 is red and 1 is green.
  const auto at = [&](int x, int channel) -> int {
    std::unique_ptr<RipSurface> surface;
    EXPECT_EQ(ripRender(params, surface), 0);
    return surface->at(x, 50)[channel];
  };
  const auto green = [&](int x) { return at(x, 1); };
  EXPECT_EQ(green(20), 0);
  // Both are read in the red channel: paper has 255, the green stamp 0. So the first stamp is
  // absent here and the second one there.
  EXPECT_EQ(at(70, 0), 255);
  EXPECT_EQ(at(180, 0), 0);
  params.annotView.print = true;
  EXPECT_EQ(at(70, 0), 0) << "the stamp is for paper only";
  EXPECT_EQ(at(180, 0), 255) << "and this one for the screen";

  // The first object of the content is the red rectangle. Only this one is locked, so the blue one
  // must keep its full colour.
  dkVisSetLocked(params.page, dkPageGetContent(params.page)->root->first, true);
  params.fadeLocked = true;
  // 204 is four fifths of 255: the locked red is mixed with that much white.
  EXPECT_EQ(green(20), 204);
  EXPECT_EQ(green(125), 0);
  EXPECT_EQ(green(100), 0);
  params.showClips = true;
  // 100 is the left edge of the clip. The blue there has no green, so any of it comes from the
  // line.
  EXPECT_GT(green(100), 20) << "the line along the clip";
}

// People look there for what lies under other things, and for what nobody sees.
TEST(Painting, OutlinesShowAllTextInBlack) {
  const char* fonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>";
  // This gives the lowest red value on the page. The background has no red at all, so drawn as a
  // filled area it would give 0 even without text.
  const auto darkest = [&](std::string_view text) {
    std::unique_ptr<DKDoc> doc;
    const PdfBuilder pdf = PdfBuilder::Page("0 0 0.3 rg 0 0 200 100 re f " + std::string(text), fonts);
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
    RipParams params;
    params.page = dkDocGetPage(doc.get(), 0);
    params.outlines = true;
    std::unique_ptr<RipSurface> surface;
    EXPECT_EQ(ripRender(params, surface), 0);
    int least = 255;
    for (int y = 10; y < 90; ++y)
      for (int x = 10; x < 190; ++x) least = std::min<int>(least, surface->at(x, y)[0]);
    return least;
  };
  // Without text nothing near black may remain, which shows that the two zeros below come from the
  // letters.
  EXPECT_GT(darkest(""), 100);
  EXPECT_EQ(darkest("1 g BT /F 40 Tf 20 40 Td (White) Tj ET"), 0);
  // Text mode 3 paints nothing on a usual page, but here the letters have to appear.
  EXPECT_EQ(darkest("BT 3 Tr /F 40 Tf 20 40 Td (Hidden) Tj ET"), 0);
}

// A picture behind text that is written apart still has the text boxes that people put on the page.
TEST(Painting, CommentsKeepTheirWordsWhereThePageHasNone) {
  const std::string font = "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>>>";
  const std::string text = "BT /F 90 Tf 10 20 Td (H) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(text);
  // The same text stands in the page on the left and in the comment on the right. Both need the
  // font in their own resources.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R" + font +
                     "/Annots[<</Subtype/FreeText/F 4/Rect[100 0 200 100]/AP<</N 5 0 R>>>>]>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 100]" + font, text);
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  // This leaves out the text of the page's content, but not that of the comment.
  params.texts = false;
  std::unique_ptr<RipSurface> surface;
  ASSERT_EQ(ripRender(params, surface), 0);
  // Row 50 crosses the upright strokes of the H, so one dark pixel in the range proves that the
  // letter is there.
  const auto isBlank = [&surface](int left, int right) {
    for (int x = left; x < right; ++x) {
      if (surface->at(x, 50)[0] < 128) return false;
    }
    return true;
  };
  EXPECT_TRUE(isBlank(0, 100));
  EXPECT_FALSE(isBlank(100, 200));
}

// Patterns are made once; objects elsewhere must find them whole.
TEST(Painting, PatternsServeSeveralObjects) {
  // Each pattern first meets an object in one place and then one far from it; the first rectangle
  // for M even lies outside the page. A pattern kept only for the area of its first object would
  // be missing in the later ones.
  PdfBuilder pdf = PdfBuilder::Page(
      "/Pattern cs /M scn 300 0 0 9 re f 0 0 20 20 re f 150 50 20 20 re f /T scn 30 0 10 10 re f 130 50 10 10 re f",
      "/Pattern<</M<</PatternType 2/Shading 5 0 R>>/T 6 0 R>>");
  // One triangle over the whole page.
  pdf.AddStream(
      "/ShadingType 4/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8"
      "/Decode[0 400 0 400 0 1]/Filter/ASCIIHexDecode",
      "00000040 00FF0040 0000FF40>");
  pdf.AddStream("/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 100 50]/XStep 100/YStep 50/Resources<<>>",
                "0 1 0 rg 0 0 100 50 re f");
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(10, 10), "404040");
  EXPECT_EQ(page.At(160, 60), "404040");
  EXPECT_EQ(page.At(35, 5), "00FF00");
  EXPECT_EQ(page.At(135, 55), "00FF00");
}

// A line break behind the data is no corner of another triangle, and the box of a shading holds for meshes too.
TEST(Painting, MeshesKeepToTheirDataAndBox) {
  PdfBuilder pdf = PdfBuilder::Page("/M sh", "/Shading<</M 5 0 R>>");
  // The corners are 0 0, 100 0 and 0 100, as 64 is 100 in hex. The two bytes 0D0A are too few for
  // a corner of four and have to be ignored.
  pdf.AddStream(
      "/ShadingType 4/ColorSpace/DeviceGray/BitsPerCoordinate 8/BitsPerComponent 8/BitsPerFlag 8"
      "/Decode[0 255 0 255 0 1]/BBox[0 0 60 90]/Filter/ASCIIHexDecode",
      "00000040 00640040 00006440 0D0A>");
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(40, 30), "404040");
  // 70, 10 is inside the triangle, as 70 + 10 is below 100, but beyond the box, which ends at 60.
  EXPECT_EQ(page.At(70, 10), "FFFFFF");
}

// A glyph that is a little page begins with the lines, colours and opacity of the text.
TEST(Painting, GlyphsTakeOverTheStateOfTheText) {
  // Size 100 and matrix 0.1 make ten page units of one glyph unit. Each letter moves on by 3 * 10
  // = 30, so a, b and c begin at 0, 30 and 60, and those of the second text at 150 and 180.
  PdfBuilder pdf = PdfBuilder::Page(
      "2 w 0 0 1 RG 1 0 0 rg BT /T 100 Tf 0 0 Td (abc) Tj ET /Half gs 10 w BT /T 100 Tf 150 0 Td (ab) Tj ET",
      "/ExtGState<</Half<</ca 0.5/CA 0.5>>>>/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 10 10]"
      "/FontMatrix[0.1 0 0 0.1 0 0]/FirstChar 97/LastChar 99/Widths[3 3 3]/Encoding<</Differences[97/a/b/c]>>"
      "/CharProcs<</a 5 0 R/b 6 0 R/c 7 0 R>>>>>>");
  pdf.AddStream("", "3 0 d0 0 5 m 2 5 l S 0 0 2 2 re f");
  pdf.AddStream("", "3 0 d0 0 1 0 rg 0 0 2 2 re f");
  // With d1 a glyph has no colours of its own: its RG is ignored, and its line takes the fill
  // colour of the text.
  pdf.AddStream("", "3 0 0 0 3 9 d1 0 1 0 RG 0 5 m 2 5 l S");
  const DrawnPage page(pdf);
  // The width of 2 counts in glyph units. The line at 50 is thus 20 thick and goes from 40 to 60,
  // with 58 inside and 62 outside.
  EXPECT_EQ(page.At(10, 58), "0000FF") << "a line two units wide";
  EXPECT_EQ(page.At(10, 62), "FFFFFF");
  EXPECT_EQ(page.At(10, 10), "FF0000");
  EXPECT_EQ(page.At(40, 10), "00FF00") << "its own colour";
  EXPECT_EQ(page.At(70, 50), "FF0000") << "one without colours has that of the letters throughout";
  EXPECT_EQ(page.At(160, 90), "7F7FFF") << "another width, half transparent";
  EXPECT_EQ(page.At(190, 10), "7FFF7F");
}

// Rectangles of the page fill whole pixels; the stem of an "l" has to be as thick as those of its neighbours.
TEST(Painting, StemsOfGlyphsThatArePagesEndBetweenPixels) {
  PdfBuilder pdf = PdfBuilder::Page("BT /T 10 Tf 50 50 Td (l) Tj ET",
                                    "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 10 10]/FontMatrix[0.1 0 0 0.1 0 "
                                    "0]/FirstChar 108/LastChar 108/Widths[3]/Encoding<</Differences[108/l]>>"
                                    "/CharProcs<</l 5 0 R>>>>>>");
  // One glyph unit is one pixel here, so the stem goes from 50 to 51.5. Pixel 50 is full and pixel
  // 51 half covered: it must be grey, where a rectangle of the page would fill it.
  pdf.AddStream("", "3 0 0 0 3 9 d1 0 0 1.5 9 re f");
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(50.5, 54.5), "000000");
  EXPECT_NE(page.At(51.5, 54.5), "000000");
  EXPECT_NE(page.At(51.5, 54.5), "FFFFFF");
}

// It cannot clip, so the way to show text that only clips leaves it there.
TEST(Painting, GlyphsThatArePagesAreShownWhereOthersClip) {
  // Mode 7 adds letters to the clip without painting them. For this font the glyph must be painted
  // all the same, in the red of the text.
  PdfBuilder pdf = PdfBuilder::Page("BT 7 Tr 1 0 0 rg /T 100 Tf (a) Tj ET",
                                    "/Font<</T<</Type/Font/Subtype/Type3/FontBBox[0 0 10 10]/FontMatrix[0.1 0 0 0.1 0 "
                                    "0]/FirstChar 97/LastChar 97/Widths[3]/Encoding<</Differences[97/a]>>"
                                    "/CharProcs<</a 5 0 R>>>>>>");
  pdf.AddStream("", "3 0 d0 0 0 2 2 re f");
  EXPECT_EQ(DrawnPage(pdf).At(10, 10), "FF0000");
}

// A band or a changed part of a page may hold nothing else of them: the signs of formulas hang far below their line.
TEST(Painting, LettersAreSeenFarFromTheirCells) {
  DKGlyphOutline pole;
  pole.ops = {DKGlyphOutline::Move, DKGlyphOutline::Line, DKGlyphOutline::Line, DKGlyphOutline::Line,
              DKGlyphOutline::Close};
  // The shape lies 5 to 9 em above the baseline. At size 10 and with the baseline at -30, it goes
  // from 20 to 60 on the page, while the usual cell of the letter lies wholly below the page.
  pole.points = {{0, 5}, {0.5, 5}, {0.5, 9}, {0, 9}};
  DKCompactFont font;
  font.Create("Poles", {{"a", 0, &pole, 1, 0.5}});
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 50 -30 Td (a) Tj ET",
                                    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Poles/FirstChar 97/LastChar 97"
                                    "/Widths[500]/Encoding/WinAnsiEncoding/FontDescriptor<</Flags 32/FontFile3 5 0 R>>"
                                    ">>>>");
  pdf.AddStream("/Subtype/Type1C", font.Write());
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(52, 40), "000000");
  // Below 20 there is nothing, so the pole has to keep its place and not just fill its column.
  EXPECT_EQ(page.At(52, 10), "FFFFFF");
}

// Accents mostly have no width, as their letters have moved on already. In lines that go down it is the height.
TEST(Painting, LettersThatTakeNoPlaceAreSeen) {
  const std::string across =
      "/Type/Font/Subtype/Type1/BaseFont/Helvetica/FirstChar 72/LastChar 72/Widths[0]/Encoding/WinAnsiEncoding"
      "/FontDescriptor<</Flags 32/FontFile3 5 0 R>>";
  // Identity-V sets the letters downwards, and the second number of DW2, the step from one to the
  // next, is 0.
  const std::string down =
      "/Type/Font/Subtype/Type0/BaseFont/Helvetica/Encoding/Identity-V/DescendantFonts[<</Type/Font/Subtype"
      "/CIDFontType0/BaseFont/Helvetica/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>"
      "/DW 1000/DW2[880 0]/FontDescriptor<</Flags 32/FontFile3 5 0 R>>>>]";
  DKGlyphOutline block;
  block.ops = {DKGlyphOutline::Move, DKGlyphOutline::Line, DKGlyphOutline::Line, DKGlyphOutline::Line,
               DKGlyphOutline::Close};
  // The block is 1 em wide and 0.8 high. At size 50 from 50, 20 it covers 50 to 100 and 20 to 60,
  // so 70, 40 is inside.
  block.points = {{0, 0}, {1, 0}, {1, 0.8}, {0, 0.8}};
  DKCompactFont font;
  font.Create("Blocks", {{"H", 0, &block, 1, 1}});
  // In the second case the page is filled after ET and only the letter lets it through; the BT at
  // its end is there for the ET that is added to each content. In the third the letter hangs from
  // the middle of its top: 25 to the left of 100 and 44 below 80, so it covers 75 to 125 and 36 to
  // 76.
  for (const auto& [name, dict, content, spot] : {
           std::tuple{"across", across, "50 20 Td (H) Tj", Point{70, 40}},
           std::tuple{"as a clip", across, "50 20 Td 7 Tr (H) Tj ET 0 0 200 100 re f BT", Point{70, 40}},
           std::tuple{"down", down, "100 80 Td <0001> Tj", Point{100, 50}},
       }) {
    SCOPED_TRACE(name);
    PdfBuilder pdf = PdfBuilder::Page("BT /F 50 Tf " + std::string(content) + " ET", "/Font<</F<<" + dict + ">>>>");
    pdf.AddStream("/Subtype/Type1C", font.Write());
    EXPECT_EQ(DrawnPage(pdf).At(spot.x, spot.y), "000000");
  }
}

// Content that would go on for ever, or nearly so, ends.
TEST(Painting, EndsOnHostileContent) {
  PdfBuilder pdf = PdfBuilder::Page("/F Do 1 0 0 rg 0 0 50 50 re f", "/XObject<</F 5 0 R>>");
  // The form calls itself twice, so each level would double the work and none would be the last.
  // The red square comes after it and shows that the page goes on once the recursion is cut off.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</F 5 0 R>>>>", "/F Do /F Do");
  EXPECT_EQ(DrawnPage(pdf).At(25, 25), "FF0000");

  std::string deep;
  // No Q follows, so 100000 saved states and clips are open inside one another when the content
  // ends. Handling them by plain recursion could use up the stack.
  for (int i = 0; i < 100000; ++i) deep += "q 0 0 200 100 re W n ";
  EXPECT_TRUE(DrawnPage(PdfBuilder::Page(deep + "0 0 50 50 re f")).ok());

  // Ten forms that each call the next one ten times.
  PdfBuilder fan = PdfBuilder::Page("/F Do", "/XObject<</F 5 0 R>>");
  // Object 5 + i calls object 6 + i, so the depth is small but the calls multiply: object 11 alone
  // would be entered a million times. A check for forms that call themselves does not stop this,
  // since none of these does.
  for (int i = 0; i < 12; ++i) {
    fan.AddStream(
        "/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</F " + std::to_string(6 + i) + " 0 R>>>>",
        "/F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do /F Do 0 0 9 9 re f");
  }
  EXPECT_TRUE(DrawnPage(fan).ok());

  // A pattern and a mask whose objects are each painted with it, a little smaller every time.
  std::string content;
  // Eight fills use the pattern and the mask, and both of these have the same content again. The
  // matrix shrinks before each fill, so no two are painted under the same one and an earlier
  // result does not simply fit the next.
  for (int i = 0; i < 8; ++i) content += ".99 0 0 .99 0 0 cm /Pattern cs /P scn /M gs 0 0 150 90 re f ";
  const std::string resources = "/Pattern<</P 5 0 R>>/ExtGState<</M<</SMask<</S/Alpha/G 6 0 R>>>>>>";
  PdfBuilder own = PdfBuilder::Page(content, resources);
  // The pattern is object 5 and the mask's group object 6, as `resources` names them. The
  // pattern's own matrix of 0.9 makes every level smaller still.
  own.AddStream(
      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 99 99]/XStep 50/YStep 50/Matrix[.9 0 0 .9 0 0]"
      "/Resources<<" +
          resources + ">>",
      content);
  own.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency>>/Resources<<" + resources + ">>",
                content);
  EXPECT_TRUE(DrawnPage(own).ok());
}
