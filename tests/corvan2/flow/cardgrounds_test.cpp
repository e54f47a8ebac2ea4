// Cards whose ground is drawn in several parts, as browsers do.
#include <algorithm>
#include <set>

#include "corvan2/flow/newrows.h"
#include "corvan2/flow/tree/takenodes.h"
#include "corvan2/flow/treerow.h"
#include "corvan2/page/basics/rules.h"
#include "corvan2/page/tree/pagetree.h"
#include "dkd/document/dkdoc.h"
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

// The same where the pages behind it go on with its text.
TEST(CardGrounds, WhatCutsACardGrowsWithItOnSeveralPages) {
  const std::string window = "q 28 56 539 758 re W n ";
  PdfBuilder pdf = letterPage(
      window + "q 40 645 m 45 640 l 335 640 l 340 645 l 340 720 l 40 720 l h W n .8 g 40 640 300 80 re f Q 0 g " +
      lines(60, 690, {"All that we sell", "is made by hand.", "And it lasts."}) + lines(60, 560, {"Below it"}) + "Q");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  pdf.Add("<</Type/Page/Parent 2 0 R/Contents 6 0 R/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.AddStream("", window + lines(60, 790, {"On the next page"}) + "Q");
  const EditedPage edited(pdf);
  dkDocSetInfo(edited.doc(), "Producer", u"Skia/PDF m150");
  Typed(edited, u"it lasts.").Type(u"\nOne");
  EXPECT_EQ(feetOf(edited), std::vector<long>{624});
}

// Browsers draw the sides of a border one by one where their colours differ.
TEST(CardGrounds, ABorderOfFourPartsIsOneBox) {
  const EditedPage edited(letterPage(
      "40 719 300 1 re f 40 640 300 1 re f 339 640 1 80 re f .5 g 40 640 4 80 re f 0 g " +
      lines(60, 690, {"All that we sell", "is made by hand.", "And it lasts."}) + lines(60, 560, {"Below it"})));
  Typed(edited, u"it lasts.").Type(u"\nOne");
  EXPECT_EQ(feetOf(edited), (std::vector<long>{719, 624, 624, 624}));
  EXPECT_EQ(heightOf(edited, u"Below"), 540);
}

// Return behind the words of one makes the next, as among the buttons below each other of a web page.
TEST(CardGrounds, AListOfCardsGetsAnotherCard) {
  std::string content;
  for (const int foot : {700, 676, 652})
    content += ".9 g 40 " + std::to_string(foot) + " 200 20 re f 0 g " +
               lines(50, foot + 6, {"Button " + std::to_string(foot)});
  const EditedPage edited(letterPage(content + lines(40, 600, {"Below them"})));
  const long before = heightOf(edited, u"Below");
  const DKTLSelection caret = placeBehind(edited.page(), u"Button 676");
  ASSERT_TRUE(vnkEndsTableRow(caret));
  VNKNewRow made;
  ASSERT_EQ(vnkEndTableRow(caret, made), 0);
  std::vector<long> feet = feetOf(edited);
  std::ranges::sort(feet);
  EXPECT_EQ(feet, (std::vector<long>{628, 652, 676, 700}));
  EXPECT_EQ(heightOf(edited, u"Below"), before - 24);
}

// The first one stands as near to its label as words of a sentence do.
TEST(CardGrounds, ANewLineOfButtonsHasAllThatAreAboveIt) {
  std::string content;
  const auto add = [&content](int x, int width, int foot, const std::string& text) {
    content += ".9 g " + std::to_string(x) + " " + std::to_string(foot) + " " + std::to_string(width) +
               " 18 re f 0 g " + lines(x + 5, foot + 5, {text});
  };
  content += lines(40, 705, {"Zoom to"}) + lines(40, 681, {"Zoom to"});
  add(88, 50, 700, "Whole"), add(142, 60, 700, "January"), add(206, 50, 700, "March");
  add(88, 90, 676, "First quarter"), add(182, 100, 676, "Second quarter"), add(286, 60, 676, "Last one");
  const EditedPage edited(letterPage(content + lines(40, 600, {"Below them"})));
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(edited.page(), {95, 707}, made), 0);
  std::vector<long> feet = feetOf(edited);
  std::ranges::sort(feet);
  EXPECT_EQ(feet, (std::vector<long>{652, 652, 652, 676, 676, 676, 700, 700, 700}));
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

// The hint of a field is only seen when its label has gone. New words look like the label.
TEST(CardGrounds, FieldsWithAHintGetMoreLikeThem) {
  std::string content = "q ";
  int y = 600;
  for (const char* label : {"Name", "Town", "Phone"}) {
    const std::string number = std::to_string(y);
    content += ".95 g 40 " + number + " 300 40 re f .3 g 40 " + number + " 300 .7 re f 0 g q /N gs " +
               lines(41, y + 18, {"Say your " + std::string(label)}) + "Q " + lines(42, y + 17, {label});
    y -= 40;
  }
  const EditedPage edited(letterPage(content + "Q", std::string(kFonts) + "/ExtGState<</N<</ca 0>>>>"));
  VNKTreeRow made;
  ASSERT_EQ(vnkPageAddTreeRow(edited.page(), {45, 580}, made, true), 0);
  EXPECT_EQ(heightOf(edited, u"Phone"), 494);
  ASSERT_EQ(made.cells.size(), 1U);
  EXPECT_EQ(made.cells.front().opacity, 1);
}

// It has round corners. What stands beside a longer text in a row of cells gets higher with it.
TEST(CardGrounds, WordsOnTheirOwnGroundStayAsTheyAre) {
  const std::string round = ".9 g 40 689 m 43 686 l 90 686 l 93 689 l 93 700 l 90 703 l 43 703 l 40 700 l h f 0 g ";
  const EditedPage edited(letterPage(round + lines(46, 691, {"Active"}) +
                                     lines(120, 691, {"This is what you say for it."}) +
                                     lines(40, 640, {"Below it is another text of this page"})));
  Typed(edited, u"say for it.").Type(u"\nOr more");
  EXPECT_EQ(feetOf(edited), std::vector<long>{686});
}

// Browsers draw each dot of the line below an item by itself, and the one in its corner is longer.
TEST(CardGrounds, ADottedLineGoesWithItsItem) {
  std::string content;
  for (int y = 700; y > 560; y -= 40) {
    const std::string number = std::to_string(y);
    content += lines(40, y, {"Item " + number + " of a list"});
    for (int x = 40; x < 300; x += 3)
      content += std::to_string(x) + " " + std::to_string(y - 16) + (x == 40 ? " 2 1 re f " : " 1 1 re f ");
  }
  const EditedPage edited(letterPage(content));
  std::unordered_set<const DKVisual*> item;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Text && each->bbox.bottom > 650 && each->bbox.top < 680) item.insert(each);
  ASSERT_EQ(item.size(), 1U);
  ASSERT_EQ(vnkPageTakeNodes(edited.page(), item), 0);
  EXPECT_EQ(heightOf(edited, u"Item 620"), 656);
  const std::vector<long> feet = feetOf(edited);
  EXPECT_EQ((std::set<long>(feet.begin(), feet.end())), (std::set<long>{684, 644, 604}));
}
