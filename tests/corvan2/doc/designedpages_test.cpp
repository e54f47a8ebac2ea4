// Which pages lose too much when their text flows.

#include "corvan2/doc/content/designedpages.h"
#include "tests/corvan2/readcontents.h"

TEST(DesignedPages, LoseTheDarkBehindWhiteLetters) {
  // The leading is one more than the size, so 60 lines of size 1 reach from 170 down to 52 and
  // stay clear of a foot that is 30 high.
  const auto lines = [](int count, int size) {
    std::string text = "BT /F " + std::to_string(size) + " Tf " + std::to_string(size + 1) + " TL 30 170 Td ";
    for (int i = 0; i < count; ++i) text += "(We open at nine and close at six, and on Sundays we) Tj T* ";
    return text + "ET ";
  };
  // Ends with black as the fill colour, so that lines drawn after it are dark on white.
  const std::string foot = "0.2 g 0 0 300 30 re f 1 g BT /F 8 Tf 30 12 Td (www.shop.example) Tj ET 0 g ";
  struct Case {
    const char* what;
    std::string page;
    bool designed;
  };
  // One white line in the foot counts for less the more dark text there is, so the fourth page may
  // flow. When all the text is white, its amount doesn't help.
  const Case cases[] = {
      {"black on white", lines(3, 8), false},
      {"white on a dark page", "0.1 0.2 0.2 rg 0 0 300 200 re f 1 g " + lines(3, 8), true},
      {"white in a dark foot", foot + lines(3, 8), true},
      {"the same with much to read", foot + lines(60, 1), false},
      {"nothing but white on dark", "0.1 0.2 0.2 rg 0 0 300 200 re f 1 g " + lines(60, 1), true},
  };
  for (const Case& each : cases) {
    const VNKContent content = readPages({each.page}, {.sides = true, .grounds = true});
    ASSERT_EQ(content.pages.size(), 1U);
    EXPECT_EQ(content.pages[0].designed, each.designed) << each.what;
  }
}

TEST(DesignedPages, AreTornWhereTextsStandHigherThanThoseBefore) {
  // Builds the content by hand, one paragraph for each box, so that the verdict depends on nothing
  // but the boxes, columns, letters and notes given. With several columns each paragraph gets the
  // next one.
  const auto isDesigned = [](const std::vector<Rect>& boxes, int columns = 1, std::size_t letters = 10, int note = -1) {
    VNKContent content;
    content.styles.resize(1);
    content.pages = {{.page = 0, .width = 300, .height = 200}};
    for (int number = 0; const Rect& box : boxes) {
      DItem item{.box = box, .column = {columns, columns > 1 ? number++ : 0}};
      item.what.emplace<ParaInfo>().runs = {{.text = istr(letters, u'a'), .note = note}};
      content.items.push_back(std::move(item));
    }
    vnkContentFindDesigned(content);
    return content.pages[0].designed;
  };
  // The sides of a Rect are top, left, bottom and right. `right` begins at 180 although `left` has
  // gone down to 60, so the reading order jumps up between them; that is normal just where a new
  // column starts.
  const Rect left{180, 20, 60, 140}, right{180, 160, 60, 280}, below{50, 20, 30, 280};
  EXPECT_FALSE(isDesigned({left, below}));
  EXPECT_TRUE(isDesigned({left, right, below})) << "cards beside each other";
  EXPECT_FALSE(isDesigned({left, right}, 2)) << "columns of running text";
  // `middle` ends at 60, still within the height of `low`, which reaches up to 70. `high` ends at
  // 150, far above it, and so nothing of it is beside the text before.
  const Rect low{70, 20, 20, 140}, high{195, 160, 150, 280}, lower{22, 160, 5, 280}, middle{80, 160, 60, 280};
  EXPECT_FALSE(isDesigned({low, middle, lower}, 1, 2000)) << "there is much to read";
  EXPECT_TRUE(isDesigned({low, high, lower}, 1, 2000)) << "but not when all of it is torn";
  EXPECT_FALSE(isDesigned({low, high, lower}, 1, 2000, 0)) << "notes belong to running text";
}

// Lines in other fonts would leave the box behind them; a band along the edge of the page stays where it is.
TEST(DesignedPages, HaveTextsOnBoxes) {
  const auto isDesigned = [](const Rect& box) {
    VNKContent content;
    content.styles.resize(1);
    content.pages = {{.page = 0, .width = 300, .height = 200}};
    content.items.push_back({.box = {120, 40, 60, 200}});
    content.items[0].what.emplace<ParaInfo>().runs = {{.text = u"Some words"}};
    content.backdrops.push_back({.box = box});
    content.backdrops[0].what.emplace<PictureInfo>();
    vnkContentFindDesigned(content);
    return content.pages[0].designed;
  };
  // The first box leaves 20 points around the text on all sides. The second ends at 150, above the
  // text, which begins at 120. The third goes from the top to the bottom of the page at its left
  // edge.
  EXPECT_TRUE(isDesigned({140, 20, 40, 220}));
  EXPECT_FALSE(isDesigned({180, 20, 150, 220}));
  EXPECT_FALSE(isDesigned({200, 0, 0, 220}));
}

// A band stays where it is, but each text on it goes a little farther down than the one before.
TEST(DesignedPages, HaveSeveralTextsOnABand) {
  const auto isDesigned = [](int texts, double bottom) {
    VNKContent content;
    content.styles.resize(1);
    content.pages = {{.page = 0, .width = 300, .height = 200}};
    for (int i = 0; i < texts; ++i) {
      // Tops are 12 apart and texts 10 high, so four of them reach from 190 down to 144 and all
      // fit on a band that ends at 140.
      const double top = 190 - 12 * i;
      DItem& item = content.items.emplace_back(DItem{.box = {top, 40, top - 10, 200}});
      item.what.emplace<ParaInfo>().runs = {{.text = u"Some words"}};
    }
    content.backdrops.push_back({.box = {200, 0, bottom, 300}});
    content.backdrops[0].what.emplace<PictureInfo>();
    vnkContentFindDesigned(content);
    return content.pages[0].designed;
  };
  EXPECT_TRUE(isDesigned(4, 140));
  EXPECT_FALSE(isDesigned(2, 140));
  EXPECT_FALSE(isDesigned(4, 0)) << "the colour of the paper";
}

// What flows stays within the margins.
TEST(DesignedPages, HaveTextsOnColoursThatReachOverThePaper) {
  const auto isDesigned = [](const Rect& box) {
    VNKContent content;
    content.styles.resize(1);
    content.pages = {{.page = 0, .width = 300, .height = 200}};
    content.items.push_back({.box = box});
    VNKTableCell cell;
    cell.ground = DKRGB{0.1F, 0.2F, 0.2F};
    // The dark colour belongs to the cell of a table here, and not to a backdrop as in the tests
    // above.
    cell.items.emplace_back().what.emplace<ParaInfo>().runs = {{.text = u"Some words"}};
    content.items[0].what.emplace<VNKTable>().rows = {{cell}};
    vnkContentFindDesigned(content);
    return content.pages[0].designed;
  };
  // Reaching both edges counts, whether from left to right or from top to bottom. With 30 points
  // of white at each side, or 20 below the bar, the colour fits between margins.
  EXPECT_TRUE(isDesigned({200, 0, 140, 300}));
  EXPECT_FALSE(isDesigned({200, 30, 140, 270}));
  EXPECT_TRUE(isDesigned({200, 0, 0, 80})) << "a bar at the side";
  EXPECT_FALSE(isDesigned({200, 0, 20, 80}));
}

TEST(DesignedPages, HaveSignsThatNoTextHas) {
  std::string dots = "0.8 0.4 0.1 rg ", words = "0 g BT /F 8 Tf ";
  for (int i = 0; i < 6; ++i) {
    const std::string at = std::to_string(170 - 25 * i);
    dots += "150 " + at + " 6 6 re f ";
    words += "1 0 0 1 30 " + at + " Tm (Worked in a hotel) Tj ";
  }
  const VNKReadOptions options{.sides = true, .grounds = true};
  // The two pages differ in nothing but the small squares beside the six texts, so it must be
  // these that decide.
  EXPECT_TRUE(readPages({dots + words + "ET"}, options).pages[0].designed);
  EXPECT_FALSE(readPages({words + "ET"}, options).pages[0].designed);
}

// Cards, and what a receipt stands on: in text that flows only tables have lines around them.
TEST(DesignedPages, HaveLinesAroundTextsThatAreNoCells) {
  const std::string text =
      "BT /F 8 Tf 12 TL 40 150 Td (Outbound on Friday) Tj T* (Manchester, Terminal 3) Tj T* (Lisbon, Terminal 1) Tj "
      "1 0 0 1 40 60 Tm (Check in online from Wednesday on, to choose where to sit) Tj ET ";
  struct Case {
    const char* what;
    std::string lines;
    bool designed;
  };
  // The lines go around the three upper texts, from 100 to 165, and leave out the one at 60. The
  // round corners are two outlines one point apart, and f* fills just what is between them. White
  // on white shows no edge at all.
  const Case cases[] = {
      {"no lines", "", false},
      {"a box", "0.6 G 30 100 170 65 re S ", true},
      {"one side after the other",
       "0.6 G 30 100 m 30 165 l S 200 100 m 200 165 l S 30 100 m 200 100 l S 2 w 30 165 m 200 165 l S ", true},
      {"round corners",
       "0.6 g 36 100 m 194 100 l 200 100 200 106 y 200 159 l 200 165 194 165 y 36 165 l 30 165 30 159 y 30 106 l 30 "
       "100 "
       "36 100 y 36 101 m 31 101 31 106 y 31 159 l 31 164 36 164 y 194 164 l 199 164 199 159 y 199 106 l 199 101 194 "
       "101 y f* 0 g ",
       true},
      {"white on white", "1 g 30 100 170 65 re f 0 g ", false},
      {"around an invitation, which goes along with its text", "0.6 G 10 10 270 180 re S ", false},
  };
  std::string much = "0.6 G 10 10 270 180 re S BT /F 4 Tf 5 TL 20 170 Td ";
  for (int i = 0; i < 25; ++i) much += "(We open at nine and close at six, and on Sundays we) Tj T* ";
  // The 25 lines go down to 50 and all stand within the frame, which therefore separates none of
  // them from the rest.
  EXPECT_FALSE(readPages({much + "ET"}, {.sides = true, .grounds = true}).pages[0].designed) << "around all that flows";
  for (const Case& each : cases) {
    const VNKContent content = readPages({each.lines + text}, {.sides = true, .grounds = true});
    EXPECT_EQ(content.pages[0].designed, each.designed) << each.what;
  }
}
