#include "corvan2/doc/content/listingrows.h"

#include "tests/corvan2/readcontents.h"

TEST(ListingRows, ProgramTextInColumnsIsLines) {
  const VNKContent content = readPages(
      {"BT /C 10 Tf 12 TL 20 150 Td (load a) Tj T* (add a, b) Tj T* (store a) Tj T* (jump) Tj 120 36 Td (; the first) "
       "Tj T* (; and the next) Tj 0 -24 Td (; again) Tj ET"});
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_EQ(istrtoUTF8(textOf(content.items[0])),
            "load a              ; the first\u2028add a, b            ; and the next\u2028store a\u2028"
            "jump                ; again");
}
