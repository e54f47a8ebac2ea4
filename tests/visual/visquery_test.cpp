// What is hit at a point or by a rectangle, and where objects are.
#include "dkd/visual/dkvisquery.h"

#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "global/quaddrag.h"
#include "tests/visual/editedpage.h"

TEST(VisQuery, PointsHitWhatIsSeen) {
  const EditedPage edited(PdfBuilder::Page(
      "0 0 40 40 re f 50 0 40 40 re S 100 0 40 40 re 110 10 20 20 re f* 150 0 m 150 60 190 60 190 0 c f "
      "q 0 50 20 20 re W n 0 50 60 40 re f Q 0.7071 0.7071 -0.7071 0.7071 120 50 cm 0 0 40 10 re f"));
  // The numbers of objects are those of At(), where a clip counts too: the clip is 4, the shape in
  // it 5 and the turned one 6.
  struct Case {
    double x, y;
    int object;  // -1: nothing
    double zoom = 1;
  };
  // At a zoom of 1 a point may miss by 5, so (44, 20) still hits the square that ends at 40. The
  // middle of the frame and the hole of the ring are 20 and 10 from the nearest line, too far for
  // that. The curve reaches a height of 45 in its middle, so (170, 44) is inside it and (152, 44)
  // is not.
  constexpr Case kCases[] = {
      {20, 20, 0},
      {44, 20, 0},
      {44, 20, -1, 4},  // five pixels beside it, not five points
      {70, 20, -1},
      {50, 20, 1},
      {120, 20, -1},
      {105, 20, 2},
      {170, 44, 3},
      {152, 44, -1},
      {10, 60, 5},
      {40, 60, -1},  // clipped away
      {120 + 14, 50 + 21, 6, 4},
      {120 + 24, 50 + 3, -1, 4},  // in its box, but beside the turned shape
  };
  for (const Case& c : kCases) {
    DKVisual* found = dkPageFindObjectAt(edited.page(), {c.x, c.y}, c.zoom);
    EXPECT_EQ(found, c.object < 0 ? nullptr : edited.At(c.object)) << c.x << ' ' << c.y;
  }
}

TEST(VisQuery, RectanglesHitWhatIsSeen) {
  const EditedPage edited(
      PdfBuilder::Page("10 10 80 80 re S 10 10 m 90 90 l S q 100 0 20 20 re W n 100 0 90 90 re f Q"));
  // The rectangles are given as top, left, bottom, right. The third one lies within the bounds of
  // the diagonal line but not on it, so a test of bounds alone would fail.
  const auto hits = [&](int object, const Rect& rect) { return dkVisHitRect(edited.At(object), rect); };
  EXPECT_FALSE(hits(0, {60, 40, 40, 60})) << "inside an empty frame";
  EXPECT_TRUE(hits(1, {60, 40, 40, 60}));
  EXPECT_FALSE(hits(1, {40, 60, 20, 80}));
  EXPECT_TRUE(hits(0, {95, 5, 5, 95}));
  EXPECT_TRUE(hits(3, {10, 105, 5, 110}));
  EXPECT_FALSE(hits(3, {60, 150, 50, 160})) << "clipped away";
  Rect seen;
  ASSERT_TRUE(dkVisGetVisibleRect(edited.page(), edited.At(3), seen));
  EXPECT_TRUE(rectEqual(seen, {20, 100, 0, 120}));
  EXPECT_EQ(dkVisGetClipPath(edited.At(3)), edited.At(2));
}

TEST(VisQuery, AnglesAndQuads) {
  const EditedPage edited(
      PdfBuilder::Page("10 10 m 50 50 l S 10 10 m 90 10 l S q 0.866025 0.5 -0.5 0.866025 100 10 cm 0 0 40 20 re f "
                       "BT /F 10 Tf 0 30 Td (Text) Tj ET Q",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  constexpr double kAngles[] = {45, 0, 30, 30};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(dkVisGetAngle(edited.At(i)), kAngles[i], 0.01) << i;
  const Quad quad = dkVisGetQuad(edited.At(2));
  EXPECT_TRUE(pointsNear(quad.p[0], {100, 10}, 0.01));
  // The side from corner 0 to corner 3 is the base of the shape: 40 long at 30 degrees, it ends at
  // 100 + 40 * 0.866 = 134.641 and 10 + 40 * 0.5 = 30.
  EXPECT_TRUE(pointsNear(quad.p[3], {134.641, 30}, 0.01));
}

TEST(VisQuery, FramesTurnAndSlantWithWhateverIsInThem) {
  // A drop, a star of lines, a word, and a group of two squares, which the file keeps as such.
  EditedPage edited(PdfBuilder::Page(
      "10 20 m 10 50 50 50 50 20 c h f 1 w 70 20 m 100 25 l 80 50 l 75 30 l s BT /F 20 Tf 120 20 Td (Word) Tj ET "
      "0 60 20 20 re f 40 70 20 20 re S",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  DKGroup* group = nullptr;
  ASSERT_EQ(dkGroupCreate(edited.page(), edited.At(3), edited.At(4), group), 0);
  Quad before[4];
  for (int i = 0; i < 4; ++i) {
    before[i] = dkVisGetFrame(edited.At(i));
    // Both matrices are made from the frame as it was before either is applied. The skew is in
    // degrees, the rotation in radians.
    for (const DKMatrix& matrix : {quadSkewTo(before[i], 20), dkMatrixRotateAbout(0.5, quadCentre(before[i]))})
      ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(i), matrix), 0);
  }
  // After this the frames must come from what the file holds, not from anything remembered about
  // the two steps.
  edited.SaveAndReopen();
  for (int i = 0; i < 4; ++i) {
    const Quad leaning = dkVisGetFrame(edited.At(i));
    EXPECT_NEAR(quadGetSkew(leaning), 20, 0.05) << i;
    EXPECT_NEAR(quadGetAngle(leaning), radToDeg(0.5), 0.05) << i;
    // The steps are undone in reverse, the rotation first, since turning and slanting can't be
    // swapped. The frame is then asked for again, because the skew has to be measured on the
    // object as it now stands.
    ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(i), dkMatrixRotateAbout(-0.5, quadCentre(leaning))), 0);
    ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(i), quadSkewTo(dkVisGetFrame(edited.At(i)), 0)), 0);
    const Quad after = dkVisGetFrame(edited.At(i));
    for (int k = 0; k < 4; ++k) EXPECT_TRUE(pointsNear(after.p[k], before[i].p[k], 0.1)) << i << ' ' << k;
  }
}
