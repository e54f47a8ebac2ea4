// Text that gets longer finds room as its page is laid out.
#include "corvan2/flow/tree/treeflow.h"

#include "tests/corvan2/flowingpages.h"

namespace {

std::string lines(int x, int y, const std::vector<std::string>& texts) {
  std::string content = "BT /F 12 Tf 16 TL " + std::to_string(x) + " " + std::to_string(y) + " Td ";
  for (const std::string& text : texts) content += "(" + text + ") Tj T* ";
  return content + "ET ";
}

}  // namespace

// Some programs draw an image of one clear dot where a shape has no colour.
TEST(TreeFlow, TextTakesTheWhiteAboveABoxAtTheFootOfThePage) {
  const std::vector<std::string> about{"The service is run by a charity that", "has helped people here for many",
                                       "years and in all towns."};
  std::vector<std::string> beside;
  for (int i = 0; i < 40; ++i) beside.push_back("Line " + std::to_string(100 + i) + " of what others say about it.");
  PdfBuilder pdf =
      letterPage("q 260 0 0 704 30 20 cm /D Do Q " + lines(40, 760, about) + ".6 .9 .9 rg 40 40 200 220 re f 0 g " +
                     lines(50, 230, {"They helped me a lot.", "I thank them all."}) + lines(320, 760, beside),
                 std::string(kFonts) + "/XObject<</D 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8/SMask 6 0 R",
                "x");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/ColorSpace/DeviceGray/BitsPerComponent 8",
                std::string(1, '\0'));
  const EditedPage edited(pdf);
  Typed typed(edited, u"in all towns.");
  typed.Type(u" It costs nothing, and nobody has to say who they are.");
  EXPECT_EQ(typed.Size(), 12);
  EXPECT_EQ(placeOf(edited.page(), u"They helped"), "50 226");
  EXPECT_EQ(placeOf(edited.page(), u"who they are").substr(3), " 708");
}
