// Tables that the structure of a tagged document tells.
#include "corvan2/page/tables/taggedtables.h"

#include "tests/corvan2/tablepages.h"

// Forms have a last row that can be repeated, and which no tag calls a row. The head of a table stands on each page,
// above other rows than those that follow it in the structure.
TEST(TaggedTables, SectionsAmongRowsAndRowsBehindThoseOfOtherPagesAreRows) {
  std::string content;
  const std::string texts[] = {tablepages::text(12, 80, "One"), tablepages::text(60, 80, "Two"),
                               tablepages::text(12, 68, "Three"), tablepages::text(60, 68, "Four")};
  for (int i = 0; i < 4; ++i) content += "/P <</MCID " + std::to_string(i) + ">> BDC " + texts[i] + "EMC ";
  const auto countRows = [&](const std::string& parts, const std::string& elsewhere = "") {
    PdfBuilder pdf = tablepages::pageOf(content);
    pdf.Replace(1,
                "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[7 0 R 8 0 R 10 0 R 11 0 R]]"
                ">>>>>>");
    pdf.Replace(3,
                "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<</Font<</F<</Type/Font/Subtype"
                "/Type1/BaseFont/Helvetica>>>>>>>>");
    pdf.Add("<</S/Table/K[6 0 R " + elsewhere + " 9 0 R]>>");
    pdf.Add("<</S/TR/K[7 0 R 8 0 R]/P 5 0 R>>");
    pdf.Add("<</S/TD/K 0/P 6 0 R>>");
    pdf.Add("<</S/TD/K 1/P 6 0 R>>");
    pdf.Add("<</S/Sect/K[" + parts + "]/P 5 0 R>>");
    pdf.Add("<</S/Div/K 2/P 9 0 R>>");
    pdf.Add("<</S/Div/K 3/P 9 0 R>>");
    pdf.Add("<</S/TR/K[<</S/TD>> <</S/TD>>]/P 5 0 R>>");
    const EditedPage page(pdf);
    const std::vector<VNKGrid> grids = vnkPageFindTagged(vnkPageAnalyse(page.page()));
    return grids.empty() ? 0 : std::ssize(grids[0].rows) - 1;
  };
  EXPECT_EQ(countRows("10 0 R 11 0 R"), 2);
  EXPECT_EQ(countRows("10 0 R 11 0 R", "12 0 R"), 2);
  EXPECT_EQ(countRows("10 0 R"), 0) << "a text below a single row";
}
