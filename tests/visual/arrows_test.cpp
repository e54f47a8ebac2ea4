// Arrow heads of lines.
#include "dkd/visual/dkarrows.h"

#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

DKPathObject* lineOf(const EditedPage& page) {
  DKVisual* each = page.At(0);
  while (each->kind != DKVisualKind::Path) each = static_cast<DKGroup*>(each)->first;
  return static_cast<DKPathObject*>(each);
}

}  // namespace

TEST(Arrows, ShortenTheLineAndGiveItsLengthBack) {
  EditedPage edited(PdfBuilder::Page("2 w 1 0 0 RG 20 50 m 160 50 l S 0 0 5 5 re f"));
  DKPathObject* line = lineOf(edited);
  ASSERT_EQ(dkPathSetArrows(edited.page(), line, 1, 8), 0);
  EXPECT_EQ(edited.Tree(), "group(PPP)P");
  EXPECT_NEAR(line->path.points[1].x, 155, 1e-9) << "half of 3 x 2 + 4";
  EXPECT_EQ(edited.Colour(152, 51), "FF0000") << "the head is filled with the line's colour";
  EXPECT_EQ(edited.Colour(20.5, 53), "FF0000");
  EXPECT_EQ(edited.Colour(152, 54), "FFFFFF");

  edited.SaveAndReopen();
  line = lineOf(edited);
  EXPECT_EQ(dkPathGetArrowStyles(line).end, 8);
  EXPECT_TRUE(dkPathIsArrowHead(line->next));
  EXPECT_EQ(dkPathSetArrows(edited.page(), line, -1, 0), 0);
  EXPECT_NEAR(line->path.points[1].x, 160, 0.001);
  EXPECT_EQ(edited.Tree(), "group(PP)P");
  EXPECT_EQ(dkPathSetArrows(edited.page(), line, 0, -1), 0);
  EXPECT_EQ(edited.Tree(), "PP");
  EXPECT_NEAR(line->path.points[0].x, 20, 0.001);
  EXPECT_NE(dkPathSetArrows(edited.page(), line, 11, 0), 0);
}

TEST(Arrows, FollowTheirLine) {
  EditedPage edited(PdfBuilder::Page("2 w 20 50 m 160 50 l S"));
  DKPathObject* line = lineOf(edited);
  ASSERT_EQ(dkPathSetArrows(edited.page(), line, 0, 8), 0);
  dkVisSetLineWidth(edited.page(), line->parent, 4);
  EXPECT_NEAR(line->path.points[1].x, 152, 1e-9) << "half of 3 x 4 + 4";
  const double blue[] = {0, 0, 1};
  dkVisSetStrokeColour(edited.page(), line->parent, dkPageMakeColour(edited.page(), DKColourSpace::Family::RGB, blue));
  EXPECT_EQ(edited.Colour(150, 52), "0000FF");
  ASSERT_EQ(dkVisualTransform(edited.page(), line->parent, {0.5, 0, 0, 1, 0, 0}, 1), 0);
  EXPECT_NEAR(line->path.points[1].x, 72, 1e-9) << "the head keeps its size";
  ASSERT_TRUE(dkPathSetLineEnds(edited.page(), line, {20, 20}, {20, 90}));
  EXPECT_NEAR(line->path.points[1].y, 82, 1e-9);
  EXPECT_EQ(edited.Colour(20, 85), "0000FF");
  EXPECT_EQ(edited.Tree(), "group(PP)");
}

TEST(Arrows, ShortLinesKeepTheirPlace) {
  EditedPage edited(PdfBuilder::Page("4 w 20 50 m 30 50 l S 1 J 60 50 m 60 50 l S"));
  DKPathObject* line = lineOf(edited);
  auto* dot = static_cast<DKPathObject*>(edited.At(1));
  ASSERT_EQ(dkPathSetArrows(edited.page(), line, 8, 8), 0);
  ASSERT_EQ(dkPathSetArrows(edited.page(), dot, 0, 8), 0);
  EXPECT_EQ(edited.Tree(), "group(PPP)group(P)") << "a dot has no direction";
  dkVisSetLineWidth(edited.page(), line->parent, 5);
  ASSERT_EQ(dkPathSetArrows(edited.page(), line, 0, 0), 0);
  EXPECT_NEAR(line->path.points[0].x, 20, 1e-6);
  EXPECT_NEAR(line->path.points[1].x, 30, 1e-6);
}

TEST(Arrows, AllStylesCanBeTakenOff) {
  for (int style = 1; style <= kLastArrowStyle; ++style) {
    SCOPED_TRACE(style);
    EditedPage edited(PdfBuilder::Page("3 w 20 50 m 60 90 120 90 160 50 c S"));
    DKPathObject* line = lineOf(edited);
    const Rect before = line->bbox;
    ASSERT_EQ(dkPathSetArrows(edited.page(), line, style, style), 0);
    EXPECT_EQ(edited.Tree(), "group(PPP)");
    ASSERT_EQ(dkPathSetArrows(edited.page(), line, 0, 0), 0);
    EXPECT_TRUE(rectEqual(line->bbox, before));
  }
}
