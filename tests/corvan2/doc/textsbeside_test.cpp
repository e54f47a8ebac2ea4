/*
 * Checks when texts that stand beside each other on a page are gathered into a table, and when
 * they stay paragraphs. placed() makes the items straight from coordinates, without drawing any
 * text, and runs vnkItemsPlaceBeside over them, which changes the content that is returned.
 * shownOf() writes this content as plain text, so that a test compares the order and the cells at
 * once.
 */
#include "corvan2/doc/content/textsbeside.h"

#include "corvan2/doc/items/pageitems.h"
#include "tests/corvan2/readcontents.h"

namespace {

struct Text {
  istr text;
  double left, top, width;
  // The height follows from the lines: a top of 149 with 4 lines of 10 points reaches down to 109.
  int lines = 1;
};

constexpr double kLeading = 10;

// As a page of 300 by 200 points has been read.
VNKContent placed(const std::vector<Text>& texts) {
  const EditedPage edited(pagesOf({"0 g"}));
  VNKContent content;
  // The runs below name style 0, so it has to exist before they do.
  content.styles.push_back({.size = 8});
  const VNKReadOptions options;
  VNKPageItems items{content, options};
  items.Begin(edited.page(), 0);
  items.text = {190, 10, 10, 290};
  for (const Text& text : texts) {
    ParaInfo para;
    para.runs = {{text.text, 0}};
    para.props.leading = kLeading;
    para.props.start = para.props.first = text.left - 10;  // from the column of the page
    DItem item{.box = {text.top, text.left, text.top - text.lines * kLeading, text.left + text.width}};
    item.what = std::move(para);
    items.Add(std::move(item), {text.left, text.top});
  }
  vnkItemsPlaceBeside(items);
  // Texts that moved into a table no longer count as items of the page, and their starts have to
  // go with them.
  EXPECT_EQ(items.starts.size(), content.items.size());
  return content;
}

std::string shownOf(const VNKContent& content) {
  std::string text;
  for (const DItem& item : content.items) {
    const auto* table = std::get_if<VNKTable>(&item.what);
    if (!table) text += istrtoUTF8(textOf(item)) + '\n';
    for (std::size_t row = 0; table && row < table->rows.size(); ++row)
      for (const VNKTableCell& cell : table->rows[row]) {
        for (const DItem& each : cell.items) text += istrtoUTF8(textOf(each)) + ' ';
        // Cells are compared by address, since an earlier cell may say the same as the last one.
        text += &cell != &table->rows[row].back() ? "| " : "\n";
      }
  }
  return text;
}

}  // namespace

TEST(TextsBeside, StayBesideEachOtherInTheHeadOfAnInvoice) {
  const VNKContent content = placed({{u"Invoice", 10, 190, 60},
                                     {u"Order", 10, 160, 60},
                                     {u"Date", 10, 143, 60},
                                     {u"Tax", 10, 126, 60},
                                     {u"Billing", 110, 160, 60},
                                     {u"Anna", 110, 149, 70, 4},
                                     {u"Shipping", 200, 160, 60},
                                     {u"Tom", 204, 149, 70, 3},
                                     {u"Thank you", 10, 80, 280}});
  // Date at 143 and Tax at 126 both fall within the height of Anna's text, 149 to 109, and so
  // share one cell.
  EXPECT_EQ(shownOf(content), "Invoice\nOrder | Billing | Shipping \nDate Tax | Anna | Tom \nThank you\n");
  const auto& table = std::get<VNKTable>(content.items[1].what);
  EXPECT_TRUE(table.placed);
  // The lowest cell ends at 149 - 4 * 10 = 109, and the next text begins at 80.
  EXPECT_NEAR(table.spaceAfter, 29, 0.1);
  // Columns are widths: the second one reaches from 110 to 200.
  EXPECT_NEAR(table.columns[1], 90, 0.1);
  // Indents count from the cell.
  EXPECT_NEAR(std::get<ParaInfo>(table.rows[0][2].items[0].what).props.first, 0, 0.1);
  // Tom stands at 204 in a column that begins at 200.
  EXPECT_NEAR(std::get<ParaInfo>(table.rows[1][2].items[0].what).props.first, 4, 0.1);
}

TEST(TextsBeside, StayOnTheirLineAndBesideRunningText) {
  EXPECT_EQ(shownOf(placed({{u"Anna", 10, 160, 60}, {u"15 May", 220, 160, 60}})), "Anna | 15 May \n");
  // The note reaches from 150 to 80, past the end of the first text at 110 and into the second,
  // which begins at 100. Both therefore go into the cell beside it.
  EXPECT_EQ(
      shownOf(placed({{u"It runs on", 10, 160, 180, 5}, {u"and on", 10, 100, 180, 4}, {u"A note", 220, 150, 60, 7}})),
      "It runs on and on | A note \n");
}

// The sender at the left, below it the recipient at the right, and then what the letter is about.
TEST(TextsBeside, AreNoneWhereEachStandsBelowTheOneBefore) {
  // No heights overlap: the sender ends at 160, above the recipient's 155, who ends at 125, above
  // 120.
  const VNKContent content = placed({{u"Mill Trust", 10, 190, 80, 3},
                                     {u"Anna Green", 180, 155, 80, 3},
                                     {u"Our meeting", 10, 120, 90},
                                     {u"Dear Anna,", 10, 108, 60}});
  EXPECT_EQ(shownOf(content), "Mill Trust\nAnna Green\nOur meeting\nDear Anna,\n");
}

// Prices keep their right edge in wider fonts.
TEST(TextsBeside, RowsStayTogetherAndFiguresEndBelowEachOther) {
  // The left edges of the prices differ, but 262 + 18 and 256 + 24 both end at 280.
  const VNKContent content =
      placed({{u"Soup", 10, 190, 60}, {u"7.50", 262, 190, 18}, {u"Fish", 10, 170, 60}, {u"12.50", 256, 170, 24}});
  EXPECT_EQ(shownOf(content), "Soup | 7.50 \nFish | 12.50 \n");
  const auto& table = std::get<VNKTable>(content.items[0].what);
  EXPECT_GT(table.columns[1], 80);
  EXPECT_EQ(std::get<ParaInfo>(table.rows[0][1].items[0].what).props.align, DKTLAlign::Right);
}
