// Tables that lines and white tell only in part: their figures, heads and sums tell the rest.
#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

// Two names and two figures in each row share one box, since the uprights stand at 15, 100 and 215
// and none stands between the years. The split into 2024 and 2025 must come from the way the
// figures line up below each other.
TEST(FigureCells, FiguresBesideEachOtherAreColumnsWithoutALine) {
  std::string content = text(20, 252, "Name") + text(120, 252, "2024") + text(180, 252, "2025");
  const char* const names[] = {"Apples", "Pears", "Plums", "Nuts"};
  // The pass for i = 3 puts "1,513" and "23.5" at height 172, seven above the lowest line. Every
  // figure differs from the others, so a value that lands in the wrong row or column changes the
  // expected text.
  for (int i = 0; i < 4; ++i)
    content += text(20, 232 - 20 * i, names[i]) + figure(150, 232 - 20 * i, "1,5" + std::to_string(10 + i)) +
               figure(200, 232 - 20 * i, std::to_string(20 + i) + ".5");
  // Six lines from 265 down to 165 close five rows, the head at 252 among them. Rows are thus
  // certain here, and the columns are what is tested.
  for (int i = 0; i < 6; ++i) content += line(15, 265 - 20 * i, 215);
  content += upright(15, 165, 265) + upright(100, 165, 265) + upright(215, 165, 265);
  EXPECT_EQ(rowsOf(content),
            "Name|2024|2025\nApples|1,510|20.5\nPears|1,511|21.5\nPlums|1,512|22.5\nNuts|1,513|23.5\n\n");
}

// Each span of years is drawn as three texts with white between them, yet must come out as one
// cell with a blank on both sides of the dash. The test below asks for the opposite with a dash
// among other figures, so a change to one rule should be run against both.
TEST(FigureCells, YearsWithADashBetweenThemAreOneText) {
  // Widths are parts of the font size. Four digits take 17.8, the dash 2.7 and each white 3.6, so
  // the dash begins at about 41.4 and the second year at 47.7. That year ends near 65.4, well
  // before the upright at 100.
  constexpr double kSize = 8, kDigits = 4 * 0.556 * kSize, kDash = 0.333 * kSize, kBlank = 0.45 * kSize;
  std::string content;
  const char* const names[] = {"Baker in a small town", "Cook on a ferry", "Owner of a cafe", "Teacher for bakers"};
  for (int i = 0; i < 4; ++i) {
    const int y = 232 - 20 * i;
    content += text(20, y, std::to_string(2001 + i)) + text(20 + kDigits + kBlank, y, "-") +
               text(20 + kDigits + kDash + 2 * kBlank, y, std::to_string(2011 + i)) + text(120, y, names[i]);
  }
  // One line more than there are rows: 245, 225, 205, 185 and 165 enclose the texts at 232, 212,
  // 192 and 172.
  for (int i = 0; i < 5; ++i) content += line(15, 245 - 20 * i, 215);
  content += upright(15, 165, 245) + upright(100, 165, 245) + upright(215, 165, 245);
  EXPECT_EQ(rowsOf(content),
            "2001 - 2011|Baker in a small town\n2002 - 2012|Cook on a ferry\n2003 - 2013|Owner of a cafe\n"
            "2004 - 2014|Teacher for bakers\n\n");
}

// No line is drawn here at all, so columns follow from the texts alone. Between two figures side
// by side the white is 12.6 - 8.9 = 3.7, hardly more than the 3.6 around the dash of the years
// above. Width of white can't tell the two cases apart; what stands beside the dash has to.
TEST(FigureCells, ADashBetweenFiguresThatAreNoYearsIsACell) {
  constexpr double kSize = 8, kPitch = 12.6, kDigit = 0.556 * kSize, kDash = 0.333 * kSize;
  const char* const rows[][5] = {{"Harbour", "12", "14", "15", "18"},
                                 {"Castle", "13", "-", "16", "11"},
                                 {"Ferry", "11", "13", "12", "10"},
                                 {"Island", "17", "16", "-", "12"},
                                 {"Market", "10", "12", "11", "15"}};
  std::string content, expected;
  int y = 232;
  // Content and expected text grow from the same table, so a changed cell needs no second edit. A
  // dash is expected as a cell with "-" in it, not as an empty one.
  for (const auto& row : rows) {
    content += text(20, y, row[0]);
    expected += row[0];
    for (int i = 1; i < 5; ++i) {
      const std::string figure = row[i];
      // Texts are placed by their left end, so half the width is taken off to centre each one in
      // its column. In the second column, centred at 125.2, "14" begins at about 120.8 and a dash
      // at about 123.9.
      content += text(100 + i * kPitch - (figure == "-" ? kDash : 2 * kDigit) / 2, y, figure);
      expected += '|' + figure;
    }
    expected += '\n';
    y -= 13;
  }
  EXPECT_EQ(rowsOf(content), expected + '\n');
}

// The sign stands at 169 in every row, while the figure ends at 200 and begins near 180. That
// leaves a white of more than six between them, as wide as some that part columns elsewhere, and
// in each row at the same place. Still the two must be one cell, joined by a single blank.
TEST(FigureCells, ASignOfMoneyStaysWithItsFigure) {
  std::string content;
  const char* const names[] = {"Apples", "Pears", "Plums", "Nuts"};
  for (int i = 0; i < 4; ++i)
    content += text(20, 232 - 20 * i, names[i]) + text(169, 232 - 20 * i, "$") +
               figure(200, 232 - 20 * i, std::to_string(20 + i) + ".50");
  for (int i = 0; i < 5; ++i) content += line(15, 245 - 20 * i, 215);
  content += upright(15, 165, 245) + upright(100, 165, 245) + upright(215, 165, 245);
  EXPECT_EQ(rowsOf(content), "Apples|$ 20.50\nPears|$ 21.50\nPlums|$ 22.50\nNuts|$ 23.50\n\n");
}

// "320, 260" stands in the middle of the rows that it names, and no line parts these.
TEST(FigureCells, ANameAmidItsRowsSpansThem) {
  // The name lies at 240 and its two rows at 247 and 233, so it shares a height with neither.
  // Reading by height alone would give it a row of its own between L and H.
  std::string content;
  std::string rows;
  const char* const names[] = {"320, 260", "200, 180", "140, 120", "75, 70", "50, 40", "36, 30"};
  for (int i = 0; i < 6; ++i) {
    const std::string low = std::to_string(55 + 10 * i), high = std::to_string(70 + 10 * i);
    content += text(20, 240 - 28 * i, names[i]) + text(110, 247 - 28 * i, "L") + text(110, 233 - 28 * i, "H") +
               figure(200, 247 - 28 * i, low) + figure(200, 233 - 28 * i, high);
    // The first pass expects "320, 260|L|55" and then "H|70". The second row has no empty cell in
    // front, because the name's cell reaches down into it. Where a name merely stands beside the
    // first row, as in the next test, an empty cell is expected instead.
    rows += names[i] + ("|L|" + low) + "\nH|" + high + "\n";
  }
  // Lines are 28 apart, from 257 to 89, and each pair encloses one name with both of its rows.
  for (int i = 0; i < 7; ++i) content += line(15, 257 - 28 * i, 215);
  for (const int x : {15, 90, 150, 215}) content += upright(x, 257 - 28 * 6, 257);
  EXPECT_EQ(rowsOf(content), rows + "\n");
}

// What a part does at two frequencies: its name stands beside the first one.
TEST(FigureCells, ValuesThatStandBelowEachOtherAreRows) {
  // Each box between lines holds two values in the second column and two in the third, at the same
  // two heights. That agreement makes them rows, although the lines alone would make one row of
  // each box.
  std::string content;
  const char* const names[] = {"Noise", "Gain", "Power", "Loss"};
  for (int i = 0; i < 4; ++i) {
    // The first box runs from 254 to 220 with texts at 240 and 228. The name is level with the
    // upper one, so the lower row begins with an empty cell: "|2 GHz|4.0".
    const int y = 240 - 34 * i;
    content += text(20, y, names[i]) + text(90, y, "900 MHz") + text(90, y - 12, "2 GHz") +
               figure(200, y, "3." + std::to_string(i)) + figure(200, y - 12, "4." + std::to_string(i));
  }
  for (int i = 0; i < 5; ++i) content += line(15, 254 - 34 * i, 215);
  for (const int x : {15, 80, 150, 215}) content += upright(x, 254 - 34 * 4, 254);
  EXPECT_EQ(rowsOf(content),
            "Noise|900 MHz|3.0\n|2 GHz|4.0\nGain|900 MHz|3.1\n|2 GHz|4.1\nPower|900 MHz|3.2\n|2 GHz|4.2\n"
            "Loss|900 MHz|3.3\n|2 GHz|4.3\n\n");
}

// Forms put a bracket behind several rates, and a sign of money at the edge of the first one.
TEST(FigureCells, ABracketBehindRatesDoesNotKeepThemTogether) {
  // The sign is drawn before all else and far from its figure: it stands at 152, just inside the
  // upright at 150, and the figure ends at 180. It must join the first rate only, giving "$ .180".
  std::string content = text(152, 240, "$");
  const char* const names[] = {"Off-highway use", "Use on a farm", "Other use", "Exported", "In trains"};
  for (int i = 0; i < 5; ++i)
    content += text(20, 240 - 14 * i, std::string(1, static_cast<char>('a' + i))) + text(45, 240 - 14 * i, names[i]) +
               figure(180, 240 - 14 * i, ".18" + std::to_string(i));
  // The bracket is level with row b alone, so it is expected in that row, with empty cells beside
  // a and c. The two sums are level with d and e.
  content += text(200, 226, "}") + figure(250, 198, "411") + figure(250, 184, "353");
  // The lines are uneven on purpose of the case: the box from 252 to 208 holds rows a, b and c at
  // 240, 226 and 212, while d and e have a box each. The first box has to be split by its texts.
  for (const int y : {252, 208, 194, 180}) content += line(15, y, 260);
  for (const int x : {15, 40, 150, 190, 215, 260}) content += upright(x, 180, 252);
  EXPECT_EQ(rowsOf(content),
            "a|Off-highway use|$ .180||\nb|Use on a farm|.181|}|\nc|Other use|.182||\nd|Exported|.183||411\n"
            "e|In trains|.184||353\n\n");
}

// The name of a sum is wider than the figures of the column that it stands in.
TEST(FigureCells, UnitsThatHaveANameAreAColumn) {
  // Builds the same invoice with a given text above the units, so that two calls differ in nothing
  // but that head. No upright is drawn, and a unit begins at 136, just 4 behind the count that
  // ends at 132.
  const auto rows = [](const char* name) {
    std::string content = line(15, 262, 305) + text(20, 250, "Work") + text(119.55, 250, "Qty") + text(136, 250, name) +
                          text(202, 250, "Price") + text(282, 250, "Total");
    struct Row {
      const char *what, *count, *unit, *price, *total;
    };
    int y = 250;
    // The first element names its type so that the type of the list can be deduced; the bare
    // braces after it then follow suit.
    for (const Row& row : {Row{"Units", "6", "pcs", "85.00", "510.00"},
                           {"Worktop", "5.2", "m", "45.00", "234.00"},
                           {"Door", "1", "pc", "90.00", "90.00"},
                           {"Fitting", "24", "h", "42.00", "1008.00"}}) {
      // Lowered before drawing, so the first row stands at 236 with its line at 246, below the
      // head at 250. After the loop y is 194, the height of the last row, and the lines and the
      // sum below are placed from there.
      y -= 14;
      content += line(15, y + 10, 305) + text(20, y, row.what) + figure(132, y, row.count) + text(136, y, row.unit) +
                 figure(220, y, row.price) + figure(300, y, row.total);
    }
    // The sum stands at 180 between lines at 190 and 176. Its name begins at 186, left of prices
    // such as "85.00" that begin near 200, yet it belongs to their column and not to that of the
    // units: hence three empty cells before it.
    return rowsOf(content + line(15, y - 4, 305) + line(15, y - 18, 305) + text(186, y - 14, "VAT 20%") +
                  figure(300, y - 14, "368.40"));
  };
  EXPECT_EQ(rows("Unit"),
            "Work|Qty|Unit|Price|Total\nUnits|6|pcs|85.00|510.00\nWorktop|5.2|m|45.00|234.00\n"
            "Door|1|pc|90.00|90.00\nFitting|24|h|42.00|1008.00\n|||VAT 20%|368.40\n\n");
  // The same rows with another argument: count and unit are now one cell, "5.2 m". Whether the
  // units get a column thus hangs on the head above them.
  EXPECT_NE(rows("").find("\nWorktop|5.2 m|45.00"), std::string::npos);
}

// The head is set at the left, and the sum below the last line.
TEST(TableEnds, HeadsAndSumsBelongToTheRowsBetweenLines) {
  // The heads begin at 100 and 170 while the figures below end at 145 and 200, so neither edge of
  // a head lines up with its column. They stand at 250, above the top line at 246, outside the
  // ruled box.
  std::string content = text(20, 250, "Item") + text(100, 250, "Amount") + text(170, 250, "Price");
  const char* const names[] = {"Apples", "Pears", "Plums"};
  for (int i = 0; i < 3; ++i)
    content += text(20, 236 - 14 * i, names[i]) + figure(145, 236 - 14 * i, std::to_string(3 + i)) +
               figure(200, 236 - 14 * i, std::to_string(20 + i) + ".50");
  for (int i = 0; i < 4; ++i) content += line(15, 246 - 14 * i, 205);
  content += upright(15, 204, 246) + upright(90, 204, 246) + upright(155, 204, 246) + upright(205, 204, 246);
  // Twelve below the last line at 204 and outside all uprights. "Sum" at 120 falls between 90 and
  // 155, so it goes into the second column and the first stays empty. The figure is the true
  // total: 20.50 + 21.50 + 22.50.
  content += text(120, 192, "Sum") + figure(200, 192, "64.50");
  EXPECT_EQ(rowsOf(content), "Item|Amount|Price\nApples|3|20.50\nPears|4|21.50\nPlums|5|22.50\n|Sum|64.50\n\n");
}

// White parts the figures where the names above them have letters.
TEST(TableEnds, NamesWiderThanTheirFiguresHaveCells) {
  // A head such as "10,000" is about 24.5 wide and the columns are 27.5 apart, which leaves about
  // 3 of white. The figures below, like "10.5", leave about 12. Columns must be found in the rows
  // and then applied to the head.
  std::string content = text(20, 250, "Loans") + line(15, 262, 240) + line(15, 246, 240) + line(15, 176, 240);
  for (int i = 0; i < 4; ++i) content += figure(150 + 27.5 * i, 250, std::to_string(i + 1) + "0,000");
  for (int row = 0; row < 5; ++row) {
    content += text(20, 236 - 14 * row, "Year " + std::to_string(row + 1));
    for (int i = 0; i < 4; ++i) content += figure(150 + 27.5 * i, 236 - 14 * row, std::to_string(10 + i + row) + ".5");
  }
  // The 33 characters are exactly the first row, so this checks the head and leaves the rows below
  // open.
  EXPECT_EQ(rowsOf(content).substr(0, 33), "Loans|10,000|20,000|30,000|40,000");
}

// Each year stands above two columns: "2025" at 105 lies between "Sum" at 85 and "Share" at 125.
// The line at 260 parts the years from the head, so the table has to reach above it without mixing
// the two rows.
TEST(TableEnds, YearsStandAboveTheHead) {
  std::string content = text(105, 264, "2025") + text(185, 264, "2026") + text(20, 250, "Item") + text(85, 250, "Sum") +
                        text(125, 250, "Share") + text(165, 250, "Sum") + text(205, 250, "Share") + line(15, 260, 230) +
                        line(15, 246, 230) + line(15, 190, 230);
  const char* const names[] = {"Apples", "Pears", "Plums", "Nuts"};
  for (int row = 0; row < 4; ++row) {
    content += text(20, 236 - 14 * row, names[row]);
    for (int i = 0; i < 4; ++i)
      content += figure(100 + 40 * i + (i % 2 ? 5 : 0), 236 - 14 * row, std::to_string(20 + i + row) + ".5");
  }
  // Which cell a year takes is left open. Checked are that the year is kept, and that the head
  // begins a row of its own with five cells and the first row right after it.
  const std::string rows = rowsOf(content);
  EXPECT_NE(rows.find("2025"), std::string::npos) << rows;
  EXPECT_NE(rows.find("\nItem|Sum|Share|Sum|Share\nApples|20.5"), std::string::npos) << rows;
}

// Each name is drawn inside a clip from 20 to 78, and the numbers begin at 80. The long name would
// run to about 113 if nothing cut it, across the numbers. Its width has to be taken as ending at
// the clip, while its text is expected whole.
TEST(AlignedTables, WhatSpreadsheetsClipEndsInItsCell) {
  std::string content = text(20, 260, "Name") + text(80, 260, "Number") + text(150, 260, "Due");
  const char* const names[] = {"Miller", "A very long name of a firm", "Smith", "Jones", "Brown"};
  for (int i = 0; i < 5; ++i)
    content += "q 20 " + std::to_string(242 - 14 * i) + " 58 12 re W n " + text(20, 246 - 14 * i, names[i]) + "Q " +
               text(80, 246 - 14 * i, "4711-" + std::to_string(i)) + text(150, 246 - 14 * i, "01.02.2026");
  // Also on a page that lies on its side.
  for (const char* turn : {"", "0 1 -1 0 300 0 cm "}) {
    // The second matrix is a quarter turn that sends (x, y) to (300 - y, x), so the head at (20,
    // 260) lands at (40, 20). It stands in front of everything and outside each q and Q, so it
    // turns the clips along with the texts, and the same rows must result.
    EXPECT_EQ(rowsOf(turn + content),
              "Name|Number|Due\nMiller|4711-0|01.02.2026\nA very long name of a firm|4711-1|01.02.2026\n"
              "Smith|4711-2|01.02.2026\nJones|4711-3|01.02.2026\nBrown|4711-4|01.02.2026\n\n")
        << turn;
  }
}

// A line parts the addresses of an invoice from its items, which have more columns.
TEST(AlignedTables, ItemsBelowAddressesAreATableOfTheirOwn) {
  // Lines at 290 and 236 enclose the addresses, 236 and 218 the head, 218 and 160 the items. All
  // four are equally long, so their length doesn't tell where one table ends and the other begins.
  std::string content = line(15, 290, 385) + line(15, 236, 385) + line(15, 218, 385) + line(15, 160, 385);
  const char* const lines[][3] = {{"Order date: 7 May", "Bill to", "Ship to"},
                                  {"Invoice date: 9 May", "Anna Miller", "Tom Miller"},
                                  {"Order: 4711", "Harbour Road 14", "Mill Lane 3"},
                                  {"VAT: 29670869", "Bristol", "Cardiff"}};
  for (int i = 0; i < 4; ++i)
    for (int column = 0; column < 3; ++column) content += text(20 + 130 * column, 278 - 12 * i, lines[i][column]);
  // Six columns, 62 apart, against three that are 130 apart above. Taken together, the addresses
  // would be cut by columns that are not theirs, or the items would lose some.
  const char* const head[] = {"Item", "Colour", "Number", "Price", "Tax", "Total"};
  for (int column = 0; column < 6; ++column) content += text(20 + 62 * column, 224, head[column]);
  for (int i = 0; i < 4; ++i) {
    content += text(20, 206 - 12 * i, "Wheel") + text(82, 206 - 12 * i, "Red");
    for (int column = 2; column < 6; ++column) content += figure(40 + 62 * column, 206 - 12 * i, "12.50");
  }
  // How the addresses come out is left open; the head with six cells and the first item directly
  // below it are what counts.
  const std::string rows = rowsOf(content);
  EXPECT_NE(rows.find("Item|Colour|Number|Price|Tax|Total\nWheel|Red|12.50|12.50|12.50|12.50\n"), std::string::npos)
      << rows;
}

// Number, price and total stand on the first line of an item, and two more lines follow in the
// second column alone. They must join the cell above them rather than become rows with empty
// cells.
TEST(ItemTables, LinesBelowAnItemDescribeIt) {
  std::string content = text(20, 280, "No") + text(60, 280, "Description") + text(220, 280, "Price") +
                        text(300, 280, "Total") + line(15, 274, 330);
  for (int i = 0; i < 3; ++i) {
    const double y = 255 - 56 * i;
    content += figure(30, y, std::to_string(i + 1)) + text(60, y, "Room " + std::to_string(7 + i) + " with a view") +
               figure(240, y, "12.50") + figure(320, y, "25.00") + text(60, y - 14, "Two nights, and breakfast") +
               text(60, y - 28, "Guest: Miller");
  }
  const auto item = [](const char* number, const char* room) {
    return std::string(number) + "|Room " + room + " with a view Two nights, and breakfast Guest: Miller|12.50|25.00\n";
  };
  EXPECT_EQ(rowsOf(content), "No|Description|Price|Total\n" + item("1", "7") + item("2", "8") + item("3", "9") + "\n");
}

// Offices of a company, each with its address: a new line in one moves nothing in the columns beside it.
TEST(FigureCells, AddressesThatEndAtOtherHeightsAreNoTable) {
  // Sets each list of texts as a column, 120 apart, from height 280 down in steps of 10. An empty
  // entry draws nothing and moves down by `white`, so it is the gap between two addresses.
  const auto columns = [](const std::vector<std::vector<std::string>>& texts, double white) {
    std::string content;
    for (std::size_t column = 0; column < texts.size(); ++column) {
      double y = 280;
      for (const std::string& each : texts[column]) {
        if (each.empty())
          y -= white;
        else
          content += text(20 + 120 * static_cast<double>(column), y, each), y -= 10;
      }
    }
    return content;
  };
  const std::vector<std::vector<std::string>> offices{
      {"BETHLEHEM", "44 E BROAD ST", "BETHLEHEM PA 18018",   "610-861-2000",        "",
       "CHESTER",   "SECOND FL",     "419 AVENUE OF STATES", "CHESTER PA 19013",    "610-619-8018",
       "",          "ERIE",          "448 W 11TH ST",        "ERIE PA 16501",       "814-871-4491",
       "",          "GREENSBURG",    "15 W THIRD ST",        "GREENSBURG PA 15601", "724-832-5283"},
      {"JOHNSTOWN",
       "425 MAIN ST",
       "JOHNSTOWN PA 15901",
       "814-533-2495",
       "",
       "NORRISTOWN",
       "SECOND FL",
       "STONY CREEK CENTER",
       "151 W MARSHALL ST",
       "NORRISTOWN PA 19401",
       "610-270-1780",
       "",
       "PHILADELPHIA",
       "110 N 8TH ST",
       "PHILADELPHIA PA 19107",
       "215-560-2056",
       "",
       "READING",
       "STE 239",
       "READING PA 19602"},
      {"PITTSBURGH", "411 7TH AVE", "PITTSBURGH PA 15219", "412-565-7540", "", "SCRANTON", "207 WYOMING AVE",
       "SCRANTON PA 18503", "570-963-4585", "", "SUNBURY", "535 CHESTNUT ST", "SUNBURY PA 17801", "570-988-5520", "",
       "HARRISBURG", "LOBBY", "STRAWBERRY SQ", "HARRISBURG PA 17128"}};
  // With no white between addresses, all columns keep the same steps and their texts stand level,
  // which does make a table. With a white of 8 the third addresses begin at 174, 164 and 184, and
  // no table may be found. The pair shows that the heights decide, not the words.
  EXPECT_NE(rowsOf(columns(offices, 0)), "") << "in rows";
  EXPECT_EQ(rowsOf(columns(offices, 8)), "");
}

// A label followed by a number could be read as a sum and its value. Here the year must stay in
// the cell of its name, and the head keeps an empty first cell because nothing stands above the
// names of the rows.
TEST(FigureCells, AYearInTheNameOfAColumnIsNoSumWithItsLabel) {
  std::string content = text(98, 250, "Budget 2025") + text(170, 250, "Spent 2025");
  // Declared in the head of the loop, y lives through all passes and is lowered at the end of
  // each: 236, 224, 212, 200.
  for (int y = 236; const char* name : {"Sponsors", "Food", "Tickets", "Security"}) {
    content += text(20, y, name) + figure(148, y, "12,000") + figure(220, y, "9,200");
    y -= 12;
  }
  EXPECT_EQ(rowsOf(content),
            "|Budget 2025|Spent 2025\nSponsors|12,000|9,200\nFood|12,000|9,200\nTickets|12,000|9,200\n"
            "Security|12,000|9,200\n\n");
}

// The next line as long as theirs is that above the foot of the page.
TEST(AlignedTables, TextBelowTheLastLineIsNoRow) {
  std::string content = text(20, 280, "Item") + text(160, 280, "Quantity") + text(230, 280, "Rate") +
                        text(276, 280, "Amount") + line(15, 275, 305);
  for (int y = 265; const char* name : {"Slabs", "Steps to the lawn", "Beds", "Apple tree"}) {
    content += text(20, y, name) + figure(190, y, "32") + figure(246, y, "14.00") + figure(303, y, "448.00") +
               line(15, y - 5, 305);
    y -= 15;
  }
  // The sum follows the last row at the usual step of 15, whereas the terms begin 35 further down.
  // The line at 30 is as long as those of the table, so a table taken to reach the next such line
  // would swallow the terms.
  content += text(20, 205, "Total") + figure(303, 205, "1792.00") + text(20, 170, "Our terms") +
             text(20, 158, "The work takes eight days.") +
             text(20, 146, "One third is due when the work begins, and the rest within 14 days.") +
             text(20, 134, "Plants that do not grow are replaced.") + line(15, 30, 305);
  EXPECT_EQ(rowsOf(content),
            "Item|Quantity|Rate|Amount\nSlabs|32|14.00|448.00\nSteps to the lawn|32|14.00|448.00\n"
            "Beds|32|14.00|448.00\nApple tree|32|14.00|448.00\nTotal|||1792.00\n\n");
}

// There is no more white around it than between the lines of a cell.
TEST(AlignedTables, ABoldLineBetweenRowsIsNoPartOfTheRowAbove) {
  // One row: a name at 12 and its value at 100. The line between columns is never drawn.
  const auto row = [](int y, const char* name, const char* value) {
    return tablepages::text(12, y, name) + tablepages::text(100, y, value);
  };
  std::string content = "BT /B 8 Tf 12 60 Td (DRIVETRAIN) Tj ET " + row(90, "Model", "Yanmar") +
                        row(80, "Fuel", "Diesel") + row(70, "Cooling", "Water") + row(50, "Gears", "Two") +
                        row(40, "Speed", "Slow") + row(30, "Brake", "Disc");
  // All texts are 10 apart, but no line is drawn at 67 or 57. The box from 77 to 47 thus holds
  // "Cooling", the bold line and "Gears", which must come out as three rows, the bold one with an
  // empty second cell.
  for (const int y : {87, 77, 47, 37, 27}) content += tablepages::line(10, y, 140);
  EXPECT_EQ(tablepages::rowsOf(content),
            "Model|Yanmar\nFuel|Diesel\nCooling|Water\nDRIVETRAIN|\nGears|Two\nSpeed|Slow\nBrake|Disc\n\n");
}

// Below it stands a table with other columns.
TEST(RuledTables, ThoseToBeFilledInMayHaveASum) {
  std::string content;
  // The head lies between 280 and 265, five empty rows between 265 and 215, and the sum between
  // 215 and 200. Rows without any text must be kept, since the lines prove them.
  for (const int y : {280, 265, 255, 245, 235, 225, 215, 200}) content += line(15, y, 305);
  // The uprights at 70, 130 and 180 stop at 215, above the sum; those at 15, 240 and 305 go on to
  // 200. The row of the sum therefore has two cells, not five.
  for (const int x : {15, 70, 130, 180, 240, 305}) content += upright(x, x == 15 || x > 200 ? 200 : 215, 280);
  content += text(20, 270, "Date") + text(75, 270, "Use") + text(135, 270, "Miles") + text(185, 270, "Receipt") +
             text(245, 270, "Amount") + text(170, 205, "Total claimed") + text(15, 185, "Pay me by:") +
             text(80, 185, "transfer") + text(140, 185, "cheque");
  // A second ruled table, with its own upright at 220. The line of choices at 185 lies between the
  // two, in no box, and is expected in neither table.
  for (const int y : {175, 160, 145, 130}) content += line(15, y, 305);
  for (const int x : {15, 220, 305}) content += upright(x, 130, 175);
  for (int y = 165; const char* name : {"Allowance", "Car", "Overnight stay"}) {
    content += text(20, y, name) + text(225, y, y == 165 ? "Rate" : "45.00");
    y -= 15;
  }
  // Four bars part five empty cells, one such row for each of the five left to be filled in.
  const std::string empty = "||||\n";
  EXPECT_EQ(rowsOf(content), "Date|Use|Miles|Receipt|Amount\n" + empty + empty + empty + empty + empty +
                                 "Total claimed|\n\nAllowance|Rate\nCar|45.00\nOvernight stay|45.00\n\n");
}

// As programs print them that set all letters as wide as each other.
TEST(FigureCells, ANameMayBeginLeftOfAllThatStandsBelowIt) {
  // Sets a word in a size and at places given in fractions, which the texts of the other tests do
  // without. to_string writes them with six decimals.
  const auto word = [](double x, double y, const std::string& letters) {
    return "BT /F 10.3 Tf " + std::to_string(x) + " " + std::to_string(y) + " Td (" + letters + ") Tj ET ";
  };
  const double columns[] = {64.6, 99, 139.1, 179.2, 213.5};  // of figures
  // "Status" begins at 24.5, while the words below it begin at 52 and 44. It must still head their
  // column and not get one of its own to the left.
  std::string content = word(24.5, 252, "Status") + word(74, 252, "Age");
  // These heads begin 16 right of the figures in their columns: "V1" at 115 above figures that
  // begin at 99. Neither the left edges nor even steps between columns help to match them.
  for (int i = 1; i < 5; ++i) content += word(columns[i] + 16, 252, "V" + std::to_string(i));
  for (int row = 0; row < 7; ++row) {
    const double y = 238.85 - 13.15 * row;
    content += word(row ? 44 : 52, y, row ? "CC" : "P");
    for (int i = 0; i < 5; ++i) content += word(columns[i], y, std::to_string(23646 + 1111 * row + 7 * i));
  }
  const std::string rows = rowsOf(content);
  // Checks the head, the first row and the start of the second; the later rows are left open.
  EXPECT_TRUE(rows.starts_with("Status|Age|V1|V2|V3|V4\nP|23646|23653|23660|23667|23674\nCC|24757|")) << rows;
}
