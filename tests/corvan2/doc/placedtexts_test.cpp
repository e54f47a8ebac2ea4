// Texts that stand beside each other in exports, without lines between them.
#include <cmath>
#include <set>

#include "tests/corvan2/readcontents.h"

TEST(PlacedTexts, WhatALabelSaysGoesOnUpToTheNextOne) {
  // The labels stand at 170, 134 and 110, the texts at each 12 points from 170 down to 110. Those
  // at 170, 158 and 146 belong to the first label, 134 and 122 to the second and 110 to the last,
  // which gives 3, 2 and 1.
  const std::string labels = "BT /F 10 Tf 20 170 Td (Writing) Tj 0 -36 Td (Reading) Tj 0 -24 Td (Cinema) Tj ET";
  std::string texts = "BT /F 10 Tf 12 TL 80 170 Td ";
  for (const char* line : {"The first steps.", "Figures for all.", "Books about numbers, and about what they are for.",
                           "Essays.", "Myths of the north.", "Comedies."})
    texts += "(" + std::string(line) + ") Tj T* ";
  // The labels are drawn after all of the texts, so the pairs show in the places and not in the
  // order of the page.
  const VNKContent content = readPages({texts + "ET " + labels});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  ASSERT_EQ(table->rows.size(), 3U);
  for (const auto& [row, count] : {std::pair(0, 3U), {1, 2U}, {2, 1U}})
    EXPECT_EQ(table->rows[static_cast<std::size_t>(row)][1].items.size(), count) << row;
}

TEST(PlacedTexts, NamesStandBelowTheirHeadingAndNotTheirNumbers) {
  // The heading is at 50, level with the names, while the numbers below it stand at 20.
  std::string page = "BT /F 10 Tf 1 0 0 1 50 170 Tm (Name) Tj 1 0 0 1 200 170 Tm (Class) Tj ";
  for (const auto& [y, number, name, form] : {std::tuple("156", "1.", "Elif Demir", "3b"),
                                              {"142", "2.", "Noah Jenkins", "3a"},
                                              {"128", "3.", "Piotr Nowak", "3b"}})
    page += std::string("1 0 0 1 20 ") + y + " Tm (" + number + ") Tj 1 0 0 1 50 " + y + " Tm (" + name +
            ") Tj 1 0 0 1 200 " + y + " Tm (" + form + ") Tj ";
  const VNKContent content = readPages({page + "ET"});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  // 50 - 20 makes 30 points from the left edge of the table, and the heading has no number before
  // it that would fill them.
  for (const DItem& item : table->rows[0][0].items)
    EXPECT_NEAR(std::get<ParaInfo>(item.what).props.start, 30, 1) << istrtoUTF8(textOf(item));
}

TEST(PlacedTexts, TheDateBelowAnAddressTakesNoMoreWhiteThanItHad) {
  // "Shelford" at 156 and the heading at 126 are 30 points apart, and the date at 142 stands at
  // the right between them. Any white that it brought along would come on top of what the address
  // has already.
  const VNKContent content = readPages(
      {"BT /F 10 Tf 12 TL 20 180 Td (Mr and Mrs Green) Tj T* (7 Orchard Rise) Tj T* (Shelford) Tj ET BT /F 14 Tf 20 "
       "126 Td (Offer of May) Tj ET BT /F 10 Tf 212 142 Td (Shelford, 14 May) Tj ET BT /F 10 Tf 12 TL 20 108 Td (We "
       "thank you for your letter, and can do all of this for you from) Tj T* (June on.) Tj ET"},
      {.sides = true, .grounds = true});
  ASSERT_GE(content.items.size(), 3U);
  // Sums the white behind the paragraphs above the heading; `box.bottom > 126` leaves out what
  // stands lower. The limit of 18 is the 30 points less a line of 12.
  double white = 0;
  for (const DItem& item : content.items)
    if (const auto* para = std::get_if<ParaInfo>(&item.what); para && item.box.bottom > 126)
      white += para->props.spaceAfter;
  EXPECT_LT(white, 18);
}

// "Street, town", "telephone" and "address of its page" at the right of a letterhead, all of them flush right.
TEST(PlacedTexts, ALetterheadKeepsAllOfItsLines) {
  // The three lines begin at 150, 187.2 and 182.6, so their left edges don't show that they belong
  // together.
  const VNKContent content = readPages(
      {"BT /F 10 Tf 20 180 Td (Surveyors) Tj ET BT /F 10 Tf 150 180 Td (33 Friar Street, RG1) Tj 37.2 -14 Td (0118 "
       "55501) "
       "Tj -4.6 -14 Td (mail@bell.ex) Tj ET BT /F 10 Tf 12 TL 20 100 Td (Thank you for your letter of May.) Tj ET"});
  ASSERT_EQ(content.items.size(), 2U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  EXPECT_EQ(table->rows[0][1].items.size(), 3U);
}

TEST(PlacedTexts, TextsAboveAndBelowThemAreNoFartherAwayThanLinesAre) {
  // The lines are 14 apart throughout, at 180, 166 and 152. T* starts from the line that Td has
  // moved, so -200 0 Td has to lead back to 20 before it.
  const VNKContent content = readPages(
      {"BT /F 10 Tf 14 TL 20 180 Td (Northbank School) Tj T* (Teacher) Tj 200 0 Td (2019 to 2026) Tj -200 0 Td T* "
       "(French and music in all classes of the school) Tj ET"});
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_LT(std::get<ParaInfo>(content.items[0].what).props.spaceAfter, 2);
  ASSERT_TRUE(std::holds_alternative<VNKTable>(content.items[1].what));
  EXPECT_LT(std::get<VNKTable>(content.items[1].what).spaceAfter, 2);
}

TEST(PlacedTexts, NamesInTheMarginAreReadWithTheirTextAndNotBeforeWhatStandsAboveIt) {
  std::string page = "BT /F 8 Tf 9 TL ";
  int top = 180;
  // Blocks of three lines, 27 points for each block. The first line is indented by 10, and every
  // second block has a name to the left of it; where the name is empty nothing is drawn.
  for (const auto& [name, left, first] : {std::tuple("", "", "One"),
                                          {"get", "48", "Two"},
                                          {"", "", "Three"},
                                          {"store", "40", "Four"},
                                          {"", "", "Five"},
                                          {"copyall", "32", "Six"}}) {
    const std::string line = std::to_string(top), next = std::to_string(top - 9);
    if (*name) page += std::string("1 0 0 1 ") + left + " " + line + " Tm (" + name + ") Tj ";
    page += "1 0 0 1 80 " + line + " Tm (" + first + " begins a text that goes on and on to the end) Tj 1 0 0 1 70 " +
            next + " Tm (of its line and then to the end of the next one too) Tj T* (and ends there.) Tj ";
    top -= 27;
  }
  // A table is written as "named", other items with their first four letters. "One " ends in a
  // blank and gets another one here, hence the two in the expected order.
  std::string order;
  for (const DItem& item : readPages({page + "ET"}).items)
    order += std::holds_alternative<VNKTable>(item.what) ? "named " : istrtoUTF8(textOf(item).substr(0, 4)) + " ";
  EXPECT_EQ(order, "One  named Thre named Five named ");
}

TEST(PlacedTexts, ALineMayPartLabelsFromWhatStandsCloseBehindThem) {
  // The labels begin at 60.9, 101.4, 82, 70.9 and 95.3, so it is their right edge that they share.
  // The line at 115.7 stands between them and the texts at 119.5, and even so both have to become
  // columns of one table.
  const VNKContent content = readPages(
      {"BT /F 10 Tf 60.9 180 Td (assignment) Tj 40.5 -13 Td (by) Tj -19.4 -13 Td (course) Tj -11.1 -13 Td "
       "(instructor) Tj 24.4 -13 Td (due) Tj ET "
       "BT /F 10 Tf 13 TL 119.5 180 Td (Problem Set 3) Tj T* (Rebecca Green) Tj T* (Numbers 21) Tj T* (Dr. Hill) "
       "Tj T* (2018-10-20) Tj ET "
       "0.4 w 115.7 189 m 115.7 124 l S BT /F 8 Tf 10 TL 20 90 Td (This tells what the tasks are for, and how long "
       "all of you may write about) Tj T* (them. Nobody needs to answer more than three of them, or to begin) Tj T* "
       "(with the first.) Tj ET"});
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table) << istrtoUTF8(textOf(content.items[0]));
  EXPECT_EQ(table->columns.size(), 2U);
  const auto& labels = std::get<ParaInfo>(table->rows[0][0].items[0].what);
  EXPECT_EQ(labels.props.align, DKTLAlign::Right);
  EXPECT_GT(labels.props.end, 3) << "the white before what stands behind them";
}

// Each column may read as a paragraph by itself.
TEST(PlacedTexts, FiguresBelowEachOtherStandInRows) {
  // The page draws column by column, each with four figures at 160, 150, 140 and 130, so the rows
  // can't be had from the order of the text.
  std::string page = "0.9 g 10 90 280 90 re f 0 g BT /F 8 Tf 10 TL ";
  for (const auto& [x, figures] : {std::pair("20", std::vector<std::string>{"-1", "-2", "-3", "-4"}),
                                   {"60", {"1200k", "2000k", "2800k", "3600k"}},
                                   {"150", {"914704", "877703", "860338", "846899"}}}) {
    page += std::string("1 0 0 1 ") + x + " 160 Tm ";
    for (const std::string& figure : figures) page += "(" + figure + ") Tj T* ";
  }
  const VNKContent content = readPages({page + "ET"});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  ASSERT_EQ(table->rows.size(), 4U);
  EXPECT_EQ(textOf(table->rows[2][1].items.at(0)), u"2800k");
}

// A long one needs room for other fonts, but not at the cost of the edge that all have.
TEST(PlacedTexts, EntriesBelowEachOtherBeginAtOneEdge) {
  // Three entries at 175, 139 and 103 with a heading between each two, which makes three tables.
  // In all of them the second text begins 90 points behind the first.
  const VNKContent content =
      readPages({"BT /F 10 Tf 20 175 Td (2010 to 2014) Tj 90 0 Td (Accountant in a firm for garden tools) Tj -90 -18 "
                 "Td (Education) "
                 "Tj 0 -18 Td (2007 to 2010) Tj 90 0 Td (Levels in mathematics and German, city) Tj -90 -18 Td "
                 "(Skills) Tj 0 -18 Td "
                 "(Software) Tj 90 0 Td (Sage) Tj ET"});
  std::vector<double> widths;
  for (const DItem& item : content.items)
    if (const auto* table = std::get_if<VNKTable>(&item.what)) widths.push_back(table->columns[0]);
  ASSERT_EQ(widths.size(), 3U);
  // The last one is the measure, as its "Software" and "Sage" are short and need no extra room.
  EXPECT_NEAR(widths[0], widths[2], 1);
  EXPECT_NEAR(widths[1], widths[2], 1);
}

// What a dish needs, and how it is cooked: few of its lines stand beside one of the other's.
TEST(PlacedTexts, TwoThatStandInNoRowsStayWhole) {
  const auto textAt = [](int x, int y, int apart, std::initializer_list<const char*> lines) {
    std::string text =
        "BT /F 8 Tf " + std::to_string(apart) + " TL " + std::to_string(x) + " " + std::to_string(y) + " Td ";
    for (const char* line : lines) text += "(" + std::string(line) + ") Tj T* ";
    return text + "ET ";
  };
  // The left lines are at 170, 155, 140 and 125, the right ones at 167, 156, 145, 134 and 123.
  // Just 155 and 156 come within a point of each other, so rows would tear both texts apart.
  const VNKContent content =
      readPages({textAt(20, 170, 15, {"One pumpkin", "Two onions", "Fresh ginger", "A little salt"}) +
                 textAt(140, 167, 11,
                        {"Cut all of it.", "Fry the onions.", "Add the rest.", "Stir it well.", "Wait a little."})});
  ASSERT_EQ(content.items.size(), 1U);
  const auto& rows = std::get<VNKTable>(content.items[0].what).rows;
  ASSERT_EQ(rows.size(), 1U);
  ASSERT_EQ(rows[0].size(), 2U);
  EXPECT_EQ(rows[0][0].items.size(), 4U);
  EXPECT_EQ(rows[0][1].items.size(), 5U);
}

// The longest one has no room for the indent of the others in other fonts.
TEST(PlacedTexts, ValuesBeginBelowEachOther) {
  std::string page =
      "BT /F 10 Tf 20 180 Td (Mr Jonathan Pike) Tj 0 -13 Td (Pike Surveyors) Tj 0 -13 Td (Hereford) Tj ET ";
  int y = 180;
  for (const auto& [name, value] : {std::pair("Invoice", "25-3094"), {"Room", "204, sea view"}, {"Guests", "2"}}) {
    page += "BT /F 10 Tf 180 " + std::to_string(y) + " Td (" + name + ") Tj 45 0 Td (" + value + ") Tj ET ";
    y -= 13;
  }
  const VNKContent content =
      readPages({page + "BT /F 10 Tf 20 100 Td (Company bills are payable within thirty days from now on.) Tj ET"});
  std::set<long> begins;
  // A lambda can't name itself, so it is handed in as `self` to go down into tables that stand in
  // cells.
  const auto look = [&begins](const auto& items, const auto& self) -> void {
    for (const DItem& item : items) {
      if (const auto* table = std::get_if<VNKTable>(&item.what)) {
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row) self(cell.items, self);
      } else if (textOf(item).find_first_of(u"0123456789") != istr::npos) {
        // Digits mark the values, and the set keeps each rounded indent once. The sentence at the
        // foot writes "thirty" as a word, or its own indent would be counted too.
        begins.insert(std::lround(std::get<ParaInfo>(item.what).props.start));
      }
    }
  };
  look(content.items, look);
  EXPECT_EQ(begins.size(), 1U);
}

// Letters of lines that are set close reach into the next one: these are rows all the same.
TEST(PlacedTexts, SumsStayBesideTheirNamesInCloseLines) {
  std::string page = "BT /F 10 Tf 10 TL 20 180 Td (What was bought in this shop, and what it has cost) Tj ET ";
  const char* const rows[][2] = {{"Subtotal", "18.60"}, {"of this tax", "3.90"}, {"All of it", "22.50"}};
  // Lines of 10 points in a size of 10. From row to row the names move by 7 points and the sums by
  // 1, so the columns don't begin at quite the same place either.
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(150 - 10 * i);
    page += "BT /F 10 Tf " + std::to_string(40 + 7 * i) + " " + y + " Td (" + rows[i][0] + ") Tj ET BT /F 10 Tf " +
            std::to_string(150 + i) + " " + y + " Td ($) Tj ET BT /F 10 Tf " + std::to_string(190 + i) + " " + y +
            " Td (" + rows[i][1] + ") Tj ET ";
  }
  const VNKContent content = readPages({page}, {.grounds = true});
  ASSERT_EQ(content.items.size(), 2U);
  const auto* table = std::get_if<VNKTable>(&content.items[1].what);
  ASSERT_TRUE(table);
  ASSERT_EQ(table->rows.size(), 3U);
  // The last cell has to hold the sum alone, without the "$" that stands 40 points before it.
  EXPECT_EQ(textOf(table->rows[1].back().items.at(0)), u"3.90");
}
