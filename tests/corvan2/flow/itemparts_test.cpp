// What is drawn for items of lists and for some words of a line.
#include "dkd/layout/dktlmarks.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// Three languages, each with a grey bar and a red one on that, which says how much.
std::string languages() {
  // The names stand at y=730, 706 and 682, each with its bars 9 points lower. The grey one is
  // always 100 wide and the red one, drawn after it, 90, 70 and 50.
  std::string content = "BT /F 10 Tf 20 760 Td (Languages) Tj ET BT /F 10 Tf 20 620 Td (I also like to cook.) Tj ET ";
  int y = 730, width = 90;
  for (const char* name : {"Spanish", "German", "Polish"}) {
    const std::string at = std::to_string(y), bar = "20 " + std::to_string(y - 9) + " ";
    content += "0 g BT /F 10 Tf 20 " + at + " Td (" + name + ") Tj ET .7 g " + bar + "100 4 re f 1 0 0 rg " + bar +
               std::to_string(width) + " 4 re f ";
    y -= 24, width -= 20;
  }
  return content;
}

// The red ones from top to bottom: how far below a word, and how wide.
std::vector<std::pair<int, int>> barsOf(const EditedPage& page) {
  // Red is told from grey by the first fill value alone, 1 against 0.7. Sorting downwards by the
  // lower edge puts the highest bar first.
  std::vector<std::pair<int, int>> bars;
  const DKGroup* root = page.root();
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path && each->gstate->fill.values[0] == 1)
      bars.emplace_back(std::lround(each->bbox.bottom), std::lround(each->bbox.width()));
  std::ranges::sort(bars, std::ranges::greater());
  return bars;
}

using Bars = std::vector<std::pair<int, int>>;

}  // namespace

TEST(ItemParts, BarsComeAndGoWithTheirItems) {
  const EditedPage page(letterPage(languages()));
  ASSERT_EQ(barsOf(page), (Bars{{721, 90}, {697, 70}, {673, 50}}));
  Typed typed(page, u"German");
  typed.Type(u"\nDutch");
  // The new item gets a copy of the bar of "German", 70 wide, and "Polish" takes its own bar 24
  // points down, from 673 to 649.
  EXPECT_EQ(barsOf(page), (Bars{{721, 90}, {697, 70}, {673, 70}, {649, 50}}));
  EXPECT_EQ(placeOf(page.page(), u"Dutch").substr(0, 3), "20 ");
  // The break and five letters; these items have no bullet to delete.
  typed.Delete(6);
  EXPECT_EQ(barsOf(page), (Bars{{721, 90}, {697, 70}, {673, 50}}));
}

TEST(ItemParts, ABarStandsBelowTheLastLineOfItsItem) {
  const EditedPage page(letterPage(languages()));
  // U+2028 breaks the line without ending the item, so there are still three bars, and that of
  // "German" goes down from 697 by more than 7 points.
  Typed(page, u"German").Type(u"\u2028and Swiss German");
  const Bars bars = barsOf(page);
  ASSERT_EQ(bars.size(), 3U);
  EXPECT_EQ(bars[0], (std::pair{721, 90}));
  EXPECT_LT(bars[1].first, 690);
  EXPECT_EQ(bars[1].second, 70);
}

TEST(ItemParts, ABadgeGoesWithItsWordsAndIsAsWideAsThey) {
  // 40 letters of 6 points would be 240; the badge reaches 5 points beyond its word.
  const EditedPage page(
      PdfBuilder::Page(".6 1 .6 rg 63 57 34 12 re f 0 g BT /F 10 Tf 10 60 Td (Games) Tj 58 0 Td (free) "
                       "Tj ET BT /F 10 Tf 10 40 Td (With a treasure hunt for all) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  // Takes the first path, the only one on this page. lround gives long, so the pair for a missing
  // badge has to be of long as well.
  const auto badge = [&page] {
    const DKGroup* root = page.root();
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      if (each->kind == DKVisualKind::Path)
        return std::pair(std::lround(each->bbox.left), std::lround(each->bbox.right));
    return std::pair(0L, 0L);
  };
  ASSERT_EQ(badge(), std::pair(63L, 97L));
  Typed(page, u"Games").Type(u" all");
  // Four letters of 6 points move both edges by 24. The two marks typed next add 12 to the right
  // edge only.
  EXPECT_EQ(badge(), std::pair(87L, 121L));
  Typed(page, u"free").Type(u"!!");
  EXPECT_EQ(badge(), std::pair(87L, 133L));
}

TEST(ItemParts, APictureBetweenWordsGoesWithThem) {
  PdfBuilder pdf =
      PdfBuilder::Page("BT /F 10 Tf 10 60 Td (Press) Tj 54 0 Td (to save) Tj ET q 10 0 0 10 47 58 cm /I Do Q",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>/XObject<</I 5 0 R>>");
  pdf.AddStream("/Type/XObject/Subtype/Image/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceGray", "@");
  const EditedPage page(pdf);
  const auto left = [&page] {
    for (const DKVisual* each = page.root(); each; each = dkVisGetNextInTree(each, page.root()))
      if (each->kind == DKVisualKind::Image) return std::lround(each->bbox.left);
    return 0L;
  };
  // The picture fills the gap between "Press", which ends at 40, and "to save" at 64. Both it and
  // the words behind it have to go right by 18.
  ASSERT_EQ(left(), 47);
  Typed(page, u"Press").Type(u" it");
  EXPECT_EQ(left(), 65) << "by three letters of 6 points";
  EXPECT_EQ(placeOf(page.page(), u"to save").substr(0, 3), "82 ");
}

// Programs draw the sides of a cell by themselves.
TEST(ItemParts, TheSideOfACellIsNoBadge) {
  // Two grey rectangles meet at x=44.6, and the number starts at 38 in the first of them. The
  // second, 4.8 wide, is the side that must not become a mark of the text.
  const EditedPage edited(
      PdfBuilder::Page("0.8 g 10 38 34.6 9 re f 44.6 38 4.8 9 re f 0 g BT /F 6 Tf 38 40 Td (527) Tj ET", evenFont()));
  DKTLStory& story = onlyStory(edited);
  const DKVisual* side = edited.At(1);
  dkTLFindMarks(story, edited.page());
  EXPECT_EQ(std::ranges::count(story.marks, side, &DKTLMark::path), 0);
}

TEST(ItemParts, RulesAboveItemsAreNoEndOfTheirList) {
  // Each rule is a filled rectangle 1 point high, 16 above the baseline of its item, and the items
  // are 25 apart.
  std::string content = "BT /F 12 Tf 20 780 Td (What you get) Tj ET ";
  int y = 740;
  for (const char* item : {"Floors", "Desks and bins", "Windows"}) {
    content += "20 " + std::to_string(y + 16) + " 200 1 re f BT /F 10 Tf 20 " + std::to_string(y) +
               " Td (\\267) Tj 14 0 Td (" + item + ") Tj ET ";
    y -= 25;
  }
  const EditedPage page(letterPage(content + "BT /F 12 Tf 20 600 Td (Call us today) Tj ET"));
  const auto rules = [&page] {
    std::vector<long> heights;
    for (const DKVisual* each = page.root()->first; each; each = dkVisGetNextInTree(each, page.root()))
      if (each->kind == DKVisualKind::Path) heights.push_back(std::lround(each->bbox.bottom));
    std::ranges::sort(heights, std::ranges::greater());
    return heights;
  };
  ASSERT_EQ(rules(), (std::vector<long>{756, 731, 706}));
  Typed typed(page, u"bins");
  typed.Type(u"\nStairs");
  // The new item brings a rule of its own, and "Windows" goes down by 25 with its rule, from 706
  // to 681.
  EXPECT_EQ(rules(), (std::vector<long>{756, 731, 706, 681}));
  typed.Delete(8);  // the bullet by itself, too
  EXPECT_EQ(rules(), (std::vector<long>{756, 731, 706}));
}

// Such as a button at the head of the page that happens to end where a title below does.
TEST(ItemParts, AGroundFarAboveALineIsNoBadgeOfIt) {
  const EditedPage page(
      PdfBuilder::Page(".6 1 .6 rg 63 80 34 12 re f 0 g BT /F 10 Tf 10 60 Td (Games) Tj 58 0 Td (free) Tj ET",
                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  // The badge ends at 97, 5 points beyond "free", just as in the test of a real badge, but it is
  // 20 points above the baseline. Had it grown with the two marks, it would reach 109 and colour
  // the point at x=100.
  Typed(page, u"free").Type(u"!!");
  EXPECT_EQ(page.Colour(95, 86), "99FF99");
  EXPECT_EQ(page.Colour(100, 86), "FFFFFF") << "wider";
}
