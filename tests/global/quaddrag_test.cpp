/*
 * Checks the matrices that dragging a frame's handles produces, by following single points through
 * them. Stretching, slanting and skewing each take a Quad and return a DKMatrix, which is applied
 * to a corner or to the whole frame before the result is measured. Several cases are repeated on a
 * turned frame, where they must hold along its own edges.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "global/quaddrag.h"

namespace {

// Sine and cosine of 45 degrees, so a matrix made of it turns without scaling.
constexpr double kRoot = 0.70710678118654752;

Quad turned(Quad quad, double degrees) {
  dkQuadRotateAbout(quad, degrees, {});
  return quad;
}

bool leads(const DKMatrix& matrix, Point from, Point to) {
  return pointsNear(dkPointTransform(from, matrix), to, 1e-6);
}

}  // namespace

TEST(QuadDrag, HandlesStretchFromTheOppositeOne) {
  // It reaches from (10, 10) to (50, 30), so corner 2 is at (50, 30) and corner 0 opposite.
  const Quad box = quadFromRect({30, 10, 10, 50});  // 40 by 20
  // Dragging corner 2 by (-80, 10) makes the width 40 - 80 = -40, so x becomes 10 - 40 = -30. For
  // the even drag by (20, -10), the part along the diagonal (40, 20) is (800 - 200) / 2000 = 0.3,
  // hence the factor 1.3 and the corner (10 + 52, 10 + 26).
  const struct {
    QuadHandle handle;
    Point by;
    bool evenly;
    Point from, to;  // of a corner of the frame
  } cases[] = {
      {{QuadHandle::Corner, 2}, {40, 20}, false, {50, 30}, {90, 50}},
      {{QuadHandle::Corner, 2}, {-80, 10}, false, {50, 30}, {-30, 40}},  // mirrored
      {{QuadHandle::Corner, 2}, {-40, 10}, false, {50, 30}, {50, 40}},   // it cannot become flat
      {{QuadHandle::Corner, 0}, {10, 5}, false, {50, 30}, {50, 30}},     // the opposite one stays
      {{QuadHandle::Side, 2}, {10, 99}, false, {50, 10}, {60, 10}},      // one way only
      {{QuadHandle::Side, 1}, {99, -30}, false, {10, 30}, {10, 0}},      // past the other side
      {{QuadHandle::Corner, 2}, {40, 20}, true, {50, 30}, {90, 50}},     // along the diagonal
      {{QuadHandle::Corner, 2}, {20, -10}, true, {50, 30}, {62, 36}},    // 1.3 of it
      {{QuadHandle::Corner, 2}, {-80, 0}, true, {50, 30}, {-30, 30}},    // mirrored one way
  };
  for (const auto& each : cases) {
    const std::string where = std::to_string(&each - cases);
    EXPECT_TRUE(leads(quadStretch(box, each.handle, each.by, each.evenly), each.from, each.to)) << where;
    // A turned frame does the same along its own edges.
    Point by = each.by, from = each.from, to = each.to;
    // The drag is turned about the origin like the frame and the points, so one table serves both.
    for (Point* p : {&by, &from, &to}) dkPointRotateAbout(*p, 30, {});
    EXPECT_TRUE(leads(quadStretch(turned(box, 30), each.handle, by, each.evenly), from, to)) << where;
  }
}

TEST(QuadDrag, SidesSlant) {
  const Quad box = quadFromRect({20, 0, 0, 40});
  EXPECT_TRUE(leads(quadSlant(box, 1, {20, 99}), {0, 20}, {20, 20}));
  EXPECT_TRUE(leads(quadSlant(box, 1, {20, 99}), {0, 0}, {0, 0}));
  // 9 across a height of 20 leans by about 24 degrees, and steps of M_PI / 12, or 15 degrees,
  // round that to 30.
  EXPECT_NEAR(quadGetSkew(dkQuadTransform(box, quadSlant(box, 1, {9, 0}, M_PI / 12))), 30, 1e-6);
  for (const double angle : {0.0, 30.0}) {
    const Quad leaning = dkQuadTransform(turned(box, angle), quadSkewTo(turned(box, angle), 20));
    EXPECT_NEAR(quadGetSkew(leaning), 20, 1e-6);
    EXPECT_NEAR(quadGetAngle(leaning), angle, 1e-6);
    EXPECT_NEAR(quadGetSkew(dkQuadTransform(leaning, quadSkewTo(leaning, 0))), 0, 1e-6) << "upright again";
  }
}

TEST(QuadDrag, LinesWidenByTheFactorNearerToOne) {
  EXPECT_NEAR(dkMatrixGetLineScale({3, 0, 0, 1, 5, 5}), 1, 1e-9);
  // The signs do not count: of 3 and 2, the factor 2 is nearer to one.
  EXPECT_NEAR(dkMatrixGetLineScale({-3, 0, 0, 2, 0, 0}), 2, 1e-9);
  EXPECT_NEAR(dkMatrixGetLineScale({kRoot, kRoot, -kRoot, kRoot, 0, 0}), 1, 1e-9) << "turned";
  EXPECT_NEAR(dkMatrixGetLineScale({0.5, 0, 0, 0.5, 0, 0}), 0.5, 1e-9);
}
