// The tags of what stands in a form, as browsers make one for texts that are half transparent.
#include "corvan2/page/basics/pagetags.h"
#include "dkd/document/dktag.h"
#include "dkd/visual/dkpagecontent.h"
#include "tests/corvan2/flowingpages.h"

TEST(FormTags, MarksInAFormHaveItsNumbers) {
  PdfBuilder pdf = letterPage("/P <</MCID 0>> BDC BT /F 9 Tf 60 700 Td (Above) Tj ET EMC /X Do");
  // Both texts are marked with MCID 0, so that number alone tells nothing. The page has
  // StructParents 0 and the form 1, which lead through the ParentTree to objects 6 and 7.
  pdf.Replace(1,
              "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K[6 0 R 7 0 R]/ParentTree<</Nums[0[6 0 R]1[7 0 R]]>>>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) +
                     "/XObject<</X 5 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 595 842]/StructParents 1/Resources<<" + std::string(kFonts) + ">>",
                "/H1 <</MCID 0>> BDC BT /F 9 Tf 60 600 Td (Pale) Tj ET EMC");
  // They have to be added in this order, behind the stream that is object 5, as the tree names
  // them 6 and 7.
  pdf.Add("<</S/P/K 0>>");
  pdf.Add("<</S/H1/K 0>>");
  const EditedPage edited(pdf);
  std::vector<std::string> names;
  const VNKPageTags tags = vnkPageReadTags(edited.page());
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  // Goes through the forms too, in the order in which things are drawn.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (const auto own = tags.find(each); own != tags.end())
      names.emplace_back(dkTagGetName(own->second.back())->view());
  EXPECT_EQ(names, (std::vector<std::string>{"P", "H1"}));
}
