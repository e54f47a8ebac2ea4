#include "dkd/visual/dkborder.h"

#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

const std::string kFonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

DKVisual* framed(const EditedPage& edited, DKVisual* visual, const DKFrame& frame) {
  DKVisual* group = nullptr;
  EXPECT_EQ(dkVisAddBorderBackground(edited.page(), visual, frame, group), 0);
  return group;
}

// As far as the frame is painted.
Rect outside(const DKVisual* group) {
  const auto* border = static_cast<const DKPathObject*>(static_cast<const DKGroup*>(group)->last);
  Rect box = dkPathGetBounds(border->path);
  rectGrow(box, dkVisGetLineWidth(border) / 2, dkVisGetLineWidth(border) / 2);
  return box;
}

}  // namespace

TEST(Border, LiesHalfItsWidthOutsideWhateverHappens) {
  EditedPage edited{PdfBuilder::Page("20 20 40 20 re f")};
  DKVisual* group = framed(edited, edited.At(0), {DKFrame::Border, 4});
  EXPECT_NEAR(outside(group).left, 16, 0.01);
  ASSERT_EQ(dkVisualTransform(edited.page(), group, {2, 0, 0, 1, 0, 0}), 0);
  EXPECT_NEAR(outside(group).left, 36, 0.01) << "as wide as it was";
  EXPECT_NEAR(outside(group).right, 124, 0.01);
  edited.SaveAndReopen();
  group = edited.At(0);
  EXPECT_NEAR(dkVisGetBorderWidth(group), 4, 0.001);
  ASSERT_EQ(dkVisualTransform(edited.page(), group, dkMatrixRotateAbout(0.5, {80, 30})), 0);
  const Quad frame = dkVisGetFrame(dkVisWithoutBorder(group));
  const DKPath& path = static_cast<const DKPathObject*>(static_cast<DKGroup*>(group)->last)->path;
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(pointsDistance(path.points[i], frame.p[i]), 2 * M_SQRT2, 0.01);
}

TEST(Border, LinesHaveOneGroundInCommon) {
  EditedPage edited{
      PdfBuilder::Page("BT /F 10 Tf 20 80 Td (One) Tj 0 -12 Td (and two) Tj 100 -50 Td (Elsewhere) Tj ET", kFonts)};
  const std::string before = edited.Tree();
  std::vector<DKVisual*> groups;
  const std::vector<DKVisual*> texts{edited.At(0), edited.At(1), edited.At(2)};
  ASSERT_EQ(dkVisListAddBackground(edited.page(), texts, {.kind = DKFrame::Background}, groups), 0);
  EXPECT_EQ(edited.Tree(), "group(PTT)group(PT)");
  const auto ground = [&] {
    return dkPathGetBounds(static_cast<DKPathObject*>(static_cast<DKGroup*>(groups[0])->first)->path);
  };
  EXPECT_NEAR(ground().right, rectFromQuad(dkVisGetQuad(texts[1])).right, 0.01);
  EXPECT_GT(ground().top, 85);
  // The text becomes longer.
  static_cast<DKText*>(texts[0])->size = 40;
  Rect area;
  EXPECT_TRUE(dkVisFitBorder(edited.page(), texts[0], area));
  EXPECT_NEAR(ground().right, rectFromQuad(dkVisGetQuad(texts[0])).right, 0.01);
  EXPECT_FALSE(dkVisFitBorder(edited.page(), texts[0], area));
  for (DKVisual* each : groups)
    ASSERT_EQ(dkVisRemoveBorderBackground(edited.page(), each, DKFrame::Background, each), 0);
  EXPECT_EQ(edited.Tree(), before);
}

TEST(Border, ComesOffWithoutATrace) {
  EditedPage edited{
      PdfBuilder::Page("BT /F 20 Tf 20 50 Td (Text) Tj ET q 100 20 30 30 re W n 90 20 60 60 re f Q", kFonts)};
  const std::string before = edited.Tree();
  DKVisual* text = framed(edited, edited.At(0), {DKFrame::Border, 1});
  text = framed(edited, text, {DKFrame::Border, 2});
  text = framed(edited, text, {.kind = DKFrame::Background, .white = false});
  EXPECT_EQ(edited.Tree(), "group(PTP)clip(P)");
  DKVisual* cropped = framed(edited, edited.At(5), {DKFrame::Border, 2});
  EXPECT_EQ(edited.Tree(), "group(PTP)group(clip(P)P)") << "the frame lies outside of the crop";
  EXPECT_NEAR(outside(cropped).left, 98, 0.01);
  edited.SaveAndReopen();
  text = edited.At(0);
  const double red[] = {1, 0, 0};
  dkVisSetFillColour(edited.page(), text, {dkColourDevice(DKColourSpace::Family::RGB), red, {}});
  EXPECT_EQ(static_cast<DKGroup*>(text)->first->gstate->fill.rgb().r, 0) << "the ground keeps its colour";
  ASSERT_EQ(dkVisRemoveBorderBackground(edited.page(), text, DKFrame::Border, text), 0);
  ASSERT_EQ(dkVisRemoveBorderBackground(edited.page(), text, DKFrame::Background, text), 0);
  EXPECT_EQ(text->kind, DKVisualKind::Text);
  cropped = edited.At(1);
  ASSERT_EQ(dkVisRemoveBorderBackground(edited.page(), cropped, DKFrame::Border, cropped), 0);
  EXPECT_EQ(cropped->kind, DKVisualKind::Path);
  EXPECT_EQ(edited.Tree(), before);
}

TEST(Border, GroupsWithoutTheirPathsAreGroups) {
  const EditedPage edited{PdfBuilder::Page(
      "/VelnoGroup<</Type/Border/Border 1/Background 2>>BDC EMC "
      "/VelnoGroup<</Type/Border/Border 1>>BDC /VelnoGroup<</Type/Border/Border 1>>BDC 0 0 9 9 re f EMC EMC")};
  for (DKVisual* each = edited.root()->first; each; each = each->next) {
    EXPECT_FALSE(dkVisHasBorderBackground(each, DKFrame::Border));
    DKVisual* left = nullptr;
    EXPECT_EQ(dkVisRemoveBorderBackground(edited.page(), each, DKFrame::Border, left), 0);
    EXPECT_EQ(left, each);
    EXPECT_EQ(dkVisualTransform(edited.page(), each, {2, 0, 0, 2, 0, 0}), 0);
  }
}
