// Damaged page content: what is sound of it is drawn.
#include <gtest/gtest.h>

#include "dkd/visual/dkpagecontent.h"
#include "tests/support/drawnpage.h"
#include "tests/visual/editedpage.h"

// The red corner stands behind an image whose data look like the end of it.
TEST(Interpreter, FindsTheEndOfInlineImages) {
  // The q is closed only by the Q behind the data. If the end is found in the wrong place, the
  // scale of 20 stays in force and moves the red corner to 20 * 150 + 10 = 3010, off the page.
  const std::string image = "q 20 0 0 20 10 10 cm BI /W 4 /H 4 /BPC 8 /CS /G ";
  // Each image needs 4 * 4 = 16 bytes. In the first they run from 0123 to Qq, with two EI among
  // them. In the fourth, 07 announces 8 literal bytes that include an EI, and F9 repeats the next
  // byte 257 - 249 = 8 times. The last /L of 11 ends inside the comment behind the true EI, so the
  // length alone cannot settle the end.
  for (const std::string& content : {
           image + "ID 0123 EI 89\nEI Qq\nEI Q",
           image + "ID\r\n0123 EI 89\nEI Qq\r\nEI\tQ",
           image + "/F /AHx ID 00112233 44556677\n8899AABB CCDDEEFF>EI Q",
           image + "/F /RL ID \x07\xFF EI \xFF\x01\x02\xF9\x30\x80" + "EI Q",
           image + "/F /RL /L 5 ID \xF9\x30\xF9\x60\x80\nEI Q",
           image + "/F /RL /L 11 ID \xF9\x30\xF9\x60\x80\nEI\n%\x80\x81\nQ",
       }) {
    SCOPED_TRACE(content);
    EXPECT_EQ(DrawnPage(PdfBuilder::Page(content + " 1 0 0 rg 150 60 40 30 re f")).At(170, 75), "FF0000");
  }
}

// Each of the images could be searched for to the end of the page.
TEST(Interpreter, EndsQuicklyWithManyStrangeImages) {
  std::string content;
  // The pieces have 31 bytes each, so 50000 searches to the end would pass over some 39 billion
  // bytes.
  for (int i = 0; i < 50000; ++i) content += "BI /W 1 /H 1 /F /Fl ID x EI \x80\x81 ";
  EXPECT_TRUE(DrawnPage(PdfBuilder::Page(content)).ok());
}

// The page's red corner comes last and shows that reading went on.
TEST(Interpreter, GoesOnBehindDamage) {
  constexpr char kLast[] = " 1 0 0 rg 150 60 40 30 re f";
  // An operator whose operands are too few or wrong leaves the state alone: 0.5 rg keeps the blue,
  // and [4 -4] keeps the line solid.
  const struct {
    const char* content;
    const char* colour;  ///< at 30, 30
  } cases[] = {
      {"0 0 1 rg 0.5 rg 10 10 50 50 re f", "0000FF"},
      {"0 0 1 rg 2 0 0 cm 10 10 50 50 re f", "0000FF"},
      {"0 0 1 rg 10 20 re f 10 10 50 50 re f", "0000FF"},
      {"0 0 1 RG 60 w [4 -4] 0 d 0 30 m 90 30 l S", "0000FF"},
      {"/DeviceRGB cs 0 0 1 /Stray scn 10 10 50 50 re f", "0000FF"},
      {"Q Q 0 0 1 rg 10 10 50 50 re f Q", "0000FF"},
      {"foo bar 0 0 1 rg 10 10 50 50 re a b c d e f", "0000FF"},
      {"Tj BT (no font) Tj ET cs gs Do sh Tf", "FFFFFF"},
      {"q 0 0 1 rg BI /W 2 /H 2 /IM true /D [1 0] ID \xF0\x0F EI Q", "FFFFFF"},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.content);
    const DrawnPage page(PdfBuilder::Page(std::string(each.content) + kLast));
    EXPECT_EQ(page.At(30, 30), each.colour);
    EXPECT_EQ(page.At(170, 75), "FF0000");
  }
}

// The rectangle ends at 30, plus half the line's width; the lone m would stretch the box to 150.
TEST(Interpreter, APlaceFromWhichNothingIsDrawnIsNoPartOfAPath) {
  const EditedPage edited(PdfBuilder::Page("10 10 20 20 re 150 90 m S"));
  EXPECT_LT(dkPageGetContent(edited.page())->root->first->bbox.right, 40);
}

// Rect lists top, left, bottom, right. The line keeps its far end, as cutting it to 200, 100 would
// halve its slope.
TEST(Interpreter, GroundsBeyondAllPapersEndAtThePage) {
  const EditedPage edited(PdfBuilder::Page("-2000000 -2000000 4000000 4000000 re f 0 0 m 2000000 2000000 l S"));
  EXPECT_TRUE(rectEqual(edited.At(0)->bbox, {100, 0, 0, 200}));
  EXPECT_GT(edited.At(1)->bbox.right, 1e6) << "it would lead elsewhere";
}

TEST(Interpreter, AVeryShortLineIsAnUprightOneAcrossIt) {
  const EditedPage edited(PdfBuilder::Page("44 w 50 50 m 50.5 50 l S 1 J 50 50 m 50.5 50 l S 0 J 80 50 m 160 50 l S"));
  const auto boxOf = [&edited](int at) {
    return dkPathGetBounds(static_cast<const DKPathObject*>(edited.At(static_cast<std::size_t>(at)))->path);
  };
  EXPECT_TRUE(rectEqual(boxOf(0), {72, 50.25, 28, 50.25}));
  EXPECT_NEAR(edited.At(0)->gstate->lineWidth, 0.5, 1e-6);
  EXPECT_TRUE(rectEqual(boxOf(1), {50, 50, 50, 50.5})) << "round ends make it a dot";
  EXPECT_TRUE(rectEqual(boxOf(2), {50, 80, 50, 160}));
  EXPECT_EQ(edited.At(2)->gstate->lineWidth, 44);
}

// The only word space is given in the properties of a marked point, so 7 can come from nowhere
// else.
TEST(Interpreter, OldVersionsMarkedTheSpaceBetweenWords) {
  const EditedPage edited(PdfBuilder::Page("BT /F 10 Tf /VelnoTw <</Tw 7>> DP (a b) Tj ET",
                                           "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  EXPECT_EQ(static_cast<const DKText*>(edited.At(0))->wordSpace, 7);
}

TEST(Interpreter, FormsWithoutBoxAreNotClipped) {
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", "/XObject<</Fm 5 0 R>>");
  // Objects 1 to 4 belong to the page that PdfBuilder makes, so the first one added is number 5.
  pdf.AddStream("/Subtype/Form", "1 0 0 rg 50 20 100 50 re f");
  EXPECT_EQ(DrawnPage(pdf).At(100, 50), "FF0000");
}

TEST(Interpreter, ReadsImagesWithShortKeys) {
  const DrawnPage both(PdfBuilder::Page(
      "q 200 0 0 100 0 0 cm BI /W 1 /Width 3 /Height 5 /H 1 /CS /RGB /ColorSpace /G /BPC 8 ID \xFF\x01\x01\nEI Q"));
  EXPECT_EQ(both.At(100, 50), "FF0101") << "the short key counts where both stand";

  PdfBuilder pdf = PdfBuilder::Page("q 200 0 0 100 0 0 cm /Im Do Q", "/XObject<</Im 5 0 R>>");
  // The length is given because the data hold zero bytes, at which a plain string would end.
  pdf.AddStream("/Subtype/Image/W 1.5/H 1/BPC 8/CS/RGB", std::string("\xFF\0\0\0\0\xFF", 6));
  const DrawnPage page(pdf);
  EXPECT_EQ(page.At(30, 50), "FF0000");
  EXPECT_EQ(page.At(170, 50), "0000FF") << "a width with a fraction counts as the next whole one";
}

// The data are no profile, and the alternate leads back to the array it came from; /N 3 is left to
// tell that a colour has three parts.
TEST(Interpreter, SpacesThatAreTheirOwnBaseAreReadOnce) {
  PdfBuilder pdf = PdfBuilder::Page("/Cs cs 1 0 0 sc 0 0 200 100 re f", "/ColorSpace<</Cs 5 0 R>>");
  pdf.Add("[/ICCBased 6 0 R]");
  pdf.AddStream("/N 3/Alternate 5 0 R", "no profile");
  EXPECT_EQ(DrawnPage(pdf).At(100, 50), "FF0000");
}

TEST(Interpreter, FunctionsThatUnfoldWithoutEndAreLeft) {
  PdfBuilder pdf = PdfBuilder::Page("/Cs cs 1 sc 1 0 0 rg 0 0 200 100 re f",
                                    "/ColorSpace<</Cs[/Separation/Spot/DeviceGray 5 0 R]>>");
  // Twelve functions, objects 5 to 16, each name the next one 20 times. Unfolded, that is 20 to
  // the power of 12, about 4 * 10^15 uses of object 17.
  for (int number = 5; number < 17; ++number) {
    std::string parts, bounds;
    for (int i = 0; i < 20; ++i) parts += std::to_string(number + 1) + " 0 R ";
    for (int i = 1; i < 20; ++i) bounds += "0.5 ";
    pdf.Add("<</FunctionType 3/Domain[0 1]/Functions[" + parts + "]/Bounds[" + bounds + "]>>");
  }
  pdf.Add("<</FunctionType 2/Domain[0 1]/N 1>>");
  EXPECT_EQ(DrawnPage(pdf).At(100, 50), "FF0000");
}
