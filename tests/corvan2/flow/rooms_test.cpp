// Boxes with bars at their side, and what stands at the foot of a page.
#include "corvan2/page/basics/rules.h"
#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Draws boxes, bars and cards as plain paths, changes the text in or above them and checks which
// edges move. Content goes through a page builder into an edited page, a helper types or deletes
// behind a word that it finds, and the edges of the paths are then read from the visual tree.
// Tests in which nothing may move compare the whole list of edges from before and after, so the
// list has to be taken before the change. Others work out by how many lines an edge or a word
// below must go down.
EditedPage pageOf(const std::string& content) {
  PdfBuilder pdf = PdfBuilder::Page(content, evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  return EditedPage(pdf);
}

// The upper and lower edges of all paths, in drawing order.
std::vector<std::pair<int, int>> pathsOf(const EditedPage& edited) {
  // Pairs are top first, then bottom, rounded to whole units so that small shifts in layout don't
  // count. Since drawing order is kept, front() is the path that the content draws first, and
  // comparing two lists also notices paths that were added, lost or reordered.
  std::vector<std::pair<int, int>> paths;
  for (const DKVisual* each = edited.root()->first; each; each = dkVisGetNextInTree(each, edited.root()))
    if (each->kind == DKVisualKind::Path)
      paths.emplace_back(std::lround(each->bbox.top), std::lround(each->bbox.bottom));
  return paths;
}

// The caret stands behind the text, so moving its start back by the length of the text selects it,
// and one deletion removes it. The text must be given as the story holds it, with a blank where
// the page breaks a line. A failed ASSERT leaves only this helper, not the test that calls it.
void takeOut(DKPage* page, istrview text) {
  DKTLSelection at = placeBehind(page, text);
  ASSERT_NE(at.story, nullptr);
  at.first -= static_cast<std::uint32_t>(text.size());
  ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLDeleteChar(at, true); }), 0);
}

// The outer box reaches from 180 to 360. The bar is 4 wide and lies across the left edge of the
// panel at 240, with the same height as that, 250 to 350. The text to the left of it ends at 266,
// so there is white below it before the box ends.
constexpr char kFlyer[] =
    ".98 g 10 180 380 180 re f .9 g 240 250 140 100 re f .4 g 238 250 4 100 re f 0 0 400 40 re f 0 g BT /F 10 Tf "
    "1 0 0 1 20 338 Tm (From the first of October you find us in the) Tj "
    "1 0 0 1 20 326 Tm (old post office. We have twenty seats and a) Tj "
    "1 0 0 1 20 314 Tm (terrace that looks over the river.) Tj "
    "1 0 0 1 20 290 Tm (Orders for parties are welcome. We deliver) Tj "
    "1 0 0 1 20 278 Tm (within ten miles of the town, free of charge) Tj "
    "1 0 0 1 20 266 Tm (from fifty euros on.) Tj "
    "1 0 0 1 254 330 Tm (Opening hours) Tj 1 0 0 1 254 312 Tm (Monday to Friday) Tj "
    "1 0 0 1 20 16 Tm (Harbour Bakery) Tj 1 0 0 1 300 16 Tm (Market Place 4) Tj ET";

}  // namespace

TEST(Rooms, ABarAtTheSideOfABoxStaysAsHighAsThat) {
  const EditedPage edited = pageOf(kFlyer);
  const std::vector<std::pair<int, int>> before = pathsOf(edited);
  typeBehind(edited.page(), u"euros on.", u" Please order some three days ahead of it.");
  EXPECT_EQ(pathsOf(edited), before) << "longer";
  // A fresh page, so that the shorter text is measured against the drawn state and not against the
  // longer one.
  const EditedPage other = pageOf(kFlyer);
  // These words begin in the line at 290 and run to the end of the one at 266, so the paragraph
  // loses its last two lines.
  takeOut(other.page(), u"We deliver within ten miles of the town, free of charge from fifty euros on.");
  EXPECT_EQ(pathsOf(other), before) << "shorter";
}

// The frame reaches from 90 to 390. Its text goes down from 370 to 346, then in eight steps of 26
// to 138, and the question stands at 114. The last line, at 74, is already outside.
TEST(Rooms, ABoxAroundMostOfThePageEndsWithItsText) {
  std::string text =
      "1 w 10 90 360 300 re S 0 g BT /F 10 Tf 12 TL 20 370 Td ("
      "Thank you for your order of the second of May. We pack it today.) Tj ";
  for (const char* each :
       {"You get another mail as soon as the parcel is on its way to the", "address that you gave us."})
    text += "T* (" + std::string(each) + ") Tj ";
  for (int i = 0; i < 8; ++i) text += "0 -26 Td (One thing that is in it, and what that costs) Tj ";
  text += "0 -24 Td (Questions? Please reply to this mail.) Tj 0 -40 Td (Leaf and Kettle, Market Place 3) Tj ET";
  const EditedPage edited = pageOf(text);
  const auto [top, bottom] = pathsOf(edited).front();
  typeBehind(
      edited.page(), u"gave us.",
      u" It may take a day longer, because Thursday is a holiday, and our van stays in its garage until somebody "
      u"has time to drive it.");
  // Two lines of the leading 12 make 24, and the upper edge must not move.
  EXPECT_EQ(pathsOf(edited).front(), std::pair(top, bottom - 24)) << "two lines";
}

// At the foot of the sheet, which has no text but labels.
TEST(Rooms, TheTitleBlockOfADrawingStaysOnItsPage) {
  std::string content =
      "1 w 40 40 762 515 re S 560 40 242 90 re S 560 70 m 802 70 l S 560 100 m 802 100 l S 681 40 m 681 130 l S ";
  // Seven pairs of shapes, from x = 70 to 640 in steps of 95, each with two short labels, so that
  // the sheet holds no running text.
  for (int x = 70; x < 700; x += 95) {
    const std::string left = std::to_string(x), middle = std::to_string(x + 40);
    content += left + " 330 80 120 re S " + left + " 180 80 120 re S " + left + " 330 m " + middle + " 450 l S " +
               middle + " 300 m " + middle + " 330 l S BT /F 7 Tf " + left + " 220 Td (Tank) Tj 0 180 Td (Pump) Tj ET ";
  }
  // The six labels stand in two columns, at 565 and 686, and three rows, at 110, 80 and 50, one in
  // each field of the block.
  content +=
      "BT /F 8 Tf 565 110 Td (Drawn by Hill) Tj 121 0 Td (Scale 1:100) Tj -121 -30 Td (Checked B. Jones) Tj 121 0 Td "
      "(Sheet 3 of 7) Tj -121 -30 Td (Mill Lane works) Tj 121 0 Td (Revision C) Tj ET";
  PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 842 595]>>");
  const EditedPage edited(pdf);
  // Both words stand in the left column, whose fields are 121 wide, so the added words need more
  // lines than the field was drawn for.
  for (const istrview word : {u"Hill", u"Jones"})
    typeBehind(edited.page(), word, u" and the whole office of engineers in York and Leeds");
  EXPECT_EQ(edited.page()->doc->pages.size(), 1U);
  // Revision stands in the lowest row, which would be the first to be pushed off the sheet.
  EXPECT_NE(vnkPageGetText(edited.page()).text.find(u"Revision"), istr::npos);
}

TEST(Rooms, OnASlideOnlyWhiteGivesWay) {
  // A picture stands at the foot, and the text above it has room for one more line.
  PdfBuilder pdf = PdfBuilder::Page(
      ".4 g 0 240 480 30 re f 300 10 120 80 re f 0 g BT /F 20 Tf 1 0 0 1 150 248 Tm (What went well) Tj "
      "1 0 0 1 20 200 Tm (Revenue grew by 12 %) Tj 1 0 0 1 20 170 Tm (Two new shops) Tj "
      "1 0 0 1 20 140 Tm (Returns fell again) Tj ET",
      evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 480 270]>>");
  const EditedPage edited(pdf);
  const std::vector<std::pair<int, int>> before = pathsOf(edited);
  // The lines are 30 apart, so the new one belongs at 110, above the picture, whose top is at 90.
  typeBehind(edited.page(), u"fell again", u"\nThe new web shop");
  EXPECT_EQ(pathsOf(edited), before);
  const DKTLSelection first = placeBehind(edited.page(), u"Revenue");
  ASSERT_NE(first.story, nullptr);
  // The first line has to stay at 200: room is not made by moving the text above up.
  EXPECT_NEAR(first.story->lines.front().y, 200, 0.1);
}

TEST(Rooms, ACardGivesTheWhiteThatALongerOneBesideItLeaves) {
  // The text of the right one ends a line higher.
  PdfBuilder pdf = PdfBuilder::Page(
      ".9 g 20 196 170 174 re f 210 196 170 174 re f 20 120 360 40 re f .5 g 30 290 150 70 re f 220 290 150 70 re f "
      "0 g BT /F 10 Tf 1 0 0 1 30 274 Tm (Birthday cake) Tj 1 0 0 1 30 256 Tm (Our shop will be closed during) Tj "
      "1 0 0 1 30 244 Tm (the holidays. If you have any) Tj 1 0 0 1 30 232 Tm (questions, please ring us at) Tj "
      "1 0 0 1 30 220 Tm (any time, and ask for the prices) Tj 1 0 0 1 30 208 Tm (of the next year.) Tj "
      "1 0 0 1 220 274 Tm (Rolls) Tj 1 0 0 1 220 256 Tm (Please check the list and tell) Tj "
      "1 0 0 1 220 244 Tm (us if anything is missing. You) Tj 1 0 0 1 220 232 Tm (will find the new prices on the) Tj "
      "1 0 0 1 220 220 Tm (next page.) Tj 1 0 0 1 30 136 Tm (Opening of the exhibition) Tj ET",
      evenFont());
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 400 400]>>");
  const EditedPage edited(pdf);
  const std::vector<std::pair<int, int>> before = pathsOf(edited);
  // The longer heading takes a second line and pushes the text below it down by 12. Its last line
  // goes from 220 to 208, where the left card ends too, so the card need not grow.
  typeBehind(edited.page(), u"Rolls", u" and bread for all people of our street");
  const DKTLSelection below = placeBehind(edited.page(), u"Please check");
  ASSERT_NE(below.story, nullptr);
  // The selection ends behind the words, so last - 1 is their last letter. Its line is looked up
  // because the heading may be part of the same story, and then the first line would be the wrong
  // one.
  EXPECT_NEAR(below.story->lines[dkTLLineOf(*below.story, {below.last - 1})].y, 244, 0.5) << "a line lower";
  EXPECT_EQ(pathsOf(edited), before);
}

// Word processors draw the ground of a paragraph in strips, one behind each line.
TEST(Rooms, TheGroundOfAShadedParagraphIsAsHighAsItsText) {
  std::string strips = ".8 1 .8 rg ";
  // The strips touch each other: 152 to 158, 146 to 152 and 140 to 146.
  for (const int y : {152, 146, 140}) strips += "8.6 " + std::to_string(y) + " 112 6 re f ";
  PdfBuilder pdf =
      PdfBuilder::Page(strips + "0 g BT /F 5 Tf " + column(10, 153, 0, 3) + column(10, 120, 3, 6) + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 200]>>");
  const PaperPage edited(pdf);
  const auto heightOf = [&edited] {  // in lines, as people see it beside the text
    // Samples are taken at x = 9, between the edge of the ground at 8.6 and the text at 10, and in
    // the middle of each strip: 155, 149, 143. The next one, at 137, is white, which makes three.
    // A gap between strips would end the count as well.
    int lines = 0;
    while (edited.Colour(9, 155 - 6 * lines) == "CCFFCC") ++lines;
    return lines;
  };
  ASSERT_EQ(heightOf(), 3);
  ASSERT_EQ(placeOf(edited.page(), u"103"), "10 118");
  Typed typed(edited, u"102 ends itc.");
  typed.Type(kSentence, 3);
  EXPECT_EQ(heightOf(), 7);
  EXPECT_EQ(placeOf(edited.page(), u"103"), "10 94") << "four lines lower";
  typed.Delete(3 * kSentence.size());
  EXPECT_EQ(heightOf(), 3);
  // The typed text is gone by now, so these 20 letters come from the paragraph itself, and its
  // ground has to become lower than it was drawn.
  typed.Delete(20);
  EXPECT_EQ(heightOf(), 2);
}

// The card of a poster lies over a shape that leaves the sheet: that stays, and the words below the card go down.
TEST(Rooms, ACardGrowsOverAnOrnamentOfItsPoster) {
  // The red shape reaches from -140 to 220 and so lies below the foot of the card, which is at
  // 205. The lines of the card are 39 apart, the last one at 252.
  const std::string content =
      "0.9 0.8 0.7 rg 0 0 595 842 re f 0.8 0.2 0.3 rg 20 -140 250 360 re f 1 g 50 205 495 185 re f "
      "0 g BT /F 26 Tf 60 640 Td (Baker wanted) Tj ET BT /F 20 Tf 39 TL 80 330 Td (Thirty hours) Tj T* (A good "
      "month) Tj T* (Sundays off) Tj ET BT /F 18 Tf 1 g 40 90 Td (Apply by May) Tj 0 g 340 0 Td (The Golden Crust) Tj "
      "ET";
  const EditedPage edited(letterPage(content));
  EXPECT_EQ(placeOf(edited.page(), u"Apply"), "40 84");
  Typed typed(edited, u"Sundays off");
  typed.Type(u"\nFree bread");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_EQ(placeOf(edited.page(), u"Free bread").substr(0, 3), "80 ");
  // One line of 39 lower than the 84 from before.
  EXPECT_EQ(placeOf(edited.page(), u"Apply"), "40 45");
  std::vector<long> feet;
  for (const VNKDrawn& each : vnkPageFindDrawn(edited.page())) feet.push_back(std::lround(each.box.bottom));
  // Sheet, ornament and card, in this order. The ornament is expected to end at 0, the edge of the
  // sheet, and the card to reach down by one more line.
  EXPECT_EQ(feet, (std::vector<long>{0, 0, 205 - 39}));
}

TEST(Rooms, ABoxThatTextRunsIntoKeepsItsCorners) {
  PdfBuilder pdf = PdfBuilder::Page("", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[5 0 R 7 0 R 9 0 R 11 0 R]/Count 4/MediaBox[0 0 595 842]>>");
  int number = 0;
  for (const char* found :
       {"All windows close, and the heating works. The next visit is planned for spring, and) Tj T* (the",
        "One window has to be mended by the end of the month. The next visit is planned) Tj T* (for spring, and the",
        "Nothing was found here, but for a lamp without a bulb. The next visit is planned) Tj T* (for spring, and the",
        "The door is hard to open, and its lock needs oil. The next visit is planned for spring,) Tj T* (and the"}) {
    const std::string own = std::to_string(++number);
    // Pages and contents alternate: page 1 is object 5 with its stream in 6, page 2 is 7 with 8.
    // The Kids above name the odd numbers, so the order of Add and AddStream must stay.
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(2 * number + 4) + " 0 R/Resources<<" + kFonts +
            ">>>>");
    // The yellow box covers 85 to 289 across and 626 to 689 in height. The paragraph above it
    // starts at 718.6 and has its second line at 704.2, so the first added line already reaches
    // the box.
    pdf.AddStream("", "BT /F 17 Tf 85 745 Td (Inspection of room " + own + ") Tj /F 12 Tf 14.4 TL 0 -26.4 Td (" +
                          found +
                          " keys are with the caretaker.) Tj ET 1 1 0 rg 85 626 204 63 re f 0 g BT /F 12 Tf "
                          "88 677.6 Td (For office use only) Tj 207 -622 Td (" +
                          own + ") Tj ET");
  }
  const EditedPage edited(pdf);
  constexpr istrview kMore =
      u" One more sentence that somebody types here, so that it takes a line more than it did before.";
  DKTLSelection caret = placeBehind(edited.page(), u"caretaker.");
  ASSERT_NE(caret.story, nullptr);
  // Letter by letter, as at a keyboard, so that the layout runs again after each of them. The
  // caret has to move along with what it types.
  for (const ichar letter : istr(kMore) + istr(kMore)) ASSERT_EQ(typeAt(caret, istr(1, letter)), 0);
  const DKVisual* path = edited.root()->first;
  while (path && path->kind != DKVisualKind::Path) path = dkVisGetNextInTree(path, edited.root());
  ASSERT_NE(path, nullptr);
  EXPECT_NEAR(path->bbox.left, 85, 0.1);
  EXPECT_NEAR(path->bbox.right, 289, 0.1);
  // The box may go down to make room, but by less than 76, while its left and right edges stay.
  EXPECT_GT(path->bbox.bottom, 550);
}
