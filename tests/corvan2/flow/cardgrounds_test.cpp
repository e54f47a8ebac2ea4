// Cards whose ground is drawn in several parts, as browsers do.
#include "corvan2/page/basics/rules.h"
#include "tests/corvan2/flowingpages.h"

namespace {

std::string lines(int x, int y, const std::vector<std::string>& texts) {
  std::string content = "BT /F 12 Tf 16 TL " + std::to_string(x) + " " + std::to_string(y) + " Td ";
  for (const std::string& text : texts) content += "(" + text + ") Tj T* ";
  return content + "ET ";
}

// The lower edges of all drawn things as they are seen.
std::vector<long> feetOf(const EditedPage& edited) {
  std::vector<long> feet;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) feet.push_back(std::lround(each.box.bottom));
  return feet;
}

long heightOf(const EditedPage& edited, istrview word) {
  return std::stol(placeOf(edited.page(), word).substr(3));
}

}  // namespace

// Round corners are a clip around all that stands on a card.
TEST(CardGrounds, WhatCutsACardGrowsWithIt) {
  const EditedPage edited(letterPage(
      "q 40 645 m 45 640 l 335 640 l 340 645 l 340 720 l 40 720 l h W n .8 g 40 640 300 80 re f "
      ".9 g 40 640 300 80 re f 0 g " +
      lines(60, 690, {"All that we sell", "is made by hand.", "And it lasts."}) + "Q " + lines(60, 560, {"Below it"})));
  ASSERT_EQ(feetOf(edited), std::vector<long>(2, 640));
  Typed typed(edited, u"it lasts.");
  typed.Type(u"\nOne");
  EXPECT_EQ(feetOf(edited), std::vector<long>(2, 624));
  EXPECT_EQ(heightOf(edited, u"Below"), 540);
}

// It reaches over the foot of the card above, which it doesn't belong to.
TEST(CardGrounds, SoftShadowsGoWithTheirCards) {
  std::string content;
  for (const int foot : {600, 500}) {
    const std::string y = std::to_string(foot), number = std::to_string(foot / 100);
    content += "q /M gs 0 g 22 " + std::to_string(foot - 30) + " 336 116 re f Q .9 g 40 " + y + " 300 80 re f 0 g " +
               lines(60, foot + 50, {"All that we sell " + number, "is made by hand " + number, "and lasts " + number});
  }
  PdfBuilder pdf = letterPage(content, std::string(kFonts) + "/ExtGState<</M<</SMask<</S/Luminosity/G 5 0 R>>>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 595 842]/Group<</S/Transparency/CS/DeviceGray>>",
                "1 g 0 0 595 842 re f");
  const EditedPage edited(pdf);
  const long other = heightOf(edited, u"All that we sell 5");
  ASSERT_EQ(feetOf(edited), (std::vector<long>{570, 600, 470, 500}));
  Typed(edited, u"and lasts 6").Type(u"\nOne");
  EXPECT_EQ(feetOf(edited), (std::vector<long>{554, 584, 454, 484}));
  EXPECT_EQ(heightOf(edited, u"All that we sell 5"), other - 16);
}

// The picture fills the card to its foot, and the text keeps its white.
TEST(CardGrounds, ATextBesideAPictureKeepsTheWhiteBelowIt) {
  const EditedPage edited(letterPage(".9 g 40 600 400 80 re f .5 g 300 600 120 50 re f 0 g " +
                                     lines(60, 652, {"Well done", "You have sold", "a lot today."}) +
                                     lines(60, 560, {"Below it"})));
  Typed(edited, u"a lot today.").Type(u"\nGo on");
  EXPECT_EQ(feetOf(edited), std::vector<long>(2, 584));
  EXPECT_EQ(heightOf(edited, u"Below"), 540);
}
