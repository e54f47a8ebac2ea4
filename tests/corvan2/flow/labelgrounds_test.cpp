// Labels that have a ground of their own.
#include "corvan2/flow/newrows.h"
#include "corvan2/flow/rows/listrows.h"
#include "corvan2/flow/textboxes.h"
#include "dkd/font/dkfontlookup.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Courier sets each letter 0.6 of the font size wide, so 3 points at size 5 and 6 points at size
// 10. The expected edges below all rest on that.
constexpr char kCourier[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Words of 5 points with 7 points of ground at each side, and 8 points between them.
PdfBuilder labels(const std::vector<std::string>& words, double left, double least = 0,
                  const std::string& beside = {}) {
  std::string content, texts = beside;
  for (const std::string& word : words) {
    // "Lawns" takes 5 * 3 = 15 points and 14 of ground, 29 in all. A larger least widens the
    // ground only, and the word then stands in its middle.
    const double text = 3 * static_cast<double>(word.size()), width = std::max(text + 14, least);
    const auto number = [](double value) { return std::to_string(value) + " "; };
    content += ".8 g " + number(left) + "50 " + number(width) + "10 re f 0 g ";
    texts += "BT /F 5 Tf " + number(left + (width - text) / 2) + "53.5 Td (" + word + ") Tj ET ";
    left += width + 8;
  }
  return PdfBuilder::Page(content + texts + "BT /F 5 Tf 10 80 Td (What we can do for you in the garden) Tj ET",
                          kCourier);
}

// The grounds from left to right, each as its edges.
std::vector<std::pair<int, int>> groundsOf(const EditedPage& page) {
  std::vector<std::pair<int, int>> grounds;
  const DKGroup* root = page.root();
  // It takes in whatever path the page has, so borders, rules and bars show up among the grounds
  // as well. Rounding to whole points hides small differences.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path)
      grounds.emplace_back(std::lround(each->bbox.left), std::lround(each->bbox.right));
  // The tree has its own order, so both sides of a comparison need sorting: by left edge, then by
  // right edge.
  std::ranges::sort(grounds);
  return grounds;
}

using Grounds = std::vector<std::pair<int, int>>;

}  // namespace

// " and hedges" adds 11 * 3 = 33 points: the ground of "Trees" ends at 109 instead of 76, and
// "Ponds" goes from 84 to 117, which keeps the gap of 8.
TEST(LabelGrounds, ALabelIsAsWideAsItsWordsAndTheOthersMakeRoom) {
  EditedPage page(labels({"Lawns", "Trees", "Ponds"}, 10));
  ASSERT_EQ(groundsOf(page), (Grounds{{10, 39}, {47, 76}, {84, 113}}));
  Typed(page, u"Trees").Type(u" and hedges");
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 39}, {47, 109}, {117, 146}}));
  // After this the labels must be recognised from the saved file alone, with nothing left over
  // from the typing.
  page.SaveAndReopen(false);
  Typed(page, u"hedges").Delete(11);
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 39}, {47, 76}, {84, 113}}));
}

// Their grounds are there before their words.
TEST(LabelGrounds, ThoseOfANewRowMakeRoomForEachOther) {
  std::string content = "BT /F 10 Tf 60 760 Td (What we can do for you) Tj ET ";
  double left = 60;
  for (const std::string word : {"Open", "Close", "Show all"}) {
    const double width = 6 * static_cast<double>(word.size()) + 10;
    content += ".8 g " + std::to_string(left) + " 700 " + std::to_string(width) + " 16 re f 0 g BT /F 10 Tf " +
               std::to_string(left + 5) + " 705 Td (" + word + ") Tj ET ";
    left += width + 6;
  }
  const EditedPage page(letterPage(content + "BT /F 10 Tf 60 640 Td (Ask for more of it) Tj ET", kCourier));
  const Grounds above{{60, 94}, {100, 140}, {146, 204}};
  ASSERT_EQ(groundsOf(page), above);
  VNKNewRow made;
  ASSERT_EQ(vnkPageAddRow(page.page(), {150, 708}, made), 0);
  std::optional<VNKCellArea> area = made.GetCell(0);
  // Each turn needs the cell that the turn before it found. If there is no way on from a cell,
  // area is empty and the next turn stops at its first check; behind the last word that does no
  // harm.
  for (const istrview words : {u"Open it now", u"Close it", u"Show"}) {
    ASSERT_TRUE(area);
    DKTLSelection at;
    const std::optional<VNKEmptyCell> cell = vnkEnterCell(*area, at);
    ASSERT_TRUE(cell);
    // The box is made with the first letter only and puts the caret into its new story. The cell
    // can be begun only then, for that needs the caret.
    ASSERT_EQ(vnkPageNewTextBox(page.page(), cell->room, dkDocGetDefaultFont(page.doc()), 10, words.substr(0, 1), at),
              0);
    ASSERT_EQ(vnkBeginInCell(*cell, at), 0);
    // Every letter is a change of its own, as when somebody types, so the grounds have to follow
    // step by step.
    for (const ichar key : words.substr(1))
      ASSERT_EQ(vnkChangeStory(*at.story, [&](DKTLStory&) { return dkTLInsertText(at, istrview(&key, 1)); }), 0);
    const std::optional<VNKTableWay> way = vnkFindTableWay(page.page(), vnkGetCaretPlace(at), false, made);
    area = way ? way->to : std::nullopt;
  }
  // The row above must stay as it was. In the new one "Open it now" needs 66 + 10 = 76 points, 60
  // to 136, and "Close it" 58. "Show" would need only 34, but keeps the 58 of the ground above it.
  Grounds grounds = above;
  grounds.insert(grounds.end(), {{60, 136}, {142, 200}, {206, 264}});
  std::ranges::sort(grounds);
  EXPECT_EQ(groundsOf(page), grounds);
}

// "Sale" has a ground from 164 to 190. With " now" it needs 24 + 14 = 38 points, and as the right
// edge stays, the left one goes to 152.
TEST(LabelGrounds, AtTheRightItGrowsToTheLeft) {
  EditedPage page(labels({"Sale"}, 164));
  Typed(page, u"Sale").Type(u" now");
  EXPECT_EQ(groundsOf(page), (Grounds{{152, 190}}));
  // Amounts below it have their middle where it has its own.
  EditedPage amounts(labels({"Sale"}, 164, 0, "BT /F 5 Tf 10 TL 171 30 Td (5.20) Tj T* (8.40) Tj T* (7.10) Tj ET "));
  // The amounts begin at 171 and are 12 points wide, just like "Sale", so left edges, right edges
  // and middles all agree. The right edge of the ground must still be the one that stays.
  Typed(amounts, u"Sale").Type(u" now");
  EXPECT_EQ(groundsOf(amounts), (Grounds{{152, 190}}));
}

// The outer path reaches 3 points beyond the inner one at each side. Both get the 12 points of "
// now", so the border stays equally thick.
TEST(LabelGrounds, TheBorderOfAButtonGetsAsWide) {
  EditedPage page(
      PdfBuilder::Page(".8 g 10 48 32 14 re f 13 50 26 10 re f 0 g BT /F 5 Tf 20 53.5 Td (Sale) Tj ET BT /F 5 Tf 10 80 "
                       "Td (What we can do for you in the garden) Tj ET",
                       kCourier));
  Typed(page, u"Sale").Type(u" now");
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 54}, {13, 51}}));
}

// At the right of a picture they end nearer to the right side of the page, and below each other none is as wide as the
// next one.
TEST(LabelGrounds, TheyKeepToTheEdgeOfTheirColumn) {
  const auto grow = [](PdfBuilder pdf) {
    EditedPage page(pdf);
    Typed(page, u"Trees").Type(u" now");
    return groundsOf(page);
  };
  // The sentence below has 28 letters and blanks, 84 points. From 100 it ends at 184 and leaves
  // room at the right; from 82 it ends at 166, just where the ground of "Trees" does.
  const auto with = [](double x) {
    return labels({"Lawns", "Trees"}, 100, 0,
                  "BT /F 5 Tf " + std::to_string(x) + " 35 Td (All that you see in our yard) Tj ET ");
  };
  EXPECT_EQ(grow(with(100)), (Grounds{{100, 129}, {137, 178}}));
  // Here the column ends at 166, so the 12 points are won at the left: "Trees" begins at 125
  // instead of 137, and "Lawns" moves along from 100 to 88.
  EXPECT_EQ(grow(with(166 - 28 * 3)), (Grounds{{88, 117}, {125, 166}}));
}

// It stands in the middle below a sentence, and isn't the next line of that.
TEST(LabelGrounds, AButtonGrowsAroundItsMiddle) {
  EditedPage page(
      PdfBuilder::Page("0 g 81 50 38 11 re f BT /F 5 Tf 34 65 Td (Tickets at the door and in all our shops) "
                       "Tj 1 g 54 -11.2 Td (Book now) Tj ET",
                       kCourier));
  // The middle is at 100. " or call" adds 24 points, 12 at each side, which gives 69 to 131.
  ASSERT_EQ(groundsOf(page), (Grounds{{81, 119}}));
  Typed(page, u"Book now").Type(u" or call");
  EXPECT_EQ(groundsOf(page), (Grounds{{69, 131}}));
}

TEST(LabelGrounds, TheNumberOfAPartOfAFormPushesItsTitle) {
  const auto form = [](const std::string& more) {
    PdfBuilder pdf = PdfBuilder::Page(
        more + "0 g 10 50 32 9 re f BT 1 g /F 5 Tf 17 53 Td (Part I) Tj 0 g 33 0 Td (Income) Tj ET", kCourier);
    std::string fields;
    // Five text fields below the heading make the page a form.
    for (int y = 5; y < 50; y += 9)
      fields += "<</Subtype/Widget/FT/Tx/T(F" + std::to_string(y) + ")/Rect[20 " + std::to_string(y) + " 90 " +
                std::to_string(y + 7) + "]>>";
    // The page object is replaced as a whole, so its parent, contents and fonts have to be named
    // again beside the fields.
    pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + std::string(kCourier) + ">>/Annots[" +
                       fields + "]>>");
    return pdf;
  };
  const EditedPage page(form(""));
  Typed typed(page, u"Part I");
  typed.Type(u" or II");
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 60}}));
  EXPECT_EQ(placeOf(page.page(), u"Income").substr(0, 3), "68 ");
  // This takes one letter more than was typed and leaves "Part ". The ground doesn't shrink with
  // it below the 32 points that it had at first.
  typed.Delete(7);
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 42}})) << "as wide as those of other parts";
  EXPECT_EQ(placeOf(page.page(), u"Income").substr(0, 3), "50 ");

  // A grey cell from 42 to 102 now lies behind "Income" and touches the ground of the number. A
  // title in a cell of its own isn't pushed.
  const EditedPage cells(form(".9 g 42 50 60 9 re f "));
  Typed(cells, u"Part I").Type(u" or II");
  EXPECT_EQ(placeOf(cells.page(), u"Income").substr(0, 3), "50 ") << "in the next cell";
}

// The line from 39 to 47 joins the edges of both boxes. "Lay" would need only 23 points instead of
// 29, but a narrower box would come off its line.
TEST(LabelGrounds, BoxesOfADrawingStayTiedToEachOther) {
  const EditedPage page(labels({"Input", "Layer"}, 10, 0, "0.5 w 39 55 m 47 55 l S "));
  const Grounds before = groundsOf(page);
  Typed(page, u"Layer").Delete(2);
  EXPECT_EQ(groundsOf(page), before);
}

// "Fish" would need only 26 points but has 29 like the others, which shows that the width is
// shared. "Roses!" would need 32 and has to do with 29.
TEST(LabelGrounds, TilesOfOneWidthKeepIt) {
  EditedPage page(labels({"Lawns", "Roses", "Fish"}, 10, 29));
  Typed(page, u"Roses").Type(u"!");
  EXPECT_EQ(groundsOf(page), (Grounds{{10, 39}, {47, 76}, {84, 113}}));
}

TEST(LabelGrounds, InSeveralRowsTheyRunOnLikeWords) {
  // Below a line that is as wide as their column.
  const auto row = [](int top, std::vector<std::string> words) {
    std::string content;
    int left = 20;
    for (const std::string& word : words) {
      const int width = 6 * static_cast<int>(word.size()) + 30;
      content += ".8 g " + std::to_string(left) + " " + std::to_string(top - 16) + " " + std::to_string(width) +
                 " 16 re f 0 g BT /F 10 Tf " + std::to_string(left + 15) + " " + std::to_string(top - 11) + " Td (" +
                 word + ") Tj ET ";
      left += width + 16;
    }
    return content;
  };
  PdfBuilder pdf = PdfBuilder::Page(
      "20 722 300 1 re f " + row(700, {"Lawns", "Trees", "Ponds", "Bees"}) + row(678, {"Hedges", "Paths"}), kCourier);
  // The rows stand at heights of about 700, so the page gets a larger size.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 595 842]>>");
  const EditedPage page(pdf);
  const Grounds first{{20, 80}, {20, 86}, {20, 320}, {96, 156}, {102, 162}, {172, 232}, {248, 302}};
  ASSERT_EQ(groundsOf(page), first);
  Typed typed(page, u"Trees");
  typed.Type(u" and birds");
  // "Trees and birds" ends at 216 and "Ponds" at 292. "Bees" would then reach from 308 to 362,
  // beyond the 320 of the column, so it begins the second row and pushes "Hedges" and "Paths" to
  // the right.
  EXPECT_EQ(groundsOf(page), (Grounds{{20, 74}, {20, 80}, {20, 320}, {90, 156}, {96, 216}, {172, 232}, {232, 292}}));
  EXPECT_EQ(placeOf(page.page(), u"Bees"), "35 664");
  typed.Delete(10);
  EXPECT_EQ(groundsOf(page), first);
  // The label is empty now, and "Ponds" takes its place: its ground begins at 96 and its word 15
  // points further on. The caret must outlive this, since the next step types the word again.
  typed.Delete(5);
  EXPECT_EQ(placeOf(page.page(), u"Ponds").substr(0, 4), "111 ") << "nothing is left between its neighbours";
  typed.Type(u"Trees");
  EXPECT_EQ(groundsOf(page), first);
}

namespace {

struct Word {
  std::string text;
  double left;
};

// Letters are 3 points wide.
PdfBuilder barWith(int width, const std::vector<Word>& words, const std::string& more = {}) {
  std::string content = ".8 g 10 45 " + std::to_string(width) + " 21 re f 0 g ";
  for (const auto& [text, left] : words)
    content += "BT /F 5 Tf " + std::to_string(left) + " 52 Td (" + text + ") Tj ET ";
  return PdfBuilder::Page(content + more, kCourier);
}

// Where the texts on a line begin.
std::vector<int> placesAt(const EditedPage& page, double base) {
  std::vector<DKTLStory*> stories;
  // A function that returns a value can't use ASSERT_EQ, so a failure is only noted here.
  EXPECT_EQ(vnkPageBeginEdit(page.page(), stories), 0);
  std::vector<int> places;
  for (const DKTLStory* story : stories)
    if (const DKTLLine& line = story->lines.front(); std::fabs(line.y - base) < 1)
      places.push_back(static_cast<int>(std::lround(line.x)));
  std::ranges::sort(places);
  return places;
}

// The same in a bar, when the date in it has become longer.
std::vector<int> placesInBar(int width, const std::vector<Word>& words, const std::string& more = {}) {
  EditedPage page(barWith(width, words, more));
  Typed(page, u"May").Type(u" 10");
  return placesAt(page, 52);
}

}  // namespace

TEST(LabelGrounds, TextsWithOneGapBetweenThemMakeRoomToo) {
  using Places = std::vector<int>;
  // Both gaps are 28 points. " 10" adds 9, so the two texts behind the date move by 9 and the gaps
  // stay.
  const std::vector<Word> words{{"May", 20}, {"9:30", 57}, {"Hall", 97}};
  EXPECT_EQ(placesInBar(180, words), (Places{20, 66, 106}));
  // This bar ends at 120, with 10 points free at each side. "Hall" therefore stays at 98, and
  // "9:30" shares out what is left: 60 - 12 = 48 points, 24 on each side of it, so it begins at
  // 62.
  EXPECT_EQ(placesInBar(110, {{"May", 20}, {"9:30", 57.5}, {"Hall", 98}}), (Places{20, 62, 98})) << "from side to side";
  const Places cells = placesInBar(180, words, "BT /F 5 Tf 97 37 Td (Town) Tj ET ");
  // Had the texts become one, the last place would say nothing about "Hall".
  ASSERT_EQ(cells.size(), 3U);
  EXPECT_EQ(cells.back(), 97) << "columns stay";
}

TEST(LabelGrounds, NamesAboveSuchTextsGoAlong) {
  const std::vector<Word> words{{"May", 20}, {"9:30", 57}, {"Hall", 97}};
  std::string names;
  for (const Word& word : words) names += "BT /F 3 Tf " + std::to_string(word.left) + " 58 Td (Name) Tj ET ";
  EditedPage page(barWith(180, words, names));
  Typed(page, u"9:30").Type(u" sharp");
  // " sharp" adds 18 points, so only "Hall" moves, from 97 to 115. The name above it has to move
  // just as far.
  EXPECT_EQ(placesAt(page, 52), (std::vector<int>{20, 57, 115}));
  EXPECT_EQ(placesAt(page, 58), (std::vector<int>{20, 57, 115}));
}
