// Tables for spreadsheets: where cells stand, and what counts as a number.
#include "talvek3/writers/sheets.h"

#include <gtest/gtest.h>

#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkzip.h"
#include "talvek3/writers/sheetcells.h"
#include "talvek3/writers/sheetplaced.h"
#include "tests/corvan2/readcontents.h"
#include "tests/support/tempfolder.h"

namespace {

// The cell has a single paragraph with a single run of style 0. Its text has no box; tests that
// depend on places set one afterwards.
VNKTableCell cell(istrview text, int rowSpan = 1, int columnSpan = 1) {
  ParaInfo para;
  para.runs = {{istr(text)}};
  return {rowSpan, columnSpan, {{.what = para}}};
}

VNKContent withTable(std::vector<std::vector<VNKTableCell>> rows) {
  VNKTable table;
  // The first row decides how many columns there are, each 50 wide: spans of 1 and 2 make three.
  // So `rows` must not be empty, and its first row has to span the whole table. It is read before
  // the rows are moved into the table.
  for (const VNKTableCell& each : rows[0])
    table.columns.resize(table.columns.size() + static_cast<std::size_t>(each.columnSpan), 50);
  table.rows = std::move(rows);
  VNKContent content;
  content.items = {{.what = table}};
  content.styles = {{.family = "Arial", .size = 10}};
  return content;
}

// A column below a heading, as the numbers that it has: "-" for texts. With `formats` it tells how they are shown.
std::string numbersOf(const std::vector<istr>& texts, const std::string& language = "", bool formats = false) {
  // All texts share one column, since how one of them is read depends on the others. "Heading" is
  // row 0, which the loop below leaves out.
  std::vector<std::vector<VNKTableCell>> rows = {{cell(u"Heading")}};
  for (const istr& each : texts) rows.push_back({cell(each)});
  VNKContent content = withTable(std::move(rows));
  content.language = language;
  std::string found;
  const std::vector<SheetTable> tables = sheetReadTables(content);
  for (const SheetCell& each : tables[0].cells) {
    if (each.row == 0) continue;
    char text[40] = "-";
    // Ten significant digits without trailing zeros: 1234.5 stays "1234.5" however many decimals
    // the cell showed. A cell without a number keeps its "-", also when formats are asked for.
    if (each.number) std::snprintf(text, sizeof text, "%.10g", each.number->value);
    found += (found.empty() ? "" : " ") + (formats && each.number ? "[" + each.number->format + "]" : text);
  }
  return found;
}

std::string written(ExportWriter write, const VNKContent& content) {
  const TempFolder folder;
  VNKProgress progress;
  // The file has no suffix, as the writer is called directly and not chosen by the name of the
  // file.
  EXPECT_EQ(write(nullptr, content, {}, folder.file("a"), progress), 0) << vnkErrorMessage();
  return readWholeFile(folder.file("a"));
}
std::string csv(const VNKContent& content) {
  // Leaves out the three bytes before the first cell, so that tests compare from there on.
  return written(exportWriteCsv, content).substr(3);
}

}  // namespace

TEST(Sheets, WhatCanBeCountedWithIsANumber) {
  // The true minus sign and the en dash both count as a sign before figures. A dash alone is an
  // empty entry and no number.
  EXPECT_EQ(numbersOf({u"1,234.50", u"17", u"\u22123", u"\u20130.5", u"\u2013", u".5"}), "1234.5 17 -3 -0.5 - 0.5");
  EXPECT_EQ(numbersOf({u"1.234,50", u"1.000"}), "1234.5 1000") << "the comma stands before decimals here";
  // Each of these could be 1 or 1000, and no neighbour decides it. The German language does: there
  // the point parts thousands.
  EXPECT_EQ(numbersOf({u"1.000", u"2.500"}, "de-DE"), "1000 2500");
  // Percentages become shares, so 12 % is 0.12. The format puts the sign back when the cell is
  // shown.
  EXPECT_EQ(numbersOf({u"12 %", u"7.5%"}), "0.12 0.075");
  EXPECT_EQ(numbersOf({u"5.39E-05", u"-1.2e+3", u"4E5"}), "5.39e-05 -1200 -") << "the last may be a code";
  EXPECT_EQ(numbersOf({u"208\t208\t208"}), "-") << "white parts figures, a blank thousands";
  EXPECT_EQ(numbersOf({u"\u00A3539.16", u"12", u"+3", u"CHF 5"}), "539.16 12 3 5") << "signs of money and plus";
  EXPECT_EQ(numbersOf({u"10.00", u"$1, 034.00"}), "10 1034") << "a blank behind the comma, as in formulas";
  EXPECT_EQ(numbersOf({u"12.539,16 \u20AC", u"-7,00 \u20AC", u"3,50-"}), "12539.16 -7 -3.5");
  EXPECT_EQ(numbersOf({u"Austria 86.2 13.8 0 3,375", u"151,292", u"292,652 255,744", u"894 264,140"}), "- 151292 - -")
      << "several numbers in a cell are none, nor do they tell about signs";
  EXPECT_EQ(numbersOf({u"- 1,234.00", u"17.50", u"-"}), "-1234 17.5 -") << "accounts have the sign at the edge";
  EXPECT_EQ(numbersOf({u"- 0.25", u"6.08 -", u"- -", u"1,000.5"}), "- - - 1000.5") << "dashes of the column before";
  // Three figures behind each point could be decimals. The bare 732 fits to thousands, and so the
  // whole column is read that way although the text is English.
  EXPECT_EQ(numbersOf({u"3.597", u"1.847", u"1.783", u"732"}, "en-GB"), "3597 1847 1783 732") << "thousands";
  // The same column with 0.783: no thousands are written with a single 0 in front, so the point
  // marks decimals in all of its cells.
  EXPECT_EQ(numbersOf({u"3.597", u"1.847", u"0.783", u"732"}, "en-GB"), "3.597 1.847 0.783 732");
  EXPECT_EQ(numbersOf({u"1.178", u"92", u"363", u"522", u"813"}, "en-GB"), "1178 92 363 522 813");
  EXPECT_EQ(numbersOf({u"7.704", u"90.560", u"203", u"913", u"1,710", u"453,515"}), "7704 90560 203 913 1710 453515")
      << "accounts that part their thousands in two ways";
  // Two points in one number can only part thousands, which also settles 12.345.
  EXPECT_EQ(numbersOf({u"12.345", u"1.234.567"}, "en"), "12345 1234567");
  EXPECT_EQ(numbersOf({u"1.204", u"2.315", u"813"}, "en"), "1.204 2.315 813") << "results, and how many were asked";
  // 1200 is written without a mark, so the points of this column do not part thousands.
  EXPECT_EQ(numbersOf({u"1.125", u"2.250", u"1200", u"350", u"410"}, "en"), "1.125 2.25 1200 350 410");
  EXPECT_EQ(numbersOf({u"0,125", u"1,250"}, "en"), "0.125 1.25") << "only decimals follow a single 0";
  EXPECT_EQ(numbersOf({u"12", u"none", u"see note 3"}), "12 - -") << "words say nothing about the others";
  EXPECT_EQ(numbersOf({u"21.5 \u00B0C", u"19 \u00B0C"}), "21.5 19");
  EXPECT_EQ(numbersOf({u"5 mm", u"3 cm"}), "- -") << "their sum would be wrong";
  EXPECT_EQ(numbersOf({u"*2,247", u"\u2013237", u"*\u2013723", u"42.9**", u"***"}), "2247 -237 -723 42.9 -")
      << "stars lead to what is told below the table";
  // The stars move into the format as quoted text. The value stays a plain number that can be
  // summed, and the cell still looks as on the page.
  EXPECT_EQ(numbersOf({u"*2,247", u"42.9**"}, "en", true), "[\"*\"#,##0] [0.0\"**\"]") << "and are still shown";
  EXPECT_EQ(numbersOf({u"412,413,414,417,421,423", u"413,417,421", u"413,424"}), "- - -") << "lists of things";
}

TEST(Sheets, WhereOnlyTheFirstPercentageHasItsSignAllAreCountedAlike) {
  EXPECT_EQ(numbersOf({u"10.69%", u"0.92", u"7.51", u"10.02%"}), "10.69 0.92 7.51 10.02");
  // The sign is quoted here: a bare % in a number format would make spreadsheets show the value a
  // hundred times as large.
  EXPECT_EQ(numbersOf({u"10.69%", u"0.92"}, "en", true), "[0.00\"%\"] [0.00]");
  // Here the share stays 0.12. The 40 has no decimals like those of a percentage, so it is not
  // taken as one that lost its sign.
  EXPECT_EQ(numbersOf({u"12%", u"40"}), "0.12 40") << "shares, and how many were asked";
}

TEST(Sheets, OtherColumnsAndTablesTellWhatThousandsAre) {
  // The second column alone could be decimals or thousands. The first has 732 beside its points
  // and is read as thousands, and the second follows it.
  const VNKContent beside = withTable({{cell(u"3.597"), cell(u"1.250")},
                                       {cell(u"1.847"), cell(u"2.125")},
                                       {cell(u"1.783"), cell(u"4.500")},
                                       {cell(u"732"), cell(u"1.000")}});
  EXPECT_EQ(csv(beside), "3597,1250\r\n1847,2125\r\n1783,4500\r\n732,1000\r\n");
  // The second table has just 1.726 and 97. It takes its reading from the table above, so 1.726
  // becomes 1726.
  VNKContent below = beside;
  below.items.push_back(withTable({{cell(u"Total"), cell(u"1.726")}, {cell(u"Others"), cell(u"97")}}).items[0]);
  const std::vector<SheetTable> tables = sheetReadTables(below);
  ASSERT_EQ(tables.size(), 2U);
  ASSERT_TRUE(tables[1].cells[1].number);
  EXPECT_EQ(tables[1].cells[1].number->value, 1726);
}

TEST(Sheets, CodesStayText) {
  // One number with leading zeros makes the column a list of codes. The others stay text, too, as
  // 12 to 16 would otherwise be treated unlike 007.
  EXPECT_EQ(numbersOf({u"12", u"13", u"14", u"15", u"16", u"007"}), "- - - - - -");
  EXPECT_EQ(numbersOf({u"0621 555", u"4711"}), "- -");
  // 1.0.1 is no number, and it shows that 1.0 and 1.1 beside it are of the same sort, such as
  // versions or chapters.
  EXPECT_EQ(numbersOf({u"1.0", u"1.0.1", u"1.1"}), "- - -");
  EXPECT_EQ(numbersOf({u"4", u"5a", u"5g", u"1998-"}), "- - - -");
  // Sixteen digits are more than a double keeps exactly, so the last ones would change without
  // notice.
  EXPECT_EQ(numbersOf({u"1234567890123456"}), "-") << "more digits than spreadsheets count with";
  // A letter and a figure like A7 make no list of codes out of a column in which another cell has
  // its thousands parted.
  EXPECT_EQ(numbersOf({u"A7", u"20,000"}), "- 20000") << "nobody writes codes like this";
  EXPECT_EQ(numbersOf({u"Price", u"1.35 - 1.42", u"1.38 - 1.43", u"2.85"}), "- - - 2.85")
      << "from one price to another";
}

TEST(Sheets, BracketsAreLossesInAccountsOnly) {
  // The decimals and parted thousands of the other cells mark this column as an account, so
  // brackets stand for a minus.
  EXPECT_EQ(numbersOf({u"2026", u"12,500.00", u"(112,447.50)", u"(340.00)"}), "2026 12500 -112447.5 -340");
  EXPECT_EQ(numbersOf({u"0.085", u"(0.054)", u"6,497"}), "0.085 - 6497") << "the error of the number above";
  // 3.99 - 0.21 = 3.78: the last cell is right only if the bracket is subtracted.
  EXPECT_EQ(numbersOf({u"-", u"3.99", u"(0.21)", u"3.78"}), "- 3.99 -0.21 3.78") << "the sum says it";
  EXPECT_EQ(numbersOf({u"12,017", u"\u25B3525", u"85", u"\u25B30"}), "12017 -525 85 0") << "triangles do, too";
  // Nothing here tells of money, so (1) and (2) stay text, as the numbers of a list would be.
  EXPECT_EQ(numbersOf({u"(1)", u"(2)"}), "- -");
}

TEST(Sheets, DatesAreDatesWhereNobodyCanMistakeThem) {
  // Dates become the day numbers of spreadsheets, 46387 for the last day of 2026 and 46391 for 4
  // January 2027. February has no day 31, and a year of two digits can be mistaken, so both stay
  // text.
  EXPECT_EQ(numbersOf({u"04.01.2027", u"2026-12-31", u"31.02.2026", u"04.01.27"}), "46391 46387 - -");
  // Day and month could be either way round in both cells, so neither is read.
  EXPECT_EQ(numbersOf({u"3/4/2026", u"5/6/2026"}), "- -");
  EXPECT_EQ(numbersOf({u"3/4/2026", u"25/6/2026"}), "46115 46198");
  EXPECT_EQ(numbersOf({u"3/4/2026", u"6/25/2026"}), "46085 46198");
}

TEST(Sheets, PhonesAreNoNumbers) {
  // Twelve figures behind a plus are taken as a phone number, while +1200 in the same column still
  // counts.
  EXPECT_EQ(numbersOf({u"Phone", u"+493012345678", u"2", u"+1200"}), "- - 2 1200");
  // Ten figures with decimals behind them are an amount, plus or not.
  EXPECT_EQ(numbersOf({u"Won", u"+1500000000.00", u"+2500"}), "- 1500000000 2500");
  // With several phones and a code in the column, the plain 17 stays text as well.
  EXPECT_EQ(numbersOf({u"Call", u"+493012345678", u"+493012345679", u"+493012345670", u"A12", u"17"}), "- - - - - -");
}

TEST(Sheets, RaisedFiguresStayRaised) {
  VNKContent content = withTable({{cell(u"Head"), cell(u"b")}, {cell(u"10"), cell(u"12")}});
  // This becomes style 1, with raised letters; style 0 comes from withTable().
  content.styles.push_back({.family = "Arial", .size = 10, .script = 1});
  // A reference into the content, so the runs added below change the table that csv() gets. No row
  // may be added while it is in use.
  std::vector<VNKTableCell>& row = std::get<VNKTable>(content.items[0].what).rows[1];
  const auto add = [&row](std::size_t column, istrview letters) {
    std::get<ParaInfo>(row[column].items[0].what).runs.push_back({istr(letters), 1});
  };
  add(0, u"-6 ");
  std::get<ParaInfo>(row[0].items[0].what).runs.push_back({u"m", 0});
  add(1, u"n");
  add(1, u"+1");
  // The first cell is 10 with a raised -6 and a plain m. It is written with raised characters, or
  // it would read as a subtraction. The raised n and +1 of the second cell come out as plain
  // letters.
  EXPECT_EQ(csv(content), "Head,b\r\n10\u207B\u2076 m,12n+1\r\n") << "not 10-6";
}

TEST(Sheets, TablesThatAreReadFromTheRightBeginThere) {
  // The rows are given from left to right as they stand on the page. The output turns them round,
  // so the cell with the third letter, at the right edge, comes first. The merged cell fills two
  // columns there as well: its text is in the first and the other stays empty.
  const VNKContent content =
      withTable({{cell(u"\u05D0\u05D1", 1, 2), cell(u"\u05D2")}, {cell(u"3"), cell(u"4"), cell(u"\u05D3")}});
  EXPECT_EQ(csv(content), "\u05D2,\u05D0\u05D1,\r\n\u05D3,4,3\r\n");
  EXPECT_TRUE(sheetReadTables(content)[0].fromRight);
}

TEST(Sheets, NumbersAreShownAsThePageHasThem) {
  // A format follows the look of its own cell: the decimals of 3.80, the blank or the apostrophe
  // between thousands, no 0 before .25, and a written plus.
  EXPECT_EQ(numbersOf({u"3.80", u"20,000", u"12 500", u"1'250.00", u".25", u"+0.5", u"(1,000)"}, "", true),
            "[0.00] [#,##0] [# ##0] [#'##0.00] [.00] [+0.0;-0.0] -");
  EXPECT_EQ(numbersOf({u"434,70 \u20AC", u"19 %", u"CHF 5,00"}, "", true),
            "[0.00\" \u20AC\"] [0\" \"%] [\"CHF \"0.00]");
  // The brackets go into the negative half of the format, behind the semicolon. In the date the
  // backslashes make spreadsheets show the points as they are.
  EXPECT_EQ(numbersOf({u"(1,000)", u"4.1.2027"}, "", true), "[#,##0;(#,##0)] [d\\.m\\.yyyy]");
}

TEST(Sheets, CellsStandWhereTheyStoodAndForeignTextRunsNothing) {
  // The merged cells tell where the others stand: "a" reaches into the second row, whose first
  // field is therefore empty, and "b" leaves an empty field behind itself.
  const VNKContent content = withTable({{cell(u"a", 2, 1), cell(u"b", 1, 2)},
                                        {cell(u"=cmd|'/c calc'!A1"), cell(u"say \"x\", y")},
                                        {cell(u"-5"), cell(u"@c"), cell(u"d")}});
  // A text that begins with "=" or "@" gets an apostrophe, since spreadsheets would take it for a
  // formula. The number -5 needs none. Quotes are doubled, and a field that has quotes or commas
  // is put into quotes.
  EXPECT_EQ(csv(content), "a,b,\r\n,'=cmd|'/c calc'!A1,\"say \"\"x\"\", y\"\r\n-5,'@c,d\r\n");
  // A sign in front is not enough for an apostrophe: "-" and "+44 20" stay as they are, while "-x"
  // and "-(1)" could be formulas and get one.
  EXPECT_EQ(csv(withTable({{cell(u"-"), cell(u"-x"), cell(u"+44 20"), cell(u"-(1)"), cell(u"\u00A35")}})),
            "-,'-x,+44 20,'-(1),\u00A35\r\n");
}

TEST(Sheets, ExcelGetsASheetForEachTable) {
  VNKContent content = withTable({{cell(u"Sum", 1, 2)}, {cell(u"<a>\u2028b"), cell(u"1,200.5")}});
  // The copy is the second table, which has to be found in sheet2.xml.
  content.items.push_back(content.items[0]);
  const TempFolder folder;
  VNKProgress progress;
  ASSERT_EQ(exportWriteXlsx(nullptr, content, {}, folder.file("a.xlsx"), progress), 0) << vnkErrorMessage();
  std::shared_ptr<VNKSource> source;
  ASSERT_EQ(VNKSource::Open(folder.file("a.xlsx"), source), 0);
  VNKZipReader zip;
  ASSERT_EQ(zip.Open(source), 0);
  const VNKZipEntry* sheet = zip.Find("xl/worksheets/sheet2.xml");
  ASSERT_TRUE(sheet);
  std::string text;
  ASSERT_EQ(zip.Read(*sheet, text), 0);
  // The row has a height of 30 because the line separator breaks its first cell into two lines.
  // The number loses its comma, and the brackets around "a" are escaped for XML.
  for (const char* part : {"<mergeCell ref=\"A1:B1\"/>", "&lt;a&gt;", "<row r=\"2\" ht=\"30\">", "<v>1200.5</v>"})
    EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
}

TEST(Sheets, ColumnsInWhichNoCellBeginsAreNone) {
  // Both rows begin with a cell that spans two columns, so nothing ever begins in the second one.
  const auto wide = [](istrview text) {
    VNKTableCell all = cell(text);
    all.columnSpan = 2;
    return all;
  };
  VNKContent content = withTable({{wide(u"State"), cell(u"Sum")}, {wide(u"NC"), cell(u"5")}});
  // Replaces the equal widths from withTable(). The column that vanishes gives its width to the
  // one before it, 10 + 30 = 40, and the last one keeps its 40.
  std::get<VNKTable>(content.items[0].what).columns = {10, 30, 40};
  EXPECT_EQ(csv(content), "State,Sum\r\nNC,5\r\n");
  EXPECT_EQ(sheetReadTables(content).at(0).columns, (std::vector<double>{40, 40}));
}

// A title, or a longer name, ends amid a column.
TEST(Sheets, ColumnsOfAllOtherRowsStayOne) {
  // The title row parts its four columns 2 + 2, the rows below 1 + 2 + 1. Only "in 000" begins in
  // the third column, amid the amounts, so the four rows below outvote it and three columns
  // remain.
  std::vector<std::vector<VNKTableCell>> rows = {{cell(u"Outlay", 1, 2), cell(u"in 000", 1, 2)}};
  for (int i = 0; i < 4; ++i) rows.push_back({cell(u"Goa"), cell(u"1,250", 1, 2), cell(u"8")});
  EXPECT_EQ(csv(withTable(rows)), "Outlay,,in 000\r\nGoa,1250,8\r\nGoa,1250,8\r\nGoa,1250,8\r\nGoa,1250,8\r\n");
  // Now 7 begins where the amounts have their middle. It moves to their column, and no empty field
  // may stay between it and the longer name.
  rows[0] = {cell(u"Longer name", 1, 2), cell(u"7"), cell(u"9")};
  EXPECT_EQ(csv(withTable(rows)).substr(0, 17), "Longer name,7,9\r\n");
  // One row with a cell in the second and another in the third column proves that both exist. All
  // four stay, and the longer name again leaves an empty field.
  rows.push_back({cell(u"Goa"), cell(u"1"), cell(u"2"), cell(u"8")});
  EXPECT_EQ(csv(withTable(rows)).substr(0, 18), "Longer name,,7,9\r\n") << "two columns in one row";
}

TEST(Sheets, SymbolicLinksHaveAllTablesBelowEachOther) {
  VNKContent content = withTable({{cell(u"a;b"), cell(u"Sum")}, {cell(u"x\u2028y"), cell(u"1.50")}});
  // The second table begins at Y4: the first one takes two rows, and one row stays empty between
  // them.
  content.items.push_back(content.items[0]);
  const std::string text = written(exportWriteSylk, content);
  // A semicolon parts the fields of this format, so one within a text is doubled. A line separator
  // becomes a blank, as each record is one line. P lists a format, and F refers to it by its
  // number before the value follows.
  for (const char* line :
       {"C;Y1;X1;K\"a;;b\"\n", "C;Y2;X1;K\"x y\"\n", "P;P0.00\n", "F;P1;Y2;X2\nC;Y2;X2;K1.5\n", "C;Y4;X1;K\"a;;b\"\n"})
    EXPECT_NE(text.find(line), std::string::npos) << line << text;
}

TEST(Sheets, PagesWithoutATableAreToldAndNothingIsWritten) {
  const TempFolder folder;
  VNKProgress progress;
  for (const ExportWriter write : {exportWriteXlsx, exportWriteCsv})
    EXPECT_EQ(write(nullptr, {}, {}, folder.file("a"), progress), VNK_NOT_AVAILABLE);
  // The writers must notice that there is no table before they create the file, so that no empty
  // one is left behind.
  EXPECT_FALSE(vnkFileExists(folder.file("a")));
}

static void addText(VNKContent& content, istrview text, const Rect& box) {
  // Borrows the paragraph of a cell and makes it an item of the page that stands outside all
  // tables. Boxes are given as top, left, bottom, right, with y growing upwards.
  content.items.push_back(cell(text).items.front());
  content.items.back().box = box;
}

TEST(Sheets, NamesRightBesideATableThatItLacksAreTold) {
  VNKContent content = withTable({{cell(u"Apples"), cell(u"3")}});
  // The table reaches from 200 down to 100 and from 100 to 300 across. "North" ends 10 points left
  // of it at the height of its rows and is told as missing. A long sentence or a text 90 points
  // above the table is not.
  content.items[0].box = {200, 100, 100, 300};
  addText(content, u"Sales by region", {213, 100, 203, 180});
  addText(content, u"North", {160, 60, 150, 90});
  addText(content, u"What was sold in all regions of the country last year", {213, 100, 203, 300});
  addText(content, u"Far above", {300, 100, 290, 150});
  addText(content, u"17", {160, 60, 150, 70});  // counts as a figure
  addText(content, u"Other countries ..... 99.50", {90, 100, 80, 300});
  const SheetLeft left = sheetFindLeft(content);
  EXPECT_EQ(left.names, (std::vector<istr>{u"North"}));
  EXPECT_EQ(sheetReadTables(content)[0].title, u"Sales by region") << "which names its sheet";
  // Of the line with dots below the table only the 99.50 behind them counts as a figure, without
  // the name in front.
  EXPECT_EQ(left.figures, (std::vector<istr>{u"17", u"99.50"}));
}

TEST(Sheets, WhatIsInNoTableStandsInASheetOfItsOwn) {
  VNKContent content = withTable({{cell(u"Apples"), cell(u"3")}});
  addText(content, u"Wages", {100, 50, 90, 90});
  // One point higher than "Wages", yet on the same line, so the two share row 0.
  addText(content, u"48,250", {101, 300, 91, 340});
  addText(content, u"Tips", {80, 50, 70, 90});
  addText(content, u"120", {80, 320, 70, 340});
  addText(content, u"A line as wide as the page", {60, 50, 50, 340});
  ASSERT_EQ(sheetReadTables(content).size(), 1U);
  // With `true` the texts outside tables are read as well. They form a second sheet here, while
  // the call above finds just the table.
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 2U);
  EXPECT_EQ(tables[1].title, u"Other text");
  std::string found;
  // Writes "row,column" for each cell, with a "#" behind those that are numbers.
  for (const SheetCell& each : tables[1].cells)
    found += std::to_string(each.row) + "," + std::to_string(each.column) + (each.number ? "# " : " ");
  EXPECT_EQ(found, "0,0 0,1# 1,0 1,1# 2,0 ");
  // The last line is as wide as both columns and spans them instead of widening the first.
  EXPECT_EQ(tables[1].cells.back().columnSpan, 2);
}

// The bars of a chart end anywhere, and what they say is one column all the same.
TEST(Sheets, WhatIsWrittenInAChartStandsInRowsAndColumns) {
  VNKContent content = withTable({{cell(u"Apples"), cell(u"3")}});
  content.items[0].box = {196, 50, 180, 200};
  VNKContent chart;
  // Each row has the label, the place where the middle text begins, that text, and the place where
  // the last text begins, which is the end of the bar. The middle ones begin at 130, 128 and 90,
  // so the last of them does not even overlap the others and is still in their column.
  const char* const bars[][4] = {
      {"2024", "130", "49.0", "200"}, {"2025", "128", "48.6", "195"}, {"2026", "90", "41.2", "212"}};
  for (int i = 0; i < 3; ++i) {
    const double top = 160 - 20 * i, middle = std::stod(bars[i][1]), end = std::stod(bars[i][3]);
    addText(chart, utf8toistr(bars[i][0]), {top, 50, top - 10, 70});
    addText(chart, utf8toistr(bars[i][2]), {top, middle, top - 10, middle + 18});
    addText(chart, u"20.4", {top, end, top - 10, end + 18});
  }
  // The texts reach the sheets as captions of a picture. It begins 10 points below the table,
  // close enough that joining the two by mistake would be possible.
  content.items.push_back({.box = {170, 40, 100, 240}, .what = PictureInfo{.captions = chart.items}});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 2U) << "it is no part of the table above it";
  EXPECT_EQ(tables[0].cells.size(), 2U);
  std::string places;
  for (const SheetCell& each : tables[1].cells)
    places += std::to_string(each.row) + "," + std::to_string(each.column) + (each.columnSpan > 1 ? "! " : " ");
  EXPECT_EQ(places, "0,0 0,1 0,2 1,0 1,1 1,2 2,0 2,1 2,2 ");
}

// Heads, labels and sums that were read apart from their table have their line and their column there.
TEST(Sheets, TextsAtATableStandInItsRowsAndColumns) {
  const auto at = [](VNKTableCell cell, double top, double left, double right) {
    cell.items[0].box = {top, left, top - 10, right};
    return cell;
  };
  VNKContent content = withTable({{at(cell(u"3"), 160, 200, 210), at(cell(u"189.00"), 160, 250, 280)},
                                  {at(cell(u"1"), 146, 200, 210), at(cell(u"24.50"), 146, 255, 280)}});
  // The box of the table has just the two columns of figures in it. Heads, names and the sum are
  // added outside of it and have to find their place by height and by edges: "Tents" has the top
  // of the first row, "Price" ends at 280 like the amounts.
  content.items[0].box = {162, 198, 134, 282};
  addText(content, u"Sales in May", {194, 50, 184, 110});
  addText(content, u"Count", {176, 195, 166, 215});
  addText(content, u"Price", {176, 258, 166, 280});
  addText(content, u"Tents", {160, 50, 150, 80});
  addText(content, u"Stoves", {146, 50, 136, 84});
  addText(content, u"213.50", {132, 250, 122, 280});
  addText(content, u"Far below", {80, 50, 70, 90});
  // The copy is made before the long text is added, so `bill` is the same page without running
  // text.
  VNKContent bill = content;
  addText(content,
          u"This is a text that runs on and on, as it has so much to say of what we did in May and in all of the "
          u"months before it that nobody would ever look for it in a table",
          {60, 50, 50, 280});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 2U);
  std::string found;
  int row = 0;
  for (const SheetCell& each : tables[0].cells) {
    // Begins a new line for each row, also for one without cells, so that a row in the wrong place
    // shows.
    for (; row < each.row; ++row) found += "\n";
    found += std::to_string(each.column) + ":" + istrtoUTF8(each.text) + " ";
  }
  EXPECT_EQ(found, "0:Sales in May \n1:Count 2:Price \n0:Tents 1:3 2:189.00 \n0:Stoves 1:1 2:24.50 \n2:213.50 ");
  // "Far below" and the long text are left over. In `bill` there is no running text, and there
  // even "Far below" goes into the sheet of the table.
  ASSERT_EQ(tables[1].cells.size(), 2U) << "what is left keeps its sheet";
  EXPECT_EQ(sheetReadTables(bill, true).size(), 1U) << "a page without running text is one";
  // Without `true` the table keeps its two columns: the names at the left are added for
  // spreadsheets only.
  EXPECT_EQ(sheetReadTables(content)[0].columns.size(), 2U) << "as other formats have it";
}

TEST(Sheets, TextsThatBelongToSomethingElseStayOutOfTables) {
  const auto at = [](VNKTableCell cell, double top, double left, double right) {
    cell.items[0].box = {top, left, top - 10, right};
    return cell;
  };
  // The table of the test before, without heads and names, and free to move sideways.
  const auto tableAt = [&](double left) {
    VNKContent content =
        withTable({{at(cell(u"3"), 160, left, left + 10), at(cell(u"189.00"), 160, left + 50, left + 80)},
                   {at(cell(u"1"), 146, left, left + 10), at(cell(u"24.50"), 146, left + 55, left + 80)}});
    content.items[0].box = {162, left - 2, 134, left + 82};
    return content;
  };
  VNKContent content = tableAt(200);
  // "Delivery" stands 12 points below the table, but right above the paragraph that begins at 110,
  // and so it belongs to that.
  addText(content, u"Delivery", {122, 200, 112, 240});
  addText(content,
          u"All that we have in store leaves our house on the day on which you order it, and others a week later",
          {110, 200, 80, 280});
  // The notes are 13 points apart and the rows 14, so they run beside the table in a rhythm of
  // their own. They must not become a first column: the table keeps its four cells.
  for (const double top : {166, 153, 140}) addText(content, u"A note by the side", {top, 80, top - 10, 160});
  EXPECT_EQ(sheetReadTables(content, true).at(0).cells.size(), 4U);

  // The head of one table stands on the first line of the other.
  content = tableAt(200);
  // The second table is cut to one row and lowered by 28 points in two steps, its tops here and
  // its bottoms after the other row is gone. Its cells then reach from 132 to 122, below the first
  // table and to its left.
  content.items.push_back(tableAt(100).items[0]);
  for (VNKTableCell& each : std::get<VNKTable>(content.items[1].what).rows[0]) each.items[0].box.top -= 28;
  std::get<VNKTable>(content.items[1].what).rows.pop_back();
  for (VNKTableCell& each : std::get<VNKTable>(content.items[1].what).rows[0]) each.items[0].box.bottom -= 28;
  // The height is that of the second line in the first table, but the edges 150 and 180 are those
  // of the amounts in the other one, 4 points below. The edges decide, and the text becomes the
  // head there.
  addText(content, u"Price", {146, 150, 136, 180});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 2U);
  EXPECT_EQ(tables[0].cells.size(), 4U);
  EXPECT_EQ(tables[1].cells[0].text, u"Price");
}

TEST(Sheets, DotsLeadFromANameToAnotherCell) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  // The tab is where the dots were. Behind it a figure gets a cell of its own, and 02075 keeps its
  // leading zero as text.
  addText(content, u"Avonworth\t02075", {200, 50, 190, 150});
  // Words behind the tab belong to the same text, so the line is one cell and the tab a blank.
  // That makes five cells from three lines, and cells[4] is the 3 of the last one.
  addText(content, u"Baldwin and\twhat follows", {180, 50, 170, 150});
  addText(content, u"Cecil\t3", {160, 50, 150, 150});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 1U);
  ASSERT_EQ(tables[0].cells.size(), 5U);
  EXPECT_EQ(tables[0].cells[0].text, u"Avonworth");
  EXPECT_EQ(tables[0].cells[1].text, u"02075");
  EXPECT_EQ(tables[0].cells[1].column, 1);
  EXPECT_EQ(tables[0].cells[1].columnSpan, 1) << "longer figures begin farther left";
  EXPECT_EQ(tables[0].cells[2].text, u"Baldwin and what follows");
  EXPECT_EQ(tables[0].cells[4].column, 1);
}

// What a program prints, with more white in its lines than columns have room for.
TEST(Sheets, LinesThatAnAuthorEndedAreRows) {
  VNKContent content;
  content.styles = {{.family = "Courier", .size = 10}};
  // A single paragraph: line separators end its rows and tabs part its cells. "fit" has no tab and
  // stands alone in row 0.
  addText(content, u"fit\u20280\t0.00\t1.63100\u20282\t5.53\t1.48600\u20282\t14.59\t1.35400", {100, 50, 60, 90});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  ASSERT_EQ(tables.size(), 1U);
  std::string rows;
  for (const SheetCell& each : tables[0].cells) {
    // With this many tabs in a narrow box, a column that is worked out from places could fall left
    // of the first one.
    EXPECT_GE(each.column, 0);
    rows += std::to_string(each.row) + ":" + istrtoUTF8(each.text) + " ";
  }
  EXPECT_EQ(rows, "0:fit 1:0 1:0.00 1:1.63100 2:2 2:5.53 2:1.48600 3:2 3:14.59 3:1.35400 ");
}

// Gives "row,column:text " for each cell in the order in which the table has them, so a wrong
// order fails as well as a wrong place.
static std::string placesOf(const SheetTable& table) {
  std::string places;
  for (const SheetCell& each : table.cells)
    places += std::to_string(each.row) + "," + std::to_string(each.column) + ":" + istrtoUTF8(each.text) + " ";
  return places;
}

TEST(Sheets, TheAnswerBesideTheLastLineOfAQuestionIsInItsRow) {
  VNKContent content;
  content.styles = {{.family = "Arial", .size = 10}};
  // The question has two lines, from 100 to 76. The answer has the height of the second, 86 to 76,
  // and still belongs to row 0. "Rent" begins 4 points below and starts the next row.
  addText(content, u"Did you live there for most of the year", {100, 50, 76, 150});
  addText(content, u"1a", {86, 200, 76, 210});
  addText(content, u"Rent", {72, 50, 62, 80});
  addText(content, u"1b", {72, 200, 62, 210});
  EXPECT_EQ(placesOf(sheetReadTables(content, true)[0]),
            "0,0:Did you live there for most of the year 0,1:1a 1,0:Rent 1,1:1b ");
}

TEST(Sheets, AnAddressBesideTheOnlyTableOfABillIsInAColumnOfItsOwn) {
  VNKContent bill = withTable({{cell(u"Date"), cell(u"Amount")}});
  // Puts "Date" at 50 and "Amount" at 110, each 40 wide and both on the line at 100.
  for (int i = 0; i < 2; ++i) {
    const double left = 50 + 60 * i;
    std::get<VNKTable>(bill.items[0].what).rows[0][static_cast<std::size_t>(i)].items[0].box = {100, left, 90,
                                                                                                left + 40};
  }
  addText(bill, u"Bill", {130, 50, 120, 70});
  // The address begins at 200, right of both columns, and gets a third. Its second line is level
  // with the heads of the table, so it shares row 1 with them.
  addText(bill, u"Allotment Society", {130, 200, 120, 280});
  addText(bill, u"Garden Lane 1", {100, 200, 90, 270});
  const std::vector<SheetTable> tables = sheetReadTables(bill, true);
  ASSERT_EQ(tables.size(), 1U);
  EXPECT_EQ(placesOf(tables[0]), "0,0:Bill 0,2:Allotment Society 1,0:Date 1,1:Amount 1,2:Garden Lane 1 ");
}

TEST(Sheets, NumbersAlongAnAxisHaveAColumnEach) {
  VNKContent chart;
  chart.styles = {{.family = "Arial", .size = 10}};
  // One text with four values becomes four cells. The line below it has four figures as well, but
  // they do not rise in equal steps, and it stays one cell.
  addText(chart, u"0 .2 .4 .6", {100, 50, 90, 250});
  addText(chart, u"01 71 17 61", {80, 50, 70, 250});
  EXPECT_EQ(placesOf(sheetReadTables(chart, true)[0]), "0,0:0 0,1:.2 0,2:.4 0,3:.6 1,0:01 71 17 61 ");
}

// Boxes of a form touch each other, and were read as a table each.
TEST(Sheets, WhatStandsOnALineOfAFormIsInOneSheet) {
  VNKContent form;
  // The halves are 60 wide and begin at 50 and 115, which leaves 5 points between them. Their rows
  // are level, so the sheet gets four columns and not a second table below the first.
  for (const double left : {50.0, 115.0}) {
    std::vector<std::vector<VNKTableCell>> rows;
    for (int i = 0; i < 3; ++i) {
      const double top = 160 - 14 * i;
      rows.push_back({cell(i == 1 ? u"Taxes" : u"Rent"), cell(i == 1 ? u"8" : u"9")});
      rows.back()[0].items[0].box = {top, left, top - 10, left + 30};
      rows.back()[1].items[0].box = {top, left + 50, top - 10, left + 60};
    }
    VNKContent half = withTable(std::move(rows));
    half.items[0].box = {160, left, 122, left + 60};
    // Each half comes with the same styles, so those of the last one do for both.
    form.styles = half.styles;
    form.items.push_back(std::move(half.items[0]));
  }
  const std::vector<SheetTable> tables = sheetReadTables(form, true);
  ASSERT_EQ(tables.size(), 1U);
  EXPECT_EQ(placesOf(tables[0]),
            "0,0:Rent 0,1:9 0,2:Rent 0,3:9 1,0:Taxes 1,1:8 1,2:Taxes 1,3:8 2,0:Rent 2,1:9 2,2:Rent 2,3:9 ");
  EXPECT_EQ(sheetReadTables(form).size(), 2U) << "as other formats have it";
}

TEST(Sheets, SmallPrintBelowATableExplainsItAndAFormHasAllItsTexts) {
  const auto page = [](istrview below) {
    VNKContent content = withTable({{cell(u"Tents"), cell(u"3")}, {cell(u"Stoves"), cell(u"1")}});
    // Style 1, two points smaller than the table, is for the small print. That the print is
    // smaller and ends just below the table is what ties the two together.
    content.styles.push_back({.family = "Arial", .size = 8});
    double top = 200;
    for (auto& row : std::get<VNKTable>(content.items[0].what).rows) {
      row[0].items[0].box = {top, 50, top - 10, 100};
      row[1].items[0].box = {top, 200, top - 10, 210};
      top -= 14;
    }
    content.items[0].box = {200, 50, 176, 210};
    addText(content,
            u"These are the ones that we had in store at the end of May, when all of them were counted by hand",
            {172, 50, 154, 210});
    // Item 0 is the table and item 1 the text just added, so this has to be done before the next
    // addText().
    std::get<ParaInfo>(content.items[1].what).runs[0].style = 1;
    addText(content, below, {100, 50, 60, 210});
    return sheetReadTables(content, true);
  };
  istr letter;
  // Forty sentences make the text far too long for a table, so it is kept apart from it.
  for (int i = 0; i < 40; ++i)
    letter += u"All that we have in store leaves our house on the day on which you order it. ";
  ASSERT_EQ(page(letter).size(), 2U);
  // The two rows of the table and one for the small print. The letter is alone in the second
  // sheet.
  EXPECT_EQ(page(letter)[0].rows, 3);
  EXPECT_EQ(page(letter)[1].cells.size(), 1U);
}

// A table whose cells have texts from one place to another.
static DItem tableAt(int page, double top, const std::vector<std::vector<std::pair<istr, std::pair<int, int>>>>& rows) {
  // Each text comes with its left and right edge. Rows are 10 high and 14 apart, and the page is
  // set on every text and on the table itself, as tables on different pages can be joined.
  std::vector<std::vector<VNKTableCell>> cells;
  for (const auto& row : rows) {
    cells.emplace_back();
    for (const auto& [text, place] : row) {
      cells.back().push_back(cell(text));
      DItem& item = cells.back().back().items[0];
      item.page = page;
      item.box = {top, static_cast<double>(place.first), top - 10, static_cast<double>(place.second)};
    }
    top -= 14;
  }
  DItem item = withTable(std::move(cells)).items[0];
  item.page = page;
  return item;
}

TEST(Sheets, RowsBelowOthersShareTheirSheetAndItsColumns) {
  const auto read = [](std::vector<DItem> items) {
    // Gives the content its styles; the empty table is replaced in the next line.
    VNKContent content = withTable({{}});
    content.items = std::move(items);
    std::string found;
    for (const SheetTable& table : sheetReadTables(content, true)) {
      for (const SheetCell& each : table.cells)
        found += std::to_string(each.row) + "," + std::to_string(each.column) + " ";
      found += "| ";
    }
    return found;
  };
  // "Scores" reaches from 200 to 240 over two columns of figures. The table below is read into the
  // same sheet, which gets three columns, and the head keeps its one cell.
  const DItem head = tableAt(0, 200, {{{u"Name", {50, 80}}, {u"Scores", {200, 240}}}});
  EXPECT_EQ(read({head, tableAt(0, 180, {{{u"Ann", {50, 70}}, {u"6.5", {190, 205}}, {u"7", {230, 240}}}})}),
            "0,0 0,1 1,0 1,1 1,2 | ")
      << "a head in a frame of its own";
  // The places are those of the case before, but the second table begins with words in both
  // columns. It has a head of its own, and so the two stay apart.
  EXPECT_EQ(read({head, tableAt(0, 180, {{{u"Town", {50, 70}}, {u"Country", {200, 240}}}})}), "0,0 0,1 | 0,0 0,1 | ")
      << "the head of another table";
  const DItem bill =
      tableAt(0, 200, {{{u"Item", {50, 80}}, {u"Price", {200, 240}}}, {{u"Tea", {50, 70}}, {u"3", {230, 240}}}});
  // Same columns and the same head on the next page make one sheet. The repeated head is not
  // dropped: it becomes row 2.
  EXPECT_EQ(
      read({bill, tableAt(1, 700,
                          {{{u"Item", {50, 80}}, {u"Price", {200, 240}}}, {{u"Cake", {50, 75}}, {u"4", {230, 240}}}})}),
      "0,0 0,1 1,0 1,1 2,0 2,1 3,0 3,1 | ")
      << "on the next page";
}

TEST(Sheets, MoreTextsAboveATableThanItHasColumnsKeepTheirOrder) {
  VNKContent content = withTable({{cell(u"Apples"), cell(u"3")}});
  // Tells the first cell by its address, so "Apples" gets the box at the left and "3" the one at
  // the right.
  for (VNKTableCell& each : std::get<VNKTable>(content.items[0].what).rows[0])
    each.items[0].box = &each == &std::get<VNKTable>(content.items[0].what).rows[0][0] ? Rect{160, 50, 150, 80}
                                                                                       : Rect{160, 200, 150, 210};
  content.items[0].box = {162, 48, 148, 212};
  // Added in the wrong order on purpose: from left to right they begin at 160, 184 and 206. Three
  // texts over two columns have to come out as they are read, not as they are listed.
  addText(content, u"9", {180, 206, 170, 212});
  addText(content, u"Page", {180, 160, 170, 180});
  addText(content, u"1 of", {180, 184, 170, 200});
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  istr row;
  for (const SheetCell& each : tables.at(0).cells)
    if (each.row == 0 && !each.text.empty()) row += each.text + u" ";
  EXPECT_EQ(row, u"Page 1 of 9 ");
}

TEST(Sheets, TextsAtATableLeaveMergedCellsWhole) {
  const auto at = [](VNKTableCell cell, double top, double left, double right) {
    cell.items[0].box = {top, left, top - 10, right};
    return cell;
  };
  // The merged cell reaches over both columns, from 200 to 290, and has to keep its span of 2 when
  // texts around it are added.
  VNKContent content = withTable({{at(cell(u"Sales of both years", 1, 2), 174, 200, 290)},
                                  {at(cell(u"3"), 160, 200, 210), at(cell(u"189.00"), 160, 260, 290)}});
  content.items[0].box = {176, 198, 148, 292};
  addText(content, u"A title over all columns", {194, 195, 184, 292});
  // "May" stands between 230 and 245, while the columns below have white from 210 to 260. It
  // shares the line of the merged cell, which is not split for it: the table gets a third column
  // instead.
  addText(content, u"May", {174, 230, 164, 245});  // over the white between the columns
  const std::vector<SheetTable> tables = sheetReadTables(content, true);
  std::string found;
  for (const SheetCell& each : tables.at(0).cells)
    found += std::to_string(each.row) + "," + std::to_string(each.column) + "+" + std::to_string(each.columnSpan) + " ";
  // Each entry is "row,column+span". The title grows to 3 with the new column, the merged cell
  // keeps 2, and the last row has its two cells as before.
  EXPECT_EQ(found, "0,0+3 1,0+2 1,2+1 2,0+1 2,1+1 ");
}

// Texts that only stand beside each other are no table, but the sums of an invoice are worth a sheet.
TEST(Sheets, SumsBesideTheirNamesAreRows) {
  const auto placed = [](std::vector<std::vector<VNKTableCell>> rows) {
    VNKContent content = withTable(std::move(rows));
    // Marks a table that was made of texts which merely stand beside each other.
    std::get<VNKTable>(content.items[0].what).placed = true;
    return content;
  };
  // Each cell has a column of texts, one line below the other.
  const auto column = [](std::initializer_list<istrview> lines) {
    // All lines are items of the same cell, 14 points apart. Cells that are built alike have their
    // lines at the same heights, which lets rows be read from them.
    VNKTableCell all;
    double y = 90;
    for (const istrview each : lines) {
      all.items.push_back(cell(each).items.front());
      all.items.back().box = {y, 10, y - 10, 50};
      y -= 14;
    }
    return all;
  };
  // One row with two cells becomes two rows, as each name has a sum at its height. The sums are
  // then in a sheet, so none is told as left over.
  const VNKContent sums = placed({{column({u"Subtotal", u"Tax 21%"}), column({u"18.60", u"3.90"})}});
  EXPECT_EQ(csv(sums), "Subtotal,18.60\r\nTax 21%,3.90\r\n");
  EXPECT_TRUE(sheetFindLeft(sums).figures.empty());

  // A title with a page number has the same form, but 17 is no sum. No table is made, and the 17
  // is told among the figures that were left.
  const VNKContent head = placed({{cell(u"Annual report 2026"), cell(u"17")}});
  EXPECT_TRUE(sheetReadTables(head).empty());
  EXPECT_EQ(sheetFindLeft(head).figures, std::vector<istr>{u"17"});
  EXPECT_EQ(csv(placed({{cell(u"Total"), cell(u"$22.50")}})), "Total,$22.50\r\n");
}

TEST(Sheets, SumsOfABillBesideEachOtherStandLineByLine) {
  std::string page;
  // Writes a name at x and its sum at `end`. The second Td counts from the start of the name,
  // hence the difference: 20 and 100 give a move of 80.
  const auto add = [&page](int x, int end, int y, const std::string& name, const std::string& sum) {
    page += "BT /F 6 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + name + ") Tj " +
            std::to_string(end - x) + " 0 Td (" + sum + ") Tj ET ";
  };
  // The left block has lines at 100, 87 and 68, the right one at 100, 76 and 50. Only the first is
  // shared, so the sheet has five rows in the order 100, 87, 76, 68, 50.
  add(20, 100, 100, "Without tax", "600.36");
  add(20, 100, 87, "Tax 21 %", "126.07");
  add(20, 100, 68, "In all", "726.43");
  add(160, 250, 100, "Subtotal", "800.97");
  add(160, 250, 76, "To pay", "776.97");
  add(160, 250, 50, "Postage", "750.97");
  VNKReadOptions options;
  options.onlyTables = true;
  const std::vector<SheetTable> tables = sheetReadTables(readFile(pagesOf({page}), options), true);
  ASSERT_EQ(tables.size(), 1U);
  std::string found;
  int row = 0;
  for (const SheetCell& each : tables[0].cells) {
    // Leaves out the empty cells, so a row shows just the block that has a line at that height.
    if (each.text.empty()) continue;
    for (; row < each.row; ++row) found += "\n";
    found += std::to_string(each.column) + ":" + istrtoUTF8(each.text) + " ";
  }
  EXPECT_EQ(found,
            "0:Without tax 1:600.36 2:Subtotal 3:800.97 \n0:Tax 21 % 1:126.07 \n2:To pay 3:776.97 \n"
            "0:In all 1:726.43 \n2:Postage 3:750.97 ");
}
