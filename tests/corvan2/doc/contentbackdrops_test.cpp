// What is drawn behind texts, and no item shows.

#include "tests/corvan2/readcontents.h"

TEST(Backdrops, WhatLiesBehindTextsIsAPicture) {
  // Sets no colour, so each case chooses that of the letters by the "0 g" or "1 g" before it. The
  // baselines are at 150 and 138.
  const std::string words =
      "BT /F 10 Tf 40 150 Td (Words that people read on this page, and) Tj 0 -12 Td "
      "(some more of them below the first line.) Tj ET ";
  struct Case {
    const char* what;
    std::string page;
    std::size_t count;
    bool pale = false;
  };
  // A curve doesn't reach its control points: the round shape goes from 130 up to 130 + 0.75 * 50
  // = 167.5, which is just enough for both lines. The shape that is too high has straight sides
  // from 20 to 190.
  const Case cases[] = {
      {"a curve from edge to edge", "1 0 0 RG 4 w 0 20 m 100 200 200 -50 300 190 c S " + words, 1},
      {"a round shape behind a paragraph", "0.9 g 30 130 m 30 180 260 180 260 130 c h f 0 g " + words, 1},
      {"a dark band with white letters", "0 g 0 100 300 100 re f 1 g " + words, 1, true},
      {"a shape that is higher than its text may be", "0.9 g 30 20 m 30 190 260 190 260 20 c h f 0 g " + words, 0},
      {"a photograph that is as high", "q 220 0 0 170 40 20 cm BI /W 1 /H 1 /CS /G /BPC 8 ID x EI Q " + words, 1},
      {"lines of a diagram", words + "100 60 m 130 80 160 40 190 60 c 190 60 m 200 90 210 20 220 60 c S", 0},
      {"white paper", "1 g 0 0 300 200 re f 0 g " + words, 0},
      {"nothing", words, 0},
  };
  for (const Case& each : cases) {
    const VNKContent content = readPages({each.page});
    ASSERT_EQ(content.backdrops.size(), each.count) << each.what;
    // Runs only where a backdrop is expected. std::get throws if the item isn't a picture, which
    // fails the test too.
    for (const DItem& item : content.backdrops)
      EXPECT_EQ(std::get<PictureInfo>(item.what).pale, each.pale) << each.what;
  }
}

// Its letters become dark, as all others do.
TEST(Backdrops, TheBarBelowAWhiteFootIsPale) {
  // Td moves from the start of the line before: 160, 148, 108 and then 10. Only the last two
  // texts, in white, lie on the bar, which is 26 high.
  const VNKContent content = readPages(
      {"0.2 g 0 0 300 26 re f 0 g BT /F 10 Tf 20 160 Td (Come and meet forty makers from the valley.) Tj 0 -12 Td "
       "(Taste, try and take home what is grown.) Tj 0 -40 Td (If it rains, we meet in the barn.) Tj 1 g /F 7 Tf "
       "0 -98 Td (www.market.example) Tj 180 0 Td (Tel. 01632 960 118) Tj ET"});
  // The white line has to be read as a footer, or the case isn't the one meant here.
  ASSERT_FALSE(content.footer.empty());
  ASSERT_EQ(content.backdrops.size(), 1U);
  EXPECT_TRUE(std::get<PictureInfo>(content.backdrops[0].what).pale);
}

TEST(Backdrops, TheEdgesOfABoxAreNoLinesOfItsText) {
  // The box is only stroked, from y 140 to 170, around a baseline at 152. Its straight edges run
  // right below and above the text, where they could pass for rules of the paragraph.
  const VNKContent content = readPages(
      {"35 140 m 265 140 l 268 140 270 142 270 145 c 270 165 l 270 168 268 170 265 170 c 35 170 l 32 170 30 168 30 165 "
       "c 30 145 l 30 142 32 140 35 140 c S BT /F 10 Tf 40 152 Td (What this page tells its readers about) Tj ET"});
  ASSERT_EQ(content.backdrops.size(), 1U);
  ASSERT_EQ(content.items.size(), 1U);
  const auto& para = std::get<ParaInfo>(content.items[0].what);
  EXPECT_FALSE(para.ruleAbove || para.ruleBelow);
}

TEST(Backdrops, TablesShowTheBoxThatTheyLieOn) {
  std::string rows = "0 g ";
  // y is declared in the loop's head, so it keeps its value from row to row: 155, 144, 133 and
  // 122.
  for (int y = 155; const char* day : {"Fri 16 Oct", "Tue 20 Oct", "Sat 24 Oct", "Wed 11 Nov"}) {
    rows += "BT /F 8 Tf 40 " + std::to_string(y) + " Td (" + day + ") Tj 70 0 Td (School photos) Tj ET ";
    y -= 11;
  }
  // True only if the whole page is one table that isn't placed and lies on a backdrop. It is false
  // as well when the page is read as anything else.
  const auto isOnBackdrop = [&rows](const std::string& drawn) {
    const VNKContent content = readPages({drawn + rows});
    const auto* table = content.items.size() == 1 ? std::get_if<VNKTable>(&content.items[0].what) : nullptr;
    return table && !table->placed && table->onBackdrop;
  };
  // Reaches from y 117 to 165 and from x 38 to 188, so all four rows and both columns lie within
  // it.
  const std::string box = "0.9 0.95 1 rg 38 117 150 48 re B ";
  EXPECT_TRUE(isOnBackdrop(box));
  // The yellow ground goes from y 142 to 152, around the second row alone, whose baseline is 144.
  EXPECT_FALSE(isOnBackdrop(box + "1 1 0 rg 40 142 120 10 re f ")) << "a row has a ground of its own";
}

TEST(Backdrops, TextsDontStayInBoxesBesideEachOther) {
  // Each box is 130 wide, so they cover x 10 to 140 and 160 to 290 at the same height. Their texts
  // begin 5 to the right of the left edge.
  const auto box = [](int left) {
    const std::string at = std::to_string(left);
    return "0.8 g " + at + " 20 130 150 re f 0 g BT /F 10 Tf " + at +
           " 150 Td 5 0 Td (A title) Tj 0 -40 Td (What it says about) Tj ET ";
  };
  const VNKContent content = readPages({"0.9 g 0 0 300 200 re f " + box(10) + box(160)});
  ASSERT_EQ(content.backdrops.size(), 1U);
  // Parts count the drawn shapes from 0 in their order, so the two boxes, 1 and 2, must not be
  // among them.
  EXPECT_EQ(std::get<PictureInfo>(content.backdrops[0].what).parts, std::vector<int>{0}) << "the ground of the page";
}

TEST(Backdrops, WhiteGroundsOfTitlesAreSeenOnTheirBand) {
  const VNKContent content = readPages(
      {"0.3 g 0 140 300 40 re f 1 g 60 145 m 60 175 240 175 240 145 c h f 0 g BT /F 10 Tf 90 152 Td (What it is "
       "about) Tj ET"});
  ASSERT_EQ(content.backdrops.size(), 1U);
  // Band and white shape are one picture, with the band first. The white shape alone wouldn't be
  // seen on white paper.
  EXPECT_EQ(std::get<PictureInfo>(content.backdrops[0].what).parts, (std::vector<int>{0, 1}));
}

TEST(Backdrops, GroundsOfLinesGoWithThemAndAreDrawnAnew) {
  // A box with round corners, on coloured paper.
  const std::string title =
      "0.8 g 25 140 m 275 140 l 278 140 280 142 280 145 c 280 165 l 280 168 278 170 275 170 c 25 170 l "
      "22 170 20 168 20 165 c 20 145 l 20 142 22 140 25 140 c f 0 g BT /F 10 Tf 40 152 Td "
      "(What this page tells its readers about) Tj ET ";
  // The paper is drawn before the box, so it is backdrop 0 and the box is backdrop 1. They stay
  // two pictures, since the box goes with its line.
  const VNKContent content = readPages({"0.9 g 0 0 300 200 re f " + title});
  ASSERT_EQ(content.backdrops.size(), 2U);
  for (const int i : {0, 1}) {
    const auto& picture = std::get<PictureInfo>(content.backdrops[static_cast<std::size_t>(i)].what);
    ASSERT_EQ(picture.boxes.size(), 1U);
    // The paper has square corners. The box's left edge is at x 20 and its lower edge starts at
    // 25, which makes a corner of 5.
    EXPECT_NEAR(picture.boxes[0].corner, i == 0 ? 0 : 5, 0.1);
    EXPECT_NEAR(picture.boxes[0].colour.r, i == 0 ? 0.9 : 0.8, 0.01);
  }
}
