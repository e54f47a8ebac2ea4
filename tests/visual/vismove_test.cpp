// Objects go to another page as they are, and need nothing of the one that they came from.
#include "dkd/visual/dkvismove.h"

#include "dkd/layout/dklinesio.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvistransform.h"
#include "tests/visual/editedpage.h"

TEST(MoveToPage, ObjectsBringAllThatTheyAreMadeOf) {
  // A clipped square, a picture within the content, letters, and a form.
  PdfBuilder pdf = PdfBuilder::Page(
      "q 0 0 20 100 re W n 1 0 0 rg 0 0 40 40 re f Q "
      "q 20 0 0 20 60 0 cm BI /W 1 /H 1 /BPC 8 /CS /RGB /F /AHx ID 0000FF> EI Q "
      "BT 0 1 0 rg /F 40 Tf 100 0 Td (\\225) Tj ET q 1 0 0 1 140 0 cm /X Do Q",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>>>/XObject<</X 7 0 R>>");
  // The numbers of the objects are fixed in the text: the second page must be 5, its content 6 and
  // the form 7, so the three calls below have to stay in this order.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  // This page has no resources of its own. The font and the form can be drawn on it only if the
  // objects bring them along.
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R>>");
  pdf.AddStream("", "0.5 g 0 90 200 10 re f");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 20 20]", "1 0 1 rg 0 0 20 20 re f");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage *first = dkDocGetPage(doc.get(), 0), *second = dkDocGetPage(doc.get(), 1);
  std::vector<DKVisual*> objects = dkPageGetPickable(first);
  ASSERT_EQ(objects.size(), 4u);
  // The picture now covers 10 to 30 in height instead of 0 to 20. Moved by 30 more it covers 40 to
  // 60, so (75, 45) is blue and (75, 35) is white; if this step were lost on the way, both would
  // be blue.
  ASSERT_EQ(dkVisualTransform(first, objects[1], dkMatrixTranslation(0, 10)), 0);  // no file has this yet
  const std::string before = DrawnPage(doc.get(), 2, 0).At(75, 25);
  DKVisAway away;
  ASSERT_EQ(dkVisMoveToPage(first, second, objects, dkMatrixTranslation(5, 30), nullptr, away), 0);
  EXPECT_EQ(DrawnPage(doc.get(), 2, 0).At(75, 25), "FFFFFF");
  // What the move stored in away is what takes the objects back. The same pointers then serve for
  // a second move, so they must outlive both ways.
  dkVisMoveBack(first, second, objects, away);
  EXPECT_EQ(DrawnPage(doc.get(), 2, 0).At(75, 25), before);
  EXPECT_EQ(DrawnPage(doc.get(), 2, 1).At(15, 50), "FFFFFF");
  ASSERT_EQ(dkVisMoveToPage(first, second, objects, dkMatrixTranslation(5, 30), nullptr, away), 0);
  // The first page is let go before anything is drawn, so an object that still leaned on it would
  // show here.
  dkPageRelease(doc.get(), 0);
  const TempFolder folder;
  // The first pass draws from memory, the second from the file that the first one saved.
  for (int pass = 0; pass < 2; ++pass) {
    const DrawnPage page(doc.get(), 2, 1), left(doc.get(), 2, 0);
    EXPECT_EQ(page.At(15, 50), "FF0000");
    EXPECT_EQ(page.At(75, 45), "0000FF");
    EXPECT_EQ(page.At(75, 35), "FFFFFF") << "it had been moved before";
    EXPECT_EQ(page.At(155, 40), "FF00FF");
    EXPECT_EQ(left.At(10, 10), "FFFFFF");
    EXPECT_EQ(left.At(150, 10), "FFFFFF");
    ASSERT_EQ(dkDocSave(doc.get(), folder.file("moved.pdf")), 0);
    ASSERT_EQ(dkDocOpen(folder.file("moved.pdf"), {}, doc), 0);
  }
}

TEST(MoveToPage, NamesOfLinesUnderLettersComeAlong) {
  const EditedPage edited(
      PdfBuilder::Page("BT /F 40 Tf (A) Tj ET", "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  auto* text = static_cast<DKText*>(dkPageGetPickable(edited.page()).at(0));
  const DKTextLines lines{{.on = true, .uid = "someline"}, {}};
  text->lines = &lines;
  const auto* copy = static_cast<const DKText*>(dkVisCopyToPage(edited.page(), text));
  EXPECT_STREQ(copy->lines->under.uid, "someline");
  // The pointers are compared here, not the letters: the copy needs a string of its own.
  EXPECT_NE(copy->lines->under.uid, lines.under.uid) << "it would go with the other page";
}

// Browsers draw a whole border for each of its sides, and show one of them.
TEST(MoveToPage, ACopyShowsNoMoreThanTheObject) {
  // The clip leaves 10 of the 100 units of the red shape, and a green square covers its corner.
  // The copy of the red one must be white at (50, 20), where it was clipped, and red at (3, 3),
  // since the green one is another object and stays behind.
  PdfBuilder pdf = PdfBuilder::Page("q 0 0 10 40 re W n 1 0 0 rg 0 0 100 40 re f 0 1 0 rg 0 0 5 5 re f Q", "");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 200 100]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage *first = dkDocGetPage(doc.get(), 0), *second = dkDocGetPage(doc.get(), 1);
  DKVisual* copy = dkVisCopySeen(first, second, dkPageGetPickable(first).at(0));
  DKGroup* root = dkPageGetContent(second)->root;
  // The copy belongs to no place in the tree until it is inserted, here at the end of the content.
  ASSERT_EQ(dkVisInsertAfter(second, root, root->last, copy), 0);
  const DrawnPage page(doc.get(), 2, 1);
  EXPECT_EQ(page.At(3, 20), "FF0000");
  EXPECT_EQ(page.At(3, 3), "FF0000");
  EXPECT_EQ(page.At(50, 20), "FFFFFF");
}
