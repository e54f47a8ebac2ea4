// What marks and the structure say of letters, after these were changed.
#include <gtest/gtest.h>

#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkfile.h"
#include "tests/support/pdfbuilder.h"

// Two marked texts carry a spoken replacement, and the first is also tied to a structure element
// with an expansion. Changing the first text must drop what was said of its old letters in both
// places, yet keep its tie to the structure and the words for its neighbour.
TEST(SpokenTexts, GoWhenTheirLettersAreOthers) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 9 Tf 9 50 Td /Span<</MCID 0/ActualText(first)>>BDC(one)Tj EMC 0 -20 Td /Span<</ActualText(second)>>BDC("
      "two)Tj EMC ET");
  // This becomes object 5 and names 6 before that exists, which is why the next number is
  // asserted.
  const int tree = pdf.Add("<</K 6 0 R/ParentTree<</Nums[0[6 0 R]]>>>>");
  ASSERT_EQ(pdf.Add("<</S/Span/P " + std::to_string(tree) + " 0 R/K 0/E(one thing)>>"), 6);
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot " + std::to_string(tree) + " 0 R>>");
  // StructParents 0 is the key into the parent tree, whose list leads from MCID 0 to element 6.
  pdf.Replace(3,
              "<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/StructParents 0"
              "/Resources<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>>>>>");
  std::unique_ptr<DKDoc> doc;
  ASSERT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  DKPage* page = dkDocGetPage(doc.get(), 0);
  // Called once before the edit as well, which shows that writing the page alone loses nothing.
  const auto written = [&] {
    EXPECT_EQ(dkPageStreamModify(page), 0);
    DKStreamData data;
    EXPECT_EQ(dkStreamDecode(dkDictGet(page->dict, DKN.Contents).asStream(), data), 0);
    return data.bytes;
  };
  const DKObj element = dkDocGetObj(doc.get(), dkRefMake(6, 0));
  const DKName spoken = dkNameCreate("E");
  EXPECT_NE(written().find("first"), std::string::npos);
  EXPECT_NE(dkDictFind(element.asDict(), spoken), nullptr);

  DKGroup* root = dkPageGetContent(page)->root;
  DKVisual* text = root;
  while (text && text->kind != DKVisualKind::Text) text = dkVisGetNextInTree(text, root);
  ASSERT_NE(text, nullptr);
  ASSERT_EQ(dkTextSetString(page, static_cast<DKText*>(text), u"new"), 0);
  const std::string content = written();
  EXPECT_EQ(content.find("first"), std::string::npos);
  EXPECT_NE(content.find("MCID"), std::string::npos);
  EXPECT_NE(content.find("second"), std::string::npos);
  EXPECT_EQ(dkDictFind(element.asDict(), spoken), nullptr);
}
