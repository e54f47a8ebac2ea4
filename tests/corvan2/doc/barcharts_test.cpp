/*
 * Checks when coloured bars on a page are read as a picture and when their words stay text or a
 * table. Each test writes the drawing operators of a page as a string, has readPages turn them
 * into content, and looks at which kind each item holds. Bars of different lengths with figures
 * behind them become one picture, while bars without figures or all of one length do not. Coloured
 * grounds that fill whole cells of a grid have to leave it a table.
 */
#include "corvan2/doc/content/barcharts.h"

#include "tests/corvan2/readcontents.h"

namespace {

// A frame with a title, bars and a note. `figures`: what each bar tells is written behind it.
std::string boxWithBars(const std::vector<int>& lengths, bool figures) {
  // Drawings and words are gathered apart, as paths can't be drawn between BT and ET. The one BT
  // opened here is closed by the ET at the very end.
  std::string bars = "20 20 260 170 re S ", words = "BT /F 8 Tf 1 0 0 1 26 178 Tm (What people eat in summer) Tj ";
  int y = 158;
  for (const int length : lengths) {
    const std::string at = std::to_string(y);
    bars += "0.6 g 90 " + at + " " + std::to_string(length) + " 9 re f ";
    words += "1 0 0 1 50 " + at + " Tm (Fruit) Tj ";
    // A figure begins 3 points behind its bar: a bar of 150 goes from 90 to 240, and its "150"
    // starts at 243.
    if (figures)
      words += "1 0 0 1 " + std::to_string(93 + length) + " " + at + " Tm (" + std::to_string(length) + ") Tj ";
    y -= 16;
  }
  return bars + "0 g " + words +
         "1 0 0 1 26 30 Tm (Source: a survey of many households in all parts of the country.) Tj ET";
}

}  // namespace

TEST(BarCharts, ArePicturesBetweenTheirTitleAndNotes) {
  const VNKContent content = readPages({boxWithBars({150, 90, 120, 60, 30, 75, 45}, true)});
  std::string found;
  // Eleven letters of each text are enough to know it by. As only three items may come out, the
  // labels and figures of the bars must have gone into the picture.
  for (const DItem& item : content.items) {
    const bool picture = std::holds_alternative<PictureInfo>(item.what);
    ASSERT_FALSE(std::holds_alternative<VNKTable>(item.what)) << found;
    found += picture ? "picture|" : istrtoUTF8(textOf(item)).substr(0, 11) + "|";
  }
  EXPECT_EQ(found, "What people|picture|Source: a s|");
}

// The skills of a CV, and rows on grounds that are all as long.
TEST(BarCharts, TellFigures) {
  for (const std::string& page :
       {boxWithBars({150, 90, 120, 60, 30, 75, 45}, false), boxWithBars({150, 150, 150, 150, 150, 150, 150}, true)}) {
    const VNKContent content = readPages({page});
    EXPECT_TRUE(std::ranges::none_of(content.items,
                                     [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); }));
  }
}

TEST(BarCharts, AreNoCellsThatAreColouredForWhatTheySay) {
  std::string page, words = "0 g BT /F 8 Tf ";
  // The grounds are 30 to 150 long, one to five cells of 30, and begin at 80 as the cells do. They
  // thus differ in length like bars, but always end at the edge of a cell.
  for (int row = 0; row < 8; ++row) {
    const std::string at = std::to_string(165 - 18 * row);
    page += "0.6 0.8 1 rg 80 " + at + " " + std::to_string(30 * (1 + row % 5)) + " 18 re f ";
    words += "1 0 0 1 24 " + std::to_string(170 - 18 * row) + " Tm (Fox, Liam) Tj ";
    for (int column = 0; column < 6; ++column) {
      page += std::to_string(80 + 30 * column) + " " + at + " 30 18 re S ";
      words += "1 0 0 1 " + std::to_string(90 + 30 * column) + " " + std::to_string(170 - 18 * row) + " Tm (" +
               std::to_string(1 + column) + ") Tj ";
    }
    page += "20 " + at + " 60 18 re S ";
  }
  const VNKContent content = readPages({page + words + "ET"});
  ASSERT_EQ(content.items.size(), 1U);
  EXPECT_TRUE(std::holds_alternative<VNKTable>(content.items[0].what));
}
