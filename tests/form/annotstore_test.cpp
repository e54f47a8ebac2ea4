// Looks that are stored with their annotations.
#include <gtest/gtest.h>

#include "dkd/file/dkstream.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkannotstore.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

// Draws a page with a field and a highlight that come without looks, then builds and stores a look
// for each and saves. The saved copy has to look like the first drawing, which is therefore made
// before anything is stored.
TEST(StoredLooks, BelongToOneAnnotationAndAreDrawnAsBefore) {
  PdfBuilder pdf = PdfBuilder::Page("");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Annots[5 0 R 6 0 R]>>");
  pdf.Add("<</Subtype/Widget/FT/Tx/V(Oslo)/Rect[10 10 90 40]/DA(/Helv 20 Tf 0 0 1 rg)>>");
  pdf.Add("<</Subtype/Highlight/C[1 1 0]/Rect[100 20 180 60]/QuadPoints[100 60 180 60 100 20 180 20]>>");
  const TempFolder folder;
  std::unique_ptr<DKDoc> doc, saved;
  ASSERT_EQ(dkDocOpen(folder.write("a.pdf", pdf.File()), {}, doc), 0);
  const DrawnPage before(doc.get(), 1);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  for (int i = 0; i < 2; ++i) {
    DKDict* annot = dkPageGetAnnot(page, i);
    ASSERT_EQ(dkAnnotStoreLook(annot, dkAnnotBuildLook(page, annot)), 0);
  }
  ASSERT_EQ(dkDocSave(doc.get(), folder.file("b.pdf")), 0);
  ASSERT_EQ(dkDocOpen(folder.file("b.pdf"), {}, saved), 0);
  EXPECT_LE(DrawnPage(saved.get(), 1).Difference(before), 2);
  const DKDict* field = dkPageGetAnnot(dkDocGetPage(saved.get(), 0), 0);
  // The normal look has to be a stream of its own, and since the field's DA names /Helv, that font
  // must be found in the resources of the look itself.
  const DKStream* look = dkDictGet(dkDictGetDict(field, DKN.AP), DKN.N).asStream();
  ASSERT_TRUE(look);
  EXPECT_TRUE(dkDictGetDict(dkDictGetDict(dkDictGetDict(look->dict, DKN.Resources), DKN.Font), dkNameCreate("Helv")));
  // A look with nothing in it is refused.
  EXPECT_NE(dkAnnotStoreLook(dkPageGetAnnot(page, 0), {}), 0);
}
