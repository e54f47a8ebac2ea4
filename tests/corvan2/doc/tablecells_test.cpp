// What the cells of tables say, and how it is set.
#include <array>

#include "tests/corvan2/readcontents.h"
#include "tests/corvan2/tablepages.h"

namespace {

using tablepages::line, tablepages::text, tablepages::upright;

// Draws lines from the first column to the last and uprights from the lowest row to the highest.
// The ends of both lists serve as corners, so neither may be empty, rows have to go downwards and
// columns to the right: {190, 176} with {20, 80} is one box of 60 by 14 points.
std::string grid(std::initializer_list<double> rows, std::initializer_list<double> columns) {
  std::string lines;
  for (const double y : rows) lines += line(*columns.begin(), y, *(columns.end() - 1));
  for (const double x : columns) lines += upright(x, *(rows.end() - 1), *rows.begin());
  return lines;
}

// Looks at the top level of the page only and takes the first table there. The result points into
// `content`, which has to live as long as it is used.
const VNKTable& tableIn(const VNKContent& content) {
  for (const DItem& item : content.items)
    if (const auto* table = std::get_if<VNKTable>(&item.what)) return *table;
  // Without a table the test is marked as failed but goes on, so there has to be something to
  // refer to after the return; hence static.
  static const VNKTable kNone;
  ADD_FAILURE() << "no table";
  return kNone;
}

// A bar ends each cell and a line break each row, so empty cells can be seen: "Mean|5.7||" has
// three, the last one empty. Paragraphs of one cell follow each other without a mark.
istr textsOf(const VNKTable& table) {
  istr all;
  for (const auto& row : table.rows) {
    for (const VNKTableCell& cell : row) {
      for (const DItem& item : cell.items) all += textOf(item);
      all += u'|';
    }
    all += u'\n';
  }
  return all;
}

// Five rows in three columns, 14 points high each, from 160 down.
std::string states() {
  std::string page;
  int row = 0;
  for (const std::array<const char*, 3>& cells :
       std::initializer_list<std::array<const char*, 3>>{{"State", "1991", "2001"},
                                                         {"Assam", "24.24", "18.92"},
                                                         {"Bihar", "23.38", "28.62"},
                                                         {"Goa", "16.08", "15.21"},
                                                         {"Kerala", "14.32", "9.43"}}) {
    // The baselines are 160, 146, 132, 118 and 104. Names begin at 22, and figures end at 180 and
    // 270.
    const double y = 160 - 14 * row++;
    page += text(22, y, cells[0]) + tablepages::figure(180, y, cells[1]) + tablepages::figure(270, y, cells[2]);
  }
  return page;
}

}  // namespace

// The head is centred, and running text below it has the same middle, for it fills its cell.
TEST(TableCells, RunningTextBelowACentredHeadKeepsItsEdges) {
  // The second column goes from 80 to 280, so 180 is the middle that head and text share.
  std::string page = grid({190, 176, 130, 84}, {20, 80, 280}) + text(40, 180, "State") + text(164, 180, "Remarks");
  for (const double top : {164.0, 118.0}) {
    page += text(24, top - 12, "Bihar");
    double y = top;
    // The blanks are widened by 4.05 and 1.42 points to stretch the first two lines, as justified
    // text has it, while the last line stays short.
    for (const char* words :
         {"4.05 Tw (Cases were reported from two villages)", "1.42 Tw (of this district. All of them were treated at)",
          "0 Tw (the local health centre.)"}) {
      page += "BT /F 8 Tf 84 " + std::to_string(y) + " Td " + words + " Tj 0 Tw ET ";
      y -= 10;
    }
  }
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 3U);
  for (const std::size_t row : {1U, 2U}) {
    const auto& para = std::get<ParaInfo>(table.rows[row].at(1).items.at(0).what);
    EXPECT_NE(para.props.align, DKTLAlign::Centre);
    EXPECT_NE(para.props.align, DKTLAlign::Right);
  }
  EXPECT_EQ(std::get<ParaInfo>(table.rows[0].at(1).items.at(0).what).props.align, DKTLAlign::Centre);
}

TEST(TableCells, ATitleThatItsBlanksPushAsideIsCentred) {
  // The uppermost box, from 170 to 186, has uprights at 20 and 280 only. That makes it a single
  // cell over both columns, with its middle at 150.
  std::string page = grid({170, 150, 130}, {20, 150, 280}) + line(20, 186, 280) + upright(20, 170, 186) +
                     upright(280, 170, 186) + text(125, 175, "Late reports");
  for (const double y : {157.0, 137.0}) page += text(24, y, "Town") + text(154, y, "12");
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.at(0).size(), 1U);
  const auto& title = std::get<ParaInfo>(table.rows[0][0].items.at(0).what);
  EXPECT_EQ(title.props.align, DKTLAlign::Centre);
}

// Spreadsheets write what only they count with in white.
TEST(TableCells, WhiteLettersCountWhereTheirGroundIsDark) {
  const std::string rows =
      text(24, 157, "Mean") + text(154, 157, "5.7") + text(24, 137, "Error") + text(154, 137, "0.3");
  const std::string hidden = "1 g " + text(230, 157, "566.4") + "0 g ";
  const std::string lines = grid({170, 150, 130}, {20, 150, 220, 280});
  // This fills the upper right cell up to a point from its lines: x 221 to 279, y 151 to 169.
  const std::string dark = "0.1 0.2 0.5 rg 221 151 58 18 re f 0 g ";
  // The curve rises to y 169 in its middle and leaves the upper corners of the cell white, so the
  // ground has to be judged where the letters are.
  const std::string oval = "0.1 0.2 0.5 rg 221 151 m 221 175 279 175 279 151 c f 0 g ";
  // On white paper the white figure is dropped, but its cell stays. The content is a temporary
  // that lives to the end of this statement, so the table may be used within it but not kept.
  EXPECT_EQ(textsOf(tableIn(readPages({lines + rows + hidden}))), u"Mean|5.7||\nError|0.3||\n");
  // The ground is drawn before the letters, or it would cover them.
  for (const std::string& ground : {dark, oval})
    EXPECT_EQ(textsOf(tableIn(readPages({ground + lines + rows + hidden}))), u"Mean|5.7|566.4|\nError|0.3||\n");
}

TEST(TableCells, UnderlinedHeadingsAndTheirTextAreNoRows) {
  // The lines under both headings run from 20 to 380, one above the text and one below the table,
  // and so look like the first and last line of one large table.
  std::string page = text(20, 282, "Notes") + line(20, 280, 380);
  double y = 270;
  for (const char* words :
       {"All seed is distributed by the companies that are named in the list below, and by some others",
        "that sell it to farmers of the region. Their names are marks of these companies, and may only",
        "be used as long as they agree. Whoever wants to know more of that finds it in the annual report,",
        "or asks the office."}) {
    page += text(22, y, words);
    y -= 10;
  }
  for (const std::array<const char*, 4>& row :
       std::initializer_list<std::array<const char*, 4>>{{"Code", "Technology", "Sign", "Treatment"},
                                                         {"3111", "Agrisand", "A", "Allegro"},
                                                         {"AM1", "Optima", "Ac", "Accelo"},
                                                         {"GT", "Glyfo", "Ce", "Cruiso"},
                                                         {"LL", "Liberto", "T", "Trilo"}}) {
    // After four lines of text y is 230, so the rows stand at 215, 204, 193, 182 and 171, and the
    // next heading at 158 with its line at 156.
    for (std::size_t i = 0; i < 4; ++i) page += text(std::array{30, 90, 210, 270}[i], y - 15, row[i]);
    y -= 11;
  }
  page += text(20, y - 17, "Trademarks") + line(20, y - 19, 380) + text(22, y - 30, "Allegro is a mark of its maker.");
  EXPECT_EQ(tablepages::rowsOf(page),
            "Code|Technology|Sign|Treatment\n3111|Agrisand|A|Allegro\nAM1|Optima|Ac|Accelo\nGT|Glyfo|Ce|Cruiso\n"
            "LL|Liberto|T|Trilo\n\n");
}

// Forms number their lines once more before the boxes, and have lines around these only. Some boxes stand within a
// line, and titles between them.
TEST(TableCells, LinesOfAFormAreRowsWithTheirBoxes) {
  std::string page = text(20, 190, "Contributions of this year") + text(222, 173, "Dollars") + text(262, 173, "Cents");
  const std::array lines = {"Wildlife fund", "Trust fund", "Parks fund", "Schools", "Total"};
  double y = 160;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const std::string number = std::to_string(i + 1);
    // The second number stands at 202, left of the boxes that begin at 220, and gets a cell of its
    // own. In the third line it is at 150, within the line, and there it stays in the first cell
    // behind a tab.
    page += text(24, y, number) + text(40, y, lines[i]) + text(i == 2 ? 150 : 202, y, number) + text(264, y, "00");
    // The first line takes 22 points instead of 14, for its words go on 10 points below it: "of
    // the county" is no row but the end of "Wildlife fund".
    y -= i == 0 ? 22 : 14;
    if (i == 0) page += text(40, y + 12, "of the county");
    if (i == 1) page += text(22, y, "Part II") + text(60, y, "Other funds");
    if (i == 1) y -= 14;
  }
  page += grid({182, 157, 135, 107, 93, 79}, {220, 260, 284});
  EXPECT_EQ(textsOf(tableIn(readPages({page}))),
            u"||Dollars|Cents|\n1\tWildlife fund of the county|1||00|\n2\tTrust fund|2||00|\nPart II\tOther funds||||\n"
            u"3 Parks fund\t3|||00|\n4\tSchools|4||00|\n5\tTotal|5||00|\n");
}

// Many programs draw a line across a table piece by piece, one for each column.
TEST(TableCells, LinesDrawnInPiecesStayAboveTheirRows) {
  std::string page;
  // The three lines are above the head, below it and below the last row, and each is drawn in
  // pieces that meet at 110 and 200.
  for (const double y : {170.0, 154.0, 96.0}) page += line(20, y, 110) + line(110, y, 200) + line(200, y, 280);
  page += states();
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 5U);
  const auto isRuled = [](const VNKTableCell& cell) { return cell.ruleAbove.has_value(); };
  // The lines may be kept by the table as a whole or by each cell of the row below the head; both
  // will do, as long as the next row has none of its own.
  EXPECT_TRUE(table.ruled || std::ranges::all_of(table.rows[1], isRuled));
  EXPECT_FALSE(table.ruled || std::ranges::any_of(table.rows[2], isRuled));
}

// Lines stand anywhere in the white between columns, and some columns have none.
TEST(TableCells, HaveTheLinesThatTheirPageHas) {
  // The upright is drawn at a tenth of the scale: 1250 becomes x 125, 960 to 1700 becomes y 96 to
  // 170, and the width of 20 becomes 2. It stands between the names and the first figures.
  std::string page = line(20, 170, 280) + line(20, 154, 280) + line(20, 96, 280) +
                     "q 1 0 0 RG .1 0 0 .1 0 0 cm 20 w 1250 960 m 1250 1700 l S Q ";
  page += states();
  const VNKContent content = readPages({page});
  for (const auto& cells : tableIn(content).rows) {
    ASSERT_EQ(cells.size(), 3U);
    // Only the first gap has a line. The two cells beside it both know of it, one at its right and
    // one at its left, and no other cell may claim it.
    EXPECT_FALSE(cells[0].ruleLeft || cells[1].ruleRight || cells[2].ruleLeft || cells[2].ruleRight);
    ASSERT_TRUE(cells[0].ruleRight && cells[1].ruleLeft);
    EXPECT_EQ(cells[0].ruleRight->colour, (DKRGB{1, 0, 0}));
    // For an upright, too, `height` is the thickness of the line.
    EXPECT_NEAR(cells[0].ruleRight->height, 2, 0.01);
  }
}

TEST(TableCells, WhiteLinesCountOnColouredCells) {
  // The white upright covers only the coloured head, from 166 to 180. The grid continues it in
  // black from 166 down, so one edge between columns has two colours.
  std::string page = "0.6 0.2 0 rg 20 166 260 14 re f 1 G 2 w 150 166 m 150 180 l S 0 g 0 G 1 w " +
                     grid({166, 152, 138}, {20, 150, 280}) + "1 g " + text(24, 170, "Name") + text(154, 170, "Town") +
                     "0 g " + text(24, 156, "Ada") + text(154, 156, "Rome") + text(24, 142, "Tom") +
                     text(154, 142, "Paris");
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 3U);
  ASSERT_TRUE(table.rows[0][0].ruleRight && table.rows[1][0].ruleRight);
  EXPECT_EQ(table.rows[0][0].ruleRight->colour, (DKRGB{1, 1, 1}));
  EXPECT_EQ(table.rows[1][0].ruleRight->colour, (DKRGB{0, 0, 0}));
}

TEST(TableCells, ATitleBetweenTwoTablesIsInNoneOfThem) {
  // The title at 150 stands between the last line of the first grid at 162 and the first of the
  // second at 140. Both grids go from 20 to 280 and have an upright at 150, so their edges alone
  // would let them pass for one table.
  const VNKContent content =
      readPages({grid({190, 176, 162}, {20, 150, 280}) + text(24, 180, "Name") + text(154, 180, "Town") +
                 text(24, 166, "Ada") + text(154, 166, "Rome") + text(22, 150, "Their marks of the year") +
                 grid({140, 126, 112, 98}, {20, 85, 150, 215, 280}) + text(24, 130, "1,1") + text(89, 130, "1,2") +
                 text(154, 130, "1,3") + text(219, 130, "1,4") + text(24, 116, "2,1") + text(89, 116, "2,2") +
                 text(154, 116, "2,3") + text(219, 116, "2,4") + text(24, 102, "3,1") + text(89, 102, "3,2") +
                 text(154, 102, "3,3") + text(219, 102, "3,4")});
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_TRUE(std::holds_alternative<ParaInfo>(content.items[1].what));
  for (const std::size_t table : {0U, 2U}) EXPECT_TRUE(std::holds_alternative<VNKTable>(content.items[table].what));
}

TEST(TableCells, WordsInPlaceOfFiguresStandAsTheseDo) {
  std::string page = grid({180, 166, 152, 138, 124, 110}, {20, 160, 220, 280}) + text(24, 170, "Region") +
                     text(176, 170, "2012") + text(236, 170, "2007");
  int row = 0;
  for (const std::array<const char*, 3>& cells :
       std::initializer_list<std::array<const char*, 3>>{{"Assam ............", "104.8", "17.7"},
                                                         {"Bihar ..", "2.4", "NA"},
                                                         {"Kerala", "NA", "3.4"},
                                                         {"Goa etc...", "32.5", "115.2"}}) {
    const double y = 156 - 14 * row++;
    page += text(24, y, cells[0]);
    // Figures end at 214 and 274, while "NA" begins at 190 and 250, the middle of its column. Its
    // own place doesn't show that it belongs at the right; the figures above and below it do.
    for (const int i : {1, 2})
      page += cells[i][0] == 'N' ? text(60 * i + 130, y, "NA") : tablepages::figure(60 * i + 154, y, cells[i]);
  }
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 5U);
  for (const auto& [at, column] : {std::pair(2U, 2U), std::pair(3U, 1U)})
    EXPECT_EQ(std::get<ParaInfo>(table.rows[at].at(column).items.at(0).what).props.align, DKTLAlign::Right);
  // The long row of dots behind "Assam" becomes a tab and the two behind "Bihar" vanish, but those
  // of "etc..." belong to the word and stay.
  EXPECT_EQ(textsOf(table),
            u"Region|2012|2007|\nAssam \t|104.8|17.7|\nBihar|2.4|NA|\nKerala|NA|3.4|\nGoa etc...|32.5|115.2|\n");
}

// They end at the edge of their cell, and white is before them.
TEST(TableCells, FiguresOfOneLengthAreSetAtTheRight) {
  // The figures of a column are equally wide, so they agree at both edges and only the white
  // around them can tell how they are set.
  std::string page = grid({180, 166, 152, 138}, {20, 160, 220, 280}) + text(24, 170, "Item") + text(24, 156, "Visa") +
                     text(24, 142, "Bar");
  // The first column of figures begins 4 points behind its line at 160, the second ends 3 points
  // before its line at 280.
  for (const double y : {156, 142}) page += text(164, y, "100.00") + tablepages::figure(277, y, "100.00");
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 3U);
  for (const auto& [column, align] : {std::pair(1U, DKTLAlign::Left), std::pair(2U, DKTLAlign::Right)})
    EXPECT_EQ(std::get<ParaInfo>(table.rows[1].at(column).items.at(0).what).props.align, align) << column;
}

TEST(TableCells, FiguresDontTouchWhatBeginsInTheNextColumn) {
  // Each Td counts from the one before, so the titles begin at 10, 92 and 130.
  std::string text = "BT /F 8 Tf 10 90 Td (Name) Tj 82 0 Td (No.) Tj 38 0 Td (Rate) Tj ET ";
  const char* counts[] = {"82,595", "54,524", "548", "3,662"};
  // Widths in Helvetica at 8 points: a figure takes 4.45 and a comma 2.22, so "82,595" takes 24.5.
  // Taken off 104 they make all counts end there, 26 points before the next column.
  const double widths[] = {24.5, 24.5, 13.3, 20};
  for (int i = 0; i < 4; ++i) {
    const std::string y = std::to_string(78 - 12 * i);
    text += "BT /F 8 Tf 10 " + y + " Td (Group) Tj ET BT /F 8 Tf " + std::to_string(104 - widths[i]) + " " + y +
            " Td (" + counts[i] + ") Tj ET BT /F 8 Tf 130 " + y + " Td (42." + std::to_string(i) + ") Tj ET ";
  }
  VNKContent content = readFile(PdfBuilder::Page(text, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>"));
  int figures = 0;
  vnkForEachItem(content.items, [&figures](DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->props.align != DKTLAlign::Right) return;
    ++figures;
    // The room at the end of the paragraph is what keeps the count away from the rate beside it.
    EXPECT_GT(para->props.end, 4) << istrtoUTF8(textOf(item));
  });
  // Without this the test would pass if no figure were set at the right at all. More than four are
  // allowed, as the rates may be set that way, too.
  EXPECT_GE(figures, 4);
}

// Office programs would break them in their middle.
TEST(TableCells, IndentsLeaveFiguresTheirRoomInOtherFonts) {
  // The columns of figures are 28 points wide, and their figures end at 116 and 144, 12 points
  // before the next line.
  std::string page = grid({180, 166, 152, 138, 124}, {20, 100, 128, 156});
  int row = 0;
  for (const char* figure : {"35", "334", "62", "264"}) {
    const double y = 170 - 14 * row++;
    page += text(24, y, "Country");
    for (const double right : {116, 144}) page += tablepages::figure(right, y, figure);
  }
  VNKContent content = readPages({page});
  int figures = 0;
  vnkForEachItem(content.items, [&figures](DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    if (!para || para->props.align != DKTLAlign::Right) return;
    ++figures;
    // Another font may be a tenth wider, and 6 points of the 28 have to stay free. A figure 13
    // points wide counts as 14.3 and leaves less than 7.7 for both indents, so the 12 points of
    // white on the page can't be taken over as they are.
    EXPECT_LT(1.1 * item.box.width() + para->props.start + para->props.end, 28 - 6) << istrtoUTF8(textOf(item));
  });
  // Four rows with two figures each; fewer would mean that some weren't checked.
  EXPECT_EQ(figures, 8);
}

// What explains an item stands below it in its cell.
TEST(TableCells, ParagraphsStayApartWithoutLinesAroundThem) {
  std::string page = line(15, 190, 260);
  double y = 180;
  for (const char* second : {"Room 2, Paul", "Bring a towel", "Hall, Sam"}) {
    // Only the second column has another line, 10 points lower, and the line across follows 5
    // points below that. There are no uprights, so the columns have to be told by the white
    // between them.
    page += text(20, y, "9:00") + text(70, y, "Morning yoga") + text(70, y - 10, second) + text(200, y, "Ines Marsh") +
            line(15, y - 15, 260);
    y -= 25;
  }
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  SCOPED_TRACE(istrtoUTF8(textsOf(table)));
  ASSERT_EQ(table.rows.size(), 3U);
  // One item would mean that, say, "Morning yoga" and "Room 2, Paul" had been joined to one
  // paragraph.
  for (const auto& row : table.rows) EXPECT_EQ(row.at(1).items.size(), 2U);
}

// What describes an item stands below it line by line; a name that was too long for its column goes on there.
TEST(TableCells, LinesThatTheirAuthorEndedStayApart) {
  std::string page = text(20, 200, "Item") + text(200, 200, "Quantity") + text(260, 200, "Price");
  double y = 186;
  for (const char* name : {"Service A", "Service B", "Service C"}) {
    // All lines of an item are 10 points apart, so their distance doesn't tell which of them
    // belong together. The next item begins 16 points below the last line.
    page += text(20, y, name) + text(200, y, "12") + text(260, y, "10.00") + text(20, y - 10, "Parts: 1 cap") +
            text(20, y - 20, "Notes: everything was cleaned, and then") + text(20, y - 30, "checked once more");
    y -= 46;
  }
  const VNKContent content = readPages({page});
  const VNKTable& table = tableIn(content);
  ASSERT_EQ(table.rows.size(), 4U);
  std::vector<istr> lines;
  for (const DItem& item : table.rows[1].at(0).items) lines.push_back(textOf(item));
  // Four lines make three paragraphs: only "checked once more" goes on with the long line above
  // it.
  EXPECT_EQ(lines, (std::vector<istr>{u"Service A", u"Parts: 1 cap",
                                      u"Notes: everything was cleaned, and then checked once more"}));
}
