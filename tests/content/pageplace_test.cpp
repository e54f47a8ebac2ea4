// Watermarks: where they stand, and that they leave no trace.
#include "dkd/content/dkpageplace.h"

#include <gtest/gtest.h>

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvispaint.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

namespace {

std::unique_ptr<DKDoc> opened(const std::string& file) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(file), {}, doc), 0);
  return doc;
}

// What comes back knows only what the file says, nothing that the open document remembers.
std::unique_ptr<DKDoc> savedAndOpened(DKDoc* doc) {
  const TempFolder folder;
  const std::string path = (folder.path() / "saved.pdf").string();
  std::unique_ptr<DKDoc> again;
  EXPECT_EQ(dkDocSave(doc, path), 0);
  EXPECT_EQ(dkDocOpen(path, {}, again), 0);
  return again;
}

// Contents and resources, with the numbers of objects.
std::string saidBy(const DKDoc* doc) {
  // A reference is written with its number, so a replaced object shows as a change. The keys of
  // the resolved dictionary are added because a new category in resources that are referred to
  // would not show in the reference.
  const DKDict* page = doc->pages[0].page->dict;
  std::string text;
  for (const DKName key : {DKN.Contents, DKN.Resources}) {
    const DKObj* value = dkDictFind(page, key);
    text += value ? dkObjToString(*value) : "none";
    const DKDict* dict = value ? dkDocResolve(page->doc, *value).asDict() : nullptr;
    for (std::uint32_t i = 0; dict && i < dict->count; ++i) text += dict->entries[i].key->text;
  }
  return text;
}

// Gives the first group in tree order that comes from a form, or null if there is none.
const DKGroup* findForm(DKPage* page) {
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Group && static_cast<const DKGroup*>(each)->form)
      return static_cast<const DKGroup*>(each);
  }
  return nullptr;
}

}  // namespace

TEST(Watermark, StandsUprightInTheMiddleOfWhatIsSeenAndLeavesNoTrace) {
  const std::unique_ptr<DKDoc> mark = opened(PdfBuilder::Page("0 0 20 10 re f").File());  // 200 by 100 points
  struct Case {
    int rotation;
    Rect crop;
    const char* content;
  };
  const Rect whole{100, 0, 0, 200}, part{90, 20, 10, 120};
  // The last two contents leave their state open: a matrix and a q without end, or surplus Q, an
  // open mark and an open text object. None of it may move the watermark.
  for (const Case& each : std::initializer_list<Case>{
           {0, whole, "0 0 10 10 re f"},
           {0, part, "0 0 10 10 re f"},
           {1, whole, "2 0 0 2 30 30 cm q"},
           {3, part, "Q Q 0.5 0 0 0.5 9 9 cm /Span BMC BT"},
       }) {
    for (const bool behind : {true, false}) {
      SCOPED_TRACE(std::string(each.content) + (behind ? " behind" : " in front"));
      std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page(each.content).File());
      DKPage* page = dkDocGetPage(doc.get(), 0);
      dkPageSetCropBox(page, each.crop);
      dkPageSetRotation(page, each.rotation);
      // Taken after box and rotation are set, so that only the watermark can make a difference.
      const std::string before = saidBy(doc.get());
      DKWatermark watermark{dkDocGetPage(mark.get(), 0), behind};
      watermark.opacity = 0.5;
      ASSERT_EQ(dkPagesAddWatermark(doc.get(), {0}, watermark, nullptr), 0);
      // The same mark goes on twice, yet one removal has to count 1 and leave no form.
      ASSERT_EQ(dkPagesAddWatermark(doc.get(), {0}, watermark, nullptr), 0);

      const DKGroup* form = findForm(page);
      ASSERT_TRUE(form && form->locked);
      // The form's matrix leads to the page and the page's matrix to what is shown; together they
      // may only shift. With the cropped page unturned, 100 by 80 is seen, and the shift is 100 /
      // 2 - 100 = -50 and 80 / 2 - 50 = -10.
      const DKMatrix shown = dkMatrixConcat(form->matrix, dkPageGetMatrix(page));
      EXPECT_NEAR(shown.a, 1, 1e-9);
      EXPECT_NEAR(shown.b, 0, 1e-9);
      EXPECT_NEAR(shown.e, dkPageGetShownWidth(page) / 2 - 100, 1e-9);
      EXPECT_NEAR(shown.f, dkPageGetShownHeight(page) / 2 - 50, 1e-9);

      int count = 0;
      // The copy has to recognise the mark from the file alone; the open document has to get back
      // its very references.
      std::unique_ptr<DKDoc> again = savedAndOpened(doc.get());
      dkDocGetPage(again.get(), 0);
      ASSERT_EQ(dkDocRemovePlaced(again.get(), DKPlaced::Watermark, count), 0);
      EXPECT_EQ(count, 1);
      EXPECT_FALSE(findForm(dkDocGetPage(again.get(), 0)));
      ASSERT_EQ(dkDocRemovePlaced(doc.get(), DKPlaced::Watermark, count), 0);
      EXPECT_EQ(saidBy(doc.get()), before);
    }
  }
}

TEST(Watermark, FillsThePageWithWhatIsSeenOfItAndKeepsItsHiddenLayers) {
  PdfBuilder pdf =
      PdfBuilder::Page("1 0 0 rg 90 45 20 10 re f /OC/L BDC 0 0 1 rg 90 45 20 10 re f EMC", "/Properties<</L 5 0 R>>");
  pdf.Add("<</Type/OCG/Name(L)>>");
  // The blue rectangle lies exactly on the red one, so blue would show if the layer's OFF were
  // lost on the way into the other document.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[5 0 R]/D<</OFF[5 0 R]>>>>>>");
  const std::unique_ptr<DKDoc> mark = opened(pdf.File());
  // The red is 20 by 10 in the middle of 200 by 100. At its own size it spans 190 to 210; with the
  // paper doubled, 180 to 220, which takes in 185; with the drawing fitted to the page it is
  // enlarged 20 times and reaches 10 too.
  for (const DKMarkSize size : {DKMarkSize::Own, DKMarkSize::Paper, DKMarkSize::Drawing}) {
    const std::unique_ptr<DKDoc> doc = dkDocCreate(400, 200);  // twice the paper of the mark
    ASSERT_EQ(dkPagesAddWatermark(doc.get(), {0}, {dkDocGetPage(mark.get(), 0), true, size}, nullptr), 0);
    const std::unique_ptr<DKDoc> saved = savedAndOpened(doc.get());
    const DrawnPage drawn(saved.get(), 1);
    EXPECT_EQ(drawn.At(200, 100), "FF0000");
    EXPECT_EQ(drawn.At(185, 100), size == DKMarkSize::Own ? "FFFFFF" : "FF0000");
    EXPECT_EQ(drawn.At(10, 100), size == DKMarkSize::Drawing ? "FF0000" : "FFFFFF");
  }
}

TEST(Watermark, ComesOffAPageThatWasWrittenAnewSince) {
  const std::unique_ptr<DKDoc> mark = opened(PdfBuilder::Page("0 0 20 10 re f").File());
  std::unique_ptr<DKDoc> doc = opened(PdfBuilder::Page("0 0 10 10 re f").File());
  ASSERT_EQ(dkPagesAddWatermark(doc.get(), {0}, {dkDocGetPage(mark.get(), 0), false}, nullptr), 0);
  // Saving now writes the page from its objects, so the mark has to be known again within content
  // that was made anew.
  dkPageSetChanged(dkDocGetPage(doc.get(), 0));
  doc = savedAndOpened(doc.get());
  ASSERT_TRUE(findForm(dkDocGetPage(doc.get(), 0)));
  int count = 0;
  ASSERT_EQ(dkDocRemovePlaced(doc.get(), DKPlaced::Watermark, count), 0);
  EXPECT_EQ(count, 1);
  doc = savedAndOpened(doc.get());
  const DKGroup* root = dkPageGetContent(dkDocGetPage(doc.get(), 0))->root;
  EXPECT_TRUE(root->first && root->first == root->last && root->first->kind == DKVisualKind::Path);
}

TEST(Watermark, ComesOffSomePagesOnly) {
  PdfBuilder pdf = PdfBuilder::Page("0 0 10 10 re f");
  // Both pages take their resources from the page tree and share content stream 4, so removal from
  // one must not take away what the other still names.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]/Resources<<>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 4 0 R>>");
  const std::unique_ptr<DKDoc> mark = opened(PdfBuilder::Page("0 0 20 10 re f").File());
  std::unique_ptr<DKDoc> doc = opened(pdf.File());
  ASSERT_EQ(dkPagesAddWatermark(doc.get(), {0, 1}, {dkDocGetPage(mark.get(), 0)}, nullptr), 0);
  int count = 0;
  const std::vector<int> first{0};
  ASSERT_EQ(dkDocRemovePlaced(doc.get(), DKPlaced::Watermark, count, &first), 0);
  EXPECT_EQ(count, 1);
  doc = savedAndOpened(doc.get());
  EXPECT_FALSE(findForm(dkDocGetPage(doc.get(), 0)));
  EXPECT_TRUE(findForm(dkDocGetPage(doc.get(), 1))) << "its resources are those of both pages";
}
