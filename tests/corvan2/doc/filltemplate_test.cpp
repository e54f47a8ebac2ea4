// Places in brackets and pictures of a template get what they stand for.
#include "corvan2/doc/replace/filltemplate.h"

#include <gtest/gtest.h>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/content/dkimageinfo.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/support/tempfolder.h"
#include "tests/visual/editedpage.h"

// Fills a page that has four places in brackets and two pictures, then checks the counts, the text
// and the images that are left.
TEST(FillTemplate, TextsAndPicturesGetTheirValues) {
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 10 Tf 10 80 Td (Dear [name], [name] of [place] [unknown]!) Tj ET q 20 0 0 20 10 10 cm /Logo Do Q "
      "q 20 0 0 20 50 10 cm /Old Do Q",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>/XObject<</Logo 5 0 R/Old 6 0 R>>");
  const std::string one = "/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray";
  // The page refers to these images as objects 5 and 6, so they have to be added in this order.
  ASSERT_EQ(pdf.AddStream(one, "\x10"), 5);
  ASSERT_EQ(pdf.AddStream(one, "\x20"), 6);
  EditedPage edited(pdf);
  const TempFolder folder;
  const std::string picture = folder.file("logo.bmp");
  constexpr char kTwoPixels[] =
      "BM>\000\000\000\000\000\000\0006\000\000\000("
      "\000\000\000\002\000\000\000\001\000\000\000\001\000\030\000\000\000\000\000\010\000\000\000\000\000\000\000\000"
      "\000\000\000\000\000\000\000\000\000\000\000\000\000\377\000\000\377\000\000";
  ASSERT_EQ(vnkWriteFile(picture, {kTwoPixels, sizeof kTwoPixels - 1}), 0);
  const auto textOf = [](istrview place) -> std::optional<istr> {
    // This value holds a place itself, which stays as it is in the expected text: values put in
    // are not searched again.
    if (place == u"[name]") return u"Ann [place]";
    return place == u"[place]" ? std::optional<istr>(u"Oslo") : std::nullopt;
  };
  // Logo gets a file and Old an empty path, which takes it off the page: two pictures count as
  // done, one is left.
  const auto pictureOf = [&](const std::string& name) { return std::optional(name == "Logo" ? picture : ""); };
  VNKTemplateDone done;
  ASSERT_EQ(vnkDocFillTemplate(edited.doc(), {textOf, pictureOf}, done), 0) << vnkErrorMessage();
  EXPECT_EQ(done.texts, 3);
  EXPECT_EQ(done.pictures, 2);
  EXPECT_EQ(istrtoUTF8(vnkPageGetText(edited.page()).text).substr(0, 59),
            "Dear Ann [place], Ann [place] of Oslo [unknown]!");
  const std::vector<DKImage*> images = dkPageGetImageArray(edited.page(), true);
  ASSERT_EQ(images.size(), 1U);
  // The old picture filled 20 by 20; the new one is twice as wide as high, so a width of 20 gives
  // a height of 10.
  EXPECT_NEAR(images[0]->bbox.width(), 20, 0.1);
  EXPECT_NEAR(images[0]->bbox.height(), 10, 0.1) << "as large as its proportions allow";
}
