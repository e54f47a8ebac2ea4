/*
 * Reads pages on which a narrow column stands beside other text and checks that both become cells
 * of one table row, with their colours, grounds and small drawings. Two tests draw a whole page
 * and leave it to the reader to find the columns. The one between them calls
 * vnkContentPlaceSideColumns itself with areas of its own choice, to see that a lone paragraph is
 * left as it is.
 */
#include "corvan2/doc/content/sidecolumns.h"

#include "tests/corvan2/readcontents.h"

TEST(SideColumns, NarrowColumnsStayBesideTheText) {
  // The frame spans x 210 to 270, and the side column starts in it at 215. Its lines are 8.2
  // points apart and those of the main text 7.2, so the two don't share their baselines and can't
  // be read as rows.
  std::string page = "210 54 60 122 re S BT /F 6 Tf 7.2 TL 20 170 Td (Ships come in at night, and no one has seen) Tj ";
  for (int i = 0; i < 8; ++i)
    page += "T* (or knows who brings what they have loaded, so) Tj T* (there are many tales of it) Tj ";
  page += "ET BT /F 6 Tf 8.2 TL 215 168 Td (Tides today) Tj ";
  for (int i = 0; i < 6; ++i) page += "T* (in at four, out at) Tj T* (ten, and again) Tj ";
  VNKReadOptions options;
  options.grounds = true;
  const VNKContent content = readPages({page + "ET"}, options);
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table && table->columns.size() == 2);
  EXPECT_EQ(textOf(table->rows[0][0].items[0]).find(u"Ships"), 0U);
  EXPECT_EQ(textOf(table->rows[0][1].items[0]).find(u"Tides"), 0U);
}

// All of it may belong to a paragraph of the page before.
TEST(SideColumns, StayAsTheyAreWithoutTextBesideThem) {
  VNKContent content = readPages({"BT /F 10 Tf 20 170 Td (Tides today) Tj ET"});
  // Areas are top, left, bottom, right. The first one holds the only paragraph, which leaves
  // nothing beside it; the second begins at x 200 and holds no text.
  for (const Rect& side : {Rect{200, 10, 100, 290}, Rect{200, 200, 100, 290}}) {
    vnkContentPlaceSideColumns({{0, side}}, content);
    ASSERT_EQ(content.items.size(), 1U);
    EXPECT_TRUE(std::holds_alternative<ParaInfo>(content.items[0].what));
  }
}

// A CV: short lines on both sides, which tell nothing of columns by themselves.
TEST(SideColumns, TextsOnABarKeepTheirColoursAndGauges) {
  // The gauge is a grey bar of 70 points with 40 points of white over it, at y 131 to 135. That is
  // between the baselines of "English" at 136 and "Interests" at 124, which is why its picture is
  // expected there.
  std::string page = "0.1 0.2 0.3 rg 0 0 90 200 re f 0.5 g 10 131 70 4 re f 1 g 10 131 40 4 re f BT /F 8 Tf 10 160 Td ";
  for (const char* line : {"Contact", "0117 496 0551", "English", "Interests", "Singing", "Old maps"})
    page += "(" + std::string(line) + ") Tj 0 -12 Td ";
  page += "ET 0 g BT /F 8 Tf 110 160 Td ";
  for (const char* line : {"Anna Reed", "Event manager", "Harbour Hall", "Leads a team", "Assistant", "City Festival"})
    page += "(" + std::string(line) + ") Tj 0 -12 Td ";
  const VNKContent content = readPages({page + "ET"}, {.grounds = true});
  ASSERT_EQ(content.items.size(), 1U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  // The white between bar and text counts as a column, so the text is in cell 2.
  ASSERT_TRUE(table && table->columns.size() == 3);
  const VNKTableCell &bar = table->rows[0][0], &text = table->rows[0][2];
  ASSERT_TRUE(bar.ground);
  EXPECT_FALSE(text.ground);
  std::string shown;
  for (const DItem& item : bar.items) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    shown += para ? istrtoUTF8(textOf(item)) + "|" : "picture|";
    if (!para) continue;
    // The letters are white on the page, and in any dark colour they would be lost on the bar.
    EXPECT_GT(content.styles[static_cast<std::size_t>(para->runs[0].style)].colour.r, 0.9F);
  }
  EXPECT_EQ(shown, "Contact|0117 496 0551|English|picture|Interests|Singing|Old maps|");
  EXPECT_EQ(textOf(text.items[0]).find(u"Anna Reed"), 0U);
  ASSERT_EQ(content.backdrops.size(), 1U);
  EXPECT_FALSE(std::get<PictureInfo>(content.backdrops[0].what).pale);
}
