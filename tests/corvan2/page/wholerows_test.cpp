// What stands on one line is one row, whatever is drawn around it.
#include "corvan2/page/tables/wholerows.h"

#include <gtest/gtest.h>

#include "tests/corvan2/tablepages.h"

using namespace tablepages;

// Only the head has lines between its columns.
TEST(WholeRows, NoneOfThemShareACellBetweenTheLinesOfAFrame) {
  // The frame reaches from 160 to 285 and the head ends at 265. The four inner uprights stand only
  // between 265 and 285, so below the head the columns have to be told from where the texts stand.
  std::string content = line(10, 285, 390) + line(10, 265, 390) + line(10, 160, 390), expected;
  for (const double x : {10, 390}) content += upright(x, 160, 285);
  for (const double x : {80, 130, 220, 330}) content += upright(x, 265, 285);
  for (const auto& [x, name] :
       {std::pair(14, "Number"), {84, "Date"}, {134, "Payee"}, {224, "Purpose"}, {334, "Sum"}}) {
    content += text(x, 272, name);
    expected += (expected.empty() ? "" : "|") + std::string(name);
  }
  for (int row = 0; row < 5; ++row) {
    // First lines stand at 250, 231, 212, 193 and 174. The second line of a purpose is 8 lower, so
    // the last one, at 166, is still above the frame's bottom at 160.
    const double y = 250 - 19 * row;
    const std::string number = "DH" + std::to_string(201 + row), sum = std::to_string(920 + row) + ".68";
    content += text(14, y, number) + text(84, y, "05/03/2019") + text(134, y, "Travel card") +
               text(224, y, "Transport") + figure(386, y, sum) + text(224, y - 8, "Fare to Boise and back");
    // Both lines of the purpose are expected in one cell, joined by a space: a row that was split
    // in two would show here as a further line.
    expected.append("\n")
        .append(number)
        .append("|05/03/2019|Travel card|Transport Fare to Boise and back|")
        .append(sum);
  }
  EXPECT_EQ(rowsOf(content), expected + "\n\n");
}

// A statement of a bank says in many lines what a sum was for.
TEST(WholeRows, GoOnBelowTextsOfManyLines) {
  // Nineteen lines in steps of 10 go from 270 down to 90, which stays on the page of 300 points.
  constexpr int kLines[] = {1, 7, 2, 6, 3};
  std::string content = text(20, 285, "Date") + text(80, 285, "Purpose") + text(316, 285, "Sum"),
              expected = "Date|Purpose|Sum\n";
  double y = 270;
  for (int entry = 0; entry < 5; ++entry) {
    const std::string date = "0" + std::to_string(entry + 1) + ".12.14", sum = std::to_string(entry + 12) + ".50";
    content += text(20, y, date) + figure(330, y, sum);
    // The height runs on from entry to entry, so no wider gap tells where one ends. Only the date
    // and the sum mark the first line of an entry.
    for (int i = 0; i < kLines[entry]; ++i, y -= 10) {
      const std::string words =
          (entry == 0 ? "Transfer from another country, by post " : "Number ") + std::to_string(10 * entry + i);
      content += text(80, y, words);
      if (i == 1) content += text(18, y, "(" + date + ")");
      // A line of text is a row of its own here. The second one has the date in brackets as its
      // first cell, later ones have none, and both end with "|" because their cell for the sum is
      // empty.
      expected += i == 0   ? date + '|' + words + '|' + sum + '\n'
                  : i == 1 ? '(' + date + ")|" + words + "|\n"
                           : '|' + words + "|\n";
    }
  }
  EXPECT_EQ(rowsOf(content), expected + "\n");
}

// No table for people, but what a bill is about: spreadsheets have all of it, line by line.
TEST(WholeRows, SumsBesideEachOtherHaveAPlaceInSpreadsheets) {
  std::string content;
  // Only the rows at 100 are level with each other. The others, at 87 and 68 on the left and 76,
  // 63 and 50 on the right, share no height.
  for (const auto& [y, name] : {std::pair(100, "Without tax"), {87, "Tax 21 %"}, {68, "In all"}})
    content += text(20, y, name) + figure(120, y, std::to_string(500 + y) + ".36");
  for (const auto& [y, name] : {std::pair(100, "Subtotal"), {76, "To pay"}, {63, "By card"}, {50, "Postage"}})
    content += text(220, y, name) + figure(340, y, std::to_string(700 + y) + ".97");
  const EditedPage edited(pageOf(content));
  const VNKPage page = vnkPageAnalyse(edited.page());
  // The tables are copied because the page is constant and vnkPageAddRows extends the list it is
  // given.
  std::vector<VNKTableArea> tables = page.tables;
  vnkPageAddRows(page, tables);
  ASSERT_EQ(tables.size(), 1U);
  EXPECT_EQ(tables[0].grid.columns.size(), 5U);
  for (const VNKWord& word : page.words) {
    if (word.blank) continue;
    EXPECT_GE(vnkGridFindCell(tables[0].grid, vnkWordGetMiddle(word)), 0);
  }
}

// The name of two rows stands in the middle of both, where a line parts the cells beside it.
TEST(WholeRows, BordersOfCellsAreNoFractions) {
  // The line at 238 starts at 120, so the first column has one cell over the height of both rows.
  std::string content = line(20, 250, 240) + line(120, 238, 240) + line(20, 226, 240);
  for (const double x : {20, 120, 180, 240}) content += upright(x, 226, 250);
  content += text(24, 236, "Found in all of the towns") + text(124, 241, "High") + text(124, 229, "Low") +
             text(184, 241, "5%") + text(184, 229, "8%");
  const EditedPage edited(pageOf(content));
  const VNKPage page = vnkPageAnalyse(edited.page());
  // Five texts are drawn and five lines expected: "High" above "Low", with a stroke between them,
  // must not become one.
  EXPECT_EQ(page.lines.size(), 5U);
  // The tall cell is listed once, with the first row, so the second row begins with "Low" and has
  // no empty cell before it.
  EXPECT_EQ(rowsOf(content), "Found in all of the towns|High|5%\nLow|8%\n\n");
}
