// What people have when they copy text over several boxes.
#include "corvan2/page/markedtext.h"

#include "tests/corvan2/flowingpages.h"

TEST(MarkedText, IsCopiedAsParagraphsAndRows) {
  const EditedPage edited(PdfBuilder::Page(
      "BT /F 5 Tf 6 TL 10 90 Td (Who walks here sees many gar-) Tj T* (dens, some well-known) Tj T* (trees.) Tj ET "
      "0.5 w 10 60 120 8 re S 10 52 120 8 re S 50 52 m 50 68 l 90 52 m 90 68 l S "
      "BT /F 5 Tf 8 TL 12 62 Td (Old town) Tj 80 0 Td (12) Tj -80 0 Td T* (Tea) Tj 40 0 Td (one) Tj 40 0 Td (7) Tj ET "
      "BT /F 5 Tf 10 30 Td (The end.) Tj ET",
      kFonts));
  const DKPageText text = vnkPageGetMarkedText(edited.page());
  const auto copy = [&](istrview from, istrview to) {
    const std::size_t first = text.text.find(from), end = text.text.find(to) + to.size();
    return vnkPageCopyMarked(edited.page(), text, {first, end - first});
  };
  EXPECT_EQ(copy(u"sees", u"trees.").text, u"sees many gardens, some well-known trees.");
  EXPECT_EQ(copy(u"12", u"7").text, u"\t\t12\nTea\tone\t7") << "each below its own column";
  EXPECT_TRUE(copy(u"Old", u"town").tables.empty()) << "words of one cell";
  const VNKCopiedText all = copy(u"trees", u"The end.");
  EXPECT_EQ(all.text, u"trees.\nOld town\t\t12\nTea\tone\t7\nThe end.");
  ASSERT_EQ(all.tables.size(), 1u);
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
