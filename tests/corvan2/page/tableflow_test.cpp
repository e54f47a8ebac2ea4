// Rows of tables stay rows when they go down or on to the next page.
#include <array>

#include "corvan2/doc/replace/deleterow.h"
#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

// A long table above which somebody types goes on on the next page, below the heading that it has there.
TEST(TableFlow, RowsGoOnWhenTextAboveTheirTableGrows) {
  // A row takes 8 units and the head another 8, so table(70, 20, 6) has its head at 64, Row20 at
  // 56, Row25 at 16 and its lowest line at 14. The caller sets the number of the first row, so a
  // second table on the next page can count on from the first.
  const auto table = [](int top, int first, int count) {
    std::string content = "0.5 w BT /F 5 Tf 8 TL 1 0 0 1 12 " + std::to_string(top - 6) + " Tm (Item) Tj 1 0 0 1 102 " +
                          std::to_string(top - 6) + " Tm (Price) Tj ";
    for (int i = 0; i < count; ++i) {
      const std::string y = std::to_string(top - 14 - 8 * i), number = std::to_string(first + i);
      content += "1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj 1 0 0 1 102 " + y + " Tm (" + number + ".50) Tj ";
    }
    content += "ET ";
    // The foot is a whole number of steps of 8 below the top, so the loop that draws the lines
    // ends exactly on the top edge. With top 95 and four rows it is 55, and the lines stand at 55,
    // 63, 71, 79, 87 and 95.
    const int foot = top - 8 * (count + 1);
    for (int edge = foot; edge <= top; edge += 8)
      content += "10 " + std::to_string(edge) + " m 130 " + std::to_string(edge) + " l S ";
    for (const char* side : {"10", "100", "130"})
      content += std::string(side) + " " + std::to_string(foot) + " m " + side + " " + std::to_string(top) + " l S ";
    return content;
  };
  // The first page ends with Row25 and the second begins with the same head and Row26. Only the
  // repeated head and the columns at the same places tell that both are one table.
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + table(70, 20, 6),
                               table(95, 26, 4) + "BT /F 5 Tf " + column(10, 45, 3, 3) + "ET"));
  // Both places are taken before anything is typed. The head has to keep its place throughout,
  // while the place of Row26 is the first one below the head and serves later to see which row has
  // moved up to it.
  const std::string heading = placeOf(edited.page(1), u"Price"), first = placeOf(edited.page(1), u"Row26");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence, 3);
  EXPECT_NE(placeOf(edited.page(), u"Row22"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row25"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), heading);
  EXPECT_NE(placeOf(edited.page(1), u"Row25"), "");
  // This takes away as many characters as the three sentences had. The rows don't merely go back:
  // Row27 is expected where Row26 began, so Row26 has to be on the first page by then.
  typed.Delete(3 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(1), u"Row27"), first) << "another row has room";
  EXPECT_NE(placeOf(edited.page(), u"Row25"), "");
}

// The table ends near the foot of a tall page and plain text fills the next one. A row that grows
// pushes the last rows over, in front of that text, and deleting the same words has to restore
// both pages as they looked.
TEST(TableFlow, RowsOfATableGoOnToTheNextPageAndComeBack) {
  const auto text = [](int first, int count) {
    std::string content = "BT /F 10 Tf 71 760 Td 13 TL ";
    // Lines are numbered from 100, and those where i % 4 is 3 end a sentence, so 103, 107 and 111
    // close paragraphs. text(0, 12) ends with 111 and text(12, 52) begins with 112, so the text
    // counts on across the pages.
    for (int i = first; i < first + count; ++i)
      content +=
          "(" + std::to_string(100 + i) +
          (i % 4 == 3 ? " ends it.) Tj T* " : " goes on with many words, as a line of such a page has them) Tj T* ");
    return content + "ET ";
  };
  std::string table = text(0, 12) + "0.5 w 71 590 m 520 590 l S ";
  // Row1 stands on the line at 570 and each further row is 20 lower, which puts the line of Row26
  // at 570 - 25 * 20 = 70. Little is left below it, so two more lines in Row2 leave no room for
  // the last row.
  for (int row = 1, foot = 570; row <= 26; ++row, foot -= 20) {
    const std::string y = std::to_string(foot), number = std::to_string(row);
    table += "71 " + y + " m 520 " + y + " l S BT /F 10 Tf 75 " + std::to_string(foot + 6) + " Td (Row" + number +
             ") Tj 300 0 Td (" + number + ".50) Tj ET ";
  }
  PdfBuilder pdf = pages(table, text(12, 52));
  // Object 2 is the parent of both pages, so they inherit this taller MediaBox. Without it the
  // first text line at 760 and the table would not fit the page as they are laid out here.
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R 5 0 R]/Count 2/MediaBox[0 0 595 842]>>");
  const EditedPage edited(pdf);
  // The pictures have to be drawn before the typing, as they are what the pages are compared with
  // after the words are deleted. Places of single words would not show lines that were left behind
  // or doubled.
  const DrawnPage first(edited.doc(), 2, 0), second(edited.doc(), 2, 1);
  constexpr istrview kLong =
      u" has so many words now that the row which they are in needs room for three lines of them, or for even more";
  Typed typed(edited, u"Row2");
  typed.Type(kLong);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"Row24"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row26"), "");
  // Only the left edge is compared, because the height depends on how many rows came along. 75 is
  // where the names begin on the first page, so the row keeps its column.
  EXPECT_EQ(placeOf(edited.page(1), u"Row26").substr(0, 3), "75 ");
  EXPECT_NE(placeOf(edited.page(1), u"112"), "");
  typed.Delete(kLong.size());
  EXPECT_LT(first.Difference(DrawnPage(edited.doc(), 2, 0)), 1);
  EXPECT_LT(second.Difference(DrawnPage(edited.doc(), 2, 1)), 1);
}

// There is white below them, though text ends above that.
TEST(TableFlow, ATableAndItsNotesEndALineLowerBeforeTheyPart) {
  // The note is drawn at 16, before the table, and the table is then raised by 8 with a matrix so
  // that it stands above the note. The order in the content is therefore not the order on the
  // page.
  const std::string table = "BT /F 5 Tf " + column(10, 94, 0, 3) +
                            "ET BT /F 4 Tf 12 16 Td (Note: Prices of May) Tj ET 1 0 0 1 0 8 cm " + ruledTable(7);
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 6) + "ET"));
  Typed typed(edited, u"102 ends itc.");
  // One sentence is taken up by the white at the foot: the note goes down from 16 to 9, and Row7
  // stands at 16, where the note was. The three sentences after it need more than that, and then
  // Row7 leaves the page.
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "12 16");
  EXPECT_EQ(placeOf(edited.page(), u"Note"), "12 9");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "");
}

// Each pass through the loop lets another row grow, then saves and opens the document again. What
// the first session knew about the page that it added is gone by the second, so the page has to be
// recognised from the saved document.
TEST(TableFlow, RowsGoOnToTheSameNewPageInEachSession) {
  std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  PdfBuilder pdf = PdfBuilder::Page(table, kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  PaperPage edited(pdf);
  for (const istrview row : {u"Row1", u"Row2", u"Row3"}) {
    Typed typed(edited, row);
    typed.Type(u" has so many words now that the row which they are in needs room for three lines");
    EXPECT_TRUE(typed.HasRoom()) << istrtoUTF8(row);
    edited.SaveAndReopen(false);
  }
  // Two pages after three sessions mean that the later ones used the page that was there. A
  // session that took it for a page of its own kind would have put a third between them.
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  for (const istrview row : {u"Row5", u"Row6", u"Row7"}) EXPECT_NE(placeOf(edited.page(1), row), "") << istrtoUTF8(row);
}

// The line between them stands on both pages then.
TEST(TableFlow, RowsHaveALineAboveAndBelowThemWhereAPageParts) {
  PdfBuilder pdf = PdfBuilder::Page("BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7), kFonts);
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 200 100]>>");
  PaperPage edited(pdf);
  Typed typed(edited, u"Row2");
  typed.Type(u" has so many words now that the row which they are in needs room for three lines");
  ASSERT_EQ(dkDocGetPageCount(edited.doc()), 2);
  // The rows and the lines of each page are counted separately and then compared. Seven rows that
  // part as four and three need five and four lines, nine in all, while the undivided table has
  // eight.
  for (const int page : {0, 1}) {
    int rows = 0, lines = 0;
    for (int row = 1; row <= 7; ++row)
      rows += !placeOf(edited.page(page), u"Row" + utf8toistr(std::to_string(row))).empty();
    // The walk goes through groups inside groups, since lines may be nested after the table was
    // parted. The width of more than 100 keeps upright lines out of the count, and excluded
    // visuals are skipped.
    const DKGroup* root = dkPageGetContent(edited.page(page))->root;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
      lines += each->kind == DKVisualKind::Path && !each->excluded && each->bbox.width() > 100;
    // A page without rows but with one line would satisfy the comparison below it, so both pages
    // must have rows first.
    EXPECT_GT(rows, 0);
    EXPECT_EQ(lines, rows + 1) << "page " << page;
  }
}

// Text passes a table that stands at the foot of a page with its caption, but not when its own rows grow.
TEST(TableFlow, RowsOfAPlacedTableGoOnToo) {
  // The caption is in a smaller font at 66, between the text and the rows. That makes the table
  // one that text may pass, which is the case where growing rows could be mistaken for growing
  // text.
  const std::string table =
      "BT /F 5 Tf " + column(10, 90, 0, 3) + "/F 4 Tf 1 0 0 1 40 66 Tm (Table 1: Rows) Tj ET " + ruledTable(6);
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  Typed typed(edited, u"Row2");
  typed.Type(u" has so many words now that the row which they are in needs room for some more lines than it has today");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"Row3"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Row6").substr(0, 3), "12 ") << placeOf(edited.page(1), u"Row6");
}

// Nothing is typed here: the reading alone must join the text above the caption with that on the
// next page. The story has two galleys, one for each page, and the caption and the table between
// them are in neither.
TEST(TableFlow, ASentenceGoesOnBehindATableAtTheFootOfItsPage) {
  const std::string first = "BT /F 5 Tf " + column(10, 94, 0, 8) + "1 0 0 1 10 38 Tm (Table 1: Rows) Tj ET ";
  const EditedPage edited(pages(first + ruledTable(2),
                                "BT /F 5 Tf 1 0 0 1 10 94 Tm (and goes on here.) Tj " + column(10, 88, 9, 9) + "ET"));
  EXPECT_EQ(placeBehind(edited.page(), u"106 goes").story->galleys.size(), 2U);
}

// Text passes what is placed at the foot of its page, but rows of a table don't.
TEST(TableFlow, AFigureBelowATableGoesOnBeforeItsRowsDo) {
  // The matrix between q and Q raises only the table, by 30. The grey box from 20 to 40 and its
  // caption at 14 are drawn after Q, in the units of the page, and so stand below the table.
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 94, 0, 3) + "ET q 1 0 0 1 0 30 cm " + ruledTable(4) +
                                   "Q 0.5 g 10 20 120 20 re f 0 g BT /F 4 Tf 10 14 Td (Figure 1: Rows in May) Tj ET",
                               "BT /F 5 Tf " + column(10, 90, 20, 9) + "ET"));
  Typed typed(edited, u"Row2");
  typed.Type(u" has so many words now that the row which they are in needs room for three lines");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"Row4"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Figure"), "");
}

// Who types a row into a table without lines ends a paragraph in each cell above it.
TEST(TableFlow, TypedRowsAreRowsOfTheirTableAfterSaving) {
  constexpr std::array<std::array<const char*, 3>, 4> kRows = {{{"Some apples", "fresh", "900"},
                                                                {"Pears", "dried", "689"},
                                                                {"More apples", "old", "478"},
                                                                {"Nuts", "new", "26"}}};
  // Columns begin at 12, 57 and 102, and rows stand at 80, 71, 62 and 53. There are no lines, so
  // even distances alone make this a table, which the first check makes sure of before anything is
  // typed.
  std::string content = "BT /F 6 Tf ";
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column)
      content += "1 0 0 1 " + std::to_string(12 + 45 * column) + " " + std::to_string(80 - 9 * row) + " Tm (" +
                 kRows.at(static_cast<std::size_t>(row)).at(static_cast<std::size_t>(column)) + ") Tj ";
  EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  ASSERT_EQ(vnkPageAnalyse(edited.page()).tables.size(), 1U);
  // The new row is typed only into the first two columns. The figure is left out, so after saving
  // the third cell of that row has no text, and the 15 cells expected are five rows of three with
  // this empty one among them.
  Typed(edited, u"Pears").Type(u"\nPlums");
  Typed(edited, u"dried").Type(u"\nsweet");
  edited.SaveAndReopen(false);
  const VNKPage read = vnkPageAnalyse(edited.page());
  ASSERT_EQ(read.tables.size(), 1U);
  EXPECT_EQ(read.tables[0].grid.rows.size(), 6U) << "edges of five rows";
  EXPECT_EQ(read.tables[0].grid.cells.size(), 15U);
}

// As the two halves of a menu, where some dishes stand at one height.
TEST(TableFlow, AnotherDishMovesOnlyItsOwnList) {
  std::string menu = "2.9 0 0 2.9 0 500 cm BT ";
  const auto add = [&menu](int left, int y, int size, const std::string& text) {
    menu += "/F " + std::to_string(size) + " Tf 1 0 0 1 " + std::to_string(left) + " " + std::to_string(y) + " Tm (" +
            text + ") Tj ";
  };
  // Both lists use the same heights: titles at 90 and 51, dishes at 81, 72, 63 and at 42, 33, 24.
  // The letter a or b at the end of each name tells the lists apart when a word is looked up.
  for (const int list : {0, 1}) {
    const std::string mark(1, static_cast<char>('a' + list));
    const int left = 10 + 100 * list;
    int y = 90;
    for (const char* title : {"First", "Second"}) {
      add(left, y, 7, title + mark);
      for (int dish = 1; dish < 4; ++dish) {
        y -= 9;
        add(left, y, 5, std::string(title) + "dish" + std::to_string(dish) + mark);
        add(left + 65, y, 5, std::to_string(dish) + "." + std::to_string(dish + 3) + "0");
      }
      y -= 12;
    }
  }
  const EditedPage edited(letterPage(menu + "ET"));
  const std::string beside = placeOf(edited.page(), u"Seconddish1a"), below = placeOf(edited.page(), u"Seconddish1b");
  // The price stands 65 units right of the dish, so the added words need a second line. That moves
  // the dishes below it in list b, while those of list a at the same heights must not follow.
  Typed(edited, u"Firstdish2b").Type(u" with a sauce of our own");
  EXPECT_NE(placeOf(edited.page(), u"Seconddish1b"), below);
  EXPECT_EQ(placeOf(edited.page(), u"Seconddish1a"), beside);
}

// With white between them they are short lines by themselves, as headings are, but they stay when what is below them
// goes to the next page.
TEST(TableFlow, ItemsOfAListAreNoHeadings) {
  // The three items are 10 apart, at 60, 50 and 40, and the sentence follows 14 lower at 26. If
  // Consent counted as the heading of that sentence, it would go along to the next page.
  const std::string list =
      "1 0 0 1 10 60 Tm (Water and electricity) Tj 0 -10 Td (A parking place) Tj 0 -10 Td (Consent) Tj "
      "0 -14 Td (Please note that we call you before we go on.) Tj ET";
  const EditedPage edited(
      pages("BT /F 5 Tf " + column(10, 90, 0, 3) + list, "BT /F 5 Tf " + column(10, 90, 6, 9) + "ET"));
  Typed(edited, u"100").Type(kSentence);
  EXPECT_NE(placeOf(edited.page(), u"Consent"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Please"), "");
  EXPECT_NE(placeOf(edited.page(1), u"Please"), "");
}

// As word processors draw them: each cell has its own lines.
TEST(TableFlow, TheLastRowGrowsAsAnyOtherThoughItsLinesAreInPieces) {
  std::string content = "BT /F 10 Tf 1 0 0 1 72 560 Tm (What is below the table) Tj ET ";
  // The feet are at 700, 660 and 620, and each row draws its own lines above and below. The line
  // between two rows is thus there twice, and each one is made of two pieces that meet at 202.
  for (int row = 0; row < 3; ++row) {
    const int foot = 700 - 40 * row;
    content += "BT /F 10 Tf 1 0 0 1 77 " + std::to_string(foot + 28) + " Tm (Name" + std::to_string(row) +
               ") Tj 1 0 0 1 207 " + std::to_string(foot + 28) + " Tm (Some words of this row) Tj 0 -12 TD (and more" +
               std::to_string(row) + ") Tj 0 -12 TD (and end) Tj ET ";
    for (const int left : {72, 202})
      for (const int edge : {foot, foot + 40})
        content += std::to_string(left) + " " + std::to_string(edge) + " 130 0.5 re f ";
    for (const int side : {72, 202, 332})
      content += std::to_string(side) + " " + std::to_string(foot) + " 0.5 40 re f ";
  }
  const EditedPage edited(letterPage(content));
  // The place reads as "x y", and the number is parsed from the blank on, which stoi skips. A word
  // that is not on the page gives an empty place, and substr then throws instead of returning a
  // wrong height.
  const auto heightOf = [&edited](istrview word) {
    const std::string place = placeOf(edited.page(), word);
    return std::stoi(place.substr(place.find(' ')));
  };
  const int below = heightOf(u"What is below");
  Typed typed(edited, u"more2");
  typed.Type(kSentence);
  // The letters have to stay at 10, as a smaller size would also make room. The line below the
  // table goes down by at least 12, the distance of the lines in a cell.
  EXPECT_EQ(typed.Size(), 10);
  EXPECT_LE(heightOf(u"What is below"), below - 12);
}

// Some programs draw one ground behind the names of a table, and another one behind its figures.
TEST(TableFlow, GroundsBehindColumnsPartNoRows) {
  std::string content = "0.9 g 70 600 130 105 re f 1 1 0.8 rg 200 600 200 105 re f 0 g BT /F 10 Tf ";
  for (int row = 0; row < 7; ++row) {
    const std::string y = std::to_string(693 - 15 * row) + " Tm ", number = std::to_string(row);
    content += "1 0 0 1 75 " + y + "(Town" + number + ") Tj 1 0 0 1 210 " + y + "(1" + number + ".50) Tj 1 0 0 1 300 " +
               y + "(2" + number + ".25) Tj ";
  }
  const EditedPage edited(letterPage(content + "1 0 0 1 75 560 Tm (Below) Tj ET"));
  const std::string name = placeOf(edited.page(), u"Town3"), figure = placeOf(edited.page(), u"23.25");
  // Row 3 has its baseline at 693 - 45 = 648, and the point at 651 lies within its letters, in the
  // column of names. The figures on the other ground must go with it, and row 4 then takes the
  // place of both.
  ASSERT_EQ(vnkPageDeleteRow(edited.page(), {80, 696 - 45}), 0);
  EXPECT_EQ(placeOf(edited.page(), u"23.25"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Town4"), name);
  EXPECT_EQ(placeOf(edited.page(), u"24.25"), figure);
}
