// Texts beside each other, and cells of tables, as exports read them.
#include <gtest/gtest.h>

#include "tests/corvan2/evenpage.h"
#include "tests/corvan2/readcontents.h"

// Rows of a table, with "/" between cells and "|" between their paragraphs.
static std::vector<istr> rowsOf(const DItem& item) {
  std::vector<istr> rows;
  // std::get throws for an item that isn't a table, so such an item fails the test here.
  for (const auto& row : std::get<VNKTable>(item.what).rows) {
    istr& text = rows.emplace_back();
    for (const VNKTableCell& cell : row) {
      if (&cell != &row.front()) text += u'/';
      for (const DItem& each : cell.items) text += (&each != &cell.items.front() ? u"|" : u"") + textOf(each);
    }
  }
  return rows;
}

TEST(ReadBeside, TextsBesideEachOtherStayThere) {
  // The last two characters of kFonts are cut off to get into its font dictionary, and the >> at
  // the end of the added text closes it again.
  const std::string bold =
      kFonts.substr(0, kFonts.size() - 2) + "/B<</Type/Font/Subtype/Type1/BaseFont/Helvetica-Bold>>>>";
  // Td counts from the start of the line before: 90 0 goes from 10 to 100, and -90 -12 back to 10
  // and down to 68, so labels and values make two columns, with the sentence at 38 below them.
  const VNKContent labels =
      readFile(PdfBuilder::Page("BT /B 8 Tf 10 80 Td (Bank) Tj /F 8 Tf 90 0 Td (First Bank) Tj "
                                "/B 8 Tf -90 -12 Td (Account) Tj /F 8 Tf 90 0 Td (2020 1555) Tj "
                                "-90 -30 Td (Thank you for the order of this week.) Tj ET",
                                bold));
  ASSERT_EQ(labels.items.size(), 2U);
  EXPECT_EQ(rowsOf(labels.items[0]), (std::vector<istr>{u"Bank/First Bank", u"Account/2020 1555"}));
  EXPECT_FALSE(std::get<VNKTable>(labels.items[0].what).ruled);
  const VNKContent addresses =
      readFile(PdfBuilder::Page("BT /F 8 Tf 9 TL 10 80 Td (Ada Miller) Tj T* (High Street) Tj T* "
                                "(Oxford) Tj 90 18 Td (Bob Green) Tj T* (Station Road) Tj T* "
                                "(Leeds) Tj ET",
                                kFonts));
  ASSERT_EQ(addresses.items.size(), 1U);
  const std::vector<istr> rows = rowsOf(addresses.items[0]);
  ASSERT_EQ(rows.size(), 1U) << "an address keeps together";
  EXPECT_TRUE(rows[0].starts_with(u"Ada Miller")) << istrtoUTF8(rows[0]);
  EXPECT_NE(rows[0].find(u"Oxford/Bob Green"), istr::npos) << istrtoUTF8(rows[0]);
  // The first blank behind Green is the one within Station Road, so something else than a blank
  // stands between the two lines.
  EXPECT_EQ(rows[0].find(u' ', rows[0].find(u"Green")), rows[0].find(u" Road")) << "its lines end where they did";
}

TEST(ReadBeside, NumbersOfAnAddressStayBehindTheirNames) {
  // Tel. stands at 69.6 and its number at 71, thus 1.4 higher; sorted by height alone the number
  // would come first.
  const VNKContent content = readFile(
      PdfBuilder::Page("BT /F 8 Tf 9 TL 10 80 Td (Ada Miller) Tj T* (High Street) Tj T* (Oxford) Tj ET "
                       "BT /F 8 Tf 100 80 Td (Green and Sons) Tj 0 -10.4 Td (Tel.) Tj 20 1.4 Td (2020 1555) Tj "
                       "-20 -9 Td (sales@green.com) Tj ET",
                       kFonts));
  ASSERT_EQ(content.items.size(), 1U);
  const std::vector<istr> rows = rowsOf(content.items[0]);
  ASSERT_EQ(rows.size(), 1U);
  EXPECT_NE(rows[0].find(u"Tel.\t2020 1555"), istr::npos) << istrtoUTF8(rows[0]);
}

TEST(ReadBeside, ALogoMayStandBesideTheNameInItsCell) {
  // The picture covers 50 to 80 and 56 to 84, which is within the upper left cell of 10 to 100 and
  // 40 to 90, to the right of Logo at 14.
  const VNKContent content = readFile(PdfBuilder::Page(
      "10 10 180 80 re 100 10 m 100 90 l 10 40 m 190 40 l S BT /F 8 Tf 14 78 Td (Logo) Tj 92 0 Td (Name) Tj -92 -52 Td "
      "(One) Tj 92 0 Td (Two) Tj ET q 30 0 0 28 50 56 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q",
      kFonts));
  ASSERT_EQ(content.items.size(), 1U);
  const std::vector<DItem>& cell = std::get<VNKTable>(content.items[0].what).rows[0][0].items;
  ASSERT_EQ(cell.size(), 2U);
  EXPECT_EQ(textOf(cell[0]), u"Logo");
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(cell[1].what));
}

TEST(ReadBeside, FiguresStayAtTheRightBelowAHeadInTheMiddle) {
  // By the widths of Helvetica, Revenue covers 129 to 161, whose middle is that of the column from
  // 100 to 190, while both figures end at 186; so the head is centred and the figures are at the
  // right.
  const VNKContent content = readFile(PdfBuilder::Page(
      "10 10 180 60 re 100 10 m 100 70 l 10 30 m 190 30 l 10 50 m 190 50 l S BT /F 8 Tf 14 57 Td (State) Tj 115 0 Td "
      "(Revenue) Tj -115 -20 Td (Assam) Tj 152 0 Td (1,250) Tj -152 -20 Td (Goa) Tj 163.1 0 Td (90) Tj ET",
      kFonts));
  ASSERT_EQ(content.items.size(), 1U);
  std::vector<DKTLAlign> alignment;
  for (const auto& row : std::get<VNKTable>(content.items[0].what).rows)
    alignment.push_back(std::get<ParaInfo>(row.at(1).items.at(0).what).props.align);
  EXPECT_NE(alignment.at(0), DKTLAlign::Right);
  EXPECT_EQ(alignment.at(1), DKTLAlign::Right);
  EXPECT_EQ(alignment.at(2), DKTLAlign::Right);
}

// A drawing above them, and a last line that nothing stands beside.
TEST(ReadBeside, TextsBesideEachOtherKeepTheirPlaceBelowAPicture) {
  // Three columns begin at 10, 90 and 150, with 70 as their first height: 60 21 Td goes up again
  // the three lines of 7 that T* went down.
  const VNKContent content = readFile(PdfBuilder::Page(
      "0 0.5 0 rg 150 80 m 190 80 l 170 98 l f 0 g BT /F 6 Tf 7 TL 10 70 Td (INVOICE) Tj 80 0 Td (Date) "
      "Tj T* (Jun 3, 2013) Tj T* (Number) Tj T* (INV 0046) Tj 60 21 Td (Orange Inc.) Tj T* (23 Main "
      "Street) Tj T* (USA) Tj ET",
      kFonts));
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[0].what));
  EXPECT_EQ(std::get<VNKTable>(content.items[1].what).columns.size(), 3U);
}

TEST(ReadBeside, CellsKeepTheirColours) {
  // White is set for the head and again for the last line; the head has a dark ground behind it,
  // but the words at 14, 20 lie on bare paper.
  const VNKContent content = readFile(PdfBuilder::Page(
      "0 0 0.5 rg 10 70 180 20 re f 0.9 g 10 50 180 20 re f 0 G 100 50 m 100 90 l S 10 50 m 190 50 l S "
      "1 g BT /F 8 Tf 14 76 Td (Item) Tj 90 0 Td (Price) Tj 0 g -90 -20 "
      "Td (Chairs) Tj 90 0 Td (45.00) Tj ET 1 g BT /F 8 Tf 14 20 Td (Light words on white paper) Tj ET",
      kFonts));
  ASSERT_EQ(content.items.size(), 2U);
  const auto& rows = std::get<VNKTable>(content.items[0].what).rows;
  // ground may be empty, so it has to be there before the colours below are read from it.
  ASSERT_TRUE(rows[0][0].ground && rows[1][1].ground);
  EXPECT_NEAR(rows[0][0].ground->b, 0.5, 0.01);
  EXPECT_NEAR(rows[1][1].ground->b, 0.9, 0.01);
  const auto colourOf = [&](const DItem& item) {
    return content.styles[static_cast<std::size_t>(std::get<ParaInfo>(item.what).runs[0].style)].colour.r;
  };
  EXPECT_EQ(colourOf(rows[0][0].items[0]), 1);
  EXPECT_EQ(colourOf(rows[1][0].items[0]), 0);
  EXPECT_EQ(colourOf(content.items[1]), 0) << "or nobody could read them";
}
