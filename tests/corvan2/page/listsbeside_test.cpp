// Lists beside each other are no table together, and end where one begins.
#include "corvan2/page/tables/listsbeside.h"

#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/page/markedtext.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

struct Word {
  int x, y;
  const char* text;
};
std::string textOf(const std::vector<Word>& words) {
  std::string content;
  for (const auto& [x, y, text] : words)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  return content;
}
const std::string kTitles = "BT /F 6 Tf " + textOf({{10, 90, "You pay"}, {110, 90, "House rules"}}) + "/F 5 Tf ";
const std::string kCosts =
    textOf({{10, 80, "Four nights"}, {70, 80, "368.00"}, {10, 70, "Cleaning"}, {70, 70, "35.00"}}) +
    textOf({{10, 60, "City tax"}, {70, 60, "16.00"}, {10, 50, "Total"}, {70, 50, "419.00"}});

// Two titles in each of two columns, with prices below them.
std::string priceLists() {
  std::string content = "BT ";
  const auto add = [&content](int size, int x, int y, const std::string& text) {
    content += "/F " + std::to_string(size) + " Tf 1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" +
               text + ") Tj ";
  };
  const char* const titles[][2] = {{"Women", "Men"}, {"Colours", "Children"}};
  for (int part = 0; part < 2; ++part)
    for (int list = 0; list < 2; ++list) {
      const int x = 50 + 260 * list, y = 700 - 140 * part;
      add(14, x, y, titles[part][list]);
      for (int row = 0; row < 4; ++row) {
        const std::string number = std::to_string(10 * part + 5 * list + row);
        add(10, x, y - 28 - 20 * row, "Item" + number);
        add(10, x + 200, y - 28 - 20 * row, "1" + number + ".50");
      }
    }
  return content + "ET ";
}

}  // namespace

TEST(ListsBeside, HaveRowsAtHeightsOfTheirOwn) {
  const std::vector<Word> rules{{110, 80, "No smoking"}, {110, 73, "No parties"}, {110, 66, "Pets are welcome"}};
  const std::vector<Word> last{{110, 58, "Quiet at night"}}, even{{110, 70, "No parties"}, {110, 60, "No pets"}};
  // The letters of a line may end right where the second list begins.
  const std::string below =
      textOf({{24, 30, "You find the keys in a small safe besi"}, {107, 30, "de the door."}}) + "ET";
  const EditedPage lists(PdfBuilder::Page(kTitles + kCosts + textOf(rules) + textOf(last) + below, kFonts));
  const VNKListsBeside found(*vnkPageRead(lists.page()), 0);
  EXPECT_EQ(found.count(), 2);
  EXPECT_EQ(found.Find({70, 70}), 1);
  EXPECT_EQ(found.Find({110, 66}), 2);
  EXPECT_EQ(found.Find({110, 30}), 0) << "below them";
  const EditedPage table(PdfBuilder::Page(kTitles + kCosts + textOf({rules.front()}) + textOf(even) + below, kFonts));
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(table.page()), 0).count(), 0);
}

TEST(ListsBeside, WithALineBelowEachTitleAreTwoTables) {
  std::string rules;
  for (const int y : {87, 47})
    for (const int x : {10, 110}) rules += std::to_string(x) + " " + std::to_string(y) + " 80 .5 re f ";
  const std::string titles = "BT /F 7 Tf " + textOf({{10, 90, "Women"}, {110, 90, "Men"}, {10, 50, "Colour"}}) +
                             textOf({{110, 50, "Children"}}) + "/F 5 Tf ";
  std::string rows;
  for (const int y : {78, 70, 62, 38, 30, 22})
    rows += textOf({{10, y, "Wash and cut"}, {75, y, "38.00"}, {110, y, "Cut only"}, {175, y, "24.00"}});
  const EditedPage edited(PdfBuilder::Page(rules + titles + rows + "ET", kFonts));
  for (const VNKGrid& grid : vnkPageRead(edited.page())->grids) EXPECT_LT(grid.box.width(), 100);
}

TEST(ListsBeside, EndAboveATableOfBoth) {
  const std::string content = priceLists() + "BT /F 10 Tf 1 0 0 1 50 420 Tm (Fire) Tj 1 0 0 1 330 420 Tm (112) Tj ET ";
  const auto areApart = [](const EditedPage& edited) {
    return VNKListsBeside(*vnkPageRead(edited.page()), 0).AreApart({50, 420}, {430, 330, 420, 345});
  };
  EXPECT_TRUE(areApart(EditedPage(letterPage(content))));
  EXPECT_FALSE(areApart(EditedPage(letterPage(content + "1 w 50 435 m 290 435 l S 290 435 m 540 435 l S"))));
}

TEST(ListsBeside, ARowOfOneClosesUpBelowItsOwnTitle) {
  const EditedPage edited(letterPage(priceLists()));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const std::size_t first = text.text.find(u"Item6"), end = text.text.find(u"16.50") + 5;
  ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
  const DKPageText now = vnkPageGetMarkedText(edited.page());
  const auto moved = [&](istrview words) {
    return std::lround(now.boxes[now.text.find(words)].bottom - text.boxes[text.text.find(words)].bottom);
  };
  EXPECT_EQ(now.text.find(u"Item6"), istr::npos);
  EXPECT_EQ(moved(u"Item7"), 20);
  EXPECT_EQ(moved(u"17.50"), 20);
  for (const istrview stays : {u"Item2", u"Item5", u"Children", u"Colours", u"Item15", u"115.50"})
    EXPECT_EQ(moved(stays), 0) << istrtoUTF8(stays);
}
