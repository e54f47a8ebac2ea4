// The boxes of a browser's page, which white and the order of drawing don't tell.
#include <array>

#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Two lines of two texts each, drawn line by line unless `order` says otherwise. `boxes`: in which one of two each text
// stands. `more`: what has no element.
EditedPage pageOf(const std::array<int, 4>& boxes, std::string content = "",
                  const std::array<int, 4>& order = {0, 1, 2, 3}) {
  for (const int i : order)
    content += "/P<</MCID " + std::to_string(i) + ">>BDC BT /F 10 Tf " + std::to_string(i % 2 ? 300 : 60) + " " +
               std::to_string(i < 2 ? 700 : 680) + " Td (Text " + std::to_string(i) + ") Tj ET EMC ";
  PdfBuilder pdf = letterPage(content);
  std::array<std::string, 2> kids;
  std::string texts;
  for (int i = 0; i < 4; ++i) {  // objects 5 to 8; the boxes are 9 and 10, in 11
    const int box = boxes[static_cast<std::size_t>(i)];
    pdf.Add("<</S/P/P " + std::to_string(9 + box) + " 0 R/K " + std::to_string(i) + ">>");
    texts += std::to_string(5 + i) + " 0 R ";
  }
  for (const int i : order)
    kids[static_cast<std::size_t>(boxes[static_cast<std::size_t>(i)])] += std::to_string(5 + i) + " 0 R ";
  for (const std::string& own : kids) pdf.Add("<</S/NonStruct/P 11 0 R/K[" + own + "]>>");
  pdf.Add("<</S/Document/K[9 0 R 10 0 R]>>");
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 11 0 R/ParentTree<</Nums[0[" + texts + "]]>>>>>>");
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) + ">>>>");
  return EditedPage(pdf);
}

VNKNodeKind kindOf(const EditedPage& edited) {
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  return vnkPageMakeTree(edited.page()).root->kids.front()->kind;
}

}  // namespace

TEST(ElementParts, AreColumnsOrRowsAsTheirElementsAre) {
  EXPECT_EQ(kindOf(pageOf({0, 1, 0, 1})), VNKNodeKind::Row);
  EXPECT_EQ(kindOf(pageOf({0, 0, 1, 1})), VNKNodeKind::Stack);
}

// A text that stands beside two others, as they do when they run around it, is in no column.
TEST(ElementParts, GiveWayToWhiteWhereTextRunsAroundSomething) {
  EXPECT_EQ(kindOf(pageOf({0, 1, 1, 1})), VNKNodeKind::Stack);
}

// Boxes without a meaning are no elements: here those are one paragraph each, and the two at a side one box.
TEST(ElementParts, GiveWayToTheOrderInWhichTheHalvesOfAHeadAreWritten) {
  EditedPage edited = pageOf({0, 0, 0, 0}, "", {0, 2, 1, 3});
  EXPECT_EQ(kindOf(edited), VNKNodeKind::Row);
}

// Browsers draw fields after the texts beside them, or before.
TEST(ElementParts, TellWhatIsARowThoughItsTextsAreDrawnApart) {
  const EditedPage edited = pageOf({0, 0, 1, 1}, "50 670 m 50 712 l S ", {0, 2, 1, 3});
  ASSERT_EQ(kindOf(edited), VNKNodeKind::Row);
  const VNKPageTree tree = vnkPageMakeTree(edited.page());
  EXPECT_EQ(tree.root->kids.front()->kids.back()->kind, VNKNodeKind::Stack);
}

TEST(ElementParts, TellThemselvesBesideATextThatHasNone) {
  EXPECT_EQ(kindOf(pageOf({0, 0, 1, 1}, "BT /F 10 Tf 60 690 Td (Missing) Tj ET ", {0, 2, 1, 3})), VNKNodeKind::Stack);
}
