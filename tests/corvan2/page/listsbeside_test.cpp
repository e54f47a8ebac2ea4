// Two lists beside each other are no table together.
#include "corvan2/page/basics/listsbeside.h"

#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

namespace {

// The place is where the baseline of the text begins. The text is written into a PDF string as it
// is, so it must hold no parentheses or backslashes.
struct Word {
  int x, y;
  const char* text;
};
// Writes only matrices and strings: the caller must have opened BT and chosen a font. Since each
// matrix is absolute, the order of the words changes the order of drawing but not the look of the
// page.
std::string textOf(const std::vector<Word>& words) {
  std::string content;
  for (const auto& [x, y, text] : words)
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  return content;
}
// Leaves BT open and the font at size 5 for the rows that follow, so whatever is joined last has
// to bring the ET.
const std::string kTitles = "BT /F 6 Tf " + textOf({{10, 90, "You pay"}, {110, 90, "House rules"}}) + "/F 5 Tf ";
// Rows 10 apart, at 80, 70, 60 and 50. The tests below choose heights for the right side that
// agree with these or do not.
const std::string kCosts =
    textOf({{10, 80, "Four nights"}, {70, 80, "368.00"}, {10, 70, "Cleaning"}, {70, 70, "35.00"}}) +
    textOf({{10, 60, "City tax"}, {70, 60, "16.00"}, {10, 50, "Total"}, {70, 50, "419.00"}});

}  // namespace

TEST(ListsBeside, HaveRowsAtHeightsOfTheirOwn) {
  // Steps of 7 meet the costs at 80 and nowhere else, as the next ones are 73 and 66 against 70
  // and 60. The rows in `even` share the heights 70 and 60, which makes the same page a table.
  const std::vector<Word> rules{{110, 80, "No smoking"}, {110, 73, "No parties"}, {110, 66, "Pets are welcome"}};
  const std::vector<Word> last{{110, 58, "Quiet at night"}}, even{{110, 70, "No parties"}, {110, 60, "No pets"}};
  // The letters of a line may end right where the second list begins.
  const std::string below =
      textOf({{24, 30, "You find the keys in a small safe besi"}, {107, 30, "de the door."}}) + "ET";
  const EditedPage lists(PdfBuilder::Page(kTitles + kCosts + textOf(rules) + textOf(last) + below, kFonts));
  const VNKListsBeside found(*vnkPageRead(lists.page()), 0);
  // Lists are numbered from 1, left to right, and 0 means a place in neither. The point at 70 is
  // in the column of prices, which belongs to the list on the left.
  EXPECT_EQ(found.count(), 2);
  EXPECT_EQ(found.Find({70, 70}), 1);
  EXPECT_EQ(found.Find({110, 66}), 2);
  EXPECT_EQ(found.Find({110, 30}), 0) << "below them";
  // So may its words, and letters without descenders begin a little higher.
  const std::string words =
      textOf({{26, 30, "You find the keys in a small safe besi"}, {110, 30, "at the door."}}) + "ET";
  const EditedPage near(PdfBuilder::Page(kTitles + kCosts + textOf(rules) + textOf(last) + words, kFonts));
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(near.page()), 0).Find({110, 31}), 0);
  // One row of `rules` and two of `even` stand at 80, 70 and 60, each level with a row of costs.
  const EditedPage table(PdfBuilder::Page(kTitles + kCosts + textOf({rules.front()}) + textOf(even) + below, kFonts));
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(table.page()), 0).count(), 0);
}

// Headings begin with larger capitals, and the title of the page stands a little farther in.
TEST(ListsBeside, AreAsWideAsAFewWords) {
  // A T at size 7 and the rest at size 5 make up TIDES and TUGS. The pieces start at 10 and 15, so
  // the large letter alone could pass for a title with a column of its own.
  const std::string titles = "BT /F 7 Tf " + textOf({{12, 92, "Harbour"}, {12, 84, "Office"}, {10, 70, "T"}}) +
                             textOf({{10, 40, "T"}}) + "/F 5 Tf " + textOf({{15, 70, "IDES"}, {15, 40, "UGS"}});
  // The values begin 50 to the right of their names, half the distance between the lists of the
  // other tests, and must not become a second list.
  const std::string items = textOf({{10, 60, "High"}, {60, 60, "4.2"}, {10, 50, "Low"}, {60, 50, "0.7"}});
  const EditedPage edited(PdfBuilder::Page(titles + items + textOf({{10, 30, "Bugsier"}}) + "ET", kFonts));
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(edited.page()), 0).count(), 0);
}

TEST(ListsBeside, WithALineBelowEachTitleAreTwoTables) {
  // Each bar is 80 wide and lies 3 below a title at 90 or 50. The bars end at 90 and start again
  // at 110, so no line joins the two halves.
  std::string rules;
  for (const int y : {87, 47})
    for (const int x : {10, 110}) rules += std::to_string(x) + " " + std::to_string(y) + " 80 .5 re f ";
  const std::string titles = "BT /F 7 Tf " + textOf({{10, 90, "Women"}, {110, 90, "Men"}, {10, 50, "Colour"}}) +
                             textOf({{110, 50, "Children"}}) + "/F 5 Tf ";
  std::string rows;
  // The heights 78 to 62 belong to the titles at 90, those from 38 to 22 to the titles at 50. Left
  // and right rows agree in height, so the bars have to tell the tables apart.
  for (const int y : {78, 70, 62, 38, 30, 22})
    rows += textOf({{10, y, "Wash and cut"}, {75, y, "38.00"}, {110, y, "Cut only"}, {175, y, "24.00"}});
  const EditedPage edited(PdfBuilder::Page(rules + titles + rows + "ET", kFonts));
  // A table over both halves would reach from 10 to 190, far beyond the 100 allowed here.
  for (const VNKGrid& grid : vnkPageRead(edited.page())->grids) EXPECT_LT(grid.box.width(), 100);
}

// A card stands above each half of the table, and two columns of that begin where cards do.
TEST(ListsBeside, EndAboveATableBelowThem) {
  // Names stand at 90 and 70, each with a line of smaller text 8 below it, which gives two cards
  // on either side.
  const std::string cards = "BT /F 7 Tf " + textOf({{10, 90, "Julia"}, {110, 90, "Owen"}, {10, 70, "Sara"}}) +
                            textOf({{110, 70, "Tom"}}) + "/F 5 Tf ";
  std::string rows;
  for (const int y : {82, 62}) rows += textOf({{10, y, "Orders"}, {110, y, "Stable"}});
  // The third column begins at 110, like the cards on the right, so its place alone doesn't show
  // that the lists have ended. The bars, 180 wide and 3 below each row, run across both sides.
  for (const int y : {48, 38, 28, 18})
    rows += textOf({{10, y, "Power failure"}, {60, y, "Grid"}, {110, y, "0800 555"}});
  const std::string lines = "10 45 180 .5 re f 10 35 180 .5 re f 10 25 180 .5 re f 10 15 180 .5 re f ";
  const EditedPage edited(PdfBuilder::Page(lines + cards + rows + "ET", kFonts));
  const VNKListsBeside found(*vnkPageRead(edited.page()), 0);
  // The same x gives list 2 at height 62, in the last card, and no list at 48, in the first row of
  // the table.
  EXPECT_EQ(found.Find({110, 62}), 2);
  EXPECT_EQ(found.Find({110, 48}), 0) << "the head of the table";
  EXPECT_EQ(found.Find({110, 28}), 0);
  // Frames of 90 by 19 reach from 58 to 77 and from 79 to 98, so each holds a name and the line
  // below it. With them the cards are read as rows across the page.
  std::string boxes;
  for (const int x : {5, 105})
    for (const int y : {79, 58}) boxes += std::to_string(x) + " " + std::to_string(y) + " 90 19 re S ";
  const EditedPage framed(PdfBuilder::Page(boxes + lines + cards + rows + "ET", kFonts));
  EXPECT_EQ(VNKListsBeside(*vnkPageRead(framed.page()), 0).count(), 0) << "cards stand in rows";
}

// Opening hours beside an address. A table would have a name for the hours, too.
TEST(ListsBeside, HaveBoldTitlesOverFewerColumnsThanATable) {
  // Titles and rows are both of size 5 here, so the bold font is what sets the titles apart.
  const char* const fonts =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
      ">>";
  const std::string rows = "/F 5 Tf " + textOf({{10, 80, "Monday"}, {60, 80, "8 - 18"}, {110, 80, "Shore Road 4"}}) +
                           textOf({{10, 73, "Tuesday"}, {60, 73, "8 - 18"}, {110, 73, "Ulm"}}) +
                           textOf({{10, 66, "Thursday"}, {60, 66, "10 - 20"}, {110, 66, "Tram to the Town Gate"}}) +
                           "ET";
  const std::string titles = "BT /B 5 Tf " + textOf({{10, 87, "Hours"}, {110, 87, "Address"}});
  // What is passed in comes before the rows choose /F, so it's drawn in bold like the titles.
  const auto count = [&](const std::string& more) {
    const EditedPage page(PdfBuilder::Page(titles + more + rows, fonts));
    return VNKListsBeside(*vnkPageRead(page.page()), 0).count();
  };
  // Two titles over three columns leave the hours at 60 without a name, which makes two lists.
  // With a title there as well, each column has its own and the page is a table.
  EXPECT_EQ(count(""), 2);
  EXPECT_EQ(count(textOf({{60, 87, "Open"}})), 0);
}

// Its rows have lines between them, but none below the head.
TEST(ListsBeside, EndAboveTheTitleOfATableBelowThem) {
  const char* const fonts =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
      ">>";
  const std::string hours = "/F 5 Tf " + textOf({{10, 85, "Monday"}, {60, 85, "8 - 18"}, {110, 85, "Shore Road 4"}}) +
                            textOf({{10, 78, "Tuesday"}, {60, 78, "8 - 18"}, {110, 78, "Ulm"}}) +
                            textOf({{10, 71, "Thursday"}, {60, 71, "10 - 20"}, {110, 71, "Tram to the Town Gate"}});
  // The title at 54 is a little larger than the head at 44, and both are bold like the titles of
  // the lists above.
  const std::string events = "/B 6 Tf " + textOf({{10, 54, "Events"}}) + "/B 5 Tf " +
                             textOf({{10, 44, "What"}, {60, 44, "Day"}, {120, 44, "Time"}}) + "/F 5 Tf " +
                             textOf({{10, 33, "Stories"}, {60, 33, "Tuesday"}, {120, 33, "4 pm"}}) +
                             textOf({{10, 22, "Book club"}, {60, 22, "Friday"}, {120, 22, "5 pm"}});
  // The bars lie 4 below the rows at 33 and 22. They reach from 10 to 120, in two pieces that
  // overlap, and so end where the third column begins.
  const std::string lines = "10 29 60 .5 re f 60 29 60 .5 re f 10 18 60 .5 re f 60 18 60 .5 re f ";
  const EditedPage edited(PdfBuilder::Page(
      lines + "BT /B 5 Tf " + textOf({{10, 92, "Hours"}, {110, 92, "Address"}}) + hours + events + "ET", fonts));
  const VNKListsBeside found(*vnkPageRead(edited.page()), 0);
  // Without two lists the places asked for next would mean nothing, so the test stops here if the
  // count differs.
  ASSERT_EQ(found.count(), 2);
  // The row at 71 is the last one of the lists; the title and head under it must belong to none.
  EXPECT_EQ(found.Find({10, 71}), 1);
  EXPECT_EQ(found.Find({120, 44}), 0) << "the head";
  EXPECT_EQ(found.Find({10, 54}), 0) << "the title";
}

// Without titles, and with rows at one height: the order in which a browser has drawn them tells lists from a table.
TEST(ListsBeside, AreDrawnOneAfterTheOtherByBrowsers) {
  // `right` and `prices` have the same places and differ in their words alone, so the contents
  // must decide between a second list and a column of prices.
  const std::vector<Word> left{{10, 80, "Waffles"}, {10, 70, "Sausages"}, {10, 60, "Soup"}},
      right{{110, 80, "Face painting"}, {110, 70, "Bouncy castle"}, {110, 60, "Puppets"}},
      prices{{110, 80, "3.50"}, {110, 70, "4.00"}, {110, 60, "5.20"}};
  std::vector<Word> rows;
  // Alternates the two sides, row by row. The page looks the same as with one side after the
  // other; just the order of drawing has changed.
  for (std::size_t i = 0; i < left.size(); ++i) rows.push_back(left[i]), rows.push_back(right[i]);
  // Sets the producer before the page is read, because the reading depends on it. Returns the
  // number of lists together with that of the galleys.
  const auto read = [](const std::string& texts, istrview producer) {
    EditedPage page(PdfBuilder::Page("BT /F 5 Tf " + texts + "ET", kFonts));
    dkDocSetInfo(page.page()->doc, "Producer", producer);
    return std::pair(VNKListsBeside(*vnkPageRead(page.page()), 0).count(), vnkPageRead(page.page())->galleys.size());
  };
  const istrview browser = u"Skia/PDF m120";
  // Each list must also become a galley of its own, so that the text is read one list after the
  // other.
  EXPECT_EQ(read(textOf(left) + textOf(right), browser), std::pair(2, std::size_t{2}));
  EXPECT_EQ(read(textOf(rows), browser).first, 0) << "a table";
  EXPECT_EQ(read(textOf(left) + textOf(prices), browser).first, 0) << "what each costs";
  EXPECT_EQ(read(textOf(left) + textOf(right), u"Writer").first, 0) << "it may write tables column by column";
}

TEST(ListsBeside, KeepTheirTitlesBesideEachOtherInBrowsersToo) {
  // The left side is drawn whole, with both its titles, before the right one. Rows follow 10, 18
  // and 26 below each title, at the same heights on both sides.
  std::string content = "BT ";
  for (const int x : {10, 110})
    for (const int y : {90, 50})
      content += "/F 8 Tf " + textOf({{x, y, x < 100 ? "Women" : "Men"}}) + "/F 5 Tf " +
                 textOf({{x, y - 10, "Wash and cut"}, {x, y - 18, "Cut only"}, {x, y - 26, "Beard or fringe"}});
  // Here the titles suffice: the result must be 2 whichever program is named as the producer.
  for (const istrview producer : {u"Writer", u"Skia/PDF m120"}) {
    EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
    dkDocSetInfo(edited.page()->doc, "Producer", producer);
    EXPECT_EQ(VNKListsBeside(*vnkPageRead(edited.page()), 0).count(), 2);
  }
}

// Seven rows at 90 down to 30 agree in height on both sides, so nothing but the line at x = 100
// can part them.
TEST(ListsBeside, ArePagesWhereALineRunsDownTheWholeSheet) {
  std::string text = "BT /F 5 Tf ";
  for (int i = 0; i < 7; ++i) {
    const std::string y = std::to_string(90 - 10 * i);
    text += "1 0 0 1 15 " + y + " Tm (What is asked) Tj 1 0 0 1 120 " + y + " Tm (How many) Tj ";
  }
  const auto findIn = [&](const std::string& line) {
    const EditedPage sheet(PdfBuilder::Page(text + "ET " + line, kFonts));
    return VNKListsBeside(*vnkPageRead(sheet.page()), 0).count() == 2;
  };
  // The first line runs from 0 to 100, the second stops 10 short at either end. Both pass every
  // row, so it's the reach to the edges of the sheet that makes two pages of it.
  EXPECT_TRUE(findIn("0 G 100 0 m 100 100 l S"));
  EXPECT_FALSE(findIn("0 G 100 10 m 100 90 l S")) << "between columns";
}
