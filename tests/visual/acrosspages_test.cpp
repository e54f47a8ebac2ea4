#include "dkd/visual/dkacrosspages.h"

#include "dkd/visual/dkoutlines.h"
#include "dkd/visual/dkvisflags.h"
#include "tests/visual/editedpage.h"

namespace {

const std::string kFonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Three pages with a background, a footer of different lengths and a shape.
PdfBuilder footers() {
  PdfBuilder pdf;
  const char* const footers[] = {"Page 9", "Page 112", "Page 1000"};
  std::string kids;
  pdf.Add("<</Type/Catalog/Pages 2 0 R>>");
  pdf.Add("");
  for (const char* footer : footers) {
    const int content = pdf.AddStream("", "1 1 0.8 rg 0 0 200 100 re f 0 g BT /F 10 Tf 20 10 Td (" +
                                              std::string(footer) + ") Tj ET 150 50 20 20 re f");
    kids += std::to_string(pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(content) +
                                   " 0 R/Resources<<" + kFonts + ">>>>")) +
            " 0 R ";
  }
  pdf.Replace(2, "<</Type/Pages/Count 3/MediaBox[0 0 200 100]/Kids[" + kids + "]>>");
  return pdf;
}

std::string kindsOf(const EditedPage& edited, int page) {
  std::string kinds;
  for (const DKVisual* each : dkPageGetPickable(edited.page(page))) kinds += "TPISMG"[static_cast<int>(each->kind)];
  return kinds;
}

}  // namespace

TEST(AcrossPages, ObjectsGoToTheSamePlaceOfOtherPages) {
  const struct {
    DKAcrossPages::What what;
    const char *source, *others;
  } cases[] = {{DKAcrossPages::Copy, "PTP", "PTPT"},
               {DKAcrossPages::Replace, "PTP", "PPT"},  // longer footers go, the background stays
               {DKAcrossPages::Delete, "PP", "PP"}};
  for (const auto& each : cases) {
    const EditedPage edited(footers());
    DKAcrossPages across;
    ASSERT_EQ(across.Begin(edited.page(0), {edited.At(1)}, each.what), 0);
    for (int i = 0; i < 3; ++i) ASSERT_EQ(across.Apply(edited.page(i)), 0);
    EXPECT_EQ(kindsOf(edited, 0), each.source) << each.what;
    EXPECT_EQ(kindsOf(edited, 1), each.others) << each.what;
    EXPECT_EQ(kindsOf(edited, 2), each.others) << each.what;
  }
}

TEST(AcrossPages, TheSamePlaceIsThatOfThePageAsItIsShown) {
  for (const int rotation : {1, 2, 3}) {
    const EditedPage edited(footers());
    DKPage* other = edited.page(1);
    dkPageSetRotation(other, rotation);
    for (const DKAcrossPages::What what : {DKAcrossPages::Copy, DKAcrossPages::Replace, DKAcrossPages::Delete}) {
      DKAcrossPages across;
      ASSERT_EQ(across.Begin(edited.page(0), {edited.At(1)}, what), 0);
      ASSERT_EQ(across.Apply(other), 0);
      EXPECT_EQ(kindsOf(edited, 1), what == DKAcrossPages::Delete ? "PTP" : "PTPT") << rotation;
      if (what == DKAcrossPages::Delete) continue;
      const DKVisual* copy = dkPageGetPickable(other).back();
      const Rect from = edited.At(1)->bbox, to = dkRectTransform(copy->bbox, dkPageGetMatrix(other));
      EXPECT_NEAR(to.left, from.left, 0.01) << rotation;
      EXPECT_NEAR(dkPageGetShownHeight(other) - to.top, 100 - from.top, 0.01) << rotation;
    }
  }
}

TEST(Outlines, TextsBecomeShapesThatLookTheSame) {
  EditedPage edited(
      PdfBuilder::Page("BT /F 40 Tf 10 50 Td (Ab) Tj 1 Tr (c) Tj 3 Tr (unseen) Tj ET "
                       "q BT /F 40 Tf 7 Tr 10 10 Td (Clip) Tj ET 1 0 0 rg 0 0 200 40 re f Q",
                       kFonts));
  const DrawnPage before(edited.doc(), 2);
  std::size_t kept = 0;
  dkPageConvertTextObjects(edited.page(), kept);
  EXPECT_EQ(kept, 0u);
  EXPECT_EQ(edited.Tree(), "PPTclip(P)") << "what is never seen stays text";
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 40) << "edges fall on other parts of pixels";
  edited.SaveAndReopen();
}
