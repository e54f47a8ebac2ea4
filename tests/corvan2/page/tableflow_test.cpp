// Rows of tables stay rows when they go down or on to the next page.
#include <array>

#include "corvan2/page/readpage.h"
#include "tests/corvan2/flowingpages.h"

// A long table above which somebody types goes on on the next page, below the heading that it has there.
TEST(TableFlow, RowsGoOnWhenTextAboveTheirTableGrows) {
  const auto table = [](int top, int first, int count) {
    std::string content = "0.5 w BT /F 5 Tf 8 TL 1 0 0 1 12 " + std::to_string(top - 6) + " Tm (Item) Tj 1 0 0 1 102 " +
                          std::to_string(top - 6) + " Tm (Price) Tj ";
    for (int i = 0; i < count; ++i) {
      const std::string y = std::to_string(top - 14 - 8 * i), number = std::to_string(first + i);
      content += "1 0 0 1 12 " + y + " Tm (Row" + number + ") Tj 1 0 0 1 102 " + y + " Tm (" + number + ".50) Tj ";
    }
    content += "ET ";
    const int foot = top - 8 * (count + 1);
    for (int edge = foot; edge <= top; edge += 8)
      content += "10 " + std::to_string(edge) + " m 130 " + std::to_string(edge) + " l S ";
    for (const char* side : {"10", "100", "130"})
      content += std::string(side) + " " + std::to_string(foot) + " m " + side + " " + std::to_string(top) + " l S ";
    return content;
  };
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + table(70, 20, 6),
                               table(95, 26, 4) + "BT /F 5 Tf " + column(10, 45, 3, 3) + "ET"));
  const std::string heading = placeOf(edited.page(1), u"Price"), first = placeOf(edited.page(1), u"Row26");
  Typed typed(edited, u"101 goes");
  typed.Type(kSentence, 3);
  EXPECT_NE(placeOf(edited.page(), u"Row22"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row25"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), heading);
  EXPECT_NE(placeOf(edited.page(1), u"Row25"), "");
  typed.Delete(3 * kSentence.size());
  EXPECT_EQ(placeOf(edited.page(1), u"Row27"), first) << "another row has room";
  EXPECT_NE(placeOf(edited.page(), u"Row25"), "");
}

// From top to bottom.
static std::vector<double> heightsOfLines(DKPage* page) {
  std::vector<double> heights;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root))
    if (each->kind == DKVisualKind::Path) heights.push_back(rectCentre(each->bbox).y);
  std::ranges::sort(heights, std::greater());
  return heights;
}

// Heading and rows may be parted by a line or a bar, and have none beside them. The line below the last row closes the
// table on its page.
TEST(TableFlow, DISABLED_RowsStandBelowTheLineUnderTheHeadingOfTheirTable) {
  const auto table = [](int top, int first, int count) {
    std::string content = "0.5 w 10 " + std::to_string(top) + " m 130 " + std::to_string(top) + " l S 10 " +
                          std::to_string(top - 9) + " m 130 " + std::to_string(top - 9) + " l S BT /F 5 Tf ";
    const auto row = [&content](int y, const std::string& left, const std::string& right) {
      content += "1 0 0 1 12 " + std::to_string(y) + " Tm (" + left + ") Tj 1 0 0 1 102 " + std::to_string(y) +
                 " Tm (" + right + ") Tj ";
    };
    row(top - 6, "Item", "Price");
    for (int i = 0; i < count; ++i)
      row(top - 16 - 7 * i, "Row" + std::to_string(first + i), std::to_string(first + i) + ".50");
    const std::string foot = std::to_string(top - 12 - 7 * count);
    return content + "ET 10 " + foot + " m 130 " + foot + " l S ";
  };
  const PaperPage edited(pages(table(95, 20, 9), table(95, 29, 5)));
  const std::string heading = placeOf(edited.page(1), u"Price");
  const auto findWhite = [&edited](int page, istrview row) {  // between a row and the third line of its page
    const std::string place = placeOf(edited.page(page), row);
    const std::vector<double> lines = heightsOfLines(edited.page(page));
    return lines.size() == 3 ? std::stod(place.substr(place.find(' '))) - lines[2] : -1;
  };
  const double white = findWhite(0, u"Row28");
  Typed typed(edited, u"Row21");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"Row28"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Price"), heading);
  EXPECT_NE(placeOf(edited.page(1), u"Row28"), "");
  EXPECT_EQ(findWhite(0, u"Row25"), white);
  EXPECT_EQ(findWhite(1, u"Row33"), white);
}

TEST(TableFlow, DISABLED_ATableGoesDownBelowTextThatHasAPictureBesideIt) {
  std::string table = "0.5 w BT /F 5 Tf 1 0 0 1 12 44 Tm (One) Tj 1 0 0 1 102 44 Tm (Two) Tj ET ";
  for (const char* line :
       {"10 40 m 190 40 l", "10 50 m 190 50 l", "10 40 m 10 50 l", "100 40 m 100 50 l", "190 40 m 190 50 l"})
    table += std::string(line) + " S ";
  const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 5) + "ET 0.5 g 120 65 60 25 re f 0 g " + table,
                               "BT /F 5 Tf " + column(10, 90, 5, 3) + "ET"));
  Typed typed(edited, u"104 goes on with words to its ene");
  typed.Type(u"\nAnother line");
  EXPECT_TRUE(typed.HasRoom());
  const std::string one = placeOf(edited.page(), u"One"), two = placeOf(edited.page(), u"Two");
  EXPECT_LT(std::stoi(one.substr(one.find(' '))), 41);
  EXPECT_EQ(one.substr(one.find(' ')), two.substr(two.find(' ')));
}

// The lines at both sides of the table and between its columns are drawn in one.
TEST(TableFlow, DISABLED_RowsOfATableGoOnToTheNextPageAndComeBack) {
  const std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 21, 12) + "ET"));
  const DrawnPage first(edited.doc(), 4, 0), second(edited.doc(), 4, 1);
  constexpr istrview kLong = u" has so many words now that the row which they are in needs room for three lines";
  Typed typed(edited, u"Row2");
  typed.Type(kLong);
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"Row5"), "");
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Row7").substr(0, 3), "12 ") << placeOf(edited.page(1), u"Row7");
  EXPECT_NE(placeOf(edited.page(1), u"121"), "");
  typed.Delete(kLong.size());
  EXPECT_LT(first.Difference(DrawnPage(edited.doc(), 4, 0)), 0.1);
  EXPECT_LT(second.Difference(DrawnPage(edited.doc(), 4, 1)), 0.1);
}

// There is white below them, though text ends above that.
TEST(TableFlow, ATableAndItsNotesEndALineLowerBeforeTheyPart) {
  const std::string table = "BT /F 5 Tf " + column(10, 94, 0, 3) +
                            "ET BT /F 4 Tf 12 16 Td (Note: Prices of May) Tj ET 1 0 0 1 0 8 cm " + ruledTable(7);
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 6) + "ET"));
  Typed typed(edited, u"102 ends itc.");
  typed.Type(kSentence);
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "12 16");
  EXPECT_EQ(placeOf(edited.page(), u"Note"), "12 9");
  typed.Type(kSentence, 3);
  EXPECT_EQ(placeOf(edited.page(), u"Row7"), "");
}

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
  EXPECT_EQ(dkDocGetPageCount(edited.doc()), 2);
  for (const istrview row : {u"Row5", u"Row6", u"Row7"}) EXPECT_NE(placeOf(edited.page(1), row), "") << istrtoUTF8(row);
}

// On its new page nothing but its cells tells that a row of a table without lines isn't two lines of text.
TEST(TableFlow, DISABLED_CellsStayCellsOnTheNextPage) {
  std::string table = "BT /F 5 Tf " + column(10, 92, 0, 3);
  int y = 70;
  for (const char* name : {"Apples", "Beans", "Carrots", "Dates", "Eggs"}) {
    const auto add = [&](int x, int down, const std::string& text) {
      table += "1 0 0 1 " + std::to_string(x) + " " + std::to_string(y - down) + " Tm (" + text + ") Tj ";
    };
    add(10, 0, name);
    add(50, 0, "They come from the");
    add(50, 5, "garden of " + std::string(name));
    add(100, 0, "12." + std::to_string(y));
    y -= 13;
  }
  const PaperPage edited(pages(table + "ET", "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  Typed typed(edited, u"Beans");
  typed.Type(u" has so many words now that its row needs room for more lines");
  vnkDocRereadTexts(edited.doc());
  std::vector<DKTLStory*> stories;
  ASSERT_EQ(vnkPageBeginEdit(edited.page(1), stories), 0);
  std::vector<std::string> texts;
  for (const DKTLStory* story : stories) texts.push_back(istrtoUTF8(dkTLGetStr(*story, 0, dkTLStoryEnd(*story))));
  for (const char* cell : {"Eggs", "They come from the garden of Eggs", "12.18"})
    EXPECT_TRUE(std::ranges::find(texts, cell) != texts.end()) << cell << testing::PrintToString(texts);
}

TEST(TableFlow, DISABLED_RowsWithoutLinesAreAsFarApartOnTheNextPage) {
  const auto list = [](int top, int first, int count) {
    std::string content = "BT /F 5 Tf ";
    for (int i = 0; i < count; ++i) {
      const std::string y = " " + std::to_string(top - 8 * i) + " Tm (", number = std::to_string(first + i);
      content += "1 0 0 1 12" + y + "Row" + number + ") Tj 1 0 0 1 60" + y +
                 (number.back() % 2 ? "fresh" : "from the garden") + ") Tj 1 0 0 1 120" + y + number + ".50) Tj ";
    }
    return content + "ET";
  };
  const PaperPage edited(pages(list(90, 20, 11), list(85, 31, 5)));
  const std::string first = placeOf(edited.page(1), u"Row31"), second = placeOf(edited.page(1), u"Row32");
  Typed typed(edited, u"Row22");
  typed.Type(u"\nNew");
  EXPECT_EQ(placeOf(edited.page(1), u"Row30"), first);
  EXPECT_EQ(placeOf(edited.page(1), u"Row31"), second);
}

// When a paragraph above it goes.
TEST(TableFlow, DISABLED_TheRestOfATableComesBackRightBelowItsRows) {
  const auto rest = [](int middle) {
    const std::string side = std::to_string(middle);
    return "0.5 w BT /F 5 Tf 1 0 0 1 12 88 Tm (Row3) Tj 1 0 0 1 102 88 Tm (3.50) Tj 1 0 0 1 12 80 Tm (Row4) Tj "
           "1 0 0 1 102 80 Tm (4.50) Tj ET 10 94 m 130 94 l S 10 86 m 130 86 l S 10 78 m 130 78 l S 10 78 m 10 94 l S "
           "130 78 m 130 94 l S " +
           side + " 78 m " + side + " 94 l S BT /F 5 Tf " + column(10, 66, 9, 6) + "ET";
  };
  constexpr istrview kPara = u"103 goes on with words to its end 104 goes on with words to its ene 105 ends itf.\n";
  for (const bool same : {true, false}) {  // else it is another table
    const PaperPage edited(pages("BT /F 5 Tf " + column(10, 90, 0, 9) + "ET " + ruledTable(2), rest(same ? 100 : 90)));
    Typed(edited, kPara).Delete(kPara.size());
    EXPECT_EQ(placeOf(edited.page(), u"Row2"), "12 32");
    EXPECT_EQ(placeOf(edited.page(), u"Row3"), same ? "12 24" : "");
    EXPECT_EQ(placeOf(edited.page(), u"Row4"), same ? "12 16" : "");
  }
}

// Nothing of a line is lost that is drawn in pieces, or as wide as such a piece.
TEST(TableFlow, DISABLED_DottedAndThickLinesOfATableGoOnWithItsRows) {
  std::string table = "BT /F 5 Tf " + column(10, 90, 0, 3) + "ET " + ruledTable(7);
  for (int y = 16; y < 70; y += 2) table += "97 " + std::to_string(y) + " m 97 " + std::to_string(y + 1) + " l ";
  table += "S 1 0 0 rg 80 28.2 8 3.6 re 80 36.2 8 3.6 re 80 60.2 8 3.6 re f";
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 21, 12) + "ET"));
  const DrawnPage before(edited.doc(), 4, 0);
  const auto countOf = [&edited](bool bars) {  // corners
    std::uint32_t count = 0;
    for (const int page : {0, 1}) {
      const DKGroup* root = dkPageGetContent(edited.page(page))->root;
      for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
        const auto* path = each->kind == DKVisualKind::Path ? static_cast<const DKPathObject*>(each) : nullptr;
        if (path && !path->excluded && path->fill == bars && (bars || rectCentre(each->bbox).x == 97))
          count += path->path.pointCount;
      }
    }
    return count;
  };
  const std::uint32_t dots = countOf(false), corners = countOf(true);
  ASSERT_EQ(dots, 54U);
  constexpr istrview kLong = u" has so many words now that the row which they are in needs room for three lines";
  Typed typed(edited, u"Row2");
  typed.Type(kLong);
  ASSERT_EQ(placeOf(edited.page(1), u"Row7").substr(0, 3), "12 ");
  EXPECT_EQ(countOf(false), dots);
  EXPECT_EQ(countOf(true), corners);
  typed.Delete(kLong.size());
  EXPECT_LT(before.Difference(DrawnPage(edited.doc(), 4, 0)), 0.1);
}

// Text passes a table that stands at the foot of a page with its caption, but not when its own rows grow.
TEST(TableFlow, RowsOfAPlacedTableGoOnToo) {
  const std::string table =
      "BT /F 5 Tf " + column(10, 90, 0, 3) + "/F 4 Tf 1 0 0 1 40 66 Tm (Table 1: Rows) Tj ET " + ruledTable(6);
  const PaperPage edited(pages(table, "BT /F 5 Tf " + column(10, 90, 20, 13) + "ET"));
  Typed typed(edited, u"Row2");
  typed.Type(u" has so many words now that the row which they are in needs room for some more lines than it has today");
  EXPECT_TRUE(typed.HasRoom());
  EXPECT_NE(placeOf(edited.page(), u"Row3"), "");
  EXPECT_EQ(placeOf(edited.page(1), u"Row6").substr(0, 3), "12 ") << placeOf(edited.page(1), u"Row6");
}

// The sentence above it goes on in the next column, and there is as much white between them as before.
TEST(TableFlow, DISABLED_ATableAtTheFootOfAColumnStaysThere) {
  const std::string left = "BT /F 5 Tf " + column(10, 94, 0, 8) + "/F 4 Tf 1 0 0 1 12 32 Tm (Table 1: Rows) Tj ET ";
  const std::string narrow = "q 0.7 0 0 1 0 0 cm " + ruledTable(2) + "Q ";
  const PaperPage edited(pages(left + narrow + "BT /F 5 Tf " + column(105, 94, 8, 14) + "ET",
                               "BT /F 5 Tf " + column(10, 94, 22, 9) + "ET"));
  const std::string table = placeOf(edited.page(), u"Row1"), last = placeOf(edited.page(), u"107");
  Typed typed(edited, u"102");
  typed.Type(u" with some words more that need two lines of this column, or even three of them");
  EXPECT_EQ(placeOf(edited.page(), u"Row1"), table);
  EXPECT_EQ(placeOf(edited.page(), u"107").substr(0, 3), "105");
  EXPECT_EQ(placeOf(edited.page(), u"105"), last);
}

TEST(TableFlow, ASentenceGoesOnBehindATableAtTheFootOfItsPage) {
  const std::string first = "BT /F 5 Tf " + column(10, 94, 0, 8) + "1 0 0 1 10 38 Tm (Table 1: Rows) Tj ET ";
  const EditedPage edited(pages(first + ruledTable(2),
                                "BT /F 5 Tf 1 0 0 1 10 94 Tm (and goes on here.) Tj " + column(10, 88, 9, 9) + "ET"));
  EXPECT_EQ(placeBehind(edited.page(), u"106 goes").story->galleys.size(), 2U);
}

// Text passes what is placed at the foot of its page, but rows of a table don't.
TEST(TableFlow, AFigureBelowATableGoesOnBeforeItsRowsDo) {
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
  std::string content = "BT /F 6 Tf ";
  for (int row = 0; row < 4; ++row)
    for (int column = 0; column < 3; ++column)
      content += "1 0 0 1 " + std::to_string(12 + 45 * column) + " " + std::to_string(80 - 9 * row) + " Tm (" +
                 kRows.at(static_cast<std::size_t>(row)).at(static_cast<std::size_t>(column)) + ") Tj ";
  EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  ASSERT_EQ(vnkPageAnalyse(edited.page()).tables.size(), 1U);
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
  Typed(edited, u"Firstdish2b").Type(u" with a sauce of our own");
  EXPECT_NE(placeOf(edited.page(), u"Seconddish1b"), below);
  EXPECT_EQ(placeOf(edited.page(), u"Seconddish1a"), beside);
}

// With white between them they are short lines by themselves, as headings are, but they stay when what is below them
// goes to the next page.
TEST(TableFlow, ItemsOfAListAreNoHeadings) {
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
