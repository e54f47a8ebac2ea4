/*
 * Reads a contents entry and a sentence that ends in dots: the run before a page number becomes
 * one tab, while dots with no number after them stay.
 */
#include "corvan2/doc/content/dottedentries.h"

#include "tests/corvan2/readcontents.h"

TEST(DottedEntries, ATabLeadsToTheNumberOfThePage) {
  const VNKContent content =
      readPages({"BT /F 10 Tf 20 150 Td (Introduction ............................. 3) Tj 0 -14 Td "
                 "(Words that wait ....) Tj ET"});
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(istrtoUTF8(textOf(content.items[0])), "Introduction\t3");
  const DKTLParaProps& props = std::get<ParaInfo>(content.items[0].what).props;
  ASSERT_TRUE(props.tabs && props.tabs->size() == 1);
  EXPECT_EQ(props.tabs->front().kind, DKTLTabKind::End);
  // The stop lies at the entry's right edge, where the number ends.
  EXPECT_NEAR(props.tabs->front().at, props.first + content.items[0].box.width(), 0.1);
  EXPECT_EQ(istrtoUTF8(textOf(content.items[1])), "Words that wait ....");
}
