// Transforms, colours, lines and opacity of page objects last, and touch only the object that was edited.
#include <cmath>
#include <functional>

#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkresample.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

using Family = DKColourSpace::Family;
// Results of Colour() are compared with these strings: two upper-case hex digits each for red,
// green and blue.
constexpr char kRed[] = "FF0000", kGreen[] = "00FF00", kBlue[] = "0000FF", kWhite[] = "FFFFFF";
// The green of kGreen once more, as components between 0 and 1, which is what dkPageMakeColour
// takes.
constexpr double kGreenValues[] = {0, 1, 0};

// Colours are made through a page, so each test builds its own from the page that it edits instead
// of sharing a constant.
DKColour green(const EditedPage& edited) {
  return dkPageMakeColour(edited.page(), Family::RGB, kGreenValues);
}

}  // namespace

// Both objects depend on something that lies outside their path: a gradient with fixed
// coordinates, and a soft mask set by the graphics state. Moving the path alone would leave these
// behind, and the points sampled at the new places would show it.
TEST(PaintEdits, ObjectsMoveWithPatternsAndMasks) {
  PdfBuilder pdf = PdfBuilder::Page(
      "/Pattern cs /P scn 0 0 40 40 re f 0 0 1 rg /M gs 0 50 40 40 re f",
      "/ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>>>/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/"
      "ColorSpace/DeviceRGB/Coords[0 0 40 0]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>");
  // This becomes object 5, the /G of the mask. White shows and everything unpainted hides, so the
  // mask lets through x from 0 to 20, the left half of the blue square.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 50 20 40 re f");
  EditedPage edited(pdf);
  // The gradient runs from red at x = 0 to green at x = 40, so the colour depends on the position.
  // It is noted before the move and expected again at (10 + 100, 20 + 10).
  const std::string patternBefore = edited.Colour(10, 20);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), dkMatrixTranslation(100, 10)), 0);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(1), dkMatrixTranslation(100, 0)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(110, 30), patternBefore);
  EXPECT_EQ(edited.Colour(10, 20), kWhite);
  EXPECT_EQ(edited.Colour(110, 70), kBlue);
  // The square now spans 100 to 140 and its mask 100 to 120. A mask that stayed behind at 0 to 20
  // would have hidden the point at 110 as well.
  EXPECT_EQ(edited.Colour(130, 70), kWhite) << "hidden by the mask";
}

// At() counts groups too, parents before their children: 0 is the text, 1 the clip, 2 the path
// inside it and 3 the image.
TEST(PaintEdits, TextsImagesAndClipsTurn) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 20 Tf 10 10 Td (Turn) Tj ET q 100 10 20 20 re W n 1 0 0 rg 90 0 90 90 re f Q "
                       "q 20 0 0 10 150 50 cm BI /W 1 /H 1 /BPC 8 /CS /RGB /F /AHx ID 0000ff>EI Q",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  // Taken before the turn, because the corner is compared below with this one put through the same
  // matrix.
  const Quad before = dkVisGetQuad(edited.At(0));
  const DKMatrix turn = dkMatrixRotateAbout(degToRad(90), {10, 10});
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), turn), 0);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(1), dkMatrixTranslation(0, 60)), 0);
  // The image covers 150 to 170 by 50 to 60. A quarter turn about its lower left corner brings it
  // to 140 to 150 by 50 to 70, where (145, 65) is sampled.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(3), dkMatrixRotateAbout(degToRad(90), {150, 50})), 0);
  // A matrix that maps everything to one point has no inverse, so it is refused. The blue found at
  // the end shows that the refused call left the image where it was.
  EXPECT_NE(dkVisualTransform(edited.page(), edited.At(3), {0, 0, 0, 0, 5, 5}), 0) << "flattened for ever";
  edited.SaveAndReopen();
  EXPECT_NEAR(dkVisGetAngle(edited.At(0)), 90, 0.01);
  // The angle alone would also be right for a text that had turned about some other point, so one
  // corner is checked too.
  EXPECT_TRUE(pointsNear(dkVisGetQuad(edited.At(0)).p[2], dkPointTransform(before.p[2], turn), 0.01));
  EXPECT_EQ(edited.Colour(110, 80), kRed);
  EXPECT_EQ(edited.Colour(110, 20), kWhite);
  EXPECT_EQ(edited.Colour(145, 65), kBlue);
}

// Lines keep their width unless asked; a flat pen turns with what it draws.
TEST(PaintEdits, LinesKeepTheirWidth) {
  // In the second line the pen is stretched tenfold across but not upwards. The line stands at x =
  // 10 * 10 = 100, from y = 40 to 80, and is ten units thick.
  EditedPage edited(PdfBuilder::Page("4 w 10 10 m 30 10 l S q 10 0 0 1 0 0 cm 1 w 10 40 m 10 80 l S Q"));
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), {3, 0, 0, 3, 0, 0}), 0);
  EXPECT_NEAR(dkVisGetLineWidth(edited.At(0)), 4, 0.001);
  // The last argument is a factor for the line width, 4 * 2 = 8. Without it, the scaling by 3
  // above left the width at 4.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(0), dkMatrixTranslation(1, 0), 2), 0);
  EXPECT_NEAR(dkVisGetLineWidth(edited.At(0)), 8, 0.001);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(1), dkMatrixRotateAbout(degToRad(90), {100, 60})), 0);
  edited.SaveAndReopen();
  EXPECT_NEAR(dkVisGetLineWidth(edited.At(0)), 8, 0.001);
  // Turned about (100, 60), the line lies at y = 60 and covers 55 to 65, so 64 is black and 67 is
  // not. With a pen that had not turned along it would be one unit thick and miss 64.
  EXPECT_EQ(edited.Colour(100, 64), "000000") << "ten units thick, now from below to above";
  EXPECT_EQ(edited.Colour(100, 67), kWhite);
}

// One colour and one width are set for all three squares, so each edit has to be kept apart from
// the state that its neighbours were drawn with.
TEST(PaintEdits, ColoursOfOneObjectOnly) {
  EditedPage edited(PdfBuilder::Page("1 0 0 rg 3 w 0 0 40 40 re f 50 0 40 40 re f 100 0 40 40 re B"));
  dkVisSetFillColour(edited.page(), edited.At(0), green(edited));
  // For a moment this square has neither fill nor lines. It must stay in the tree all the same,
  // since the next calls look it up by its index.
  dkVisRemoveFill(edited.page(), edited.At(1));
  dkVisSetStrokeColour(edited.page(), edited.At(1), green(edited));
  dkVisSetLineWidth(edited.page(), edited.At(1), 6);
  dkVisRemoveStroke(edited.page(), edited.At(2));
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(20, 20), kGreen);
  EXPECT_EQ(edited.Colour(70, 20), kWhite);
  EXPECT_EQ(edited.Colour(52, 20), kGreen);
  EXPECT_EQ(edited.Colour(120, 20), kRed);
  // The removed line, 3 wide at x = 140, used to cover 138.5 to 141.5. Red at 139 means that the
  // fill shows where the line was.
  EXPECT_EQ(edited.Colour(139, 20), kRed);
  EXPECT_FALSE(dkVisIsStroked(edited.At(2)));
}

// Whether text is filled, outlined or both is a mode of the text and not a choice of operator as
// with paths. Both words come from one text block, so a changed mode must not reach the second.
TEST(PaintEdits, TextsChangeTheirMode) {
  EditedPage edited(PdfBuilder::Page("BT /F 90 Tf 10 10 Td (I) Tj 50 0 Td (I) Tj ET",
                                     "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>"));
  dkVisSetStrokeColour(edited.page(), edited.At(0), green(edited));
  dkVisRemoveFill(edited.page(), edited.At(0));
  dkVisSetFillColour(edited.page(), edited.At(1), green(edited));
  edited.SaveAndReopen();
  EXPECT_TRUE(dkVisIsStroked(edited.At(0)) && !dkVisIsFilled(edited.At(0)));
  // This point lies within the stem of the first letter, and the one below is 50 further right, at
  // the same spot of the second letter. White here means that the letter is hollow.
  EXPECT_EQ(edited.Colour(22, 40), kWhite);
  EXPECT_EQ(edited.Colour(72, 40), kGreen);
}

// A form is painted as a whole: where its objects overlap, nothing shows through.
TEST(PaintEdits, Opacity) {
  // The form is drawn with an opacity of 0.8 already. Setting 0.5 replaces that value: red over
  // white gives FF8080, where a product of 0.4 would give FF9999.
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 0 0 40 40 re f 50 0 40 40 re f /G gs /Fm Do",
                                    "/XObject<</Fm 5 0 R>>/ExtGState<</G<</ca 0.8/CA 0.8>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<<>>",
                "1 0 0 rg 100 0 40 40 re f 0 1 0 rg 120 0 40 40 re f");
  EditedPage edited(pdf);
  dkVisSetOpacity(edited.page(), edited.At(0), 0.5);
  dkVisSetOpacity(edited.page(), edited.At(2), 0.5);
  edited.SaveAndReopen();
  // Half of 255 falls between 7F and 80, so each channel may differ by 2. The result carries the
  // colour that was found, which a plain bool could not report.
  const auto isNear = [&](double x, const char* wanted) {
    const std::string colour = edited.Colour(x, 20);
    for (std::size_t i = 0; i < 6; i += 2) {
      if (std::abs(std::stoi(colour.substr(i, 2), nullptr, 16) -
                   std::stoi(std::string(wanted).substr(i, 2), nullptr, 16)) > 2)
        return ::testing::AssertionFailure() << colour;
    }
    return ::testing::AssertionSuccess();
  };
  EXPECT_TRUE(isNear(20, "8080FF"));
  // The second square was drawn with the same state as the first and must remain opaque.
  EXPECT_TRUE(isNear(70, "0000FF"));
  EXPECT_TRUE(isNear(110, "FF8080"));
  // In the overlap, green lies over red. Were each square blended by itself, red would shine
  // through and the result would be about 80BF40.
  EXPECT_TRUE(isNear(130, "80FF80"));
  EXPECT_DOUBLE_EQ(dkVisGetOpacity(edited.At(2)), 0.5);
}

// Two overlapping squares on a yellow page, and a pattern that has to stay in its place.
TEST(PaintEdits, TransparencyGroups) {
  EditedPage edited(PdfBuilder::Page(
      "1 1 0 rg 0 0 200 100 re f 0 1 1 rg 10 10 40 40 re f 1 0 1 rg 30 10 40 40 re f /Pattern cs /P scn 100 10 40 40 "
      "re f",
      "/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Coords[100 0 140 0]/Function"
      "<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[1 1 0]/N 1>>>>>>>>"));
  // The gradient is half way at x = 120, about (1, 0.5, 0). Multiplying by the yellow below
  // changes nothing in a colour without blue, so a difference later on can come only from a
  // pattern that has slipped.
  const std::string pattern = edited.Colour(120, 30);
  DKGroup* group;
  // The range from the first object to the last is inclusive: both squares and the pattern go into
  // the group, and the yellow page stays outside as what they multiply with.
  ASSERT_EQ(dkVisMakeTransparencyGroup(edited.page(), edited.At(1), edited.At(3), 1, DKBlend::Multiply, group), 0);
  EXPECT_EQ(edited.Tree(), "Pform(clip(PPP))");
  edited.SaveAndReopen();
  // Cyan times yellow, (0, 1, 1) * (1, 1, 0), is green.
  EXPECT_EQ(edited.Colour(20, 20), kGreen);
  // Magenta covers cyan inside the group, and magenta times yellow is red. If the squares
  // multiplied each other too, all three channels would be 0 and the point black.
  EXPECT_EQ(edited.Colour(40, 20), kRed) << "the squares do not multiply each other";
  EXPECT_EQ(edited.Colour(120, 30), pattern);
}

TEST(PaintEdits, ImagesMultiplyWhatLiesBelow) {
  constexpr char kImage[] = "q 20 0 0 20 10 10 cm BI /W 1 /H 1 /BPC 8 /CS /RGB /F /AHx ID ff00ff>EI Q";
  PdfBuilder pdf = PdfBuilder::Page("1 1 0 rg 0 0 200 100 re f " + std::string(kImage) + " q 1 0 0 1 50 0 cm /Fm Do Q",
                                    "/XObject<</Fm 5 0 R>>");
  // The same image again, inside a form drawn 50 further right. It has to multiply with the yellow
  // of the page although that lies outside its own form.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 50 50]/Resources<<>>", kImage);
  EditedPage edited(pdf);
  // The second round finds the images wrapped already. It must neither wrap them again nor fail,
  // so both rounds expect the same tree.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(dkPageMultiplyImages(edited.page(), edited.root()), 0);
    EXPECT_EQ(edited.Tree(), "Pform(clip(I))form(clip(form(clip(I))))") << "once is enough";
  }
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(20, 20), kRed);
  EXPECT_EQ(edited.Colour(70, 20), kRed);
}

TEST(PaintEdits, DrawnRectangles) {
  EditedPage edited(PdfBuilder::Page("1 0 0 rg 0 0 200 100 re f"));
  const DKColour colour = green(edited);
  // A rectangle is given as top, left, bottom, right. This one has no height and is refused, and
  // the four paths counted below show that it left nothing behind.
  EXPECT_FALSE(dkPageDrawRect(edited.page(), {10, 10, 10, 50}, {}));
  // An empty style still draws something: a black filling.
  ASSERT_TRUE(dkPageDrawRect(edited.page(), {40, 10, 10, 40}, {}));
  // No filling and a green line of width 4: the red page stays visible at 75, and the line covers
  // 61, one unit inside the left side.
  ASSERT_TRUE(dkPageDrawRect(edited.page(), {40, 60, 10, 90}, {nullptr, &colour, 4}));
  ASSERT_TRUE(dkPageDrawRect(edited.page(), {40, 110, 10, 140}, {&colour, nullptr}));
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "PPPP");
  EXPECT_EQ(edited.Colour(20, 20), "000000");
  EXPECT_EQ(edited.Colour(75, 20), kRed);
  EXPECT_EQ(edited.Colour(61, 20), kGreen);
  EXPECT_EQ(edited.Colour(120, 20), kGreen);
}

// Only the edited place of a form changes; its other place on the page, and other pages, draw the old one.
TEST(PaintEdits, FormsAreWrittenForTheirPlace) {
  // The second place turns the form by 90 degrees as well as doubling it. A point (x, y) goes to
  // (2x, 2y) in the first place and to (180 - 2y, 2x) in the second.
  PdfBuilder pdf = PdfBuilder::Page("0.4 w 0 0 1 RG q 2 0 0 2 0 0 cm /Fm Do Q q 0 2 -2 0 180 0 cm /Fm Do Q",
                                    "/XObject<</Fm 5 0 R>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[0 0 40 45]/Matrix[1 0 0 1 2 3]/Resources<</XObject<</In 6 0 "
      "R>>/Font<</F<</Type/Font"
      "/Subtype/Type1/BaseFont/Helvetica>>>>/Pattern<</P<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB"
      "/Coords[0 0 30 0]/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>>>>>",
      "/Pattern cs /P scn 0 0 30 10 re f 0 12 m 30 12 l S 1 0 0 rg 0 15 10 10 re f BT /F 8 Tf 0 30 Td (Form) Tj ET /In "
      "Do");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 40 45]/Resources<<>>", "1 0 0 rg 20 15 10 10 re f");
  EditedPage edited(pdf);
  const std::string tree = "form(clip(PPPTform(clip(P))))";
  ASSERT_EQ(edited.Tree(), tree + tree);
  // The centre of the red square, (5, 20), becomes (7, 23) through the form's own matrix. This is
  // where the second place draws it, noted before any edit.
  const std::string other = edited.Colour(180 - 2 * 23, 2 * 7);
  // Counted with form and clip as 0 and 1, this is the red square in the first place. Index 8 is
  // the square of the nested form, and the second place begins at 9.
  DKVisual* square = edited.At(4);
  DKVisual* inner = edited.At(8);
  dkVisSetFillColour(edited.page(), square, green(edited));
  dkVisSetFillColour(edited.page(), inner, green(edited));
  // The object with the gradient is moved as well, so the form that gets written holds both new
  // colours and a pattern with a new position.
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(2), dkMatrixTranslation(4, 0)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(2 * 7, 2 * 23), kGreen);
  EXPECT_EQ(edited.Colour(2 * 27, 2 * 23), kGreen);
  EXPECT_EQ(edited.Colour(180 - 2 * 23, 2 * 7), other);
  // Two forms are named by the page: the edited one for the first place, and the old one, which
  // the second place still draws.
  EXPECT_EQ(dkDictGetDict(edited.page()->resources, DKN.XObject)->count, 2U);

  // Saved again without a change, the form stays the object that it is.
  const DKRef form = static_cast<DKGroup*>(edited.At(0))->form->dict->ref;
  // The page is marked without being edited, so that saving has to deal with its content again.
  // Were the form written anew each time, its reference would change and every save would add a
  // copy.
  dkPageSetChanged(edited.page());
  const TempFolder folder;
  ASSERT_EQ(dkDocSave(edited.doc(), folder.file("again.pdf")), 0);
  EXPECT_EQ(static_cast<DKGroup*>(edited.At(0))->form->dict->ref, form);
}

// A new colour goes into the space of the old one and still looks like itself; a spot colour cannot hold it.
TEST(PaintEdits, ColoursKeepTheirSpace) {
  EditedPage edited(PdfBuilder::Page(
      "0 0 0 1 k 0 0 20 20 re f /Lab cs 50 0 0 scn 20 0 20 20 re f /Cal cs 0 0 0 scn 40 0 20 20 re f "
      "/Spot cs 1 scn 1 0 0 RG 60 0 20 20 re f 0 g 0 G 80 0 20 20 re f",
      "/ColorSpace<</Lab[/Lab<</WhitePoint[0.9505 1 1.089]/Range[-128 127 -128 127]>>]/Cal[/CalRGB<</WhitePoint[0.9505 "
      "1 1.089]/Gamma[1.8 1.8 1.8]/Matrix[0.4497 0.2446 0.0252 0.3163 0.6720 0.1412 0.1845 0.0833 0.9227]>>]"
      "/Spot[/Separation/Gold/DeviceCMYK<</FunctionType 2/Domain[0 1]/C0[0 0 0 0]/C1[0 0.2 1 0]/N 1>>]>>"));
  // No component is 0 or 1, so a channel that got lost or clipped on the way through another space
  // shows up.
  constexpr double kTeal[] = {0.2, 0.6, 0.6};
  const DKColour teal = dkPageMakeColour(edited.page(), Family::RGB, kTeal);
  // In the order of the squares: CMYK and Lab stay, CalRGB counts as ICC, the spot colour gives
  // way to RGB, and the black given as grey turns to CMYK on this page, which uses inks elsewhere.
  constexpr Family kFamilies[] = {Family::CMYK, Family::Lab, Family::ICC, Family::RGB, Family::CMYK};
  // The last argument asks for the space of the old colour to be kept where that is possible.
  for (int i = 0; i < 5; ++i) dkVisSetFillColour(edited.page(), edited.At(i), teal, true);
  edited.SaveAndReopen();
  for (int i = 0; i < 5; ++i) {
    const DKColour& colour = edited.At(i)->gstate->fill;
    EXPECT_EQ(colour.space->family, kFamilies[i]) << i;
    // Converting to another space and back is not exact, hence the wide tolerance.
    EXPECT_NEAR(colour.rgb().r, 0.2, 0.05) << i;
    EXPECT_NEAR(colour.rgb().g, 0.6, 0.05) << i;
    EXPECT_NEAR(colour.rgb().b, 0.6, 0.05) << i;
  }
}

// Where nothing is printed in inks, a colour that was black until now is the one that was chosen.
TEST(PaintEdits, ColoursOfScreensStayWhereNothingIsMixedOfInks) {
  EditedPage edited(PdfBuilder::Page("0 g 0 G 0 0 20 20 re f"));
  // Inside this test the name hides the hex string kBlue from the top.
  constexpr double kBlue[] = {0, 0, 1};
  dkVisSetFillColour(edited.page(), edited.At(0), dkPageMakeColour(edited.page(), Family::RGB, kBlue), true);
  const DKRGB blue = edited.At(0)->gstate->fill.rgb();
  // Compared exactly and not with a tolerance: a detour through inks would not return a pure blue.
  EXPECT_EQ(std::tuple(blue.r, blue.g, blue.b), std::tuple(0, 0, 1));
}

// A form that could only be read in part cannot be written, and one change in it would keep the document from being
// saved. Whatever is done to it, alone or among others, leaves its content alone.
TEST(PaintEdits, DamagedFormsStayAsTheyAre) {
  // The thousand spaces put the cut at 500 bytes well behind the last operator. The square and the
  // image can still be read, as the tree below confirms, while the stream itself ends too early.
  const std::string content = "1 0 0 rg 0 0 40 40 re f q 20 0 0 20 50 0 cm /I Do Q " + std::string(1000, ' ');
  PdfBuilder pdf = PdfBuilder::Page("0 0 1 rg 100 0 40 40 re f /Fm Do", "/XObject<</Fm 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 200 100]/Resources<</XObject<</I 6 0 R>>>>/Filter/FlateDecode",
                dkFlateEncode(content, 0).substr(0, 500));
  std::string samples;
  for (int i = 0; i < 64 * 64; ++i) samples += "00FF00";
  pdf.AddStream("/Subtype/Image/Width 64/Height 64/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode",
                samples + ">");
  // Each edit gets the page, the group made around both objects, and the image inside the damaged
  // form. Removing or taking out the image must report an error; the other edits may pass over the
  // form.
  const std::pair<const char*, std::function<void(DKPage*, DKVisual*, DKVisual*)>> edits[] = {
      {"colour", [](DKPage* p, DKVisual* v,
                    DKVisual*) { dkVisSetFillColour(p, v, dkPageMakeColour(p, Family::RGB, kGreenValues)); }},
      {"lines", [](DKPage* p, DKVisual* v,
                   DKVisual*) { dkVisSetStrokeColour(p, v, dkPageMakeColour(p, Family::RGB, kGreenValues)); }},
      {"opacity", [](DKPage* p, DKVisual* v, DKVisual*) { dkVisSetOpacity(p, v, 0.5); }},
      {"multiply", [](DKPage* p, DKVisual*, DKVisual*) { dkPageMultiplyImages(p, dkPageGetContent(p)->root); }},
      {"move", [](DKPage* p, DKVisual* v, DKVisual*) { dkVisualTransform(p, v, dkMatrixTranslation(0, 20)); }},
      {"delete", [](DKPage* p, DKVisual*, DKVisual* inner) { EXPECT_NE(dkPageRemoveVisObject(p, inner), 0); }},
      {"take out", [](DKPage* p, DKVisual* v,
                      DKVisual* inner) { EXPECT_NE(dkVisMoveChainAfter(p, v->parent, v, inner, inner), 0); }},
      {"resample", [](DKPage* p, DKVisual*, DKVisual* inner) {
         DKResampleSettings settings;
         // 64 pixels on 20 points are about 230 dots an inch, far above this limit. The image is
         // thus left alone because of its form and not because it is coarse enough, and that
         // counts as success.
         settings.colour.limit = 36;
         EXPECT_EQ(DKImageResampler(settings).Resample(p, static_cast<DKImage*>(inner)), 0);
       }}};
  for (const auto& [name, edit] : edits) {
    SCOPED_TRACE(name);
    // Every edit starts from a fresh document, so one that damages something cannot hide or cause
    // the failure of the next.
    EditedPage edited(pdf);
    ASSERT_EQ(edited.Tree(), "Pform(clip(PI))");
    DKGroup* group;
    // The group takes index 0 and moves the rest along: the blue square is 1, the form 2, its clip
    // 3, its square 4 and the image 5.
    ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(0), edited.At(1), group), 0);
    edit(edited.page(), group, edited.At(5));
    edited.SaveAndReopen();
  }
}

TEST(PaintEdits, GradientsBecomeShapesThatTakeAColour) {
  EditedPage edited(PdfBuilder::Page(
      "q 10 10 40 40 re 20 20 20 20 re W* n /S sh Q q 60 10 40 40 re W n /S sh 1 0 0 rg 70 0 10 30 re f Q",
      "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Extend[true true]/Coords[0 0 60 30]/Function"
      "<</FunctionType 2/Domain[0 1]/N 1/C0[0 1 0]/C1[1 1 0]>>>>>>"));
  const double blue[] = {0, 0, 1};
  const DKColour colour = dkPageMakeColour(edited.page(), DKColourSpace::Family::RGB, blue);
  // The indices fit only in this order. At first the clips are 0 and 2 with the gradients at 1 and
  // 3; once the first clip is gone, the second gradient is at 2.
  for (const int index : {1, 2}) {  // the first one loses its clip
    // The gradient is replaced by another object, so the colour has to go to the one returned.
    DKVisual* shape = dkVisReplaceGradients(edited.page(), edited.At(index));
    ASSERT_EQ(shape->kind, DKVisualKind::Path);
    dkVisSetFillColour(edited.page(), shape, colour);
  }
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Colour(15, 15), "0000FF");
  // The clip was two squares with the even-odd rule. The new path has to take over that rule too,
  // or the inner square would be filled.
  EXPECT_EQ(edited.Colour(30, 30), "FFFFFF") << "its hole";
  EXPECT_EQ(edited.Colour(95, 45), "0000FF");
  EXPECT_EQ(edited.Colour(75, 25), "FF0000") << "what lay above it still does";
}
