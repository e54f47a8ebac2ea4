// Maps and plans have labels by the ten thousand.
#include "corvan2/page/basics/nearby.h"

#include <gtest/gtest.h>

#include <cmath>
#include <ctime>
#include <random>
#include <set>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/edit/dktledit.h"
#include "global/vnkerror.h"
#include "tests/visual/editedpage.h"

TEST(Nearby, NoBoxIsPassedOver) {
  std::mt19937 random(5);
  const auto upTo = [&](double most) { return std::uniform_real_distribution<double>(0, most)(random); };
  std::vector<Rect> boxes;
  for (int i = 0; i < 2000; ++i) {
    const double bottom = upTo(800), left = upTo(500);
    // Rect takes top, left, bottom and right. One box in a hundred is 700 points high and the
    // others 12 at most, so a search can't go by the bottoms alone.
    boxes.push_back({bottom + (i % 100 ? upTo(12) : 700), left, bottom, left + upTo(60)});
  }
  const VNKNearby nearby(boxes);
  for (int i = 0; i < 200; ++i) {
    const double bottom = upTo(1000) - 100, top = bottom + upTo(30);
    std::set<std::uint32_t> found, wanted;
    nearby.Beside(bottom, top, [&](std::uint32_t each) { found.insert(each); });
    double highest = -HUGE_VAL, reached = -HUGE_VAL;
    for (std::uint32_t each = 0; each < boxes.size(); ++each) {
      if (boxes[each].top >= bottom && boxes[each].bottom <= top) wanted.insert(each);
      if (boxes[each].top <= bottom) highest = std::max(highest, boxes[each].top);
    }
    // Beside may name boxes that aren't wanted, but must miss none. The sets are sorted, as
    // std::ranges::includes needs them.
    EXPECT_TRUE(std::ranges::includes(found, wanted));
    const auto look = [&](std::uint32_t each) {
      if (boxes[each].top <= bottom) reached = std::max(reached, boxes[each].top);
    };
    // Below is told the highest top found so far. Whatever it passes over, `look` must have met
    // the highest box that ends at or below `bottom`; where there is none, both values stay at
    // -HUGE_VAL.
    nearby.Below(bottom, look, [&] { return reached; });
    EXPECT_EQ(reached, highest);
  }
  // Such a box must come out exactly once. NaN compares false with any number, so a plain
  // comparison with its top would lose it.
  for (const double odd : {0.0, HUGE_VAL, std::nan("")}) {
    int count = 0;
    VNKNearby({{odd, 0, 0, 1}}).Beside(0, 1, [&](std::uint32_t) { ++count; });
    EXPECT_EQ(count, 1) << odd;
  }
}

TEST(Nearby, AMapIsReadAsSoonAsAPageOfTextAndNotAgainForEachLetter) {
  constexpr int kLabels = 20'000, kLetters = 20;
  constexpr double kSeconds = 10;  // of processor time; sanitizers need some
  std::mt19937 random(7);
  const auto upTo = [&](int most) { return std::to_string(random() % static_cast<unsigned>(most)); };
  std::string content;
  for (int i = 0; i < kLabels; ++i)
    content +=
        "BT /F 6 Tf " + upTo(1150) + " " + upTo(1590) + " Td (" + std::string(1 + random() % 9, 'n') + ") Tj ET ";
  PdfBuilder pdf = PdfBuilder::Page(content, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
  pdf.Replace(2, "<</Type/Pages/Kids[3 0 R]/Count 1/MediaBox[0 0 1200 1600]>>");
  const EditedPage edited(pdf);
  std::vector<DKTLStory*> stories;
  const std::clock_t start = std::clock();
  ASSERT_EQ(vnkPageBeginEdit(edited.page(), stories), 0) << vnkErrorMessage();
  const std::clock_t reading = std::clock() - start;
  EXPECT_LT(static_cast<double>(reading) / CLOCKS_PER_SEC, kSeconds);
  EXPECT_GT(stories.size(), kLabels / 4u);

  DKTLSelection at{stories[kLabels / 8], 1, 1};
  const auto type = [&at](DKTLStory&) { return dkTLInsertText(at, u"and more "); };
  ASSERT_EQ(vnkChangeStory(*at.story, type), 0) << vnkErrorMessage();
  // The first change is left out of the measure. The 20 that follow may together take twice as
  // long as reading the page did, a tenth of it for each.
  const std::clock_t first = std::clock();
  for (int i = 0; i < kLetters; ++i) ASSERT_EQ(vnkChangeStory(*at.story, type), 0) << vnkErrorMessage();
  EXPECT_LT(std::clock() - first, kLetters * reading / 10);
}
