// Rows come and go, and change their height, beside a cell that they have in common.
#include "corvan2/doc/replace/deletetext.h"
#include "corvan2/flow/stories.h"
#include "corvan2/page/markedtext.h"
#include "tests/corvan2/flowingpages.h"
#include "tests/support/drawnpage.h"

// A heading, two rows beside "North" and one beside "South". The ground of that name is painted for its paragraph, and
// cut out of the ground of the cell.
static PdfBuilder groups() {
  // The clip consists of four rectangles around a hole from (60, 620) to (110, 640). The fill
  // covers the cell from (50, 600) to (120, 660) except for that hole, which the next rectangle
  // paints in the same colour.
  std::string content =
      "q 50 640 70 20 re 50 620 10 20 re 110 620 10 20 re 50 600 70 20 re W n 1 1 .8 rg 50 600 70 60 re f Q "
      "1 1 .8 rg 60 620 50 20 re f 0 g 0.5 w ";
  // The line at 630 begins only at x 120, which makes the cell of "North" common to both rows
  // beside it.
  for (const char* line : {"50 690 300 690", "50 660 300 660", "120 630 300 630", "50 600 300 600", "50 570 300 570",
                           "50 570 50 690", "120 570 120 690", "220 570 220 690", "300 570 300 690"}) {
    const std::string ends = line;
    // Finds the second blank, so "50 690 300 690" is parted into "50 690" and " 300 690", the two
    // ends of a line.
    const std::size_t half = ends.find(' ', ends.find(' ') + 1);
    content += ends.substr(0, half) + " m" + ends.substr(half) + " l S ";
  }
  content += "BT /F 9 Tf 11 TL ";
  const auto add = [&content](int x, int y, const std::string& text) {
    content += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y) + " Tm (" + text + ") Tj ";
  };
  add(54, 679, "Region");
  add(124, 679, "Town");
  add(224, 679, "People");
  add(70, 627, "North");
  add(54, 589, "South");
  const char* const rows[][2] = {{"Leeds and the) Tj T* (places around", "812"},
                                 {"York with its) Tj T* (old centre", "202"},
                                 {"Dover and the) Tj T* (port there", "31"}};
  for (int row = 0; row < 3; ++row) {
    add(124, 649 - 30 * row, rows[row][0]);
    add(224, 649 - 30 * row, rows[row][1]);
  }
  add(50, 540, "All of them were counted last year.");
  return letterPage(content + "ET");
}

TEST(MergedCells, GetLowerWhenARowGoes) {
  for (const auto& [from, to, stays] :
       {std::array{istrview(u"Leeds"), istrview(u"812"), istrview(u"York")}, {u"York", u"202", u"Leeds"}}) {
    const EditedPage edited(groups());
    const DKPageText text = vnkPageGetMarkedText(edited.page());
    const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
    ASSERT_EQ(vnkPageDeleteText(edited.page(), text, {first, end - first}), 0);
    EXPECT_EQ(placeOf(edited.page(), from), "");
    // The first four characters are the column and are cut off. Whichever row stays must stand at
    // the height that Leeds has on an untouched page.
    EXPECT_EQ(placeOf(edited.page(), stays).substr(4), placeOf(EditedPage(groups()).page(), u"Leeds").substr(4));
    // The cell shrinks from 60 to 30 points with its upper edge kept at 660, so its middle rises
    // by 15 and the name with it.
    EXPECT_NEAR(std::stoi(placeOf(edited.page(), u"North").substr(3)), 640, 3) << "in the middle again";
    EXPECT_NEAR(std::stoi(placeOf(edited.page(), u"All").substr(3)), 568, 3);
    const DrawnPage drawn(edited.doc(), 1);
    // x 56 is in the ground of the cell and x 108 in that of the paragraph, so both have to follow
    // the new height without a gap.
    for (int y = 632; y < 659; y += 2) EXPECT_EQ(drawn.At(56, y), "FFFFCC") << y;
    for (int y = 632; y < 659; y += 2) EXPECT_EQ(drawn.At(108, y), "FFFFCC") << y;
    // One point is below the shrunken cell and one above it, and neither may keep any colour.
    for (const int y : {626, 662}) EXPECT_EQ(drawn.At(108, y), "FFFFFF") << y;
    EXPECT_NE(drawn.At(56, 660), "FFFFFF") << "its upper line";
    EXPECT_NE(drawn.At(56, 630), "FFFFFF") << "and the lower one";
  }
}

TEST(MergedCells, KeepTheirTextInTheMiddleWhenARowGrows) {
  const EditedPage edited(groups());
  Typed typed(edited, u"places around");
  const int before = std::stoi(placeOf(edited.page(), u"North").substr(3));
  typed.Type(u" it with all their people");
  // The last line was written at 540, and placeOf gives about 2 points less, so this is how far
  // the row has pushed it down.
  const int down = 540 - 2 - std::stoi(placeOf(edited.page(), u"All").substr(3));
  EXPECT_GT(down, 8);
  // The cell grows at its foot alone, so its middle goes down by half of that.
  EXPECT_NEAR(before - std::stoi(placeOf(edited.page(), u"North").substr(3)), down / 2.0, 1.5);
  const DrawnPage drawn(edited.doc(), 1);
  for (int y = 600; y < 659; y += 2) EXPECT_EQ(drawn.At(108, y), "FFFFCC") << y;
  // The typed text has 25 characters. Without them the name must be back at exactly its old
  // height.
  typed.Delete(25);
  EXPECT_EQ(std::stoi(placeOf(edited.page(), u"North").substr(3)), before);
}
