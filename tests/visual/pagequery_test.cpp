// What covers a page, what lies at its points, and pages of some objects only.
#include "dkd/visual/dkpagequery.h"

#include "dkd/document/dklayoutinfo.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkvisflags.h"
#include "tests/visual/editedpage.h"

namespace {

// Builds small pages and checks what can be asked of them and taken from them: the bounds of what
// shows, the text at a point, and chosen objects written to a file or pasted into another
// document. Objects are picked by their place in drawing order, and results are mostly judged by
// the colour drawn at a point. Copying must leave the source page unchanged, so its state is
// checked after the export.
constexpr char kFont[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// A page on which nothing shows gives -1 on each side, which no visible content can have.
Rect boundsOf(const char* content) {
  const EditedPage edited(PdfBuilder::Page(content));
  Rect bounds;
  return dkPageContentBounds(edited.page(), bounds) ? bounds : Rect{-1, -1, -1, -1};
}

}  // namespace

TEST(PageQuery, BoundsHoldWhatIsSeen) {
  const struct {
    const char* content;
    Rect bounds;  // top, left, bottom, right
  } cases[] = {
      {"0 0 200 100 re n", {-1, -1, -1, -1}},
      {"1 g 0 0 200 100 re f 0 g 20 30 40 50 re f", {80, 20, 30, 60}},
      {"q 0 0 50 50 re W n 20 30 90 90 re f Q", {50, 20, 30, 50}},
      {"q 0 0 50 50 re W n 60 60 9 9 re f Q 150 50 90 10 re f", {60, 150, 50, 200}},
      {"2 w 10 50 m 100 50 l S", {51, 9, 49, 101}},
      {"-50 10 20 20 re f", {-1, -1, -1, -1}},
  };
  for (const auto& each : cases) {
    const Rect bounds = boundsOf(each.content);
    const double sides[] = {bounds.top - each.bounds.top, bounds.left - each.bounds.left,
                            bounds.bottom - each.bounds.bottom, bounds.right - each.bounds.right};
    for (const double difference : sides)
      EXPECT_NEAR(difference, 0, 0.2) << each.content << ": " << bounds.top << ' ' << bounds.left << ' '
                                      << bounds.bottom << ' ' << bounds.right;
  }
}

TEST(PageQuery, TextsAreFoundWhereTheyAre) {
  const EditedPage edited(PdfBuilder::Page(
      "q 20 0 0 20 10 10 cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 00>EI Q "
      "q 100 0 0 90 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G /F /AHx ID 80>EI Q BT /F 10 Tf 120 50 Td (Text) Tj ET",
      kFont));
  DKPage* page = edited.page();
  // Objects 0 and 1 are the images, so 2 is the text. The second image also covers the point asked
  // for next, but an image is no answer there.
  EXPECT_EQ(dkPageTextAt(page, {125, 53}, 1), edited.At(2));
  EXPECT_FALSE(dkPageTextAt(page, {60, 20}, 1));
}

TEST(PageQuery, SomeObjectsBecomeAFileAndThePageStays) {
  EditedPage edited(
      PdfBuilder::Page("1 0 0 rg 0 0 60 60 re f q 0 0 50 50 re W n 0 0 1 rg 20 20 60 60 re f 0 1 0 rg 0 0 9 9 re f Q"));
  const TempFolder folder;
  ASSERT_EQ(dkPageExportObjects(edited.page(), {edited.At(2)}, folder.file("part.pdf")), 0);
  // The path leads through a file as if it were a folder, so writing has to fail and say so.
  EXPECT_NE(dkPageExportObjects(edited.page(), {edited.At(0)}, folder.file("part.pdf") + "/part.pdf"), 0);
  std::unique_ptr<DKDoc> part;
  ASSERT_EQ(dkDocOpen(folder.file("part.pdf"), {}, part), 0);
  const DrawnPage drawn(part.get(), 2);
  EXPECT_EQ(drawn.At(30, 30), "0000FF");
  // The green square shares the clip with the blue one but was not chosen, so its place stays
  // white.
  EXPECT_EQ(drawn.At(5, 5), "FFFFFF");
  EXPECT_EQ(drawn.At(70, 70), "FFFFFF") << "clipped as before";
  EXPECT_FALSE(edited.page()->changed || dkDocIsModified(edited.doc()));
  EXPECT_EQ(edited.Colour(5, 5), "00FF00");
  // Drops the objects, so that the tree below comes from the page's own content and would show
  // anything the export had left in it.
  dkPageRelease(edited.doc(), 0);
  EXPECT_EQ(edited.Tree(), "Pclip(PP)") << "also when it is read anew";
}

TEST(PageQuery, CopiedObjectsArePastedIntoOtherDocuments) {
  PdfBuilder pdf = PdfBuilder::Page(
      "/P <</MCID 3>> BDC q 0 0 50 50 re W n 0 0 1 rg 20 20 60 60 re f Q EMC BT /F 20 Tf 100 50 Td (Text) Tj ET "
      "1 0 0 rg 0 0 9 9 re f",
      "/Font<</F 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>");
  const EditedPage from(pdf);
  const TempFolder folder;
  dkPageSetValidStructure(from.page(), true);
  // Object 0 is the clip, so these are the blue square and the text; the red square stays behind.
  ASSERT_EQ(dkPageExportObjects(from.page(), {from.At(1), from.At(2)}, folder.file("part.pdf")), 0);
  EXPECT_TRUE(dkPageHasValidStructure(from.page())) << "the stored layout of its text still holds";
  std::unique_ptr<DKDoc> part;
  ASSERT_EQ(dkDocOpen(folder.file("part.pdf"), {}, part), 0);
  EditedPage to(PdfBuilder::Page("0 1 0 rg 0 0 200 100 re f"));
  std::vector<DKVisual*> pasted;
  for (int times = 0; times < 2; ++times)
    ASSERT_EQ(dkPagePasteObjects(to.page(), dkDocGetPage(part.get(), 0), dkMatrixTranslation(9 * times, 0), pasted), 0);
  // The pasted objects have to live without the document they came from, so it goes before they
  // are used.
  part.reset();
  ASSERT_EQ(pasted.size(), 4u);
  // Pasting twice from one document must not bring its font along twice.
  EXPECT_EQ(static_cast<DKText*>(pasted[1])->font, static_cast<DKText*>(pasted[3])->font);
  to.SaveAndReopen();
  EXPECT_EQ(to.Tree(), "Pclip(P)Tclip(P)T");
  EXPECT_EQ(to.Colour(30, 30), "0000FF");
  // The second copy is moved by 9, so its clip ends at 59 instead of 50. Had the clip stayed, 55
  // would be green; without a clip, 65 would be blue.
  EXPECT_EQ(to.Colour(55, 30), "0000FF") << "the clip has moved too";
  EXPECT_EQ(to.Colour(65, 30), "00FF00");
  EXPECT_EQ(to.Colour(5, 5), "00FF00");
}

// Names that the resources lack are looked for around them.
TEST(PageQuery, FormsFindResourcesOfTheirPage) {
  PdfBuilder pdf = PdfBuilder::Page("/Fm Do", "/XObject<</Fm 5 0 R>>/ColorSpace<</Spot 6 0 R>>");
  // The form has resources of its own, but without a colour space, so Spot has to come from the
  // page. Its full tint is red.
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 50 50]/Resources<</Font<<>>>>", "/Spot cs 1 scn 0 0 20 20 re f");
  pdf.Add("[/Separation/Red/DeviceRGB<</FunctionType 2/Domain[0 1]/C0[1 1 1]/C1[1 0 0]/N 1>>]");
  const EditedPage edited(pdf);
  EXPECT_EQ(edited.Colour(10, 10), "FF0000");
}
