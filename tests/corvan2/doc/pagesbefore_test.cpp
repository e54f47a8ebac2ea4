/*
 * Takes a VNKPagesBefore of a page, types a new line into its text and checks that PutBack()
 * brings back the places of two texts and of a link. The object has to exist before the edit that
 * it is to undo. places() looks up all three anew at each call.
 */
#include "corvan2/doc/replace/pagesbefore.h"

#include "dkd/form/dkannotlist.h"
#include "tests/corvan2/flowingpages.h"

// The second time with an edit before that is to stay.
TEST(PagesBefore, NothingOfARefusedEditStays) {
  PdfBuilder pdf = letterPage(
      "BT /F 12 Tf 16 TL 60 700 Td (The first line of a letter) Tj T* (and the next one) Tj T* (See here) Tj ET");
  // The link lies around "See here", whose line is at 700 - 2 * 16 = 668.
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Subtype/Link/Rect[60 664 110 680]>>]>>");
  const EditedPage edited(pdf);
  const auto places = [&edited] {
    Rect link;
    EXPECT_TRUE(dkAnnotGetRect(dkPageGetAnnot(edited.page(), 0), link));
    return placeOf(edited.page(), u"letter") + " " + placeOf(edited.page(), u"See here") + " " +
           std::to_string(std::lround(link.top));
  };
  for (const bool again : {false, true}) {
    if (again) Typed(edited, u"The first").Type(u" and only");
    const std::string before = places();
    // In the second round this is made after " and only" was typed, so that belongs to what
    // PutBack() restores.
    const VNKPagesBefore pages(edited.page());
    Typed(edited, u"The first").Type(u"\nnew");
    EXPECT_NE(places(), before);
    pages.PutBack();
    EXPECT_EQ(places(), before) << again;
  }
}
