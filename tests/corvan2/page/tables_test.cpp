// Tables and their cells, by the lines that are drawn.
#include "corvan2/flow/rows/emptycell.h"
#include "corvan2/page/readpage.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>

#include "corvan2/page/basics/annots.h"
#include "corvan2/page/basics/vnkpage.h"
#include "dkd/font/dkfont.h"
#include "tests/visual/editedpage.h"

namespace {

// The content streams below choose their letters by these names: F for plain text, B for bold
// headings and C where all letters are equally wide.
constexpr char kFonts[] =
    "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>"
    "/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";

// Each call opens and closes a text object of its own, so x and y count from the corner of the
// page and not from the text before. The letters go into a PDF string as they are, so callers have
// to escape parentheses themselves.
std::string text(int x, int y, std::string_view letters) {
  return "BT /F 6 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + std::string(letters) + ") Tj ET ";
}

// Each cell as "row,column rowsxcolumns".
std::string cellsOf(const PdfBuilder& pdf) {
  const EditedPage page(pdf);
  const VNKPage read = vnkPageAnalyse(page.page());
  std::string all;
  // Each table ends with "# ", so a page without tables gives an empty string, and two tables
  // can't be mistaken for one with more cells. The comparisons with "" below rely on this.
  for (const VNKTableArea& area : read.tables) {
    for (const VNKGridCell& cell : area.grid.cells)
      all += std::to_string(cell.row) + "," + std::to_string(cell.column) + " " + std::to_string(cell.rowSpan) + "x" +
             std::to_string(cell.columnSpan) + "; ";
    all += "# ";
  }
  return all;
}

std::string cellsOf(const std::string& content) {
  return cellsOf(PdfBuilder::Page(content, kFonts));
}

// Tables as "rows x columns".
std::string sizesOf(const std::string& content) {
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  std::string all;
  // The grid keeps edges and not rows, hence the one taken off: six edges are five rows. Several
  // tables follow each other in the order in which the page has them, as in "2x4 4x3 ".
  for (const VNKTableArea& area : vnkPageAnalyse(page.page()).tables)
    all += std::to_string(area.grid.rows.size() - 1) + "x" + std::to_string(area.grid.columns.size() - 1) + " ";
  return all;
}

// The first row has a text only at its left. Whether it becomes one wide cell or two, one of them
// empty, is therefore up to the lines that a test adds.
const std::string kTexts =
    text(12, 82, "Head") + text(12, 62, "One") + text(72, 62, "Two") + text(12, 42, "Three") + text(72, 42, "Four");

}  // namespace

TEST(Tables, WallsMakeCellsHoweverTheyAreDrawn) {
  const std::string merged = "0,0 1x2; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ";
  // The upright line at 70 ends at height 70, below the first row, so that row is one cell across
  // both columns. The bars, boxes and pieces that follow leave the same gap and must give the same
  // cells.
  EXPECT_EQ(cellsOf(kTexts + "10 30 120 60 re 10 50 m 130 50 l 10 70 m 130 70 l 70 30 m 70 70 l S"), merged);
  EXPECT_EQ(cellsOf(kTexts + "10 90 120 .5 re 10 70 120 .5 re 10 50 120 .5 re 10 30 120 .5 re 10 30 .5 60 re "
                             "70 30 .5 40 re 130 30 .5 60 re f"),
            merged)
      << "bars";
  EXPECT_EQ(cellsOf(kTexts + "10 70 120 20 re 10 50 60 20 re 70 50 60 20 re 10 30 60 20 re 70 30 60 20 re S"), merged)
      << "boxes";
  // Here the upright line goes up to 90 and parts the first row as well, which leaves an empty
  // cell beside Head. No lines stand at 10 and 130, so the ends of the level ones have to serve as
  // sides.
  EXPECT_EQ(cellsOf(kTexts + "10 50 m 130 50 l 10 70 m 130 70 l 70 30 m 70 90 l 10 30 m 130 30 l 10 90 m 130 90 l S"),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ")
      << "open at its sides";
  // Sixty strokes of two units each make up the line from 10 to 130. None of them is as wide as a
  // column, so they count as a wall only once they are joined.
  std::string pieces;
  for (int x = 10; x < 130; x += 2) pieces += std::to_string(x) + " 50 m " + std::to_string(x + 2) + " 50 l S ";
  EXPECT_EQ(cellsOf(kTexts + pieces + "10 30 120 60 re 10 70 m 130 70 l 70 30 m 70 70 l S"), merged) << "pieces";
}

TEST(Tables, ReportsPartTheirCellsInManyWays) {
  const std::string head = text(12, 82, "Head") + text(72, 82, "Sum");
  const std::string six = "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ";
  std::string grounds = "0.9 g ";
  for (const int y : {30, 50, 70})
    for (const char* piece : {"10 %d 5 20", "15 %d 50 20", "65 %d 10 20", "75 %d 50 20", "125 %d 5 20"}) {
      char box[40];
      std::snprintf(box, sizeof box, piece, y);
      grounds += std::string(box) + " re f ";
    }
  const std::string rows = "10 30 120 60 re 10 50 m 130 50 l 10 70 m 130 70 l ";
  // The colour has to go back to black before the texts and lines, or they would be drawn in the
  // grey of the grounds. Only the line at 70 may part the columns then.
  EXPECT_EQ(cellsOf(grounds + "0 g " + kTexts + head + rows + "70 30 m 70 90 l S"), six)
      << "nobody sees where grounds of one colour touch";
  EXPECT_EQ(cellsOf(kTexts + head + rows + "70 70 m 70 90 l S"), six) << "lines between the columns of the head only";

  // The word spacing of 56 stretches the blank, so that one string reaches across the wall: 21
  // begins at 12 and the 8 at about 76, behind the line at 70. The reading has to cut it there.
  const std::string stretched = "BT /F 6 Tf 56 Tw 12 62 Td (21 8) Tj 0 -20 Td (11 3) Tj ET ";
  const EditedPage page(PdfBuilder::Page(head + stretched + rows + "70 30 m 70 90 l S", kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  // Two heads and two halves of each stretched string make six galleys. If the strings stayed
  // whole, there would be four.
  EXPECT_EQ(read.galleys.size(), 6U) << "one text runs through a row";
}

TEST(Tables, RowsOfFiguresNeedNoLines) {
  constexpr std::array kBirds{"Ducks", "Geese", "Hens", "Crows", "Owls", "Larks", "Swans", "Gulls"};
  struct Look {
    const char* what;
    const char* font = "F";
    int inset = 0;            ///< of every other name
    const char* behind = "";  ///< each name
  };
  const auto draw = [&](const Look& look) {
    const auto at = [&](int x, int y, const std::string& letters) {
      return "BT /" + std::string(look.font) + " 6 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" +
             letters + ") Tj ET ";
    };
    std::string all =
        at(110, 187, "All") + at(10, 180, "Name") + at(70, 180, "Tame") + at(110, 180, "wild") + at(150, 180, "Sold");
    for (int i = 0; i < std::ssize(kBirds); ++i) {
      const int y = 172 - 8 * i, inset = i % 2 * look.inset;
      // The products are reduced before they are added, so the fourth row has 40 + 111 % 50 = 51,
      // 90 - 93 % 70 = 67 and 12 + 159 % 80 = 91. The figures go up and down, unlike page numbers.
      all += at(10 + inset, y, kBirds[static_cast<std::size_t>(i)] + std::string(look.behind)) +
             at(70, y, std::to_string(40 + 37 * i % 50)) + at(110, y, std::to_string(90 - 31 * i % 70)) +
             at(150, y, std::to_string(12 + 53 * i % 80));
    }
    return all;
  };
  // Eight birds and the head are nine rows. All stands 7 above the other headings, but over wild,
  // so it belongs to the head and adds no row. Dots, equal widths or indented names must not
  // change that.
  for (const Look& look :
       {Look{"plain"}, Look{"with dots", "F", 0, " . . . . . ."}, Look{"typed", "C"}, Look{"in groups", "F", 8}})
    EXPECT_EQ(sizesOf(draw(look)), "9x4 ") << look.what;
  // The pages go up by five from 3 to 38 behind dotted names, which makes a list of contents. The
  // dots alone don't decide it, since the table above has them in one of its looks as well.
  std::string contents;
  for (int i = 0; i < std::ssize(kBirds); ++i)
    contents += text(10, 172 - 8 * i, kBirds[static_cast<std::size_t>(i)] + std::string(" . . . . . . . . .")) +
                text(90, 172 - 8 * i, std::to_string(3 + 5 * i));
  EXPECT_EQ(sizesOf(contents), "");
  // Each row is one string, so nothing but runs of blanks parts its columns. In a font with equal
  // widths, blanks that stand below each other leave the same white as separate texts would.
  std::string bill = "BT /C 6 Tf 8 TL 10 90 Td ";
  for (const char* row :
       {"Item      Qty   Amount", "Paper      10    45.00", "Ink         2    43.80", "Clips       5     6.00"})
    bill += "(" + std::string(row) + ") Tj T* ";
  EXPECT_EQ(sizesOf(bill + "ET"), "4x3 ") << "typed bill";
}

TEST(Tables, FormsHaveEmptyCellsBesideTheirLabels) {
  const std::string lines = "10 30 120 60 re 10 50 m 130 50 l 10 70 m 130 70 l 50 30 m 50 90 l S";
  // Three labels beside three empty cells are enough for a form. Without the one in the middle the
  // same lines are a drawing, although the two labels left are where they were.
  EXPECT_EQ(cellsOf(text(12, 78, "Name") + text(12, 58, "Street") + text(12, 38, "Town") + lines),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ");
  EXPECT_EQ(cellsOf(text(12, 78, "Name") + text(12, 38, "Town") + lines), "") << "a drawing with labels";
  // With a heading in each column, the two rows below may be wholly empty. The difference from the
  // case before it is that both texts stand in the first row.
  EXPECT_EQ(cellsOf(text(12, 78, "Name") + text(52, 78, "Dish") + lines),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ")
      << "to be filled in below its headings";
  // The level line ends at 110, so it crosses the third column, from 90 to 120, only in part, yet
  // it parts its cells. It doesn't reach the fourth, which is therefore one cell two rows high,
  // with the 1 in it.
  EXPECT_EQ(cellsOf(text(12, 78, "Name") + text(52, 78, "Town") + text(92, 78, "No") + text(122, 60, "1") +
                    "10 30 140 60 re 10 70 m 110 70 l 50 30 m 50 90 l 90 30 m 90 90 l 120 30 m 120 90 l S"),
            "0,0 1x1; 0,1 1x1; 0,2 1x1; 0,3 2x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; # ")
      << "one row is enough below several of them";
}

// Boxes to be ticked come from a font that has no letters.
TEST(Tables, EmptyCellsGetTheLettersOfTheirColumn) {
  constexpr char kWithSigns[] =
      "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/S<</Type/Font/Subtype/Type1/BaseFont/Symbol>>>>";
  const std::string lines = "10 30 120 60 re 10 50 m 130 50 l 10 70 m 130 70 l 50 30 m 50 90 l S ";
  const std::string labels = text(12, 78, "Name") + text(12, 58, "Street") + text(12, 38, "Town");
  // The cell begins with a sign in the other font and goes on with a word in plain letters. The
  // empty cell two rows below must take its font from the word, since the signs have no letters.
  const std::string ticked = "BT /S 8 Tf 52 78 Td <B7> Tj ET " + text(60, 78, "good");
  const EditedPage page(PdfBuilder::Page(lines + labels + ticked, kWithSigns));
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(page.page(), {90, 40});
  ASSERT_TRUE(cell && cell->letters.font);
  EXPECT_EQ((*cell->letters.font)->wish().name, "Helvetica");
  // Another wall at 90 leaves nothing but signs in the second column. The cell at 110, 60 is in
  // the third, so the plain font has to come from beyond its neighbour, such as from the labels at
  // the left.
  const std::string boxes = "90 30 m 90 90 l S BT /S 8 Tf 60 78 Td <B7> Tj 0 -20 Td <B7> Tj 0 -20 Td <B7> Tj ET ";
  const EditedPage list(PdfBuilder::Page(lines + labels + boxes, kWithSigns));
  const std::optional<VNKEmptyCell> remark = vnkPageFindEmptyCell(list.page(), {110, 60});
  ASSERT_TRUE(remark && remark->letters.font);
  EXPECT_EQ((*remark->letters.font)->wish().name, "Helvetica") << "though only a box stands next to it";
}

TEST(Tables, EmptyCellsBelowABoldHeadingGetTheLettersOfThePage) {
  const std::string heading = "BT /B 6 Tf 12 78 Td (Name) Tj 40 0 Td (Dish) Tj ET ";
  // The only letters within the lines are bold, and the plain ones stand below the table at 12.
  // The point lies in the first row under the heading, which must not lend its weight to the rows.
  const EditedPage page(PdfBuilder::Page(
      "10 30 120 60 re 10 50 m 130 50 l 10 70 m 130 70 l 50 30 m 50 90 l S " + heading + text(12, 12, "Thank you."),
      kFonts));
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(page.page(), {30, 60});
  ASSERT_TRUE(cell);
  // With true as the stand-by, a weight that is not set fails the test too. The cell has to say
  // outright that it is not bold.
  EXPECT_FALSE(cell->letters.bold.value_or(true));
  EXPECT_EQ(cell->letters.size, 6);
}

TEST(Tables, EmptyCellsAreCentredWhereOthersAreThoughTwoAreAsLong) {
  const std::string lines = "10 10 120 80 re 10 30 m 130 30 l 10 50 m 130 50 l 10 70 m 130 70 l 50 10 m 50 90 l S ";
  const std::string days = text(12, 78, "Mon") + text(12, 58, "Tue") + text(12, 38, "Wed") + text(12, 18, "Thu");
  // Both Lunches begin at 79 and end at one place, which would suit a left edge as well. No begins
  // at 83, but its middle is at about 87 like theirs, so the column is centred.
  const EditedPage page(
      PdfBuilder::Page(lines + days + text(79, 78, "Lunch") + text(79, 58, "Lunch") + text(83, 38, "No"), kFonts));
  const std::optional<VNKEmptyCell> cell = vnkPageFindEmptyCell(page.page(), {90, 20});
  ASSERT_TRUE(cell);
  EXPECT_EQ(cell->align, DKTLAlign::Centre);
}

TEST(Tables, FramesAndDrawingsAreNone) {
  EXPECT_EQ(cellsOf(kTexts + "10 30 120 60 re S"), "") << "a framed note";
  EXPECT_EQ(cellsOf(kTexts + "10 30 120 60 re 10 70 m 130 70 l S"), "") << "with a title";
  // Both sentences run across the upright lines at 40, 70 and 100. Texts that cross so many lines
  // don't stand in cells, so the lines belong to a drawing.
  EXPECT_EQ(cellsOf(text(10, 50, "A text that runs over all lines of this") +
                    text(10, 70, "drawing, as it does over those of a map") +
                    "10 30 120 60 re 10 65 m 130 65 l 40 30 m 40 90 l 70 30 m 70 90 l 100 30 m 100 90 l S"),
            "");
  // The upper boxes meet at 40 and the lower ones at 50, as bricks do. No edge between them runs
  // through both rows, so there are no columns.
  EXPECT_EQ(cellsOf(text(12, 72, "Words") + text(42, 72, "in boxes") + text(12, 62, "of their") + text(52, 62, "own") +
                    "10 70 30 10 re 40 70 40 10 re 10 60 40 10 re 50 60 30 10 re S"),
            "");
}

TEST(Tables, LinesOfTextAreRowsWhereOnlyColumnsArePartedByWalls) {
  std::string rows, prose;
  // The lines of text stand at 80, 70, 60, 50 and 40 in both cases, and the walls are the same
  // too. Only how much of its column each text fills tells short entries from running text.
  for (int y = 80; y > 30; y -= 10) {
    rows += text(12, y, "ab") + text(72, y, "12 cd");
    prose += text(12, y, "a b c d e f g") + text(72, y, "a b c d e f g");
  }
  constexpr char kWalls[] = "10 30 120 68 re 70 30 m 70 98 l 10 88 m 130 88 l S ";
  const std::string head = text(12, 90, "Name") + text(72, 90, "What") + kWalls;
  // Five lines of text below the head become five rows although no line is drawn between them. The
  // full columns that follow give one single row under the same head.
  EXPECT_EQ(cellsOf(rows + head),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; 3,0 1x1; 3,1 1x1; 4,0 1x1; 4,1 1x1; 5,0 1x1; "
            "5,1 1x1; # ");
  EXPECT_EQ(cellsOf(prose + head), "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; # ") << "the same text in two languages";
}

// Its cells have grounds that look like lines, as those of an offer's heading and of its parts do.
TEST(Tables, ShadedRowsEndNone) {
  std::string grounds, rows;
  // Two rows of grounds, each 8 high, lie behind the heading and the first title. The gaps between
  // them, from 48 to 55 and from 93 to 95, look like lines, and the rows below have none of this.
  for (const int y : {88, 80})
    for (const int x : {10, 55, 95}) grounds += std::to_string(x) + " " + std::to_string(y) + " 38 8 re f ";
  for (int y = 71; const char* bird : {"Some ducks", "Geese", "Some hens", "Crows"}) {
    rows += text(12, y, bird) + text(60, y, "fresh") + text(100, y, std::to_string(900 - 7 * y));
    y -= 9;
  }
  const std::string heads = text(12, 90, "Item") + text(60, 90, "How") + text(100, 90, "Price") + text(12, 82, "Birds");
  const std::string cells = cellsOf("0.9 g " + grounds + "0 g " + heads + rows);
  // There must be one table and not one for the grounds and another for the rest. Two shaded rows
  // and four birds make six, so its last cell is 5,2.
  EXPECT_EQ(std::ranges::count(cells, '#'), 1) << cells;
  EXPECT_NE(cells.find("5,2 1x1"), std::string::npos) << cells;
}

// The first column has no grounds, and no lines part the others.
TEST(Tables, RowsOnGroundsHaveTheColumnsOfTheirTexts) {
  std::string grounds = "0.9 g ", texts = "0 g ";
  // Grounds lie behind every other row and only from 50 on, in one piece for three columns. The
  // first column and the borders at 72 and 92 must come from where the texts begin.
  for (int row = 0; row < 6; ++row) {
    const int y = 78 - 10 * row;
    if (row % 2 == 0) grounds += "50 " + std::to_string(y) + " 80 10 re f ";
    texts += text(12, y + 2, "Kind " + std::to_string(row)) + text(52, y + 2, std::to_string(8 * row)) +
             text(72, y + 2, row % 3 ? "Yes" : "No") + (row < 4 ? text(92, y + 2, "some") : "");
  }
  // The last text is missing in rows 4 and 5, and these have a fourth cell all the same: columns
  // found in the other rows hold for the whole table.
  EXPECT_EQ(cellsOf(grounds + texts + "50 28 m 50 88 l 130 28 m 130 88 l 10 88 m 130 88 l 10 28 m 130 28 l S "),
            "0,0 1x1; 0,1 1x1; 0,2 1x1; 0,3 1x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; 1,3 1x1; 2,0 1x1; 2,1 1x1; 2,2 1x1; "
            "2,3 1x1; 3,0 1x1; 3,1 1x1; 3,2 1x1; 3,3 1x1; 4,0 1x1; 4,1 1x1; 4,2 1x1; 4,3 1x1; 5,0 1x1; 5,1 1x1; 5,2 "
            "1x1; 5,3 1x1; # ");
}

TEST(Tables, BulletsOfAListBetweenLinesAreNoColumn) {
  std::string list, table;
  // Both have five lines at the same heights and the same words behind. What differs is that the
  // list begins each line with one sign close before its item, while the table has a word there
  // and wide white after it.
  for (int y = 82; y > 45; y -= 9) {
    list += text(12, y, "\\267") + text(22, y, "Item of 8");
    table += text(12, y, "No") + text(42, y, "Item of 8");
  }
  constexpr char kLines[] = "10 90 m 130 90 l 10 70 m 130 70 l 10 50 m 130 50 l S ";
  EXPECT_EQ(cellsOf(list + kLines), "");
  EXPECT_NE(cellsOf(table + kLines), "");
}

// The three lines with Ducks stand at 62, 53 and 44 within one pair of drawn lines, at 70 and 37.
// Whether they are one row or three is up to what stands beside them.
TEST(Tables, FiguresMakeRowsBetweenLines) {
  const auto cells = [](const std::string& what) {
    std::string rows;
    for (int y = 62; y > 35; y -= 9) rows += text(12, y, "Ducks") + text(72, y, what);
    return cellsOf(rows + text(12, 90, "Item") + text(72, 90, "Price") + text(12, 81, "Geese") + text(72, 81, "3.50") +
                   text(12, 72, "Hens") + text(72, 72, "2.00") + text(12, 31, "Sum") + text(72, 31, "9.00") +
                   "10 28 120 70 re 10 37 m 130 37 l 10 70 m 130 70 l 10 79 m 130 79 l 10 88 m 130 88 l 70 28 m 70 98 "
                   "l S ");
  };
  // The string has no "# " at its end, so that it serves both cases: five rows with words, and
  // these and two more with figures. 1.50 three times turns the one row into three, which makes
  // seven.
  const std::string first =
      "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; 3,0 1x1; 3,1 1x1; 4,0 1x1; 4,1 1x1; ";
  EXPECT_EQ(cells("a duck"), first + "# ");
  EXPECT_EQ(cells("1.50"), first + "5,0 1x1; 5,1 1x1; 6,0 1x1; 6,1 1x1; # ");
}

TEST(Tables, TwoItemsAreTwoRowsWhenBothHaveTheirPrice) {
  const auto cells = [](const char* one, const char* other) {
    std::string texts = text(12, 90, "No") + text(42, 90, "Item") + text(102, 90, "EUR");
    // Both lines lie between the walls at 87 and 68 and have a number and a price. Nothing but the
    // text in the middle differs between the calls, so that alone decides whether they are parted.
    for (const int y : {80, 72})
      texts += text(12, y, "1") + text(42, y, y == 80 ? one : other) + text(102, y, "G 12.50");
    return cellsOf(texts + "10 68 120 28 re 10 87 m 130 87 l 40 68 m 40 96 l 100 68 m 100 96 l S ");
  };
  const std::string two = "0,0 1x1; 0,1 1x1; 0,2 1x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; ";
  // Names beside both prices are two items. The digits 0 and 1 are no names, and then the lines
  // stay together in one cell for each column.
  EXPECT_EQ(cells("Pears", "Apples, green"), two + "2,0 1x1; 2,1 1x1; 2,2 1x1; # ");
  EXPECT_EQ(cells("0", "1"), two + "# ") << "numbers of one cell belong together";
}

TEST(Tables, TwoNamesAreTwoRowsWhenEachHasItsNumber) {
  // The figures 36 and 12 are the same in both calls, so having a number is not enough to be a
  // row. The second line has to read as a name of its own and not as the rest of the one above it.
  const auto sizes = [](const char* other) {
    return sizesOf(text(12, 80, "Whole tables") + text(102, 80, "36") + text(12, 72, other) + text(102, 72, "12") +
                   text(12, 59, "Total") + text(102, 59, "48") +
                   "10 87 m 130 87 l 10 68 m 130 68 l 10 55 m 130 55 l 98 55 m 98 87 l S ");
  };
  EXPECT_EQ(sizes("Others"), "3x2 ");
  EXPECT_EQ(sizes("of all kinds"), "2x2 ") << "one name on two lines";
}

TEST(Tables, InvoicesHavePricesBetweenTheirLines) {
  std::string items, boxes, head;
  for (int i = 0; i < 3; ++i) {
    const std::string sum = std::to_string(4 * i + 3) + ".50";
    // The items stand at 74, 66 and 58 between the lines at 82 and 54, with nothing drawn between
    // them. Their sums are 3.50, 7.50 and 11.50, and each makes a row: with the head and three
    // totals there are seven.
    items += text(12, 74 - 8 * i, i ? "Pears" : "Apples, green") + text(72, 74 - 8 * i, sum);
    boxes += text(12 + 40 * i, 74, "Name") + text(12 + 40 * i, 66, "Value");
    head += text(12 + 40 * i, 74, "Name");
  }
  const std::string totals = text(12, 46, "Net") + text(72, 46, "22.50") + text(12, 34, "Tax") + text(72, 34, "2.50") +
                             text(12, 22, "Total") + text(72, 22, "25.00") + text(12, 86, "What") + text(72, 86, "EUR");
  const std::string lines =
      "10 94 m 130 94 l 10 82 m 130 82 l 10 54 m 130 54 l 10 42 m 130 42 l 10 30 m 130 30 l "
      "10 18 m 130 18 l 10 18 m 10 94 l 70 18 m 70 94 l 130 18 m 130 94 l S ";
  std::string rows;
  for (int i = 0; i < 7; ++i) rows += std::to_string(i) + ",0 1x1; " + std::to_string(i) + ",1 1x1; ";
  EXPECT_EQ(cellsOf(items + totals + lines), rows + "# ") << "each item is a row";
  // One row of three boxes is a table when values stand under the names in it. With the names
  // alone it is not, as then they are only the head of something else.
  constexpr char kOneRow[] =
      "10 82 m 130 82 l 10 60 m 130 60 l 10 60 m 10 82 l 50 60 m 50 82 l 90 60 m 90 82 l 130 60 m "
      "130 82 l S ";
  EXPECT_EQ(cellsOf(boxes + kOneRow), "0,0 1x1; 0,1 1x1; 0,2 1x1; # ") << "names above values";
  EXPECT_EQ(cellsOf(head + kOneRow), "") << "the head of what follows";
}

TEST(Tables, WhitePartsColumnsBetweenLines) {
  const std::string lines = "10 90 m 130 90 l 10 79 m 130 79 l 10 38 m 130 38 l S ";
  const std::string head = text(12, 82, "Name") + text(50, 82, "What") + text(110, 82, "Sum");
  // The line at 64 has a text in the middle column only, so it goes on with the row of One. Three
  // has no text there and still gets an empty cell, because its number and its sum stand on one
  // line.
  const std::string rows = text(12, 71, "One") + text(50, 71, "a long text that") + text(110, 71, "1.20") +
                           text(50, 64, "goes on below it") + text(12, 55, "Two") + text(50, 55, "short") +
                           text(110, 55, "3.10") + text(12, 46, "Three") + text(110, 46, "4.00");
  EXPECT_EQ(cellsOf(lines + head + rows),
            "0,0 1x1; 0,1 1x1; 0,2 1x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; 2,0 1x1; 2,1 1x1; 2,2 1x1; 3,0 1x1; 3,1 1x1; "
            "3,2 1x1; # ");
  std::string listing, prose;
  // Neither of these has the head, but the lines are the same three. Numbers before single words,
  // or text that runs through all of the width, leave the drawn lines without columns.
  for (int i = 0; i < 5; ++i) {
    listing += text(12, 71 - 8 * i, std::to_string(i + 1)) + text(50, 71 - 8 * i, "word");
    prose += text(12, 71 - 7 * i, "all of this is running text that fills");
  }
  EXPECT_EQ(cellsOf(lines + listing), "") << "numbered lines";
  EXPECT_EQ(cellsOf(lines + prose), "") << "a paragraph between lines";
}

TEST(Tables, RowsBelowAHeadWithLinesHaveItsColumns) {
  // The box has a negative height and so goes down from 90 to 80. The upright lines at 50 and 90
  // end there too, and the rows below have to take their columns over from the head.
  std::string content = "10 90 120 -10 re S 50 80 m 50 90 l 90 80 m 90 90 l S 10 30 120 60 re S ";
  for (int y = 82; const char* room : {"Room", "Hall", "Library", "Garden", "Kitchen"}) {
    content += text(12, y, room) + text(60, y, y > 80 ? "Seats" : "20") + text(100, y, y > 80 ? "Lamps" : "yes");
    y -= 11;
  }
  EXPECT_EQ(sizesOf(content), "5x3 ");
}

TEST(Tables, TitlesOfGroupsPartNoHeadFromItsRows) {
  std::string content;
  // Paint at 78 and Tools at 48 have a line below them like the others, but no unit and no price.
  // They count among the seven rows, and the table must neither begin below the first nor end at
  // the second.
  for (int y = 88; const char* name : {"Article", "Paint", "White", "Red", "Tools", "Brush", "Tape"}) {
    content += text(12, y, name) + "10 " + std::to_string(y - 3) + " m 130 " + std::to_string(y - 3) + " l S ";
    if (y == 88)
      content += text(70, y, "Unit") + text(110, y, "Price");
    else if (y != 78 && y != 48)
      content += text(70, y, "piece") + text(110, y, "4.20");
    y -= 10;
  }
  EXPECT_EQ(sizesOf(content), "7x3 ");
}

TEST(Tables, TitlesOfGroupsInACellAreRowsOfTheirOwn) {
  std::string content =
      text(12, 90, "Group") + text(92, 90, "Share") + "10 20 120 78 re 10 87 m 130 87 l 88 20 m 88 98 l S ";
  // Only names that start with "With" have a share, which holds for Without as well. Young and Old
  // are left as titles without a figure, and they are rows and not first lines of the name below
  // them.
  for (int y = 80; const char* name : {"Young", "With help", "Without", "Old", "With help", "Without"}) {
    content += text(12, y, name) + (std::string_view(name).starts_with("With") ? text(92, y, "17.3%") : "");
    y -= 9;
  }
  EXPECT_EQ(sizesOf(content), "7x2 ");
}

TEST(Tables, NamesMayBeginAboveTheHeadAndEndBelowTheLastRow) {
  std::string content = text(60, 92, "Students") + text(12, 86, "School") + text(60, 86, "assessed") +
                        text(110, 86, "Share") + text(12, 41, "(north of it)") + "10 84 m 135 84 l S ";
  // The rows stand at 77, 67, 57 and 47, so with the head there are five, and six edges. Students
  // at 92 is the first line of the second heading, and the text at 41 the end of the last name,
  // not rows of their own.
  for (int y = 77; y > 45; y -= 10) content += text(12, y, "Town") + text(60, y, "4,292") + text(110, y, "97.5");
  const EditedPage page(PdfBuilder::Page(content, kFonts));
  const VNKPage read = vnkPageAnalyse(page.page());
  ASSERT_EQ(read.tables.size(), 1U);
  EXPECT_EQ(read.tables[0].grid.rows.size(), 6U);
  EXPECT_GT(read.tables[0].grid.box.top, 94) << "Students assessed";
  EXPECT_LT(read.tables[0].grid.box.bottom, 42) << "Town (north of it)";
}

TEST(Tables, SumsOfGroupsArePartOfTheirTable) {
  std::string content;
  // An empty name stands for a sum, here at 58 and at 18. The sum is one text that begins at 90,
  // left of the prices at 104, so it doesn't start at the edge of any column.
  for (int y = 88; const char* name : {"Article", "White", "Red", "", "Tools", "Brush", "Tape", ""}) {
    const bool sum = !*name, last = y < 20;
    // The last sum has no line below it, so the table goes on beyond the lowest line that is
    // drawn.
    if (!last) content += "10 " + std::to_string(y - 3) + " m 130 " + std::to_string(y - 3) + " l S ";
    content += sum ? text(90, y, "Sum 8.40") : text(12, y, name);
    if (!sum && y != 48)
      content += text(70, y, y == 88 ? "Unit" : "piece") + (y == 88 ? text(102, y, "Price") : text(104, y, "4.20"));
    y -= 10;
  }
  EXPECT_EQ(sizesOf(content), "8x3 ");
}

// The ground of the first row touches that of the heading, so these two look like a table of their own.
TEST(Tables, RowsMayBeNumberedAndShaded) {
  std::string grounds = ".9 g ";
  std::string rows = text(22, 88, "No.") + text(36, 88, "Name") + text(80, 88, "Since") + text(110, 88, "Fee");
  // The four boxes are 23, 45, 28 and 24 wide and fill the row from 10 to 130. Each begins 2 below
  // the text, so a row's ground reaches 10 up from there, right to the one above it.
  const auto ground = [&grounds](int y) {
    for (const char* cell : {"10 ? 23 10 re ", "33 ? 45 10 re ", "78 ? 28 10 re ", "106 ? 24 10 re "}) {
      std::string box = cell;
      grounds += box.replace(box.find('?'), 1, std::to_string(y - 2)) + "f ";
    }
  };
  ground(88);
  for (int i = 0; i < 7; ++i) {
    const int y = 78 - 10 * i;
    // Grounds lie at 78, 58, 38 and 18, and the first touches that of the heading at 86. The rows
    // between them have none and must still belong to the same table.
    if (i % 2 == 0) ground(y);
    rows += text(24, y, std::to_string(i + 91)) + text(36, y, i % 3 ? "Anna Marsh" : "Bert Fox") +
            text(80, y, std::to_string(1991 + 3 * i % 5)) + text(110, y, i % 2 ? "60.00" : "90.00");
  }
  EXPECT_EQ(sizesOf(grounds + "0 g " + rows), "8x4 ");
}

// Every other row has a ground. Long texts begin above the line that has all the others, and so do long names.
TEST(Tables, GroundsTellWhichLinesAreARow) {
  std::string grounds = ".9 g ", rows;
  const std::string names = text(12, 93, "Licence") + text(90, 93, "Premise") + text(12, 86, "Number") +
                            text(40, 86, "Name") + text(90, 86, "Address") + text(160, 86, "Fee");
  // Rows 1 and 4 are 16 high and the others 8. The second one goes from 76 down to 60: East Apache
  // stands at 70, while all its other texts are on the line at 62.
  for (int i = 0, y = 84; i < 6; ++i) {
    const bool high = i % 3 == 1;
    const int top = y, bottom = y - (high ? 16 : 8);
    if (i % 2 == 0) grounds += "10 " + std::to_string(bottom) + " 180 " + std::to_string(top - bottom) + " re f ";
    if (high) rows += text(90, y - 6, "East Apache");
    rows += text(12, bottom + 2, std::to_string(i + 4711)) + text(40, bottom + 2, i % 2 ? "Anna Marsh" : "Bert Fox") +
            text(90, bottom + 2, high ? "Street" : "Terminal") + text(160, bottom + 2, i % 2 ? "74.50" : "9.10");
    y = bottom;
  }
  EXPECT_EQ(sizesOf(grounds + "0 g " + rows), "6x4 ");
  // The names take two lines, at 93 and 86, and add one row and not two. They have no ground, so
  // here the texts themselves must tell that both lines belong together.
  EXPECT_EQ(sizesOf(grounds + "0 g " + names + rows), "7x4 ");
}

// The labels of sums begin wherever their amounts let them.
TEST(Tables, SumsBelowAnInvoicePartNoColumnsLess) {
  std::string content;
  const auto line = [&content](int y) {
    content += "10 " + std::to_string(y) + " m 190 " + std::to_string(y) + " l S ";
  };
  line(90);
  for (int i = 0; i < 5; ++i) {
    const int y = 82 - 10 * i;
    content += text(12, y, "Apples") + text(80, y, "2") + text(130, y, "1.50") + text(170, y, "3.00");
    line(y - 3);
  }
  // The labels begin at 90 and 84, right of the second column at 80 and left of the third at 130.
  // If they counted as edges, the columns of the items above would be cut or lost.
  content += text(90, 32, "All of this comes to") + text(170, 32, "15.00") + text(84, 22, "With taxes it comes to") +
             text(170, 22, "17.85");
  line(19);
  const std::string cells = cellsOf(content);
  // The sum is row 5: its first cell is empty, the label takes columns 1 and 2, and the amount is
  // in column 3. The search begins at 4,3 to make sure that the item above it still has four
  // columns.
  EXPECT_NE(cells.find("4,3 1x1; 5,0 1x1; 5,1 1x2; 5,3 1x1; 6,0"), std::string::npos) << cells;
}

// Those of a balance sheet stand under its figures only.
TEST(Tables, LinesUnderFiguresDontLeaveOutTheirNames) {
  std::string content = "350 91 m 440 91 l 350 51 m 440 51 l S ";
  for (int i = 0; i < 4; ++i)
    content += text(12, 83 - 10 * i, i % 2 ? "Debtors" : "Stocks") + text(360, 83 - 10 * i, "41,870") +
               text(410, 83 - 10 * i, "38,215");
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  // The figures reach beyond 400, so the page is made 500 wide. The lines then lie far right of
  // the names at 12, with much white between.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 500 100]>>");
  // A third column exists only if the names count: without them the two columns of figures would
  // be 0 and 1. Row 3 is the last of the four.
  EXPECT_NE(cellsOf(pdf).find("3,2 1x1"), std::string::npos) << cellsOf(pdf);
}

TEST(Tables, NamesMayHaveWholeParagraphsBehindThem) {
  const std::string lines = "10 96 m 180 96 l 10 86 m 180 86 l 10 18 m 180 18 l S ";
  std::string rows, columns;
  // Each name stands beside the first of four lines, at 79 and 47, and the lines in the paragraphs
  // are 8 apart. Names and paragraphs have the same distance everywhere, so only the names mark
  // where a row begins.
  for (int i = 0; i < 2; ++i) {
    const int y = 79 - 32 * i;
    rows += text(12, y, i ? "last" : "first");
    for (int line = 0; line < 4; ++line) {
      const std::string words = line < 3 ? "what it means is told in so many words" : "until it ends";
      rows += text(40, y - 8 * line, words);
      columns +=
          text(12, y - 8 * line, "the text goes on and on here") + text(104, y - 8 * line, "as it does in this one");
    }
  }
  const std::string head = text(12, 89, "Name") + text(104, 89, "Meaning");
  EXPECT_EQ(cellsOf(lines + text(12, 89, "Name") + text(40, 89, "Meaning") + rows),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ");
  // Here both columns are full on every line and no short name begins a row. The head and the
  // drawn lines are still there, so they can't be what makes the difference.
  EXPECT_EQ(cellsOf(lines + head + columns), "") << "two columns of running text";
}

TEST(Tables, RegularRowsNeedNoLines) {
  std::string table, contents;
  // Both have three columns and the same heights. The sums fall from 900 to 267, while the pages
  // rise from 7 to 13 behind the numbers of chapters, which makes a list of contents.
  for (int i = 0; i < 4; ++i) {
    const std::string sum = std::to_string(900 - 211 * i);
    table += text(12, 80 - 9 * i, i % 2 ? "Pears" : "Some apples") + text(60, 80 - 9 * i, "fresh") +
             text(100, 80 - 9 * i, sum);
    contents += text(12, 80 - 9 * i, "1.1") + text(60, 80 - 9 * i, "Chapter") +
                text(100, 80 - 9 * i, std::to_string(7 + 2 * i));
  }
  EXPECT_EQ(cellsOf(table),
            "0,0 1x1; 0,1 1x1; 0,2 1x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; 2,0 1x1; 2,1 1x1; 2,2 1x1; 3,0 1x1; 3,1 1x1; "
            "3,2 1x1; # ");
  EXPECT_EQ(cellsOf(contents), "") << "pages of chapters";
}

TEST(Tables, RowsAsFarBelowEachOtherMayHaveMuchWhiteBetweenThem) {
  const auto sizes = [](int second, const std::string& last) {
    return sizesOf(text(12, 84, "Apples") + text(72, 84, "2.50") + text(12, second, "Pears") +
                   text(72, second, "3.10") + text(12, 40, "Plums") + text(72, 40, "1.75") + text(12, 18, "Figs") +
                   last);
  };
  const std::string price = text(72, 18, "8.75");
  // With the second row at 62, all four are 22 apart. With 68 the steps are 16, 28 and 22, and
  // texts so far from each other are held together by nothing but even steps.
  EXPECT_EQ(sizes(62, price), "4x2 ");
  // The fraction has its parts at 22 and 15, around the line of Figs at 18. They have to count as
  // one entry of that row and must not upset the even steps.
  EXPECT_EQ(sizes(62, text(72, 22, "3") + text(72, 15, "4")), "4x2 ") << "the last one has a fraction";
  EXPECT_EQ(sizes(68, price), "") << "texts that stand anywhere";
}

TEST(Tables, UnderscoresFromEdgeToEdgePartRows) {
  // In Helvetica 80 underscores of size 2 are about 89 wide, so they reach from 12 to about 101,
  // where the amounts end as well. They are text and not a drawn line.
  const std::string rule = "BT /F 2 Tf 12 56 Td (" + std::string(80, '_') + ") Tj ET ";
  // Four lines have a name and an amount, but five rows are expected, so the height of the
  // underscores counts as one too.
  EXPECT_EQ(
      sizesOf(text(12, 84, "Net") + text(82, 84, "534.87") + text(12, 75, "Freight") + text(82, 75, "19.95") +
              text(12, 66, "Tax") + text(82, 66, "116.51") + rule + text(12, 47, "Total") + text(82, 47, "671.33")),
      "5x2 ");
}

TEST(Tables, EndAboveATitleWithAListBelowIt) {
  std::string content = text(12, 40, "Steps");
  // The four rows of the table are 9 apart, and so are the three steps below the title. Only the
  // gap around Steps and what the texts are part them: numbers with sentences must neither join
  // the table nor make another one.
  for (int i = 0; i < 4; ++i)
    content += text(12, 80 - 9 * i, "Range") + text(60, 80 - 9 * i, std::to_string(40 + i) + " bar");
  for (int i = 0; i < 3; ++i)
    content += text(12, 30 - 9 * i, std::to_string(i + 1) + ".") + text(22, 30 - 9 * i, "Close the valve and wait");
  EXPECT_EQ(cellsOf(content), "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; 3,0 1x1; 3,1 1x1; # ");
}

// The row above it may be so full that the first word of the title had no room there.
TEST(Tables, TitlesAcrossColumnsAreNoPartOfTheRowAbove) {
  const auto row = [](int y, const char* year, const char* job) { return text(12, y, year) + text(50, y, job); };
  // The title begins at 10 and runs past 50, where the second column starts. It is a row of its
  // own between two groups of three, which gives seven, and it must not flow on from the row at
  // 76.
  EXPECT_EQ(sizesOf(row(90, "1998", "Fellow of the school") + row(83, "2001", "Teacher in town") +
                    row(76, "2007", "Head of the oldest school") +
                    text(10, 64, "Professional experience of other kinds") + row(54, "1995", "Member of the choir") +
                    row(47, "1998", "Writer of songs") + row(40, "2003", "Friend of the zoo")),
            "7x2 ");
}

TEST(Tables, ClausesOfAContractAreNone) {
  constexpr std::pair<const char*, const char*> kClauses[] = {{"2.", "Services"},
                                                              {"2.1", "The supplier brings it"},
                                                              {"2.2", "The supplier shall"},
                                                              {"", "pay for it"},
                                                              {"", "bring it"},
                                                              {"", "take it back"},
                                                              {"2.3", "Nobody else shall"}};
  std::string clauses;
  int y = 90, letter = 'a';
  for (const auto& [number, words] : kClauses) {
    const bool within = !*number;
    // The words of the outer clauses begin at 30, just where the letters of the inner ones stand,
    // and the inner words begin at 48. One edge thus serves as text and as number, which columns
    // of a table don't do.
    clauses +=
        text(within ? 30 : 12, y, within ? "\\(" + std::string(1, static_cast<char>(letter++)) + "\\)" : number) +
        text(within ? 48 : 30, y, words);
    y -= 10;
  }
  EXPECT_EQ(cellsOf(clauses), "");

  constexpr std::pair<const char*, const char*> kSections[] = {
      {"\\247 1", "The flat"}, {"\\(1\\)", "The owner lets it"},     {"\\(2\\)", "There are two keys"},
      {"\\247 2", "The rent"}, {"\\(1\\)", "It is paid each month"}, {"\\(2\\)", "It may be raised"}};
  std::string sections;
  y = 90;
  // Here all numbers stand at 12 and all words at 36, so the edges are as even as in a table. The
  // kind of numbers must tell that these are clauses.
  for (const auto& [number, words] : kSections) sections += text(12, y, number) + text(36, y, words), y -= 10;
  EXPECT_EQ(cellsOf(sections), "");
}

TEST(Tables, ContentsBesideRunningTextAreNone) {
  constexpr struct {
    const char *number, *title, *text;
  } kRows[] = {
      {"1", "Apples", "A text goes on from here to the end"}, {"2", "Pears", "of each line, and then in the next"},
      {"", "Plums", "one, so that it fills all of them up"},  {"", "Nuts", "while what stands beside it only says"},
      {"3", "Figs", "where one can find some of the rest"},   {"", "Limes", "and how many pages there are to it"},
      {"4", "Dates", "until there is nothing more to say."}};
  std::string page;
  int y = 90;
  // Short titles stand beside each line of a text that runs on from one line to the next. Three of
  // the seven lines have no number, so no line of the third column is an entry that belongs to its
  // title.
  for (const auto& [number, title, words] : kRows) {
    page += text(10, y, number) + text(24, y, title) + text(70, y, words);
    y -= 8;
  }
  EXPECT_EQ(cellsOf(page), "");
}

// Its clauses have headings, which end at no edge.
TEST(Tables, SmallPrintInThreeColumnsIsNone) {
  constexpr std::array kLines = {
      "1. Goods", "The goods are handed over",   "packed and marked in a way",  "that lets them travel far.",
      "2. Price", "All bills are to be paid in", "thirty days from the day on", "which they were written."};
  std::string content;
  for (int column = 0; column < 3; ++column)
    for (int row = 0; row < 24; ++row)
      content +=
          text(10 + 90 * column, 290 - 8 * row, kLines[static_cast<std::size_t>(row + 3 * column) % kLines.size()]);
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 300 300]>>");
  EXPECT_EQ(cellsOf(pdf), "");
}

TEST(Tables, TextThatGoesOnBelowThemIsNoCell) {
  constexpr const char *kText[] = {"It measures the pressure of",   "oil and water, while its cell",
                                   "holds three times the nominal", "pressure, and all electronics",
                                   "are protected against wrong",   "polarity and short circuits."},
                       *kRows[][2] = {{"PT-100-250", "0 to 250 bar"},
                                      {"PT-100-400", "0 to 400 bar"},
                                      {"PT-100-600", "0 to 600 bar"}};
  std::string column = text(10, 92, "Description"), rows;
  // The text begins at 76, the height of the third row, and goes on down to 36, where there are no
  // rows any more. Its heading is on the first row's line, so two of its lines look like cells of
  // the table beside it.
  for (int i = 0; i < 6; ++i) column += text(10, 76 - 8 * i, kText[i]);
  for (int i = 0; i < 3; ++i) rows += text(104, 92 - 8 * i, kRows[i][0]) + text(142, 92 - 8 * i, kRows[i][1]);
  // The table has two columns and not three, and ends after its three rows.
  EXPECT_EQ(cellsOf(column + rows), "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ");
}

TEST(Tables, TheSameWordAtTheBeginningOfCellsIsNoColumn) {
  constexpr const char* kWhere[] = {"Go to the end",  "Go back one word", "Go forward",
                                    "Go down a page", "Go home",          "Go on from here"};
  std::string keys;
  // The second word also begins at one place on each line, because Go comes first everywhere. A
  // common edge is no column when a single blank stands before it.
  for (int i = 0; i < 6; ++i)
    keys += text(12, 90 - 9 * i, "F" + std::to_string(i + 1)) + text(50, 90 - 9 * i, kWhere[i]);
  EXPECT_EQ(cellsOf(keys),
            "0,0 1x1; 0,1 1x1; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; 3,0 1x1; 3,1 1x1; 4,0 1x1; 4,1 1x1; 5,0 1x1; "
            "5,1 1x1; # ");
}

TEST(Tables, CellsOfSeveralLinesNeedNoneEither) {
  std::string table, columns, list;
  for (int i = 0; i < 3; ++i) {
    const int y = 86 - 28 * i;
    table += text(10, y, i == 1 ? "Pears" : "Some apples") + text(60, y, "fresh ones that") +
             text(60, y - 7, "were picked and") + text(60, y - 14, "packed") +
             text(120, y, std::to_string(7 * i + 2) + ".50");
    for (int line = 0; line < 3; ++line)
      columns += text(10, y - 9 * line, "text goes on to") + text(60, y - 9 * line, "its end, and then") +
                 text(120, y - 9 * line, "in the next one");
    list += text(10, y, std::to_string(i + 1) + ".") + text(60, y, "Take all of them") + text(60, y - 7, "and wait");
  }
  EXPECT_EQ(cellsOf(table), "0,0 1x1; 0,1 1x1; 0,2 1x1; 1,0 1x1; 1,1 1x1; 1,2 1x1; 2,0 1x1; 2,1 1x1; 2,2 1x1; # ");
  EXPECT_EQ(cellsOf(columns), "") << "running text";
  EXPECT_EQ(cellsOf(list), "");
}

TEST(Tables, ItemsMayHaveNotesBelowTheirNames) {
  std::string content = text(12, 90, "Item") + text(60, 90, "Number") + text(100, 90, "Price");
  // The notes stand 8, 16 and 24 below each item and only in the first column. The last one of the
  // first item is at 54 and the next item at 42, so the three notes stay with the name above them
  // and there are three rows.
  for (const int y : {78, 42}) {
    content += text(12, y, "Repair") + text(60, y, y > 50 ? "12" : "5") + text(100, y, y > 50 ? "10.00" : "1.50");
    for (int line = 1; line < 4; ++line) content += text(12, y - 8 * line, line < 3 ? "Parts: a cap" : "Tax: 2%");
  }
  EXPECT_EQ(sizesOf(content), "3x3 ");
}

TEST(Tables, SpreadsheetsSetWordsLeftAndFiguresRight) {
  std::string content;
  for (int i = 0; i < 7; ++i) {
    const int y = 90 - 9 * i;
    content += text(12, y, "Paper") + text(100, y, std::to_string(i + 11) + ".40");
    // Words begin at 50 and figures end at about 77, so 12 starts at 70 and 500 at 67. The two
    // kinds share no edge and are still one column, as no row has both.
    content += i < 4 ? text(50, y, i % 2 ? "box" : "piece") : text(i < 6 ? 70 : 67, y, i < 6 ? "12" : "500");
  }
  EXPECT_EQ(sizesOf(content), "7x3 ");
}

TEST(Tables, NamesOfColumnsBelongToTheRowsBelowTheirLine) {
  std::string content = "10 96 m 180 96 l S 10 59 m 180 59 l S ";
  for (int i = 0; i < 4; ++i)
    content += text(12 + 45 * i, 88, "Name") + text(12 + 45 * i, 79, "17" + std::to_string(i));
  for (int i = 0; i < 3; ++i) {
    const int x = 12 + 65 * i;
    // The prices' names stand at 62, above the line at 59, and their rows at 50, 41 and 32 below
    // it. Their edges at 12, 77 and 142 differ from those of the four columns above, which is what
    // puts them with the rows below.
    content += text(x, 62, "Price");
    for (const int y : {50, 41, 32}) content += text(x, y, i > 0 ? std::to_string(y * i) + ".50" : "Apples");
  }
  // The upper table keeps two rows, and the lower one has its names and three rows. If the line
  // parted them, the upper one would have a third row with other columns.
  EXPECT_EQ(sizesOf(content), "2x4 4x3 ");
}

// Headings stand at the left of their columns, figures at the right, and little white before the next column.
TEST(Tables, NamesBelowTheirHeadingEndAnywhere) {
  const std::string head = text(12, 90, "Name") + text(62, 90, "Task") + text(130, 90, "Room");
  // The third task goes on at 50 and 43 without a name or a room, so these lines are no rows. With
  // the head there are five.
  const std::string rows = text(12, 79, "Ellen Marsh") + text(62, 79, "Letters and notes") + text(130, 79, "2.14") +
                           text(12, 68, "Tom Okafor") + text(62, 68, "House and garden") + text(130, 68, "1.02") +
                           text(12, 57, "Ines Vogel") + text(62, 57, "Contracts, money") + text(130, 57, "2.16") +
                           text(62, 50, "and the report to") + text(62, 43, "the board") + text(12, 32, "Yusuf Demir") +
                           text(62, 32, "Lamps") + text(130, 32, "0.07");
  EXPECT_EQ(sizesOf(head + rows), "5x3 ");
  std::string prices;  // some second words stand below each other by chance
  // The second words begin at 34 on three of the five lines. Since that edge is chance, they have
  // to stay with the first word, and only the prices make a second column.
  for (int y = 90; const auto& [name, more, price] : {std::array{"Colour,", "with cut and finish", "132.00 EUR"},
                                                      {"Haircut", "", "22.00 EUR"},
                                                      {"Bread", "", "8.00 EUR"},
                                                      {"Bicycle", "repair", "9.50 EUR"},
                                                      {"Service", "visit", "1,249.00 EUR"}}) {
    prices += text(12, y, name) + text(34, y, more) + text(140, y, price);
    y -= 11;
  }
  EXPECT_EQ(sizesOf(prices), "5x2 ") << "these have no heading";
}

TEST(Tables, ColumnsOfSpreadsheetsKeepHeadingsAndFigures) {
  std::string sheet = text(10, 90, "Account") + text(51, 90, "Name") + text(100, 90, "Debit") + text(142, 90, "Credit");
  std::string cells = "0,0 1x1; 0,1 1x1; 0,2 1x1; 0,3 1x1; ";
  const char* names[] = {"Bank", "Receivables", "Payables", "Wages", "Rent"};
  for (int row = 1; row <= 5; ++row) {
    const int y = 90 - 10 * row;
    // Account numbers begin at 36 and end at about 49, close before the names at 51, while their
    // heading begins at 10. Heading and figures share no edge, so a column has to be found from
    // both of its sides.
    sheet += text(36, y, std::to_string(1200 + 357 * row)) + text(51, y, names[row - 1]) +
             text(120, y, std::to_string(482105 - 3210 * row)) + text(170, y, std::to_string(391142 + 777 * row));
    for (int column = 0; column < 4; ++column) cells += std::to_string(row) + "," + std::to_string(column) + " 1x1; ";
  }
  EXPECT_EQ(cellsOf(sheet), cells + "# ");
}

// Browsers leave empty cells out: the last row begins with one.
TEST(Tables, TagsTellCellsThatNothingParts) {
  std::string content;
  const std::string texts[] = {text(12, 80, "Both"), text(12, 70, "One"), text(24, 70, "Two"), text(24, 60, "Sum")};
  // Each text is marked with its index as its number. The parent tree lists objects 8, 9, 10 and
  // 12 in this order, so mark 3, the last text, leads to object 12.
  for (int i = 0; i < 4; ++i) content += "/P <</MCID " + std::to_string(i) + ">> BDC " + texts[i] + "EMC ";
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/StructParents 0/Resources<<" + std::string(kFonts) + ">>>>");
  pdf.Replace(
      1, "<</Type/Catalog/Pages 2 0 R/StructTreeRoot<</K 5 0 R/ParentTree<</Nums[0[8 0 R 9 0 R 10 0 R 12 0 R]]>>>>>>");
  // The added objects are numbered from 5 in the order of these calls, and the references depend
  // on it. Another one put in between would shift the numbers of all that follow.
  pdf.Add("<</S/Table/K[6 0 R 7 0 R 11 0 R]>>");
  pdf.Add("<</S/TR/K 8 0 R/P 5 0 R>>");
  pdf.Add("<</S/TR/K[9 0 R 10 0 R]/P 5 0 R>>");
  pdf.Add("<</S/TH/K 0/P 6 0 R/A<</O/Table/ColSpan 2>>>>");
  pdf.Add("<</S/TD/K 1/P 7 0 R>>");
  pdf.Add("<</S/TD/K 2/P 7 0 R>>");
  // This row has a single cell, but its text stands at 24, below Two and not below One. The
  // reading has to put it into column 1 and add an empty cell 2,0 in front.
  pdf.Add("<</S/TR/K 12 0 R/P 5 0 R>>");
  pdf.Add("<</S/TD/K 3/P 11 0 R>>");
  EXPECT_EQ(cellsOf(pdf), "0,0 1x2; 1,0 1x1; 1,1 1x1; 2,0 1x1; 2,1 1x1; # ");
  const EditedPage page(pdf);
  const VNKPage read = vnkPageAnalyse(page.page());
  ASSERT_EQ(read.grids.size(), 1U);
  EXPECT_TRUE(read.grids.front().stored) << "new rows have no tags, so the cells themselves say where they are";
}

TEST(Tables, WideOnesWithThousandsOfWordsAreReadInSeconds) {
  // This makes 400 * 3 * 6 = 7200 words in 1200 cells, with 401 upright lines. Comparing each word
  // with each cell or line would take millions of steps, which is what the limit of time is for.
  constexpr int kColumns = 400, kWidth = 8, kWords = 6;
  std::string content;
  for (int row = 0; row <= 3; ++row) {
    const std::string y = std::to_string(10 + 30 * row);
    content += "10 " + y + " m " + std::to_string(10 + kColumns * kWidth) + " " + y + " l ";
  }
  for (int column = 0; column <= kColumns; ++column) {
    const std::string x = std::to_string(10 + column * kWidth);
    content += x + " 10 m " + x + " 100 l ";
  }
  content += "S BT /F 2 Tf ";
  for (int column = 0; column < kColumns; ++column)
    for (int row = 0; row < 3; ++row)
      for (int word = 0; word < kWords; ++word)
        content += "1 0 0 1 " + std::to_string(12 + column * kWidth) + " " + std::to_string(36 + 30 * row - 3 * word) +
                   " Tm (7) Tj ";
  PdfBuilder pdf = PdfBuilder::Page(content + "ET", kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 3220 110]>>");
  const EditedPage page(pdf);
  // The clock starts after the document is built and opened, so only the reading is timed.
  const auto begin = std::chrono::steady_clock::now();
  const VNKPage read = vnkPageAnalyse(page.page());
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
  ASSERT_EQ(read.grids.size(), 1u);
  const VNKGrid& grid = read.grids[0];
  // The middle of each cell has to lead back to that very cell. It also shows that the cells of a
  // wide grid neither overlap nor come back in another order than their index.
  for (std::size_t i = 0; i < grid.cells.size(); ++i)
    ASSERT_EQ(vnkGridFindCell(grid, rectCentre(grid.cells[i].box)), static_cast<int>(i));
}

// Crosses below each other end at one place, too. What is typed behind one of them has all of its cell.
TEST(Tables, CentredTextHasTheWholeWidthOfItsCell) {
  std::string content = text(12, 75, "Dish") + text(65, 75, "Gluten") + text(96, 75, "Eggs") + text(121, 75, "Milk");
  // Each string has one character per column, and a blank is an empty cell. The second one has
  // only Milk, so its cross is drawn at 125.
  const std::pair<const char*, const char*> rows[] = {
      {"Soup", " xx"}, {"Beetroot", "  x"}, {"Ox cheek", "x x"}, {"Dumplings", "xxx"}, {"Fish", "xx "}};
  int y = 63;
  for (const auto& [dish, crosses] : rows) {
    content += text(12, y, dish);
    for (const int column : {0, 1, 2})
      if (crosses[column] == 'x') content += text(std::array{73, 100, 125}[static_cast<std::size_t>(column)], y, "x");
    y -= 12;
  }
  for (int edge = 12; edge <= 84; edge += 12)
    content += "10 " + std::to_string(edge) + " m 139 " + std::to_string(edge) + " l S ";
  for (const char* edge : {"10", "60", "89", "114", "139"}) content += std::string(edge) + " 12 m " + edge + " 84 l S ";
  const EditedPage edited(PdfBuilder::Page(content, kFonts));
  const VNKPage page = vnkPageAnalyse(edited.page());
  int crosses = 0;
  for (const VNKGalley& galley : page.galleys) {
    // Only texts that are a lone x are looked at, as names and headings may stand otherwise.
    if (vnkLineText(page, page.lines[galley.lines.front()]) != u"x") continue;
    ++crosses;
    EXPECT_EQ(galley.paras.front().props.align, DKTLAlign::Centre);
    // An indent at the end would keep the narrow width of the crosses and make words typed there
    // wrap early.
    EXPECT_EQ(galley.paras.front().props.end, 0);
  }
  // The rows have 2, 1, 2, 3 and 2 crosses. Without this count the checks in the loop would also
  // pass if no cross were found.
  EXPECT_EQ(crosses, 10);
}

// Recognised words lie level over the printed ones, so each row of a scan that lies askew goes down in steps.
TEST(Tables, RowsOfScansThatLieAskewStayTogether) {
  constexpr std::array kNames = {"Apples", "Pears", "Plums", "Cherries", "Quinces", "Grapes"};
  const auto drawn = [&kNames](double slope) {
    std::string words = "3 Tr ";
    for (std::size_t row = 0; row < kNames.size(); ++row) {
      for (int column = 0; column < 4; ++column) {
        const int x = 10 + 50 * column;
        // At a slope of 0.035 the last word of a row, at 160, stands 5.25 higher than the first,
        // at 10. That is more than half of the 9 between rows, so heights alone would mix
        // neighbouring rows.
        words += "BT /F 6 Tf " + std::to_string(x) + " " + std::to_string(88 - 9.0 * row + slope * x) + " Td (" +
                 (column == 0 ? std::string(kNames[row]) : std::to_string(column) + std::to_string(row) + ".50") +
                 ") Tj ET ";
      }
    }
    return words;
  };
  for (const double slope : {0.0, -0.035, 0.035}) EXPECT_EQ(sizesOf(drawn(slope)), "6x4 ") << slope;
}

// Each row has its upright lines as short ones that are as wide as it is high, and white ones lie behind some cells.
TEST(Tables, UprightLinesMayBeWideAndShort) {
  std::string content = text(25, 86, "Year") + text(75, 86, "Loss") + text(125, 86, "Rest");
  for (const int y : {95, 80, 65, 50}) {
    const std::string line = std::to_string(y), middle = std::to_string(y - 7.5);
    content += ".5 w 20 " + line + " m 170 " + line + " l S ";
    if (y == 50) break;
    // Each upright is a stroke half a unit long and 15 wide, centred in its row. It covers 70 to
    // 70.5 across and 7.5 up and down, which is the full height between two level lines.
    for (const std::string x : {"70", "120"})
      content += "15 w " + x + " " + middle + " m " + x + ".5 " + middle + " l S ";
    // The white stroke fills most of the last cell and must not count as a wall. Black has to be
    // set again afterwards, or the next level line would be white too.
    content += "1 G 14 w 122 " + middle + " m 168 " + middle + " l S 0 G ";
  }
  EXPECT_EQ(sizesOf(content), "3x3 ");
}

TEST(Tables, ASentenceAboveThemRunsOverAllItsColumns) {
  std::string content = text(20, 90, "Two rows of words that run on over these columns");
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 4; ++column)
      content += text(column == 1 ? 54 : 20 + 36 * column, 80 - 9 * row, std::to_string(120 + 37 * row + column));
  content += "20 97 m 160 97 l 20 46 m 160 46 l S ";
  EXPECT_TRUE(cellsOf(content).starts_with("0,0 1x4; 1,0 1x1; ")) << cellsOf(content);
}

// White alone would join columns that stand close.
TEST(Tables, AreTheSameWhereTheyAreMarked) {
  std::string content = text(10, 90, "Item") + text(90, 90, "Disc.%") + text(114, 90, "Taxes") + text(150, 90, "Sum");
  // Disc.% ends at about 109 and 15.00% begins at 110, so hardly any white runs down between these
  // two columns. They are told apart only by looking at more than the gaps.
  for (const auto& [y, item] : {std::pair{80, "Beeswax"}, {64, "Chair"}, {48, "Olive oil"}, {32, "Truffles"}})
    content += text(10, y, item) + text(95, y, "0.00") + text(110, y, "15.00%") + text(150, y, "42.00");
  const EditedPage edited(PdfBuilder::Page(content, kFonts));
  // The tables are kept in a vector of their own before the mark is made, since the page is read
  // anew afterwards and both results are compared.
  const std::vector<VNKTableArea> before = vnkPageAnalyse(edited.page()).tables;
  ASSERT_EQ(before.size(), 1U);
  VNKAnnotSetup box;
  box.kind = VNKAnnotKind::Table;
  // The box reaches from 8 to 170 across and from 20 to 98 in height, which holds all texts with
  // some white around them. The edges of the grid must come from the texts and not from this box.
  ASSERT_TRUE(vnkAnnotCreate(edited.page(), {98, 8, 20, 170}, box));
  const std::vector<VNKTableArea> marked = vnkPageAnalyse(edited.page()).tables;
  ASSERT_EQ(marked.size(), 1U);
  // This makes sure that the second reading took the mark into account. Otherwise the equal edges
  // below would only show that the same reading was done twice.
  EXPECT_EQ(marked[0].why, VNKTableArea::Marked);
  EXPECT_EQ(marked[0].grid.columns, before[0].grid.columns);
  EXPECT_EQ(marked[0].grid.rows, before[0].grid.rows);
}
