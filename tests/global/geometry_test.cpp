/*
 * Checks affine matrices, rectangles and quads against small numbers worked out by hand.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "global/quad.h"

TEST(Geometry, MatricesConcatenateInvertAndTurn) {
  DKMatrix inverse;
  ASSERT_TRUE(calcInverseMatrix(inverse, {2, 0, 0, 4, 10, 20}));
  EXPECT_TRUE(dkMatrixIsIdentity(dkMatrixConcat(inverse, {2, 0, 0, 4, 10, 20})));
  // The determinant is 1 * 4 - 2 * 2 = 0, so there is no inverse.
  EXPECT_FALSE(calcInverseMatrix(inverse, {1, 2, 2, 4, 0, 0}));
  const Point p = dkPointTransform({2, 1}, dkMatrixRotateAbout(std::numbers::pi / 2, {1, 1}));
  EXPECT_TRUE(pointsEqual(p, {1, 2}));
  const DKMatrix m = dkMatrixConcat({2, 0, 0, 2, 0, 0}, dkMatrixTranslation(5, 0));
  // (1, 1) doubles to (2, 2) and then moves to (7, 2); the other order would give (12, 2).
  EXPECT_TRUE(pointsEqual(dkPointTransform({1, 1}, m), {7, 2})) << "the first matrix applies first";
}

TEST(Geometry, RectanglesThatOnlyTouchHaveNoCommonArea) {
  const Rect a{10, 0, 0, 10}, b{10, 10, 0, 20};
  Rect common{1, 1, 1, 1};
  EXPECT_FALSE(rectIntersect(common, a, b));
  EXPECT_TRUE(rectEqual(common, {}));
  EXPECT_TRUE(rectOverlapX(a, b));
  std::vector<Rect> rects{{10, 0, 0, 10}, {5, 2, 2, 5}, {}};
  // The second rectangle lies inside the first and the third is empty, so one remains.
  rectListSimplify(rects);
  EXPECT_EQ(rects.size(), 1u);
}

TEST(Geometry, QuadsKnowTheirAngle) {
  for (double angle : {0.0, 30.0, 90.0, 180.0, -90.0}) {
    Quad q = quadFromRect({10, 0, 0, 40});
    dkQuadRotateAbout(q, angle, {3, 4});
    EXPECT_NEAR(quadGetAngle(q), angle, 1e-6);
    double width, height;
    quadGetSize(q, width, height);
    EXPECT_NEAR(width, 40, 1e-9);
    EXPECT_NEAR(height, 10, 1e-9);
    EXPECT_TRUE(quadContainsPoint(q, quadCentre(q)));
  }
  // Two of the four sides have no length here, so only an upright side can give the angle.
  EXPECT_NEAR(quadGetAngle({{{0, 0}, {0, 5}, {0, 5}, {0, 0}}}), 0, 1e-9) << "the left edge decides";
}
