// What paths are made of, and how far they reach.
#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpathgeom.h"
#include "dkd/visual/dkpathshape.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"

namespace {

// The paths belong to the document in doc_. Each call of Paths() replaces it, so pointers and
// references from an earlier call must not be used afterwards.
class PathShape : public testing::Test {
 protected:
  /// The paths that the content paints.
  std::vector<DKPathObject*> Paths(const char* content) {
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(PdfBuilder::Page(content).File()), {}, doc_), 0);
    std::vector<DKPathObject*> paths;
    DKGroup* root = dkPageGetContent(dkDocGetPage(doc_.get(), 0))->root;
    // Walks the whole tree, so paths inside groups and clips are found too, in the order of
    // painting.
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind == DKVisualKind::Path) paths.push_back(static_cast<DKPathObject*>(each));
    }
    return paths;
  }
  std::unique_ptr<DKDoc> doc_;
};

}  // namespace

// A rule of many that are one path goes as a whole; the side of a box gets longer anywhere.
TEST_F(PathShape, LinesOfATableStayAsThinAsTheyAre) {
  const DKPath& lines = Paths("10 90 100 1.5 re 10 70 100 1.5 re f")[0]->path;
  // The lower rule covers 70 to 71.5, and a height inside it moves up to its top. Between the
  // rules, at 80, and within the tall box the height stays as it is.
  EXPECT_NEAR(dkPathGetLengthenHeight(lines, lines.points, 71), 71.5, 0.1);
  EXPECT_EQ(dkPathGetLengthenHeight(lines, lines.points, 80), 80);
  const DKPath& box = Paths("10 10 100 90 re f")[0]->path;
  EXPECT_EQ(dkPathGetLengthenHeight(box, box.points, 71), 71);
}

TEST_F(PathShape, CountsSegments) {
  const auto stats = [&](const char* content) { return pathSegmentStats(Paths(content)[0]->path); };
  PathStats s = stats("10 20 100 50 re f");
  // Top, left, bottom, right: 20 + 50 = 70 above and 10 + 100 = 110 on the right.
  EXPECT_TRUE(rectEqual(s.bounds, {70, 10, 20, 110}));
  EXPECT_EQ(s.rectangles, 1);
  EXPECT_EQ(s.segments, 1);
  s = stats("0 0 m 100 0 l 100 50 l S");
  EXPECT_EQ(s.lines, 2);
  EXPECT_FALSE(s.curved());
  // A single line that is clearly slanted counts as curved, though it has no curve in it.
  EXPECT_TRUE(stats("0 0 m 100 30 l S").curved());
  EXPECT_FALSE(stats("0 0 m 8 5 l 100 9 l S").slanted) << "too short, and nearly level";
  // The control points lie on one line, but the operator decides here and not the shape.
  EXPECT_TRUE(stats("0 0 m 1 1 2 2 3 3 c S").curved());
  const std::vector<Rect> boxes = dkPathComputeBBoxes(Paths("1 1 5 5 re 20 20 m 30 40 l S")[0]->path);
  // One box for each subpath, not one around both.
  ASSERT_EQ(boxes.size(), 2U);
  EXPECT_TRUE(rectEqual(boxes[1], {40, 20, 20, 30}));
}

TEST_F(PathShape, KnowsStraightLines) {
  const auto paths = Paths("0 0 m 10 10 l 20 20 l S 0 0 m 10 10 l 20 5 l S");
  EXPECT_TRUE(dkPathIsStraight(paths[0]->path));
  EXPECT_FALSE(dkPathIsStraight(paths[1]->path));
}

TEST_F(PathShape, TellsHowFarItReaches) {
  const auto paths = Paths("10 0 m 50 40 l 90 0 l h f 0 20 m 60 20 l S");
  Point left, right;
  ASSERT_TRUE(dkPathExtentAtHeight(paths[0]->path, {0, 20}, 0, 0, left, right));
  // Half way up a triangle of height 40 each side has come in by half of its 40 units: 10 + 20 and
  // 90 - 20.
  EXPECT_NEAR(left.x, 30, 1e-9);
  EXPECT_NEAR(right.x, 70, 1e-9);
  EXPECT_FALSE(dkPathExtentAtHeight(paths[0]->path, {0, 41}, 0, 0, left, right));
  // The last number is how far the line reaches to each side. With 3, the line at 20 covers
  // heights up to 23 and ends at 60 + 3.
  ASSERT_TRUE(dkPathExtentAtHeight(paths[1]->path, {0, 22}, 0, 3, left, right)) << "the line is thick";
  EXPECT_NEAR(right.x, 63, 1e-9) << "with square ends";
  // At 90 degrees the extent is measured upwards through the point, from the base to the tip.
  ASSERT_TRUE(dkPathExtentAtHeight(paths[0]->path, {50, 0}, 90, 0, left, right));
  EXPECT_NEAR(left.y, 0, 1e-9);
  EXPECT_NEAR(right.y, 40, 1e-9);
}
