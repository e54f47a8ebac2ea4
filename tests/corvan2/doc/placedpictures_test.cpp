// Pictures that stand beside each other, or beside texts that do.
#include "tests/corvan2/readcontents.h"

static VNKContent readForWord(const std::vector<std::string>& pages) {
  return readPages(pages, {.sides = true, .grounds = true});
}

TEST(PlacedPictures, TheyStayBesideEachOtherWithTheirCaptions) {
  const auto image = [](int left) {
    // 120 by 80 points, from 80 to 160 up the page. One pixel is enough, as the place alone
    // matters here.
    return "q 120 0 0 80 " + std::to_string(left) + " 80 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q ";
  };
  const VNKContent content = readForWord(
      {"BT /F 10 Tf 10 180 Td (These are the photographs of this week) Tj ET " + image(10) + image(150) +
       "BT /F 8 Tf 30 68 Td (Inner wall) Tj 165.5 0 Td (Scaffold) Tj ET BT /F 10 Tf 10 30 Td (Nothing else was "
       "seen there) Tj ET"});
  // Text, table, text: the captions at 68 are a row of the table below the pictures and not texts
  // by themselves.
  ASSERT_EQ(content.items.size(), 3U);
  const auto& table = std::get<VNKTable>(content.items[1].what);
  EXPECT_TRUE(table.placed);
  ASSERT_EQ(table.rows.size(), 2U);
  for (const auto& [at, caption] : {std::pair(0U, u"Inner wall"), {1U, u"Scaffold"}}) {
    EXPECT_TRUE(std::holds_alternative<PictureInfo>(table.rows[0].at(at).items.at(0).what));
    EXPECT_EQ(textOf(table.rows[1].at(at).items.at(0)), caption);
  }
}

TEST(PlacedPictures, APhotographStandsBesideAnAddressAndWhatIsBesideThat) {
  // After the two T* the line begins at 60 160, so 90 18 Td puts the second address at 150 178,
  // level with the first.
  const VNKContent content = readForWord(
      {"q 30 0 0 30 10 155 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 8 Tf 9 TL 60 178 Td (Ada Miller) Tj T* (High "
       "Street) Tj T* (Oxford) Tj 90 18 Td (Bob Green) Tj T* (Station Road) Tj T* (Leeds) Tj ET BT /F 8 Tf 10 80 Td "
       "(They look for work in a school) Tj ET"});
  ASSERT_EQ(content.items.size(), 2U);
  const auto& row = std::get<VNKTable>(content.items[0].what).rows[0];
  // One cell for the photograph and one for each address.
  ASSERT_EQ(row.size(), 3U);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(row[0].items[0].what));
}

TEST(PlacedPictures, TextBesideOneStaysThere) {
  // The image takes 100 to 160 up the page, and the lines at 150, 138 and 126 begin 15 points to
  // the right of it.
  const VNKContent content = readForWord(
      {"BT /F 10 Tf 10 180 Td (These are the photographs of this week, and what we know of them) Tj ET q 90 0 0 60 10 "
       "100 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 10 Tf 12 TL 115 150 Td (The inner wall has stood here for) "
       "Tj T* (a long time, and nobody knows who) Tj T* (built it, or what it was made for.) Tj ET BT /F 10 Tf 10 60 "
       "Td (Nothing else was seen there on any of the days of this long week) Tj ET"});
  ASSERT_EQ(content.items.size(), 3U);
  const auto* table = std::get_if<VNKTable>(&content.items[1].what);
  // `table` is tested first, so another kind of item fails here and no null pointer is followed.
  ASSERT_TRUE(table && table->rows[0].size() == 2);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(table->rows[0][0].items[0].what));
  EXPECT_EQ(textOf(table->rows[0][1].items[0]).find(u"The inner wall"), 0U);
}

// Browsers draw one as shapes on each other.
TEST(PlacedPictures, ADrawnLogoStaysBesideTheName) {
  // The logo is an orange shape from 10 to 40 across with a white triangle on it, two fills and no
  // image. "Invoice" stands at 210 171, and -200 -90 Td leads from there to the sentence at 10 81.
  const VNKContent content = readForWord(
      {"0.9 0.3 0.1 rg 10 175 m 10 195 40 195 40 175 c 40 155 10 155 10 175 c f 1 g 18 170 m 32 170 l 25 182 l f 0 g "
       "BT /F 12 Tf 50 171 Td (Northlight) Tj 160 0 Td (Invoice) Tj /F 8 Tf -200 -90 Td "
       "(Thank you for working with us, and tell others about it.) Tj ET"});
  // Null both for an empty page and for a first item that is no table, so the assertion below
  // covers the two.
  const auto* head = content.items.empty() ? nullptr : std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(head && !head->rows[0][0].items.empty());
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(head->rows[0][0].items[0].what));
}

TEST(PlacedPictures, LabelsAtBothSidesOfAFigureArePartsOfIt) {
  std::string page = "q 40 0 0 110 130 70 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q BT /F 8 Tf ";
  // Six labels on each side, from 168 down to 78, beside an image that goes from 130 to 170 across
  // and from 70 to 180 up.
  for (int i = 0; i < 6; ++i) {
    const std::string y = std::to_string(168 - 18 * i);
    page += "1 0 0 1 80 " + y + " Tm (Scale) Tj 1 0 0 1 190 " + y + " Tm (Align) Tj ";
  }
  const VNKContent content = readForWord({page + "1 0 0 1 110 52 Tm (Figure 2: Editing Tools) Tj ET"});
  // The picture and its caption are all there may be; a label read as text would be a third item.
  ASSERT_EQ(content.items.size(), 2U);
  const auto* picture = std::get_if<PictureInfo>(&content.items[0].what);
  ASSERT_TRUE(picture);
  EXPECT_TRUE(picture->withText);
  // The labels begin at 80 and 190, so these limits hold when the box of the picture takes in both
  // sides, and not with the image alone.
  EXPECT_LT(content.items[0].box.left, 81);
  EXPECT_GT(content.items[0].box.right, 200);
  EXPECT_EQ(textOf(content.items[1]), u"Figure 2: Editing Tools");
}

// A newspaper sets a drawing into its column, where neither a frame nor a caption tells it from the text around it.
TEST(PlacedPictures, DrawingsWithinATextAreNotLost) {
  std::string page =
      "BT /F 8 Tf 10 TL 20 185 Td (Ships come in at night, and no one has seen) Tj T* (who brings what they have "
      "loaded here) Tj ET "
      "0.4 0.6 0.6 rg 20 110 120 50 re f 1 0.8 0 rg 40 135 m 40 155 70 155 70 135 c 70 115 40 115 40 135 c f 0 g "
      "BT /F 8 Tf 10 TL 20 95 Td (There are many tales of it in all of the) Tj T* (taverns, and each is told anew) Tj "
      "ET";
  const VNKContent content = readForWord({page});
  // The yellow shape is 30 points wide and the ground behind it 120, so the width tells whether
  // the whole drawing came through.
  EXPECT_EQ(std::ranges::count_if(content.items,
                                  [](const DItem& item) {
                                    return std::holds_alternative<PictureInfo>(item.what) && item.box.width() > 110;
                                  }),
            1);
}

TEST(PlacedPictures, AnImageThatTextRunsAroundIsNotLost) {
  // The image covers 75 to 255 across and 75 to 175 up. The line at 180 runs above it, and the
  // four short ones from 170 to 140 begin to its left.
  const VNKContent content = readForWord(
      {"BT /F 8 Tf 10 TL 20 180 Td (This text tells of a picture that stands at the right of its last lines,) Tj T* "
       "(with a few) Tj T* (words left) Tj T* (beside it) Tj T* (all along.) Tj ET "
       "q 180 0 0 100 75 75 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q"});
  // Where the picture stands among the items is left open; it has to be there once.
  EXPECT_EQ(std::ranges::count_if(content.items,
                                  [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); }),
            1);
}
