// Patterns stay with their objects, wherever these go.
#include "dkd/visual/dkpatterns.h"

#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

namespace {

constexpr char kPatterns[] =
    "/Pattern<</S<</PatternType 2/Shading<</ShadingType 2/ColorSpace/DeviceRGB/Extend[true true]/Coords[0 0 60 30]"
    "/Function<</FunctionType 2/Domain[0 1]/C0[1 0 0]/C1[0 1 0]/N 1>>>>>>/T 5 0 R>>";

// A form draws two squares with the pattern that holds around it, and two with patterns of its own.
PdfBuilder patternPage() {
  PdfBuilder pdf = PdfBuilder::Page("/Pattern cs /S scn 0 0 50 40 re f q 0.8 0.6 -0.6 0.8 110 5 cm /T scn /Fm Do Q",
                                    std::string(kPatterns) + "/XObject<</Fm 6 0 R>>");
  pdf.AddStream(
      "/PatternType 1/PaintType 1/TilingType 1/BBox[0 0 10 10]/XStep 10/YStep 10/Matrix[1 0 0 1 2 3]/Resources<<>>",
      "0 0 1 rg 0 0 5 5 re f 1 0 0 rg 5 5 5 5 re f");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[-9 -9 99 99]/Matrix[1.5 0 0 1.5 0 0]/Resources<<" +
                    std::string(kPatterns) + ">>",
                "0 0 20 20 re f 24 0 20 20 re f /Pattern cs /S scn 0 24 20 20 re f /T scn 24 24 20 20 re f");
  return pdf;
}

}  // namespace

TEST(Patterns, ObjectsKeepThemInsideAndOutsideOfForms) {
  EditedPage edited(patternPage());
  ASSERT_EQ(edited.Tree(), "Pform(clip(PPPP))");
  const DrawnPage before(edited.doc(), 2);
  auto* form = static_cast<DKGroup*>(edited.At(1));
  for (const int index : {3, 4}) {
    // The first of each pair goes out of the form, the page's own square into it.
    ASSERT_EQ(dkVisMoveChainAfter(edited.page(), edited.root(), form, edited.At(index), edited.At(index)), 0);
    EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 3) << index;
  }
  ASSERT_EQ(dkVisMoveChainAfter(edited.page(), form, nullptr, edited.At(0), edited.At(0)), 0);
  edited.SaveAndReopen();
  EXPECT_EQ(edited.Tree(), "form(clip(PPP))PP");
  ASSERT_EQ(dkGroupDissolve(edited.page(), static_cast<DKGroup*>(edited.At(0))), 0);
  edited.SaveAndReopen();
}

TEST(Patterns, MoveWithTheirObjects) {
  EditedPage edited(patternPage());
  const std::string colours[] = {edited.Colour(20, 20), edited.Colour(110, 20), edited.Colour(88, 60)};
  // Each by itself, then the form that was already edited.
  for (const int index : {0, 3, 5})
    ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(index), dkMatrixTranslation(6, 4)), 0);
  EXPECT_EQ(edited.Colour(26, 24), colours[0]);
  EXPECT_EQ(edited.Colour(116, 24), colours[1]);
  EXPECT_EQ(edited.Colour(94, 64), colours[2]);
  edited.SaveAndReopen();
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(3), dkMatrixTranslation(-6, -4)), 0);
  ASSERT_EQ(dkVisualTransform(edited.page(), edited.At(1), dkMatrixTranslation(7, 7)), 0);
  EXPECT_EQ(edited.Colour(117, 27), colours[1]);
  edited.SaveAndReopen();
}
