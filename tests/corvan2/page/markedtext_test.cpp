// What people have when they copy text over several boxes.
#include "corvan2/page/markedtext.h"

#include "tests/corvan2/flowingpages.h"

TEST(MarkedText, IsCopiedAsParagraphsAndRows) {
  // The columns begin at 10, 50 and 90. 80 0 Td goes from Old town at 12 straight to 92, so the
  // middle cell of that row stays empty.
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (Who walks here sees many gar-) Tj T* (dens, some well-known) Tj T* (trees.) Tj ET "
      "0.5 w 10 60 120 8 re S 10 52 120 8 re S 50 52 m 50 68 l 90 52 m 90 68 l S "
      "BT /F 5 Tf 8 TL 12 62 Td (Old town) Tj 80 0 Td (12) Tj -80 0 Td T* (Tea) Tj 40 0 Td (one) Tj 40 0 Td (7) Tj ET "
      "BT /F 5 Tf 10 30 Td (The end.) Tj ET",
      kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  // Both words are looked for from the start of the text, so each must occur there first at the
  // place that is meant. The range ends behind the last letter of `to`.
  const auto copy = [&](istrview from, istrview to) {
    const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
    return vnkPageCopyMarked(edited.page(), text, {first, end - first});
  };
  EXPECT_EQ(copy(u"sees", u"trees.").text, u"sees many gardens, some well-known trees.");
  // The two tabs before 12 stand for the unmarked cell of Old town and the empty one. They keep 12
  // above 7, in the third column.
  EXPECT_EQ(copy(u"12", u"7").text, u"\t\t12\nTea\tone\t7") << "each below its own column";
  EXPECT_TRUE(copy(u"Old", u"town").tables.empty()) << "words of one cell";
  const VNKCopiedText all = copy(u"trees", u"The end.");
  EXPECT_EQ(all.text, u"trees.\nOld town\t\t12\nTea\tone\t7\nThe end.");
  ASSERT_EQ(all.tables.size(), 1u);
  // The range of a table counts within the copied text, without the line breaks around it.
  EXPECT_EQ(all.text.substr(all.tables[0].first, all.tables[0].length), u"Old town\t\t12\nTea\tone\t7");
}

TEST(MarkedText, ValuesStandBesideWhatTheyBelongTo) {
  constexpr char kTyped[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>";
  const EditedPage receipt(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Apples 1.2 kg) Tj T* (Oat milk) Tj T* (Rye bread) Tj T* (Cheese) Tj "
                       "100 18 Td (3.48) Tj T* (3.90) Tj T* (4.20) Tj T* (6.15) Tj ET",
                       kTyped));
  EXPECT_EQ(vnkPageGetMarkedText(receipt.page()).text, u"Apples 1.2 kg 3.48 Oat milk 3.90 Rye bread 4.20 Cheese 6.15");
}

// Rows whose cells have two lines would else be read line by line, across all of them.
TEST(PageText, HasEachCellOfATableWithoutLinesInOnePiece) {
  std::string content = "BT /F 5 Tf ";
  const auto add = [&content](int left, int top, const std::string& words) {
    content += "1 0 0 1 " + std::to_string(left) + " " + std::to_string(top) + " Tm (" + words + ") Tj ";
  };
  // Rows are 20 points apart and the two lines of a cell 6. Line by line, the first row would read
  // Lucia 11 120.0 Ortega September, and Lucia Ortega would not be found.
  for (int row = 0; row < 4; ++row) {
    const int top = 90 - 20 * row;
    add(10, top, "Course" + std::to_string(row));
    add(60, top, "Lucia");
    add(60, top - 6, "Ortega");
    add(105, top, std::to_string(11 + row));
    add(105, top - 6, "September");
    add(150, top, "120." + std::to_string(row));
  }
  const EditedPage edited(PdfBuilder::Page(content + "ET", kFonts));
  const DKPageText text = vnkPageGetText(edited.page());
  EXPECT_EQ(dkPageTextFind(text, {.text = u"Lucia Ortega"}).size(), 4u) << istrtoUTF8(text.text);
  EXPECT_EQ(dkPageTextFind(text, {.text = u"12 September"}).size(), 1u);
}

namespace {

// Copies what vnkPageMark gives back, whose text and range may differ from those passed in.
// `first` and `end` must be taken before the text is moved away.
istr meant(const EditedPage& edited, DKPageText text, istrview from, istrview to) {
  const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
  const VNKMarkedText marked = vnkPageMark(edited.page(), std::move(text), {first, end - first});
  return vnkPageCopyMarked(edited.page(), marked.text, marked.range).text;
}
istr meant(const EditedPage& edited, istrview from, istrview to) {
  return meant(edited, vnkPageGetMarkedText(edited.page()), from, to);
}

// As lists are read that are no table, for the titles among them.
DKPageText readColumns(const DKPageText& rows, double edge) {
  // Goes through the rows twice: first for letters that begin at or left of `edge`, then for the
  // others, so each column comes out in one piece. Text, boxes and owners get one entry for each
  // character and stay in step.
  DKPageText text;
  for (const bool right : {false, true})
    for (std::size_t i = 0; i < rows.text.size(); ++i) {
      // A character without an owner is a gap. It is kept if there is text before it that doesn't
      // end with a blank, so the gaps around skipped letters of the other column shrink to one.
      const bool gap = !rows.owners[i];
      if (gap ? text.text.empty() || text.text.back() == u' ' : (rows.boxes[i].left > edge) != right) continue;
      text.text += rows.text[i];
      text.boxes.push_back(rows.boxes[i]);
      text.owners.push_back(rows.owners[i]);
      if (gap) text.paras.push_back(text.text.size());
    }
  return text;
}

}  // namespace

TEST(MarkedText, IsOneRowWhereAllNamesAreReadFirst) {
  const EditedPage receipt(
      PdfBuilder::Page("BT /F 5 Tf 6 TL 10 90 Td (Apples) Tj T* (Oat milk) Tj T* (Rye bread) Tj T* (Cheese) Tj "
                       "100 18 Td (3.48 a kg) Tj T* (3.90 a litre) Tj T* (4.20) Tj T* (6.15 a kg) Tj ET",
                       kFonts));
  const DKPageText text = readColumns(vnkPageGetMarkedText(receipt.page()), 100);
  // The rest depends on this order: from Oat to litre the range then runs over Rye bread, Cheese
  // and 3.48 a kg as well, and the copy must leave them out.
  ASSERT_LT(text.text.find(u"Cheese"), text.text.find(u"3.48")) << istrtoUTF8(text.text);
  EXPECT_EQ(meant(receipt, text, u"Oat", u"litre"), u"Oat milk\t3.90 a litre");
  EXPECT_EQ(meant(receipt, text, u"Apples", u"3.48 a kg"), u"Apples\t3.48 a kg") << "no value stands between them";
  EXPECT_EQ(meant(receipt, text, u"Oat", u"4.20"), u"Oat milk\t3.90 a litre\nRye bread\t4.20");
  EXPECT_EQ(meant(receipt, text, u"Cheese", u"6.15"), u"Cheese\t6.15");
  EXPECT_EQ(meant(receipt, text, u"Oat", u"Cheese"), u"Oat milk\nRye bread\nCheese");
}

TEST(MarkedText, IsOneColumnOfATable) {
  const EditedPage table(PdfBuilder::Page(
      "0.5 w 10 60 120 8 re S 10 52 120 8 re S 50 52 m 50 68 l 90 52 m 90 68 l S "
      "BT /F 5 Tf 8 TL 12 62 Td (Old town) Tj 80 0 Td (12) Tj -80 0 Td T* (Tea) Tj 40 0 Td (one) Tj 40 0 Td (7) Tj ET",
      kFonts));
  // Where both ends lie in one column, the marking is narrowed to it. With ends in different
  // columns, as in the last case, the rows are copied across and the empty cell keeps its tab.
  EXPECT_EQ(meant(table, u"Old", u"Tea"), u"Old town\nTea");
  EXPECT_EQ(meant(table, u"12", u"7"), u"12\n7") << "without tabs for the others";
  EXPECT_EQ(meant(table, u"Old", u"one"), u"Old town\t\t12\nTea\tone");
}

TEST(MarkedText, IsADishWithItsPriceWhereItEndsWithItsNote) {
  std::string menu = "BT ";
  const char* const dishes[][3] = {
      {"Soup", "6.50", "with bread"}, {"Salad", "7.20", "with pears"}, {"Fish", "9.80", "of today"}};
  // A note stands 8 points below its dish and 14 above the next one: 90, 82, then 68. A marking
  // that ends in the note must still take in the price at the right of the line above.
  for (int i = 0; i < 3; ++i) {
    const std::string y = std::to_string(90 - 22 * i), below = std::to_string(82 - 22 * i);
    menu += "/F 5 Tf 1 0 0 1 10 " + y + " Tm (" + dishes[i][0] + ") Tj 1 0 0 1 110 " + y + " Tm (" + dishes[i][1] +
            ") Tj /F 4 Tf 1 0 0 1 10 " + below + " Tm (" + dishes[i][2] + ") Tj ";
  }
  const EditedPage page(PdfBuilder::Page(menu + "ET", kFonts));
  EXPECT_EQ(meant(page, u"Salad", u"pears"), u"Salad\t7.20\nwith pears");
  EXPECT_EQ(meant(page, u"Soup", u"pears"), u"Soup\t6.50\nwith bread\nSalad\t7.20\nwith pears");
}

// Only the first line of its row has an amount.
TEST(MarkedText, BesideALowerLineOfARowThatRowIsMeant) {
  std::string bill = "BT /F 9 Tf ";
  // Gives four rows, at 700, 660, 620 and 580. The middle cell goes on 12 and 24 points lower, so
  // in the row of 660 its third line stands at 636, beside the point that is asked for below.
  for (int y = 700; y > 550; y -= 40) {
    const std::string base = " " + std::to_string(y) + " Tm (", row = std::to_string(y);
    bill += "1 0 0 1 60" + base + "Pos" + row + ") Tj 1 0 0 1 500" + base + row + ".50) Tj 1 0 0 1 200" + base +
            "Small Business) Tj 12 TL T* (paid each month) Tj T* (by " + row + ") Tj ";
  }
  const EditedPage page(letterPage(bill + "ET"));
  const DKPageText text = vnkPageGetMarkedText(page.page());
  const Rect cell = vnkPageFindMarkedCell(page.page(), text, {510, 638});  // nearer to the amount of the next row
  EXPECT_TRUE(rectHasPoint(cell, {510, 663}));
  EXPECT_FALSE(rectHasPoint(cell, {510, 623}));
}

TEST(MarkedText, RunsFromOneColumnOfSentencesIntoTheNext) {
  const EditedPage paper(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (All that we saw there) Tj T* (was white and very cold,) Tj T* (and so we went home "
      "to) "
      "Tj T* (sleep until the morning.) Tj ET BT /F 5 Tf 6 TL 90 90 Td (Then the sun came up) Tj T* (again, and all of "
      "us had) Tj T* (some tea and bread with) Tj T* (butter before we left.) Tj ET",
      kFonts));
  // The words white and again stand at one height, 84, in columns that begin at 10 and 90. Read as
  // a row, they would lose the lines between them; instead the first column is read to its end.
  EXPECT_EQ(meant(paper, u"white", u"again"),
            u"white and very cold, and so we went home to sleep until the morning.\nThen the sun came up again");
}
