// Texts on a ground of their own.
#include "corvan2/doc/content/boxedtexts.h"

#include "tests/corvan2/readcontents.h"

namespace {

// An item with a single run of text. A Rect is given as top, left, bottom, right, so {180, 20,
// 100, 280} is 260 wide and 80 high.
DItem textAt(const Rect& box) {
  ParaInfo para;
  para.runs = {{u"Text"}};
  DItem item{.box = box};
  item.what = std::move(para);
  return item;
}

// A text, and beside it another one that begins at 200.
VNKContent twoTexts() {
  // The columns follow from the cells: 20 to 198 is 178 and 198 to 280 is 82. The first text ends
  // at 185, so there is white before the second.
  DItem item{.box = {180, 20, 100, 280}};
  VNKTable table;
  table.placed = true;
  table.columns = {178, 82};
  table.rows.resize(1);
  table.rows[0].push_back({.items = {textAt({180, 20, 100, 185})}, .box = {180, 20, 100, 198}});
  table.rows[0].push_back({.items = {textAt({170, 200, 110, 270})}, .box = {170, 198, 110, 280}});
  item.what = std::move(table);
  VNKContent content;
  content.items.push_back(std::move(item));
  return content;
}

}  // namespace

TEST(BoxedTexts, KeepTheirGroundBesideOthers) {
  VNKContent content = twoTexts();
  // The ground begins at 190, behind the end of the first text, so it belongs to the second alone.
  vnkContentBoxTexts({{.box = {180, 190, 100, 280}, .colour = DKRGB{0, 0, 1}}}, content);
  const auto& table = std::get<VNKTable>(content.items[0].what);
  ASSERT_TRUE(std::holds_alternative<ParaInfo>(table.rows[0][0].items[0].what));
  // The box is a table of its own inside the cell, whose only cell has the ground.
  const auto* box = std::get_if<VNKTable>(&table.rows[0][1].items[0].what);
  ASSERT_TRUE(box);
  EXPECT_TRUE(box->rows[0][0].ground);
  // The first column gets narrower, from 178 to 164, and so ends at 184, left of the ground at
  // 190. The second needs 90 for the ground from 190 to 280.
  EXPECT_NEAR(table.columns[0], 164, 0.1) << "there is white between the text and the box";
  EXPECT_GE(table.columns[1], 90);
}

TEST(BoxedTexts, StayBesideEachOtherOnOneGround) {
  VNKContent content = twoTexts();
  // This ground reaches from 10 to 290 and lies under both texts. One cell must take them
  // together, with their table of two columns kept inside it.
  vnkContentBoxTexts({{.box = {190, 10, 90, 290}, .colour = DKRGB{0, 0, 1}}}, content);
  ASSERT_EQ(content.items.size(), 1U);
  const auto& box = std::get<VNKTable>(content.items[0].what);
  EXPECT_TRUE(box.rows[0][0].ground);
  // The texts begin at 20 and the ground at 10.
  EXPECT_NEAR(box.inside, 10, 0.1) << "from the edge to the first words";
  const auto* texts = std::get_if<VNKTable>(&box.rows[0][0].items.at(0).what);
  ASSERT_TRUE(texts);
  for (const VNKTableCell& cell : texts->rows[0]) EXPECT_TRUE(std::holds_alternative<ParaInfo>(cell.items[0].what));
}

// A title with a logo beside it. The frame of a picture is its own.
TEST(BoxedTexts, HavePicturesAmongThem) {
  VNKContent content;
  // From top to bottom: title, logo, text. The logo is given as centred, which has to be worked
  // out anew once it is in a box.
  content.items = {textAt({180, 20, 160, 280}), DItem{.box = {155, 220, 125, 270}}, textAt({120, 20, 100, 280})};
  content.items[1].what = PictureInfo{.align = DKTLAlign::Centre, .captions = {}};
  const std::vector<VNKTextGround> grounds{{.box = {190, 10, 90, 290}, .colour = DKRGB{0, 0, 1}}};
  vnkContentBoxTexts(grounds, content);
  ASSERT_EQ(content.items.size(), 1U);
  const VNKTableCell& cell = std::get<VNKTable>(content.items[0].what).rows[0][0];
  EXPECT_TRUE(cell.ground);
  ASSERT_EQ(cell.items.size(), 3U);
  const auto& logo = std::get<PictureInfo>(cell.items[1].what);
  // The box goes from 10 to 290 and has its middle at 150, while that of the logo is at 245.
  EXPECT_EQ(std::pair(logo.align, logo.start), std::pair(DKTLAlign::Right, 0.0)) << "in the box";
  // The same ground with nothing but a picture on it makes no box; the item stays as it is.
  content.items = {DItem{.box = {180, 20, 100, 280}}};
  content.items[0].what = PictureInfo();
  vnkContentBoxTexts(grounds, content);
  EXPECT_TRUE(std::holds_alternative<PictureInfo>(content.items[0].what));
}

TEST(BoxedTexts, HaveTheLinesThatStandAroundThem) {
  // The lines of text stand at 180, 140, 128 and 88. Rules at 120 and 152 thus have just the
  // middle two between them.
  const std::string text =
      "BT /F 10 Tf 20 180 Td (Each program begins with a function, which the system calls) Tj "
      "0 -40 Td (print this) Tj 0 -12 Td (and that) Tj 0 -40 Td (It ends with the last line of "
      "that function, and with zero.) Tj ET ";
  // Gives rows and columns of each table found, one behind the other: "11" is one table with a
  // single cell, and an empty string means no table. Each table must have rules on all four sides.
  const auto boxesOf = [&text](const std::string& lines) {
    std::string boxes;
    for (const DItem& item : readPages({lines + text}, {.sides = true, .grounds = true}).items)
      if (const auto* table = std::get_if<VNKTable>(&item.what)) {
        const VNKTableCell& cell = table->rows[0][0];
        EXPECT_TRUE(cell.ruleAbove && cell.ruleBelow && cell.ruleLeft && cell.ruleRight);
        boxes += std::to_string(table->rows.size()) + std::to_string(table->rows[0].size());
      }
    return boxes;
  };
  EXPECT_EQ(boxesOf("18 120 270 32 re S "), "11");
  // The same upper and lower edges without the sides.
  EXPECT_EQ(boxesOf("18 120 m 288 120 l 18 152 m 288 152 l S "), "") << "lines of their own";
}

// As office programs have them for lists of rules.
TEST(BoxedTexts, BelowEachOtherAreATableOfOneColumn) {
  std::string page;
  // Each frame is 20 high and they begin 20 apart, so the foot of one is the top of the next.
  for (const int y : {170, 150, 130})
    page += "20 " + std::to_string(y) + " 260 20 re S BT /F 8 Tf 26 " + std::to_string(y + 7) +
            " Td (Take off your shoes before you enter any of the rooms of this house) Tj ET ";
  const VNKContent content = readPages({page}, {.grounds = true});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  // One table with three rows, not three boxes, and a height for each row.
  EXPECT_EQ(table->rows.size(), 3U);
  EXPECT_EQ(table->heights.size(), 3U);
  EXPECT_FALSE(content.pages.at(0).designed);
}
