// Lines and tables of forms that wait to be filled in, as exports read them.
#include <algorithm>
#include <array>

#include "tests/corvan2/readcontents.h"
#include "tests/corvan2/tablepages.h"

namespace {

using tablepages::line, tablepages::text, tablepages::upright;

// All tables, a row in a line.
std::string tablesOf(const std::string& page) {
  // Each cell ends with "|", or with its width between two bars if it spans several columns:
  // "Tax|3|" is one cell across three. Empty cells leave bars side by side, and an empty line
  // closes each table. Texts outside of tables are left out, so a page without tables gives an
  // empty string.
  std::string all;
  for (const DItem& item : readPages({page}).items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) continue;
    for (const auto& row : table->rows) {
      for (const VNKTableCell& cell : row) {
        for (const DItem& each : cell.items) all += istrtoUTF8(textOf(each));
        std::ranges::replace(all, '\t', ' ');
        all += cell.columnSpan > 1 ? "|" + std::to_string(cell.columnSpan) + "|" : "|";
      }
      all += "\n";
    }
    all += "\n";
  }
  return all;
}

}  // namespace

TEST(FormTables, LettersBelowANumberAreLinesToo) {
  // The uprights at 220 and 240 bound the narrow box of the number. The amount beside it has no
  // upright at its right, only lines that end at 284, and still has to become an empty cell.
  std::string page = upright(220, 84, 170) + upright(240, 84, 170) + line(220, 84, 284) + line(220, 170, 284);
  double y = 160;
  for (const std::array<const char*, 3>& each :
       std::initializer_list<std::array<const char*, 3>>{{"1a", "Investment", "1a"},
                                                         {"b", "Research", "1b"},
                                                         {"c", "Housing", "1c"},
                                                         {"2", "Add these lines", "2"}}) {
    // The name begins with "b" while its box says "1b", so the two agree only if the number is
    // carried on from "1a" above.
    page += text(24, y, each[0]) + text(40, y, each[1]) + text(223, y, each[2]) + line(220, y - 4, 284);
    y -= 20;
  }
  EXPECT_EQ(tablesOf(page), "1a Investment|1a||\nb Research|1b||\nc Housing|1c||\n2 Add these lines|2||\n\n");
}

// "16" beside "16" is no line of a form where nothing says what is written there.
TEST(FormTables, FiguresThatCountUpAreNoLines) {
  // The number stands at both sides as in a form, but between them is only an amount, such as
  // 1,450 or 1,475, and no words.
  std::string page = upright(220, 24, 170) + upright(240, 24, 170);
  for (int i = 0; i < 6; ++i) {
    const double y = 150 - 20 * i;
    const std::string number = std::to_string(16 + i);
    page += text(24, y, number) + text(90, y, "1," + std::to_string(450 + 25 * i)) + text(225, y, number);
  }
  // Taken for a form, the number and the amount would be joined into one name, "16 1,450".
  EXPECT_EQ(tablesOf(page).find("16 1,450"), std::string::npos) << tablesOf(page);
}

// Some lines have a box of their own before the column of all others.
TEST(FormTables, BoxesWithinALineAreItsCells) {
  // The three inner uprights reach from 104 to 150 only, which is beside the second and third line
  // at 140 and 120. The other lines have just the column at 220.
  std::string page = upright(220, 64, 170) + upright(240, 64, 170) + upright(140, 104, 150) + upright(160, 104, 150) +
                     upright(200, 104, 150) + line(140, 104, 284);
  double y = 160;
  for (int i = 1; i <= 5; ++i) {
    const bool inner = i == 2 || i == 3;
    const std::string number = std::to_string(i);
    page += text(24, y, number) + text(40, y, "Amount") + text(inner ? 145 : 225, y, number) + line(220, y - 4, 284);
    if (i == 2) page += text(165, y, "113,700");
    y -= 20;
  }
  const std::string tables = tablesOf(page);
  // The second line has its amount filled in and the third is empty, so both kinds of inner box
  // are looked for.
  EXPECT_NE(tables.find("|2|113,700|"), std::string::npos) << tables;
  EXPECT_NE(tables.find("|3||"), std::string::npos) << tables;
}

// Its lines run across the whole form.
TEST(FormTables, TitlesBetweenLinesAreRows) {
  // The uprights break off between 104 and 84, where the title stands at 90. Nothing parts that
  // strip, so it is expected as one cell across all three columns.
  std::string page = upright(220, 104, 170) + upright(240, 104, 170) + upright(220, 24, 84) + upright(240, 24, 84) +
                     line(20, 104, 284) + line(20, 84, 284) + text(120, 90, "Tax");
  for (int i = 0; i < 6; ++i) {
    // The first three lines stand at 150, 130 and 110, the others at 70, 50 and 30, which leaves
    // the strip of the title free.
    const double y = (i < 3 ? 150 : 130) - 20 * i;
    const std::string number = std::to_string(i + 1);
    page += text(24, y, number) + text(40, y, "Amount") + text(225, y, number);
    // The third line would end at 110 - 6 = 104, where the line across the whole form is drawn
    // already.
    if (i != 2) page += line(220, y - 6, 284);
  }
  EXPECT_EQ(tablesOf(page),
            "1 Amount|1||\n2 Amount|2||\n3 Amount|3||\nTax|3|\n4 Amount|4||\n5 Amount|5||\n6 Amount|6||\n\n");
}

TEST(FormTables, LinesInTwoColumnsAreTwoTables) {
  std::string page;
  for (const double left : {20.0, 155.0}) page += upright(left + 105, 84, 170) + upright(left + 118, 84, 170);
  const std::array expenses = {"Fees", "Rent", "Wages", "Travel", "Paper", "Taxes", "Meals", "Other"};
  for (int i = 0; i < 8; ++i) {
    // "Taxes" is set 4 lower than "Rent" beside it, at 136 instead of 140, so the rows of the two
    // columns do not quite match.
    const double left = i < 4 ? 20 : 155, y = 160 - 20 * (i % 4) - (i == 5 ? 4 : 0);
    const std::string number = std::to_string(i + 1);
    page += text(left, y, number) + text(left + 14, y, expenses[static_cast<std::size_t>(i)]) +
            text(left + 108, y, number) + line(left + 105, y - 4, left + 130);
  }
  // The empty line between 4 and 5 shows that these are two tables, each read down to its end.
  EXPECT_EQ(
      tablesOf(page),
      "1 Fees|1||\n2 Rent|2||\n3 Wages|3||\n4 Travel|4||\n\n5 Paper|5||\n6 Taxes|6||\n7 Meals|7||\n8 Other|8||\n\n");
}

// The figures at the axes of two charts stand twice, too.
TEST(FormTables, AxesOfChartsAreNoLinesOfAForm) {
  std::string page;
  for (const double left : {20.0, 160.0}) {
    page += upright(left + 20, 60, 180) + upright(left + 110, 60, 180);
    // Both charts have the same figures, 50 down to 0 in steps of 10, at the same heights, so each
    // stands twice in its row as the number of a line would.
    for (int i = 0; i < 6; ++i) page += text(left, 170 - 20 * i, std::to_string(50 - 10 * i));
  }
  EXPECT_EQ(tablesOf(page).find("||"), std::string::npos) << "the chart is no box to fill in";
}

TEST(FormTables, WhatAProgramWroteOntoThePageIsNotSaidTwice) {
  // The text is drawn at 90, inside the field from 85 to 190 that holds the same value.
  PdfBuilder pdf = withAnnots("BT /F 10 Tf 10 80 Td (Limit) Tj 80 0 Td (113,700) Tj ET", "5 0 R");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(113,700)/DA(/F 10 Tf)/Rect[85 76 190 92]>>");
  std::string all;
  // The lambda gets itself as an argument in order to call itself for the cells of tables, so a
  // second copy is found wherever it was put.
  const auto read = [&all](const auto& self, const std::vector<DItem>& items) -> void {
    for (const DItem& item : items) {
      if (std::holds_alternative<ParaInfo>(item.what)) all += istrtoUTF8(textOf(item)) + "|";
      if (const auto* table = std::get_if<VNKTable>(&item.what))
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row) self(self, cell.items);
    }
  };
  read(read, readFile(pdf).items);
  // The first and the last place are the same only if there is no second one. They would also be
  // the same if the text were missing, which the next check rules out.
  EXPECT_EQ(all.find("113,700"), all.rfind("113,700")) << all;
  EXPECT_NE(all.find("113,700"), std::string::npos) << all;
}

// Each letter stands by itself, as browsers print them, and descriptions between the entries.
TEST(FormTables, NamesWithTheirPricesAreAList) {
  std::string page = "BT /F 14 Tf 20 180 Td (Starters) Tj ET ";
  double y = 160;
  for (const std::array<const char*, 2>& each : std::initializer_list<std::array<const char*, 2>>{
           {"Soup", "7.50"}, {"Trout", "11.00"}, {"Salad", "9.50"}, {"Cheese", "12.00"}}) {
    page +=
        text(20, y, each[0]) + "BT /F 6 Tf 20 " + std::to_string(y - 9) + " Td (With bread, and some butter) Tj ET ";
    double right = 280;
    // Goes from the last letter to the first, moving left by the width of each in Helvetica at 8:
    // 4.448 for a figure, 2.224 for the point. For "7.50" the places are 280, 275.552, 271.104 and
    // 268.88.
    for (std::size_t i = std::string_view(each[1]).size(); i-- > 0; right -= each[1][i] == '.' ? 2.224 : 4.448)
      page += tablepages::figure(right, y, std::string(1, each[1][i]));
    y -= 28;
  }
  // The description is part of the cell of its name and makes no row, and the heading spans both
  // columns.
  EXPECT_EQ(tablesOf(page),
            "Starters|2|\nSoupWith bread, and some butter|7.50|\nTroutWith bread, and some butter|11.00|\n"
            "SaladWith bread, and some butter|9.50|\nCheeseWith bread, and some butter|12.00|\n\n");
}

// Their texts have no lines between them, but their boxes do.
TEST(FormTables, NumberedLinesStandInTheRowsOfTheirBoxes) {
  // The lines between the rows begin at 180, so nothing parts the questions at the left. Their
  // rows have to come from the boxes beside them.
  std::string page = upright(20, 60, 180) + upright(180, 60, 180) + upright(230, 60, 180) + upright(280, 60, 180) +
                     line(20, 180, 280) + line(20, 60, 280) + text(190, 165, "Yes") + text(240, 165, "No");
  for (const int y : {160, 140, 120, 100, 80}) page += line(180, y, 280);
  const char* lines[] = {"7a Do you keep a book?", "b Do you drive home?", "8 Is it yours?"};
  for (int i = 0; i < 3; ++i) page += text(24, 145 - 20 * i, lines[i]);
  // The two lowest rows have no question and are expected with the cells of their boxes only.
  EXPECT_EQ(tablesOf(page),
            "|Yes|No|\n7a Do you keep a book?|||\nb Do you drive home?|||\n8 Is it yours?|||\n||\n||\n\n");
}

TEST(FormTables, EmptyOnesMayHaveTwoLinesOfNames) {
  // The uprights at 80 and 215 end at 160, below the first row of names. "Child" and "Paid by"
  // therefore span two columns each, and the second row names all four.
  std::string page = line(20, 180, 280) + upright(20, 60, 180) + upright(280, 60, 180) + upright(150, 60, 180) +
                     upright(80, 60, 160) + upright(215, 60, 160) + text(24, 166, "Child") + text(154, 166, "Paid by") +
                     text(24, 146, "Name") + text(84, 146, "Number") + text(154, 146, "Mother") +
                     text(219, 146, "Father");
  for (const int y : {160, 140, 120, 100, 80, 60}) page += line(20, y, 280);
  EXPECT_EQ(tablesOf(page), "Child|2|Paid by|2|\nName|Number|Mother|Father|\n||||\n||||\n||||\n||||\n\n");
}

TEST(FormTables, ATotalFartherRightIsTheLastLine) {
  std::string page = upright(180, 80, 180) + upright(230, 60, 180) + upright(280, 60, 180) + line(230, 60, 280);
  for (int i = 0; i < 5; ++i) {
    const std::string number = std::to_string(i + 1);
    // The first four numbers stand at 170, left of all boxes. That of the total stands at 220,
    // between the uprights at 180 and 230, where the other lines have their first box.
    page += text(24, 165 - 20 * i, number) + text(40, 165 - 20 * i, i < 4 ? "Amount" : "Total") +
            text(i < 4 ? 170 : 220, 165 - 20 * i, number);
    if (i < 4) page += line(180, 160 - 20 * i, 280);
  }
  const std::string tables = tablesOf(page);
  // The total keeps an empty cell where the others have their number, so its own number falls into
  // the next column.
  EXPECT_NE(tables.find("4 Amount|4|||\n5 Total||5||"), std::string::npos) << tables;
}

// Lines stand between the parts of such a form only, whose names are at the left.
TEST(FormTables, NumbersInACellOfTheirOwnStandBesideTheirLines) {
  std::string page;
  // With lines at 170, 110 and 50 only, each part holds three numbered lines that nothing drawn
  // keeps apart.
  for (const double x : {20.0, 70.0, 86.0, 284.0}) page += upright(x, 50, 170);
  for (const double y : {170.0, 110.0, 50.0}) page += line(20, y, 284);
  for (int i = 0; i < 6; ++i) {
    const double y = 158 - 20 * i;
    const std::string number = std::to_string(i + 1) + ".";
    page += text(72, y, number) + text(90, y, "Amount that you have paid " + number);
    if (i % 3 == 0) page += text(24, y, i == 0 ? "Taxes" : "Gifts");
  }
  // The name covers all three rows of its part, so the second and third row begin with their
  // number and have one cell less.
  EXPECT_EQ(tablesOf(page),
            "Taxes|1.|Amount that you have paid 1.|\n2.|Amount that you have paid 2.|\n"
            "3.|Amount that you have paid 3.|\nGifts|4.|Amount that you have paid 4.|\n"
            "5.|Amount that you have paid 5.|\n6.|Amount that you have paid 6.|\n\n");
}
