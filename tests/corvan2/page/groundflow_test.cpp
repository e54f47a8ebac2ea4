// What is drawn around, below and behind text goes with it, or stays where it belongs to the page.
#include "corvan2/page/readpage.h"
#include "dkd/layout/dkautofit.h"
#include "dkd/visual/dkvisplaces.h"
#include "tests/corvan2/flowingpages.h"

// Of the line that begins with these words.
static int heightOf(const EditedPage& edited, istrview text) {
  const std::string place = placeOf(edited.page(), text);
  // A text that is not found gives an empty string. The min keeps substr within it where find
  // gives npos, and atoi then makes 0 of it.
  return std::atoi(place.substr(std::min(place.find(' '), place.size())).c_str());
}

// A chapter that begins on a new page, though there was room, stays there.
// A picture that had no room below the text comes back with its caption and the text that stays with it, but only when
// there is room for all of them.
TEST(GroundFlow, APictureComesBackWithItsCaptionWhereItHadNoRoom) {
  // The picture goes from 72 to 92 with its caption at 65, two points farther left than itself. It
  // heads the second column, whose text begins below it at 55.
  const std::string picture =
      "0.5 g 120 72 50 20 re f 0 g BT /F 4 Tf 1 0 0 1 118 65 Tm (Figure 1: What is seen) Tj ET ";
  PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 9) + column(105, 55, 9, 7) + "ET " + picture,
                         "BT /F 5 Tf " + column(10, 90, 16, 13) + column(105, 90, 29, 13) + "ET"));
  const std::string caption = placeOf(edited.page(), u"Figure 1");
  constexpr istrview kLine = u" goes on with words to its end 104";
  Typed typed(edited, kLine);
  typed.Delete(kLine.size());
  EXPECT_EQ(placeOf(edited.page(), u"Figure 1"), caption);
  constexpr istrview kMore = u"100 goes on with words to its ena 101 goes on with words to its enb 102 ends itc.";
  Typed(edited, kMore).Delete(kMore.size());
  EXPECT_EQ(placeOf(edited.page(), u"Figure 1").substr(0, 3), "23 ");
  EXPECT_EQ(placeOf(edited.page(), u"109").substr(0, 4), "105 ");
}

TEST(GroundFlow, AColourBehindAWordGoesOnWithItAndComesBack) {
  const EditedPage edited(
      pages("1 0.8 0 rg 105 16.5 8 5 re f 0 g BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET",
            "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
  // Drawn before the edit, so that deleting can be checked against the pixels of both pages.
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  const auto boxesOn = [&](int page) {
    std::vector<Rect> boxes;
    const DKGroup* root = dkPageGetContent(edited.page(page))->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path && !each->excluded) boxes.push_back(each->bbox);
    return boxes;
  };
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  typed.Type(kSentence);
  EXPECT_TRUE(boxesOn(0).empty());
  ASSERT_EQ(boxesOn(1).size(), 1U);
  EXPECT_NEAR(boxesOn(1)[0].left, 10, 0.1) << "125 stands there now";
  typed.Delete(2 * kSentence.size());
  EXPECT_TRUE(boxesOn(1).empty());
  EXPECT_EQ(first.Difference(DrawnPage(edited.doc(), 2, 0)), 0);
  EXPECT_EQ(second.Difference(DrawnPage(edited.doc(), 2, 1)), 0);
}

// One of its words stands where the second column begins.
TEST(GroundFlow, ALineBelowAllColumnsStaysAtTheFootOfTheirPage) {
  // The foot is one line of size 4 at height 5, long enough to run below both columns, whose last
  // lines stand at 22 and 34.
  std::string foot = "BT /F 4 Tf 10.48 5 Td (Xn";
  for (int i = 0; i < 30; ++i) foot += " on";
  PdfBuilder pdf = PdfBuilder::Page("BT /F 10 Tf 10 88 Td (News) Tj /F 5 Tf " + column(10, 70, 0, 9) +
                                        column(105, 70, 9, 7) + "ET " + foot + ") Tj ET",
                                    kFonts);
  const EditedPage edited(pdf);
  EXPECT_TRUE(std::ranges::any_of(vnkPageRead(edited.page())->galleys, &VNKGalley::running));
  const std::string place = placeOf(edited.page(), u"Xn on on"), title = placeOf(edited.page(), u"News");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 2);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Xn on on"), place);
  EXPECT_EQ(placeOf(edited.page(), u"News"), title);
  EXPECT_EQ(placeOf(edited.page(), u"108").substr(0, 4), "105 ");

  // The same content on a page that goes down to -100: the line at 5 now has 105 points below it,
  // so it is no foot.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 -100 200 100]>>");
  const EditedPage higher(pdf);
  EXPECT_TRUE(std::ranges::none_of(vnkPageRead(higher.page())->galleys, &VNKGalley::running)) << "in the middle of it";
}

TEST(GroundFlow, WhatStandsBelowMovesWholeAndItsLinksGoAlong) {
  // The red field is 99 wide, but its clip shows 30, from 20 to 50. Text stands above it down to
  // 72 and below it from 40.
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 4) +
                           "ET q 20 50 30 10 re W n 1 0 0 rg 20 50 99 10 re f 0 g 22 50 1 1 re f Q BT /F 5 Tf " +
                           column(10, 40, 4, 3) + "ET",
                       kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Link/Rect[25 52 40 58]/Border[0 0 0]>>]>>");
  const PaperPage edited(pdf);
  ASSERT_EQ(edited.Colour(30, 51), "FF0000");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  // One more line moves all of it by 6: red from 50 to 60 becomes 44 to 54, so 58 is free and 45
  // is covered.
  EXPECT_NE(edited.Colour(30, 58), "FF0000");
  EXPECT_EQ(edited.Colour(30, 45), "FF0000");
  EXPECT_NE(edited.Colour(60, 45), "FF0000") << "cut by its clip as before";
  Rect link;
  ASSERT_TRUE(dkAnnotGetRect(dkPageGetAnnot(edited.page(), 0), link));
  // The link reached up to 58 and goes down by the same 6. Its box is in the larger measure of the
  // page, hence the factor.
  EXPECT_NEAR(link.top, 52 * kTimes, 0.1);
  typed.Delete(kSentence.size());
  EXPECT_EQ(edited.Colour(30, 58), "FF0000");
}

// It may be drawn beside each line of text by itself.
TEST(GroundFlow, ALineBetweenColumnsStays) {
  std::string parts;
  // Eleven pieces of 7 points, from 17 up to 94, meet end to end and look like the single one.
  for (int y = 17; y < 94; y += 7) parts += "99 " + std::to_string(y) + " 0.5 7 re f ";
  for (const std::string& drawn : {std::string("99 17 0.5 77 re f"), parts}) {
    const EditedPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 13) + column(105, 90, 13, 13) + "ET " + drawn,
                                  "BT /F 5 Tf " + column(10, 90, 26, 13) + column(105, 90, 39, 5) + "ET"));
    const auto lineOn = [&edited] {
      const DKGroup* root = dkPageGetContent(edited.page())->root;
      const DKVisual* each = root->first;
      while (each && each->kind != DKVisualKind::Path) each = each->next;
      return each ? each->bbox : Rect{};
    };
    const Rect before = lineOn();
    Typed(edited, u"103 goes").Type(kSentence);
    EXPECT_NEAR(lineOn().top, before.top, 0.01) << drawn;
    EXPECT_NEAR(lineOn().bottom, before.bottom, 0.01) << drawn;
  }
}

// It begins and ends with their text, above the next section, too.
TEST(GroundFlow, ALineBetweenColumnsGoesWithThem) {
  const auto wide = [](int top, const char* name) {
    return "1 0 0 1 10 " + std::to_string(top) + " Tm (" + name +
           " is a text as wide as both columns, which begins at the left and ends far at the right) Tj ";
  };
  // The columns stand from 178 down to 130 and the rule between them from 182 to 129, with one
  // wide line above and one below.
  PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf " + wide(190, "First") + column(10, 178, 0, 9) +
                                        column(105, 178, 9, 9) + wide(112, "Next") + "ET 99 129 0.5 53 re f",
                                    kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  const EditedPage edited(pdf);
  // The numbers expected below are 2.6 times those of the content: 182 becomes 473.2 and 129
  // becomes 335.4. After a line more above, 176 and 123 become 457.6 and 319.8.
  enlarge(edited);
  const auto expectLine = [&edited](double top, double bottom) {
    const DKVisual* line = dkPageGetContent(edited.page())->root->first;
    while (line->kind != DKVisualKind::Path) line = line->next;
    EXPECT_NEAR(line->bbox.top, top, 0.1);
    EXPECT_NEAR(line->bbox.bottom, bottom, 0.1);
  };
  Typed above(edited, u"First");
  above.Type(kSentence);
  expectLine(457.6, 319.8);
  above.Delete(kSentence.size());
  expectLine(473.2, 335.4);
  Typed(edited, u"101 goes").Type(kSentence, 2);
  // The head stays, and the foot comes down from 129 to 111 with the longer columns.
  expectLine(473.2, 288.6);
}

TEST(GroundFlow, GroundsBesideEachOtherGrowTogether) {
  PdfBuilder pdf = PdfBuilder::Page(
      "0.5 1 1 rg 10 160 90 30 re f 100 160 90 30 re f 0 g BT /F 12 Tf 14 175 Td (An offer) Tj /F 5 Tf 106 0 Td "
      "(Hill and Sons) Tj " +
          column(10, 140, 0, 6) + "ET",
      kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  const EditedPage edited(pdf);
  ASSERT_EQ(edited.Colour(150, 155), "FFFFFF");
  Typed(edited, u"An offer").Type(u"\nfor two\nor more");
  EXPECT_EQ(edited.Colour(20, 155), edited.Colour(20, 188));
  // The right one has no longer text, but would leave a step at the foot if it stayed at 160.
  EXPECT_EQ(edited.Colour(150, 155), edited.Colour(20, 188));
}

static void typeOnGround(const char* drawn) {
  SCOPED_TRACE(drawn);
  // The inner parentheses make a string first, as drawn and a plain literal can't be added. The
  // ground from 62 to 96 holds lines from 90 to 66, and other text begins at 50.
  PdfBuilder pdf = PdfBuilder::Page(drawn + ("0 g BT /F 5 Tf " + column(10, 90, 0, 5)) + column(10, 50, 6, 3) + "ET",
                                    std::string(kFonts) + "/XObject<</Shaded 5 0 R>>/Pattern<</P 6 0 R>>");
  pdf.AddStream(
      "/Type/XObject/Subtype/Form/BBox[5 62 195 96]/Resources<</Shading<</S<</ShadingType 2/ColorSpace"
      "/DeviceRGB/Extend[true true]/Coords[0 62 0 96]/Function<</FunctionType 2/Domain[0 1]/N 1"
      "/C0[0.5 1 1]/C1[0.5 1 1]>>>>>>>>",
      "/S sh");
  // The tile covers the ground and nothing else, and the next one is 200 points away. A longer
  // path alone would have no paint at 59, so the pattern has to grow with it.
  pdf.AddStream(
      "/Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[5 62 95 96]/XStep 200/YStep 200/Resources<<>>",
      "0.5 1 1 rg 5 62 90 34 re f");
  const PaperPage edited(pdf);
  // 59 is 3 points below the ground, and within it once it has grown by a line to 56.
  ASSERT_EQ(edited.Colour(90, 59), "FFFFFF");
  const std::string ground = edited.Colour(90, 70), below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(90, 59), ground);
  EXPECT_EQ(edited.Colour(90, 95), ground);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  typed.Delete(kSentence.size());
  EXPECT_EQ(edited.Colour(90, 59), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
}

TEST(GroundFlow, AGroundGrowsWithTheTextOnIt) {
  // The same ground three times: as one rectangle, filled with the pattern, and as four strips
  // that meet at 90, 84 and 78.
  for (const char* drawn : {"0.5 1 1 rg 5 62 90 34 re f ", "/Pattern cs /P scn 5 62 90 34 re f ",
                            "0.5 1 1 rg 5 90 90 6 re f 5 84 90 6 re f 5 78 90 6 re f 5 62 90 16 re f "})
    typeOnGround(drawn);
}

TEST(GroundFlow, ColoursThatRunIntoEachOtherGoWithTheirDrawing) {
  // The shading has no edges of its own, as it is extended at both ends, so the triangle is cut
  // out by the clip alone. Clip and outline have to go down together.
  const PaperPage edited(PdfBuilder::Page(
      "BT /F 5 Tf " + column(10, 90, 0, 5) + "ET q 20 30 m 60 30 l 40 59 l h W n /S sh Q 20 30 m 60 30 l 40 59 l h S",
      std::string(kFonts) + "/Shading<</S<</ShadingType 2/ColorSpace/DeviceRGB/Extend[true true]/Coords[0 0 0 100]"
                            "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[0.5 1 1]/C1[0.5 1 1]>>>>>>"));
  const std::string colour = edited.Colour(40, 32);
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(40, 26), colour);
  typed.Delete(kSentence.size());
  EXPECT_EQ(edited.Colour(40, 26), "FFFFFF");
  EXPECT_EQ(edited.Colour(40, 32), colour);
}

// While it is written anew it is short, and its ground reaches far beyond it.
TEST(GroundFlow, ATitleWrittenAnewTakesNoMoreGroundThanItHad) {
  // The ground of the title ends at 67.5, where a grey one begins that goes down to 15. The two
  // lines of the title stand at 84 and 72.
  const EditedPage edited(PdfBuilder::Page(
      "0.5 1 1 rg 5 67.5 190 28.5 re f 0.9 g 5 15 190 52.5 re f q 60 0 0 30 10 20 cm BI /W 1/H 1/BPC 8/CS/G ID a EI Q "
      "0 g BT /F 10 Tf 12 TL 10 84 Td (A title that is quite long and) Tj T* (goes on in another line) Tj /F 4 Tf "
      "0 -12 Td (By somebody) Tj 5 TL 0 -50 Td (Many words of usual size follow here to the end of the line) Tj T* "
      "(and many others of the same size go on to the end of the next) Tj ET",
      kFonts));
  const std::string below = edited.Colour(150, 62), text = placeOf(edited.page(), u"Many words");
  DKTLSelection title = placeBehind(edited.page(), u"another line");
  // From the start of the story, so that the first words take the place of the whole title.
  title.first = 0;
  // In two steps, as one writes: after "New" the title is one line short, and the rest goes on
  // behind it.
  for (const istrview words : {istrview(u"New"), istrview(u" words for a title that is rather long")})
    ASSERT_EQ(vnkChangeStory(*title.story, [&](DKTLStory&) { return dkTLInsertText(title, words); }), 0);
  EXPECT_EQ(title.story->lines.size(), 2U);
  // 62 is 5.5 points below the border of the grounds, so it would change its colour if the upper
  // one had grown by a line of 12.
  EXPECT_EQ(edited.Colour(150, 62), below);
  EXPECT_EQ(placeOf(edited.page(), u"Many words"), text);
}

// As those of posters and labels have.
TEST(GroundFlow, ABoxGivesTheWhiteAtItsFootBeforeItGrows) {
  // The box goes down to 55 but its text ends at 82, which leaves room for more lines. Other text
  // begins at 47.
  const PaperPage edited(PdfBuilder::Page(
      "0.5 1 1 rg 5 55 190 41 re f 0 g BT /F 5 Tf " + column(10, 88, 0, 2) + column(10, 47, 6, 3) + "ET", kFonts));
  const std::string ground = edited.Colour(150, 56), below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(150, 53), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
  // One sentence is typed already. The limit of 8 ends the loop if the box doesn't grow, and the
  // check after it then fails.
  std::size_t count = 1;
  for (; count < 8 && edited.Colour(150, 53) != ground; ++count) typed.Type(kSentence);
  EXPECT_EQ(edited.Colour(150, 53), ground);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  typed.Delete(count * kSentence.size());
  EXPECT_EQ(edited.Colour(150, 53), "FFFFFF");
  EXPECT_EQ(placeOf(edited.page(), u"107"), below);
}

TEST(GroundFlow, AFrameOfFourLinesStaysClosedWhenItsTextGrows) {
  // Each of them has a clip that cuts its ends askew.
  constexpr char kSides[] =
      "q 5 97 m 6 96 l 194 96 l 195 97 l W n 5 96.5 m 195 96.5 l S Q "
      "q 5 72 m 6 73 l 194 73 l 195 72 l W n 5 72.5 m 195 72.5 l S Q "
      "q 5 72 m 6 73 l 6 96 l 5 97 l W n 5.5 72 m 5.5 97 l S Q "
      "q 195 72 m 194 73 l 194 96 l 195 97 l W n 194.5 72 m 194.5 97 l S Q ";
  const PaperPage edited(
      PdfBuilder::Page(kSides + ("BT /F 5 Tf " + column(10, 90, 0, 3) + column(10, 60, 6, 3) + "ET"), kFonts));
  const DrawnPage before(edited.doc(), 2);
  const std::string below = placeOf(edited.page(), u"107");
  Typed typed(edited, u"100 goes");
  typed.Type(kSentence, 3);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
  // This is below the old foot at 72, so each side has to be longer now, and its clip too.
  for (const int x : {5, 194}) EXPECT_NE(edited.Colour(x, 69), "FFFFFF");
  typed.Delete(3 * kSentence.size());
  EXPECT_LE(before.Difference(DrawnPage(edited.doc(), 2)), 64);  // a shade at the corners
}

TEST(GroundFlow, ALineForTheAnswerStaysBeforeItsStatement) {
  // The answer's line at 77 stands beside 102, the third line at 78, and left of the text, which
  // begins at 40.
  const PaperPage edited(
      PdfBuilder::Page("BT /F 5 Tf " + column(40, 90, 0, 6) + column(40, 40, 6, 3) + "ET 10 77 25 0.6 re f", kFonts));
  const std::string line = edited.Colour(20, 77), below = placeOf(edited.page(), u"107");
  ASSERT_NE(line, "FFFFFF");
  Typed typed(edited, u"102 ends");
  typed.Type(kSentence, 3);
  EXPECT_EQ(edited.Colour(20, 77), line);
  EXPECT_NE(placeOf(edited.page(), u"107"), below);
}

TEST(GroundFlow, ABarOverOneWordStaysAsHighAsItsLine) {
  // The word below it is gone.
  const EditedPage edited(PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 2) +
                                               "1 0 0 1 30 78 Tm (102 ends here at last.) Tj " + column(10, 62, 3, 6) +
                                               "ET 1 0 0 rg 10 76 18 7 re f",
                                           kFonts));
  const DKGroup* root = dkPageGetContent(edited.page())->root;
  const DKVisual* bar = root->first;
  while (bar && bar->kind != DKVisualKind::Path) bar = dkVisGetNextInTree(bar, root);
  ASSERT_NE(bar, nullptr);
  // The bar goes from 76 to 83, beside "102" at 78. It is looked up once, and the same object is
  // measured again after the typing.
  const double height = bar->bbox.height();
  Typed(edited, u"102 ends").Type(kSentence);
  EXPECT_NEAR(bar->bbox.height(), height, 0.01);
}

TEST(GroundFlow, StripsBelowEachLineCoverNoTextThatMoves) {
  // Each line may have its own clip, and its own mark.
  const std::pair<const char*, const char*> around[] = {
      {"", ""}, {"q 0 0 200 100 re W n ", "Q "}, {"/Span BMC q 0 0 200 100 re W n ", "Q EMC "}};
  for (const auto& [begin, end] : around) {
    SCOPED_TRACE(begin);
    std::string content = "0.5 1 1 RG 3 w ";
    // Each strip is drawn after the text of the line above it. Text that moves down gets under
    // strips drawn later, unless they are put beneath it.
    for (int i = 0; i < 5; ++i) {
      const std::string foot = std::to_string(88 - 6 * i), head = std::to_string(94 - 6 * i);
      content += "3.5 " + foot + " m 3.5 " + head + " l S 0.5 1 1 rg 5 " + foot + " 190 6 re f 0 g " + begin +
                 "BT /F 5 Tf " + column(10, 90 - 6 * i, i, 1) + "ET " + end;
    }
    const EditedPage edited(PdfBuilder::Page(content, kFonts));
    // Counts dark points. Colours are compared as hex digits, and what sorts before "4" has less
    // than 40 hex of red.
    const auto ink = [&edited] {
      const DrawnPage drawn(edited.doc(), 4);
      std::size_t dark = 0;
      for (int y = 180; y < 380; ++y)
        for (int x = 20; x < 380; ++x) dark += drawn.At(x / 4.0, y / 4.0) < "4";
      return dark;
    };
    const std::size_t before = ink();
    Typed typed(edited, u"101 goes");
    typed.Type(kSentence);
    typed.Type(kSentence);
    EXPECT_GT(ink(), before);
    typed.Delete(2 * kSentence.size());
    EXPECT_EQ(ink(), before);
  }
}

// Its lines have indents that no blank shows, and the box begins farther right than the text around it.
TEST(GroundFlow, ProgramTextGrowsInItsBoxAndKeepsItsIndents) {
  // The code begins at 28, 34, 40 and 28, in a box from 20 to 190 and from 50 to 84. Courier
  // letters are 3 points wide at size 5, so the 45 of the long line end at 169 and 39 more need
  // another line.
  const PaperPage edited(PdfBuilder::Page(
      "0.9 g 20 50 170 34 re f 0 g BT /F 5 Tf 5 TL 10 90 Td (All of this is what stands around a box of the program) "
      "Tj "
      "18 -12 Td (void main {) Tj 6 -5 Td (if all of it is there, and some more here, go) Tj 6 -5 Td (on;) Tj "
      "-12 -5 Td (}) Tj -18 -20 Td (and below it, too.) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const std::string ground = edited.Colour(21, 82);
  ASSERT_NE(edited.Colour(21, 48), ground);
  Typed(edited, u"some more").Type(u" and so much of it that it needs a line");
  EXPECT_EQ(placeOf(edited.page(), u"on;").substr(0, 3), "40 ");
  EXPECT_EQ(placeOf(edited.page(), u"}").substr(0, 3), "28 ");
  EXPECT_EQ(edited.Colour(21, 82), ground);
  EXPECT_EQ(edited.Colour(21, 48), ground);
}

TEST(GroundFlow, ProgramTextGoesOnBelowItselfAndNotBelowItsNumber) {
  // Each number stands at 20 in size 3, and its code 8 points on at 28. A line that goes on at 20
  // would look like a number.
  const EditedPage edited(PdfBuilder::Page(
      "BT 20 90 Td /F 3 Tf (1) Tj /F 5 Tf 8 0 Td (void main {) Tj -8 -6 Td /F 3 Tf (2) Tj /F 5 Tf 8 0 Td "
      "(if all of it is there, and some more here, go) Tj -8 -6 Td /F 3 Tf (3) Tj /F 5 Tf 8 0 Td (on;) Tj "
      "-8 -6 Td /F 3 Tf (4) Tj /F 5 Tf 8 0 Td (}) Tj ET",
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  Typed(edited, u"some more").Type(u" and so much of it that it needs a line");
  EXPECT_EQ(placeOf(edited.page(), u"much of it").substr(0, 3), "28 ");
}

TEST(GroundFlow, LabelsOfADrawingGrowAroundTheirMiddleAndMoveNothing) {
  const auto box = [](int bottom, const char* label) {
    // The label begins at 95.22 in a box from 80 to 120, which is 4.78 left of the middle at 100.
    return "80 " + std::to_string(bottom) + " 40 9 re S 1 0 0 1 95.22 " + std::to_string(bottom + 3) + " Tm (" + label +
           ") Tj ";
  };
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 4 Tf " + box(88, "Read") + box(75, "Read") + box(62, "Last") + "/F 5 Tf " + column(10, 45, 0, 6) + "ET",
      kFonts));
  const DrawnPage before(edited.doc(), 2);
  const std::string last = placeOf(edited.page(), u"Last"), text = placeOf(edited.page(), u"100");
  Typed typed(edited, u"Read");
  typed.Type(u" more");
  EXPECT_EQ(placeOf(edited.page(), u"Last"), last);
  EXPECT_EQ(placeOf(edited.page(), u"100"), text);
  const std::string grown = placeOf(edited.page(), u"Read more");
  // Its left edge has moved out, while a label that just grew to the right would still begin at
  // 95.
  EXPECT_LT(std::stoi(grown), 93) << grown;
  typed.Delete(5);
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

TEST(GroundFlow, WordsInTheGroupOfADrawingGoWithItOnce) {
  // The label is a text by itself and a part of the form, so it might be moved twice.
  PdfBuilder pdf = PdfBuilder::Page(
      "BT /F 5 Tf " + column(10, 90, 0, 4) + "ET /Drawing Do BT /F 5 Tf " + column(10, 36, 4, 3) + "ET",
      std::string(kFonts) + "/XObject<</Drawing 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[10 45 70 63]/Resources<<" + std::string(kFonts) + ">>",
                "1 0 0 rg 12 47 8 14 re f 0 g BT /F 5 Tf 24 52 Td (Label) Tj ET");
  const PaperPage edited(pdf);
  const DrawnPage before(edited.doc(), 2);
  ASSERT_EQ(placeOf(edited.page(), u"Label"), "24 50");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence);
  // Down by 6 once; moved with the form and again by itself it would be at 38.
  EXPECT_EQ(placeOf(edited.page(), u"Label"), "24 44");
  EXPECT_NE(edited.Colour(15, 58), "FF0000");
  EXPECT_EQ(edited.Colour(15, 43), "FF0000");
  typed.Delete(kSentence.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

TEST(GroundFlow, NumbersOfLinesStayInTheMargin) {
  std::string numbers = "/F 3 Tf 1 0 0 1 5 90 Tm ";
  for (int i = 1; i <= 13; ++i) numbers += "(" + std::to_string(500 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(20, 90, 0, 13) + numbers + "ET", "BT /F 5 Tf " + column(20, 90, 13, 8) + "ET"));
  const std::string fifth = placeOf(edited.page(), u"505"), line = placeOf(edited.page(), u"108");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"505"), fifth);
  EXPECT_NE(placeOf(edited.page(), u"108"), line);
  EXPECT_EQ(placeOf(edited.page(), u"112"), "");
  // The last line goes over to where text begins on the next page, at 20 and not at the numbers'
  // 5.
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "20 ");
}

// Proofs count in steps of their own.
TEST(GroundFlow, NumbersInEqualStepsStayThoughNoLineStandsBesideThem) {
  std::string numbers = "/F 5 Tf 7 TL 1 0 0 1 5 92 Tm ";
  // From 92 in steps of 7, while the lines stand from 90 in steps of 6: "15" is at 64 and the
  // lines next to it at 66 and 60.
  for (int i = 1; i <= 12; ++i) numbers += "(" + std::to_string(10 + i) + ") Tj T* ";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(20, 90, 0, 13) + numbers + "ET", "BT /F 5 Tf " + column(20, 90, 13, 8) + "ET"));
  const std::string fifth = placeOf(edited.page(), u"15");
  Typed(edited, u"103 goes").Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"15"), fifth);
  EXPECT_EQ(placeOf(edited.page(), u"111").substr(0, 3), "20 ");
  EXPECT_EQ(placeOf(edited.page(1), u"112").substr(0, 3), "20 ");
}

TEST(GroundFlow, WhatStandsOnTheBarAtTheFootOfAllPagesStaysThere) {
  // The bar goes up to 18, and the same four lines stand on it on both pages. The text of the
  // first page ends above it at 28.
  const std::string foot =
      "0.9 g 0 0 100 18 re f 0 g BT /F 3 Tf 4 TL 1 0 0 1 12 14 Tm (Any Company) Tj T* (Long Street 5) Tj T* (Some "
      "Town) "
      "Tj T* (Phone 12 34) Tj ET ";
  PdfBuilder pdf =
      pages(foot + "BT /F 5 Tf " + column(10, 130, 0, 18) + "ET", foot + "BT /F 5 Tf " + column(10, 130, 18, 9) + "ET");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 100 140]>>");
  const EditedPage edited(pdf);
  const std::string company = placeOf(edited.page(), u"Any Company");
  Typed typed(edited, u"103 goes");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"Any Company"), company);
  EXPECT_EQ(placeOf(edited.page(), u"117"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"117").substr(0, 3), "10 ");
}

TEST(GroundFlow, MarksForFoldingStayWhereThePaperIsFolded) {
  std::string text = "BT /F 11 Tf ";
  for (int i = 0; i < 40; ++i)
    text +=
        "1 0 0 1 71 " + std::to_string(700 - 15 * i) + " Tm (" + std::to_string(100 + i) +
        (i % 4 == 3 ? " ends it.) Tj " : " goes on with as many words as a line of a letter has, up to its end) Tj ");
  // The marks are strokes in the margin at 545 and 421, which is beside lines of the text, so they
  // could be taken for parts of it.
  const EditedPage edited(letterPage("0.5 w 10 545 m 28 545 l S 10 421 m 22 421 l S " + text + "ET"));
  const std::string below = placeOf(edited.page(), u"112");
  Typed(edited, u"101 goes").Type(kSentence, 4);
  EXPECT_NE(placeOf(edited.page(), u"112"), below);
  EXPECT_NE(edited.Colour(20, 545), "FFFFFF");
  EXPECT_NE(edited.Colour(20, 421), "FFFFFF");
}

// On a label nothing can make room: letters come closer and get a little smaller, until some are deleted again.
TEST(GroundFlow, AFullLabelTakesAFewLettersMore) {
  PdfBuilder label = PdfBuilder::Page("BT /F 12 Tf 8 6 Td (Chocolate from Ghent) Tj ET", kFonts);
  // A page of 132 by 20 points, where the one line at size 12 leaves no place for a second.
  label.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 132 20]>>");
  const EditedPage edited(label);
  Typed typed(edited, u"Chocolate");
  typed.Type(u"s x");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_LT(typed.Size(), 12);
  DKTLStory& story = onlyStory(edited);
  // With these settings the story has to find back to its full size as well, though they differ
  // from those it was typed with.
  DKTLAutofitSettings earlier = dkTLStoryGetAutofitSettings(story);  // of files that other versions have saved
  earlier.shrinkLeading = false;
  earlier.limits.minFontSize = 0.88;
  ASSERT_EQ(dkTLStorySetAutofitSettings(story, earlier), 0);
  typed.Delete(3);
  EXPECT_DOUBLE_EQ(typed.Size(), 12);
}

// The stripes of a timetable run on behind its boxes.
TEST(GroundFlow, WhatLiesBehindABoxTakesNoRoomInIt) {
  std::string content = "0.8 g ";
  for (int y = 5; y < 95; y += 10) content += "2 " + std::to_string(y) + " 196 5 re f ";
  // Boxes begin at 10, 60, 110 and 160 from the left and at 10 and 50 from below. Their sums
  // differ, so each name is there once; 70 is the box at 60 and 10.
  for (int x = 10; x < 170; x += 50)
    for (int y = 10; y < 90; y += 40) {
      const std::string at = std::to_string(x) + " " + std::to_string(y);
      content += "1 g " + at + " 34 35 re f 0 g BT /F 6 Tf 1 0 0 1 " + std::to_string(x + 4) + " " +
                 std::to_string(y + 26) + " Tm (Anvil" + std::to_string(x + y) + ") Tj ET ";
    }
  const EditedPage edited(PdfBuilder::Page(content, kFonts));
  Typed typed(edited, u"Anvil70");
  typed.Type(u" and friends");
  EXPECT_TRUE(typed.HasRoom());
  // The added words go on in a second line at the edge of the first, 60 and 4. Stripes run behind
  // the box at 15 and 25, and would take that room if they counted.
  EXPECT_EQ(placeOf(edited.page(), u"friends").substr(0, 3), "64 ") << placeOf(edited.page(), u"friends");
}

// Nothing moves for a question that becomes longer, so its letters come closer to each other.
TEST(GroundFlow, LabelsOfAFormGiveALittleBeforeTheyLoseText) {
  std::string content = "BT /F 5 Tf 7 TL 1 0 0 1 10 90 Tm ";
  // Each question begins at 10 and "yes" at 100, so it has 90 points; the next row stands 7 lower.
  for (const char* question : {"Do you sleep well?", "Do you eat much in the morning?", "Do you drink coffee?",
                               "Do you walk at all?", "Did you dream?", "Are you tired?"})
    content += "(" + std::string(question) + ") Tj 90 0 Td (yes) Tj 20 0 Td (no) Tj -110 0 Td T* ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kFonts) +
                     ">>/Annots[<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 20 60 30]>>]>>");
  const EditedPage edited(pdf);
  const DrawnPage before(edited.doc(), 4);
  const std::string next = placeOf(edited.page(), u"drink");
  Typed typed(edited, u"Do you eat");
  typed.Type(u" and rest");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_LT(typed.Size(), 5);
  EXPECT_NE(placeOf(edited.page(), u"and rest"), "");
  const istr more = u" and all that people do when they should be asleep, and what they would rather do then";
  typed.Type(more.substr(0, 8));
  EXPECT_TRUE(typed.HasRoom()) << "what one can just read is better than what nobody sees";
  EXPECT_GE(typed.Size(), 4) << "nobody reads smaller ones";
  typed.Delete(8);
  // Far more than the smallest size can hold, so the text goes back to its own size instead of
  // being both small and cut off.
  typed.Type(more + more + more + more);
  EXPECT_FALSE(typed.HasRoom());
  EXPECT_NEAR(typed.Size(), 5, 1e-6) << "smaller letters wouldn't help";
  // Nine for " and rest" and the four long ones, so the question is as it was and the drawing too.
  typed.Delete(9 + 4 * more.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 4)), 0);
  EXPECT_EQ(placeOf(edited.page(), u"drink"), next);
}

TEST(GroundFlow, AClickMeetsAWordWithinALargerOne) {
  const std::string word = "BT /F 8 Tf 90 50 Td (Institute) Tj ET ", large = "BT /F 60 Tf 10 35 Td (COPY) Tj ET ";
  // In both orders, so that what is drawn last doesn't decide it. At 100 both texts lie under the
  // click, at 30 the large one alone.
  for (const std::string& content : {word + large, large + word}) {
    const EditedPage edited(PdfBuilder::Page(content, kFonts));
    std::vector<DKTLStory*> stories;
    ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
    for (const auto& [x, letters] : {std::pair(100, u"Institute"), std::pair(30, u"COPY")}) {
      DKTLPlace place;
      const DKTLStory* found = dkTLFindNearest(stories, edited.page(), {static_cast<double>(x), 52}, 2, place);
      ASSERT_TRUE(found);
      EXPECT_EQ(dkTLGetStr(*found, 0, dkTLStoryEnd(*found)), letters);
    }
  }
}

// Some programs draw a whole page twice, its grounds too.
TEST(GroundFlow, AClickMeetsTheTextThatIsSeenOfTwoInOnePlace) {
  const std::string word = "0 g BT /F 10 Tf 20 70 Td (Institute) Tj ET ";
  // The second copy lies on the white field that covers the first, and both become stories in the
  // same place.
  const EditedPage edited(PdfBuilder::Page(word + "1 g 10 60 100 30 re f " + word, kFonts));
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0);
  ASSERT_EQ(stories.size(), 2U);
  // The second round asks again with the list turned round, so the order of the stories can't
  // decide which is found.
  for (int order = 0; order < 2; ++order) {
    DKTLPlace place;
    const DKTLStory* found = dkTLFindNearest(stories, edited.page(), {40, 73}, 2, place);
    const DKTLStory* other = stories[found == stories[0] ? 1 : 0];
    EXPECT_TRUE(dkVisIsBeneath(other->lines[0].texts[0], found->lines[0].texts[0])) << order;
    std::ranges::reverse(stories);
  }
}

// Pictures are cut out of whole pages, whose text lies unseen over that of this one.
TEST(GroundFlow, WhatIsCutOffAroundAPictureTakesNoPartInTheText) {
  const std::string text = "BT /F 5 Tf " + column(10, 70, 0, 9) + "ET ";
  const EditedPage alone(PdfBuilder::Page(text, kFonts));
  // The clip is from 85 to 95 and the text in it begins at 73, so none of it shows. Its lines
  // stand 3 points above those of the page, halfway between them.
  const EditedPage covered(
      PdfBuilder::Page("q 20 85 40 10 re W n BT /F 6 Tf " + column(2, 73, 20, 9) + "ET Q " + text, kFonts));
  // With the even-odd rule the clip is just the rim, one point wide, between the two rectangles.
  // The text lies in the hole, though within the outer bounds of the clip.
  const EditedPage shadow(PdfBuilder::Page(
      "q 0 0 200 100 re 1 1 198 98 re W* n BT /F 6 Tf " + column(2, 73, 20, 9) + "ET Q " + text, kFonts));
  for (const EditedPage* edited : {&alone, &covered, &shadow}) Typed(*edited, u"101 goes").Type(kSentence);
  EXPECT_EQ(DrawnPage(alone.doc(), 2).Difference(DrawnPage(covered.doc(), 2)), 0);
  EXPECT_EQ(DrawnPage(alone.doc(), 2).Difference(DrawnPage(shadow.doc(), 2)), 0) << "in the hole of a clip";
  Typed(covered, u"121 goes").Type(kSentence);
  EXPECT_EQ(DrawnPage(alone.doc(), 2).Difference(DrawnPage(covered.doc(), 2)), 0) << "nor is it seen when it changes";
}

// Its text stands beside it, and the text above it has its full width.
TEST(GroundFlow, APictureThatLinesRunAroundGoesWithItsParagraph) {
  const std::string text =
      "BT /F 5 Tf 6 TL 10 90 Td (Guests came late in the evening when the last of) Tj T* (them had gone.) Tj "
      "T* "
      "(Then the old man sat) Tj T* (down by the window to) Tj T* (read what had come for) Tj T* "
      "(him in the morning. He had carried it in his) Tj T* (pocket for all of the day.) Tj ET ";
  // The picture goes from 63 to 79 and begins at 70, beside the three short lines at 78, 72 and
  // 66. The lines above and below it are longer.
  const EditedPage edited(pages(text + "q 46 0 0 16 70 63 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q",
                                "BT /F 5 Tf " + column(10, 90, 0, 13) + "ET"));
  enlarge(edited);
  const DrawnPage before(edited.doc(), 2);
  const auto placeOfPicture = [&] {
    const DKGroup* root = dkPageGetContent(edited.page())->root;
    const DKVisual* each = root->first;
    while (each && each->kind != DKVisualKind::Image) each = dkVisGetNextInTree(each, root);
    return each ? each->bbox.bottom : 0;
  };
  Typed typed(edited, u"Guests");
  constexpr istrview kMore = u" who had been on their way for so long that nobody expected them";
  typed.Type(kMore);
  EXPECT_EQ(placeOf(edited.page(), u"Then"), "26 183");
  // One line more above moves the paragraph by 6 points. The picture comes from 63 to 57, and 57
  // times 2.6 is 148.2.
  EXPECT_NEAR(placeOfPicture(), 148.2, 0.01);
  EXPECT_EQ(placeOf(edited.page(), u"him in"), "26 136");
  typed.Delete(kMore.size());
  EXPECT_EQ(before.Difference(DrawnPage(edited.doc(), 2)), 0);
}

// Words beside a box are read as one drawing with it. Its texts are no labels: it grows, with the bar at its side.
TEST(GroundFlow, ACardGrowsWithItsShortTextsAndItsBar) {
  const PaperPage edited(
      PdfBuilder::Page("0.9 g 120 60 70 26 re f 0.2 g 120 60 3.8 26 re f 0 g BT /F 5 Tf "
                       "1 0 0 1 10 80 Tm 6 TL (Payment is due within thirty days of the) Tj T* "
                       "(invoice. You find us here.) Tj "
                       "1 0 0 1 128 78 Tm (Mill Lane 4) Tj T* (York) Tj ET",
                       kFonts));
  const int before = heightOf(edited, u"York");
  Typed(edited, u"Lane 4").Type(u" behind the old bakery");
  EXPECT_EQ(heightOf(edited, u"York"), before - 6);
  const DKGroup* root = edited.root();
  // Ground and bar keep their head at 86 and come down by a line, from 60 to 54. Their boxes are
  // in the larger measure, so they are divided by kTimes.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path) {
      EXPECT_NEAR(each->bbox.top / kTimes, 86, 0.1);
      EXPECT_NEAR(each->bbox.bottom / kTimes, 54, 0.5);
    }
}

namespace {

// A ticket: three columns with two values each, below their names.
PaperPage ticket(const std::string& border) {
  std::string texts = "BT /F 5 Tf ";
  const char* const rows[] = {"Name", "Tom Wu", "To", "Leeds"};
  const int heights[] = {88, 81, 68, 61};
  // The letter of the column makes each text one of its own, such as "Tom Wub" at 72 and 81, so
  // that it can be looked up.
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column)
      texts += "1 0 0 1 " + std::to_string(12 + 60 * column) + " " + std::to_string(heights[row]) + " Tm (" +
               rows[row] + static_cast<char>('a' + column) + ") Tj ";
  return PaperPage(PdfBuilder::Page(border + texts + "ET", kFonts));
}

// Rectangles without a paint operator: the head, the foot, the left and the right side, 0.6 wide.
// Who uses them adds f to fill them or W n to clip by them.
constexpr const char* kSides[] = {"6 94.9 188 .6 re ", "6 52 188 .6 re ", "6 52 .6 43.5 re ", "193.4 52 .6 43.5 re "};

// As browsers draw it: all of it four times, and a clip shows one side of each.
std::string dashedBorder() {
  std::string border;
  // The stroke runs along the middle of the border, 0.3 in from its edges at 6 and 52, and is 0.6
  // wide, so it fills the width of each clip.
  for (const std::string side : kSides) border += "q " + side + "W n [3 2] 0 d .6 w 6.3 52.3 187.4 42.9 re S Q ";
  return border;
}

}  // namespace

// The next row keeps its distance, and all four sides of the border stay together.
TEST(GroundFlow, ALongerValueMovesAllOfTheNextRowAndClosesTheBorder) {
  std::string sides;
  for (const std::string side : kSides) sides += side + "f ";
  for (const std::string& border : {sides, dashedBorder()}) {
    const EditedPage edited = ticket(border);
    const int beside = heightOf(edited, u"Wub"), below = heightOf(edited, u"Leedsb");
    Typed(edited, u"Wua").Type(u" and his whole large family");
    EXPECT_EQ(heightOf(edited, u"Wub"), beside);
    for (const istrview next : {u"Leedsa", u"Leedsb", u"Leedsc"}) EXPECT_EQ(heightOf(edited, next), below - 6);
    // In the dashed border a path is the whole frame and its clip shows one side, so the feet of
    // the paths tell nothing of the sides.
    if (border != sides) continue;
    std::vector<long> feet;
    const DKGroup* root = edited.root();
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path) feet.push_back(std::lround(each->bbox.bottom / kTimes));
    // In the order of kSides: the head stays at 94.9, the foot goes from 52 to 46, and both sides
    // now reach down to it.
    EXPECT_EQ(feet, (std::vector<long>{95, 46, 46, 46}));
  }
}

TEST(GroundFlow, ValuesBesideOneWithTwoLinesStayThoughItsRestIsAsLongAsItWas) {
  const EditedPage edited = ticket(dashedBorder());
  const int beside = heightOf(edited, u"Leedsa");
  DKReplaceCount count;
  // The new words take the place of "Leedsb" and need two lines, so "London" stands 6 below the
  // line of the others.
  ASSERT_EQ(vnkPageReplaceText(edited.page(), {{u"Leedsb"}, u"the harbour of Greater London"}, count), 0);
  EXPECT_EQ(heightOf(edited, u"London"), beside - 6);
  for (const istrview other : {u"Leedsa", u"Leedsc"}) EXPECT_EQ(heightOf(edited, other), beside);
}
