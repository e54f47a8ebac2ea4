// Lists whose bullets are drawn, as browsers print them.
#include <set>

#include "dkd/edit/dkclauses.h"
#include "dkd/edit/dklabels.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfont.h"
#include "dkd/layout/dklinesio.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisquery.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/drawnpage.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Three points wide, and as round as two curves are.
std::string disc(int x, int y) {
  // One half of the outline as a Bézier curve: both control points lie at the height of the edge,
  // above the start and above the end. What is returned lacks the height of the end point and the
  // operator, which the caller adds.
  const auto curve = [](int from, int to, const std::string& edge) {
    const std::string end = std::to_string(to);
    return std::to_string(from) + " " + edge + " " + end + " " + edge + " " + end + " ";
  };
  const std::string middle = std::to_string(y);
  // The halves are written as text: with y 79 the edges are "80.5" and "77.5", which is 1.5 to
  // either side. The curves reach three quarters of that, so the disc is about 2.25 high.
  return std::to_string(x) + " " + middle + " m " + curve(x, x + 3, std::to_string(y + 1) + ".5") + middle + " c " +
         curve(x + 3, x, std::to_string(y - 2) + ".5") + middle + " c f ";
}

// The items begin at x 22 with baselines 76, 66 and 56, and the lines around them at x 10. Discs
// at x 13 and heights 79, 69 and 59 thus stand 3 above the baselines, between the two margins.
const std::string kText =
    "BT /F 8 Tf 10 TL 10 90 Td (We need:) Tj 12 -14 Td (Bread) Tj T* (Milk) Tj T* (Honey) Tj -12 -14 Td (Thank you.) "
    "Tj ET ";

// Drawn bullets are paths and don't show up here. A bullet sign in this text therefore means that
// the drawn one has been replaced by a letter.
std::string textOf(const EditedPage& edited) {
  return istrtoUTF8(vnkPageGetText(edited.page()).text);
}

}  // namespace

TEST(DrawnBullets, ComeWithNewItemsAndGoWithOldOnes) {
  const EditedPage edited(PdfBuilder::Page(kText + disc(13, 79) + disc(13, 69) + disc(13, 59), kFonts));
  const auto discs = [&edited] {
    const DKGroup* root = dkPageGetContent(edited.page())->root;
    int count = 0;
    // The kind is asked first because the cast holds for paths only. Text has another kind, so a
    // bullet that became a letter no longer counts.
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      count += each->kind == DKVisualKind::Path && static_cast<const DKPathObject*>(each)->fill;
    return count;
  };
  Typed typed(edited, u"Milk");
  typed.Type(u" and");
  EXPECT_EQ(discs(), 3) << "they stay as they are while no item comes or goes";
  // A new item turns the bullets of the whole list into letters, not just that of the new one, so
  // no filled path is left.
  typed.Type(u"\nSalt");
  EXPECT_EQ(discs(), 0);
  EXPECT_NE(textOf(edited).find("\u2022 Milk and \u2022 Salt \u2022 Honey"), std::string::npos) << textOf(edited);
}

TEST(DrawnBullets, GoAlongWhenTheirItemIsFormatted) {
  // The red is set behind the text, so only the discs have it, and a red pixel tells that a disc
  // is there.
  const EditedPage edited(PdfBuilder::Page(kText + "1 0 0 rg " + disc(13, 79) + disc(13, 69) + disc(13, 59), kFonts));
  DKTLSelection at = placeBehind(edited.page(), u"Milk");
  EXPECT_TRUE(dkTLHasDrawnBullets(at));
  EXPECT_FALSE(dkTLHasDrawnBullets(placeBehind(edited.page(), u"Thank you")));
  // The disc covers x 13 to 16, so x 14 lies within its old place. Once the item is indented by
  // 18, that place must no longer be red.
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectIndent(at, 18); }), 0);
  EXPECT_NE(edited.Colour(14, 69), "FF0000") << "it has moved with its text";
  EXPECT_EQ(edited.Colour(14, 59), "FF0000") << "the others stay";
  at = placeBehind(edited.page(), u"Honey");
  ASSERT_EQ(
      vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetParaFormat(at, {.list = DKTLList::None}); }), 0);
  // "Milk" has a bullet as a letter by now, and "Honey" has lost its own without leaving a sign
  // between the two.
  EXPECT_NE(textOf(edited).find("\u2022 Milk Honey"), std::string::npos) << textOf(edited);
}

TEST(DrawnBullets, AreThoseOfAParagraphThatJoinsTheirList) {
  const EditedPage edited(PdfBuilder::Page(kText + disc(13, 79) + disc(13, 69) + disc(13, 59), kFonts));
  const auto startOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return place.substr(0, place.find(' '));
  };
  DKTLSelection at = placeBehind(edited.page(), u"Thank you");
  // The paragraph is next to the drawn list, so it becomes one more item of that: it goes from x
  // 10 to the 22 of "Honey", and the bullets of the list turn into letters.
  ASSERT_EQ(
      vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetParaFormat(at, {.list = DKTLList::Bullets}); }),
      0);
  EXPECT_NE(textOf(edited).find("\u2022 Honey \u2022 Thank you."), std::string::npos) << textOf(edited);
  EXPECT_EQ(startOf(u"Thank"), startOf(u"Honey"));
}

TEST(DrawnBullets, TellHowFarOtherListsAreIndented) {
  // "Thank you." stands between this line and the list, so making it an item begins a list of its
  // own.
  const std::string more = "BT /F 8 Tf 10 20 Td (Bye.) Tj ET ";
  const EditedPage edited(PdfBuilder::Page(kText + more + disc(13, 79) + disc(13, 69) + disc(13, 59), kFonts));
  DKTLSelection at = placeBehind(edited.page(), u"Bye");
  ASSERT_EQ(
      vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetParaFormat(at, {.list = DKTLList::Bullets}); }),
      0);
  EXPECT_EQ(textOf(edited).find("\u2022 Honey"), std::string::npos) << "that list stays as it is";
  // It began at 10 and goes to 22, the same 12 points that the drawn list is indented by.
  EXPECT_TRUE(placeOf(edited.page(), u"Bye").starts_with("22 ")) << placeOf(edited.page(), u"Bye");
}

// It stands before the frame of its text, and goes on doing so.
TEST(DrawnBullets, ASingleOneIsThatOfAnItemWhereTheDocumentSaysSo) {
  // The disc and the word are marked as content 0 and 1, and the structure below makes them the
  // label and the body of one list item.
  PdfBuilder pdf = letterPage("/Lbl<</MCID 0>>BDC " + disc(50, 703) +
                              "EMC /LBody<</MCID 1>>BDC BT /F 10 Tf 62 700 Td (Bread) Tj ET EMC");
  // Objects 5, 6 and 7 are referred to before they exist, so the three calls of Add below must
  // keep their order: label, item, body. The parent tree lists 5 and 7, which is the order of the
  // content numbers.
  pdf.Replace(1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 6 0 R/ParentTree<</Nums[0[5 0 R 7 0 R]]>>>>>>");
  pdf.Replace(3, std::string("<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<") + kFonts + ">>>>");
  pdf.Add("<</S/Lbl/P 6 0 R/K 0>>");
  pdf.Add("<</S/LI/K[5 0 R 7 0 R]>>");
  pdf.Add("<</S/LBody/P 6 0 R/K 1>>");
  const EditedPage edited(pdf);
  typeBehind(edited.page(), u"Bread", u"\nMilk");
  // One disc is enough here because of the structure; without that, as in OneAloneMarksAnything,
  // it isn't taken for a bullet.
  EXPECT_EQ(textOf(edited), "\u2022 Bread \u2022 Milk");
  DKTLSelection at = placeBehind(edited.page(), u"Bread");
  // Laying out the paragraph again must not take the bullet for its left edge, or the word would
  // leave x 62.
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetParaFormat(at, {.spaceAfter = 4}); }), 0);
  EXPECT_TRUE(placeOf(edited.page(), u"Bread").starts_with("62 ")) << placeOf(edited.page(), u"Bread");
}

// Below a paragraph that tells how far the lines go, and gets longer with them.
TEST(DrawnBullets, StayAtTheFirstLinesOfTheirItems) {
  // The items stand at x 70 with baselines 664, 652 and 640, and their red discs at x 60, again 3
  // above the baselines.
  const std::string text =
      "BT /F 10 Tf 12 TL 50 700 Td (We need some things for the house, which are not far to get from here, and cost no "
      "more than they) Tj T* (did a year ago, when we had the same list and went to the same shops, as far as one can "
      "tell now:) Tj 20 -24 Td (Bread) Tj T* (Milk) Tj T* (Honey) Tj -20 -24 Td (Thank you.) Tj ET 1 0 0 rg " +
      disc(60, 667) + disc(60, 655) + disc(60, 643);
  const auto expectAll = [](const EditedPage& edited) {
    for (const istrview item : {u"Bread", u"Milk", u"Honey"}) {
      const std::string place = placeOf(edited.page(), item);
      // Looks for the disc from where the item is now, not from where it was: x 61 is within the
      // disc, and 5 above the height that placeOf tells is at its middle.
      EXPECT_EQ(edited.Colour(61, std::stoi(place.substr(place.find(' '))) + 5), "FF0000") << istrtoUTF8(item);
    }
  };
  const EditedPage longer(letterPage(text));
  // The first item now needs more than one line, so the two below it go down, and their discs have
  // to go down as far.
  typeBehind(longer.page(), u"Bread",
             u" that is fresh and good, and that comes from the baker who lives in our own street, "
             "not far from all the other shops");
  expectAll(longer);
  const EditedPage wider(letterPage(text));
  const DKTLSelection at = placeBehind(wider.page(), u"Honey");
  // The selection covers the story from its start to its end, so the paragraph above grows as well
  // and moves all items.
  DKTLSelection all{at.story, 0, dkTLStoryEnd(*at.story)};
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLSelectSetFormat(all, {.scale = 1.1}); }), 0);
  expectAll(wider);
}

TEST(DrawnBullets, KeepTheirSizeAndHeightAsLetters) {
  // The matrix doubles the disc and puts its left end at 10, so it is 6 wide with its middle at x
  // 13, where heightOf looks.
  const auto large = [](int y) { return "q 2 0 0 2 10 " + std::to_string(y) + " cm " + disc(0, 0) + "Q "; };
  const EditedPage edited(PdfBuilder::Page(kText + "1 0 0 rg " + large(79) + large(69) + large(59), kFonts));
  const auto heightOf = [&edited] {  // in tenths of a point
    // Drawn with ten pixels to a point. The rows from 75.0 to 82.9 hold the first disc but not the
    // second, whose middle is at 69.
    const DrawnPage page(edited.page()->doc, 10);
    int red = 0;
    for (int y = 750; y < 830; ++y) red += page.At(13, y / 10.0) == "FF0000";
    return red;
  };
  const int before = heightOf();
  // The new item makes letters of the discs, so the second measurement is that of a letter, which
  // may differ by half a point.
  typeBehind(edited.page(), u"Milk", u"\nSalt");
  EXPECT_GT(before, 30);
  EXPECT_NEAR(heightOf(), before, 5);
  EXPECT_EQ(edited.Colour(13, 79), "FF0000");
}

TEST(DrawnBullets, OfTheLastItemCanBeTakenOut) {
  const EditedPage edited(PdfBuilder::Page(kText + "1 0 0 rg " + disc(13, 79) + disc(13, 69) + disc(13, 59), kFonts));
  Typed typed(edited, u"Honey");
  // Without its word the item is still there, with its bullet, which is a letter now. The next
  // deletion takes that bullet, and "Thank you." follows "Milk" directly.
  typed.Delete(5);
  EXPECT_NE(textOf(edited).find("\u2022 Milk \u2022"), std::string::npos) << textOf(edited);
  typed.Delete(1);
  EXPECT_NE(textOf(edited).find("\u2022 Milk Thank"), std::string::npos) << textOf(edited);
  EXPECT_EQ(edited.Colour(14, 79), "FF0000");
}

// As in the instructions of tax forms.
TEST(DrawnBullets, StandAboveTheOtherLinesOfTheirItems) {
  // First lines of items begin at x 19 and the others at 10. The discs at x 11 therefore stand
  // right above the beginning of "day before," and "in May.", not in a margin of their own.
  const std::string list =
      "BT /F 8 Tf 10 TL 10 90 Td (We need all of these things:) Tj 9 -10 Td (bread that was baked on the) Tj -9 -10 Td "
      "(day before,) Tj 9 -10 Td (milk, and honey that was made) Tj -9 -10 Td (in May.) Tj ET ";
  const EditedPage edited(PdfBuilder::Page(list + disc(11, 83) + disc(11, 63), evenFont()));
  const std::string bread = placeOf(edited.page(), u"bread");
  typeBehind(edited.page(), u"in May.", u"\nSalt");
  EXPECT_NE(textOf(edited).find("\u2022 milk, and honey that was made in May. \u2022 Salt"), std::string::npos)
      << textOf(edited);
  EXPECT_EQ(placeOf(edited.page(), u"bread"), bread);
  // The new item begins at 19, as first lines do, while the second line of the item before it
  // stays at 10.
  EXPECT_EQ(placeOf(edited.page(), u"Salt").substr(0, 3), "19 ");
  EXPECT_EQ(placeOf(edited.page(), u"day before").substr(0, 3), "10 ");
}

TEST(DrawnBullets, OfListsWithOneItemAreKnownByThoseOfOthers) {
  // The two items are 60 apart, too far for one list, and each has just one disc. That both discs
  // look alike and stand 9 before their word makes them bullets.
  const EditedPage edited(
      PdfBuilder::Page("BT /F 8 Tf 22 90 Td (Bread) Tj 0 -60 Td (Honey) Tj ET " + disc(13, 93) + disc(13, 33), kFonts));
  typeBehind(edited.page(), u"Honey", u"\nSalt");
  EXPECT_NE(textOf(edited).find("\u2022 Honey \u2022 Salt"), std::string::npos) << textOf(edited);
}

TEST(DrawnBullets, BeginParagraphsThatReadLikeOne) {
  // Two lines in small letters, one right below the other, would pass for one paragraph; the discs
  // are what parts them.
  const std::string list = "BT /F 8 Tf 10 TL 22 90 Td (bread and butter) Tj T* (milk and honey) Tj ET ";
  const EditedPage edited(PdfBuilder::Page(list + disc(13, 93) + disc(13, 83), kFonts));
  typeBehind(edited.page(), u"honey", u"\nsalt");
  EXPECT_EQ(textOf(edited), "\u2022 bread and butter \u2022 milk and honey \u2022 salt");
}

TEST(DrawnBullets, GoWithTheLastItemOfATextWhenAllOfThatIsMarked) {
  const std::string list = "BT /F 8 Tf 10 TL 22 90 Td (Bread) Tj T* (Milk) Tj T* (Honey) Tj ET ";
  const EditedPage edited(PdfBuilder::Page(list + disc(13, 93) + disc(13, 83) + disc(13, 73), kFonts));
  DKTLSelection at = placeBehind(edited.page(), u"Honey");
  ASSERT_NE(at.story, nullptr);
  // Extends the selection from the caret back over the five letters of "Honey". Unlike Delete in
  // OfTheLastItemCanBeTakenOut, deleting this marked text takes the bullet along at once.
  at.first -= 5;
  ASSERT_EQ(vnkChangeStory(*at.story, [&at](DKTLStory&) { return dkTLDeleteWithClauses(at); }), 0);
  EXPECT_EQ(textOf(edited), "\u2022 Bread \u2022 Milk");
}

// The file says which sign it is, and no code of the font does.
TEST(DrawnBullets, TicksOfAnIconFontComeWithNewItems) {
  std::string text;
  for (const auto& [y, item] : {std::pair{"80", "Bread"}, {"66", "Honey"}, {"52", "Milk"}})
    text += std::string("BT /I 8 Tf 20 ") + y + " Td /Span<</ActualText<FEFFF00C>>>BDC <0C> Tj EMC /F 10 Tf 14 0 Td (" +
            item + ") Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(
      text,
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/I<</Type/Font/Subtype/Type3/FontBBox[0 0 700 750]"
      "/FontMatrix[.001 0 0 .001 0 0]/FirstChar 12/LastChar 12/Widths[900]/Encoding<</Differences[12/gC]>>"
      "/CharProcs<</gC 5 0 R>>/FontDescriptor<</Type/FontDescriptor/FontName/Icons-Solid/Flags 4>>>>>>");
  // The font refers to its glyph as object 5, so the stream must get that number.
  ASSERT_EQ(pdf.AddStream("", "900 0 0 0 700 700 d1 0 0 700 700 re f"), 5);
  const EditedPage edited(pdf);
  // "Salt" takes the baseline 52 of "Milk", which goes down by 14 to 38. Four baselines thus mean
  // that the new item has a tick and that the last one kept its own.
  typeBehind(edited.page(), u"Honey", u"\nSalt");
  std::set<long> ticks;  // their baselines
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->font->kind() == DKFont::Kind::Type3)
      ticks.insert(std::lround(static_cast<const DKText*>(each)->matrix.f));
  EXPECT_EQ(ticks, (std::set<long>{80, 66, 52, 38}));
}

// Programs that have the letters of a paper as pixels only write fonts whose letters are pictures without a width.
TEST(DrawnBullets, ThatAreLittlePicturesGoWithTheirItems) {
  std::string text = "BT /F 8 Tf 10 90 Td (We need:) Tj ET ";
  // The matrix turns the picture upside down, so the step of -5 goes up: for "Bread" its top is at
  // 76 + 5 = 81. Its 8 units at size .4 make it 3.2 points high.
  for (const auto& [y, item] : {std::pair{"76", "Bread"}, {"66", "Milk"}, {"56", "Honey"}})
    text += std::string("BT /P .4 Tf 1 0 0 -1 13 ") + y + " Tm 0 -5 Td <00> Tj /F 8 Tf 1 0 0 1 22 " + y + " Tm (" +
            item + ") Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(
      text,
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/P<</Type/Font/Subtype/Type3/FontBBox[0 0 8 8]"
      "/FontMatrix[1 0 0 1 0 0]/FirstChar 0/LastChar 0/Widths[0]/Encoding<</Differences[0/a0]>>/CharProcs<</a0 5 0 "
      "R>>>>>>");
  ASSERT_EQ(pdf.AddStream("",
                          "0 0 0 0 8 8 d1 8 0 0 8 0 0 cm BI/IM true/W 8/H 8/BPC 1/D[1 0]/F/AHx ID "
                          "3C7EFFFFFFFF7E3C> EI"),
            5);
  // Counts text in the Type3 font that still has pieces. Dividing by kTimes gives heights that
  // compare with those written into the page.
  const auto heights = [](const EditedPage& edited) {  // of the pictures
    std::vector<long> heights;
    for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
      if (each->kind == DKVisualKind::Text && static_cast<const DKText*>(each)->pieceCount > 0 &&
          static_cast<const DKText*>(each)->font->kind() == DKFont::Kind::Type3)
        heights.push_back(std::lround(each->bbox.top / kTimes));
    return heights;
  };
  const PaperPage longer(pdf);
  ASSERT_EQ(heights(longer), (std::vector<long>{81, 71, 61}));
  // A second line of the introduction moves the list down by 14, and the pictures stay pictures,
  // as no item came or went.
  typeBehind(longer.page(), u"need:", u"\nall of this:");
  EXPECT_EQ(heights(longer), (std::vector<long>{67, 57, 47}));
  const PaperPage edited(pdf);
  typeBehind(edited.page(), u"Milk", u"\nSalt");
  // Here an item came, so no picture is left and each item has a letter instead.
  EXPECT_EQ(heights(edited), std::vector<long>());
  EXPECT_NE(textOf(edited).find("\u2022 Milk \u2022 Salt \u2022 Honey"), std::string::npos) << textOf(edited);
}

// Their lines have mitres that reach far, as far as the file tells.
TEST(DrawnBullets, MayBeSmallRings) {
  std::string rings = ".75 w ";
  for (std::string ring : {disc(13, 79), disc(13, 69), disc(13, 59)})
    rings += ring.replace(ring.rfind("f "), 2, "h S ");
  const EditedPage edited(PdfBuilder::Page(kText + rings, kFonts));
  typeBehind(edited.page(), u"Milk", u"\nSalt");
  EXPECT_NE(textOf(edited).find("\u25E6 Milk \u25E6 Salt \u25E6 Honey"), std::string::npos) << textOf(edited);
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  int thick = 0;
  // Text with a line of its own are the ring letters: those of the three old items and of the new
  // one.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    thick += each->kind == DKVisualKind::Text && dkVisGetLineWidth(each) > 0.2;
  EXPECT_EQ(thick, 4) << "as their lines were";
}

TEST(DrawnBullets, OneAloneMarksAnything) {
  // Just "Milk" has a disc, and neither a second one nor a structure says that it is a bullet, so
  // the new item gets none.
  const EditedPage edited(PdfBuilder::Page(kText + disc(13, 69), kFonts));
  Typed(edited, u"Milk").Type(u"\nSalt");
  EXPECT_EQ(textOf(edited).find("\u2022"), std::string::npos) << textOf(edited);
}

// Others are fields of a form, which stay.
TEST(DrawnBullets, BoxesToTickComeAndGoWithTheirItems) {
  std::string boxes;
  for (const int y : {74, 64, 54}) boxes += "0.5 w 12 " + std::to_string(y) + " 7 7 re S ";
  PdfBuilder pdf = PdfBuilder::Page(kText + boxes, kFonts);
  const EditedPage edited(pdf);
  Typed(edited, u"Milk").Type(u"\nSalt");
  EXPECT_NE(textOf(edited).find("\u2610 Milk \u2610 Salt \u2610 Honey"), std::string::npos) << textOf(edited);
  std::string rounded;  // at one corner
  // Moves the origin to the box and back again by a second matrix, since nothing saves the state;
  // without the way back the places would add up from box to box.
  for (const int y : {74, 64, 54})
    rounded += ".5 w 1 0 0 1 12 " + std::to_string(y) + " cm 0 0 m 7 0 l 7 6 l 7 7 7 7 6 7 c 0 7 l h S 1 0 0 1 -12 -" +
               std::to_string(y) + " cm ";
  const EditedPage browser(PdfBuilder::Page(kText + rounded, kFonts));
  Typed(browser, u"Milk").Type(u"\nSalt");
  EXPECT_NE(textOf(browser).find("\u2610 Milk \u2610 Salt"), std::string::npos) << textOf(browser);
  std::string annots;
  // Each field covers exactly one of the boxes drawn, which makes that box part of the form and
  // not a bullet.
  for (const int y : {74, 64, 54})
    annots += "<</Subtype/Widget/FT/Btn/T(a)/Rect[12 " + std::to_string(y) + " 19 " + std::to_string(y + 7) + "]>>";
  pdf.Replace(
      3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) + ">>/Annots[" + annots + "]>>");
  const EditedPage form(pdf);
  Typed(form, u"Milk").Type(u"\nSalt");
  EXPECT_EQ(textOf(form).find("\u2610"), std::string::npos) << textOf(form);
}

// A task that is done: its box is blue, and its text struck through.
TEST(DrawnBullets, BoxesToTickKeepTheirOwnLooks) {
  // The bar at 78.5 crosses the word "Bread", from x 22 to 44. Black is set again at the end, for
  // the two boxes that follow.
  std::string boxes = "0 0 1 RG 0 0 1 rg 12 74 7 7 re f .5 w 12 74 7 7 re S .4 g 22 78.5 22 .5 re f 0 G 0 g ";
  for (const int y : {64, 54}) boxes += "12 " + std::to_string(y) + " 7 7 re S ";
  const EditedPage edited(PdfBuilder::Page(kText + boxes, kFonts));
  Typed(edited, u"Honey").Type(u"\nSalt");
  std::vector<std::string> colours;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root())) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    if (dkTextGetString(text).find(u'\u2610') == istr::npos) continue;
    const DKRGB rgb = text->gstate->fill.rgb();
    // Grey .4, the colour of the bar, would come out as "other", so a box that took it over is
    // noticed.
    colours.emplace_back(rgb.b > .9F && rgb.r < .1F ? "blue" : rgb.b < .1F ? "black" : "other");
    EXPECT_FALSE(text->lines && text->lines->strike.on) << colours.size();
  }
  // The new box is black like that of "Honey", behind which it was typed, and not blue like the
  // first one.
  EXPECT_EQ(colours, (std::vector<std::string>{"blue", "black", "black", "black"}));
}
