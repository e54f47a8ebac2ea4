/*
 * Builds the same page with two different words in a dark box, and checks that the box becomes a
 * picture that keeps its word, or no picture when only figures stand in it.
 */
#include "corvan2/page/tree/texticons.h"

#include "tests/corvan2/readcontents.h"

// Text that begins beside a dark box with a word goes on below it. `word`: what stands there.
static std::string pageWith(const std::string& word) {
  // The box spans x 20 to 50 and y 112 to 144, so the three lines at y 136, 124 and 112 start at x
  // 56 beside it. The move by -36 -12 then leads to x 20 and y 100, below the box.
  return "BT /F 10 Tf 12 TL 20 180 Td (The harbour is open to all ships that) Tj T* (want to stay here for a night.) "
         "Tj ET 20 112 30 32 re f 1 g BT /F 9 Tf 26 124 Td (" +
         word +
         ") Tj ET 0 g BT /F 10 Tf 12 TL 56 136 Td (Whoever comes at night finds) Tj T* (his berth by the lamps that) "
         "Tj T* (we light on the quay, which) Tj -36 -12 Td (are green where there is still room for) Tj T* (ships.) "
         "Tj ET";
}

TEST(TextIcons, TextBesideOneStaysWhole) {
  const VNKContent content = readPages({pageWith("TIP")});
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[1]),
            u"Whoever comes at night finds his berth by the lamps that we light on the quay, which are green where "
            u"there is still room for ships.");
  const auto* picture = std::get_if<PictureInfo>(&content.items[2].what);
  ASSERT_TRUE(picture);
  EXPECT_EQ(picture->words, u"TIP");
}

TEST(TextIcons, FiguresCountWhatStandsBesideThem) {
  const VNKContent content = readPages({pageWith("12")});
  const auto isPicture = [](const DItem& item) { return std::holds_alternative<PictureInfo>(item.what); };
  EXPECT_TRUE(std::ranges::none_of(content.items, isPicture));
}
