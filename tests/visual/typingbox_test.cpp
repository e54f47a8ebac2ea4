// The places of flat forms in which people write.
#include "dkd/visual/dktypingbox.h"

#include "tests/visual/editedpage.h"

namespace {

constexpr char kForm[] =
    "10 70 60 14 re S 30 70 m 30 84 l S 100 70 80 0.5 re f 100 40 9 9 re S 100 10 6 3 re S "
    "BT /F 8 Tf 10 40 Td (Name: __________) Tj 0 -30 Td (Words) Tj ET 8 8 40 12 re S";

}  // namespace

TEST(TypingBox, IsTheSmallestOneAtAPoint) {
  const EditedPage edited(PdfBuilder::Page(kForm, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>"));
  const struct {
    const char* what;
    Point point;
    Rect box;
    bool rule, cross;
  } kPlaces[] = {{"a cell", {40, 75}, {83, 31, 71, 69}, false, false},
                 {"the cell beside it", {20, 75}, {83, 11, 71, 29}, false, false},
                 {"a rule", {120, 74}, {83, 101, 71, 179}, true, false},
                 {"a small square", {104, 44}, {49, 100, 40, 109}, false, true},
                 {"underscores", {60, 42}, {0, 38.8, 0, 86.8}, true, false}};
  for (const auto& each : kPlaces) {
    const std::optional<DKTypingBox> found = dkPageFindTypingBox(edited.page(), each.point, 14);
    ASSERT_TRUE(found) << each.what;
    EXPECT_NEAR(found->box.left, each.box.left, 0.1) << each.what;
    EXPECT_NEAR(found->box.right, each.box.right, 0.1) << each.what;
    if (each.box.top > 0) {
      EXPECT_NEAR(found->box.top, each.box.top, 0.1) << each.what;
    }
    EXPECT_EQ(found->rule, each.rule) << each.what;
    EXPECT_EQ(found->cross, each.cross) << each.what;
  }
  const std::pair<const char*, Point> kNone[] = {{"a box without room", {103, 11}},
                                                 {"a label", {15, 42}},
                                                 {"a box with words", {20, 12}},
                                                 {"paper", {150, 30}},
                                                 {"beside the page", {-5, 50}}};
  for (const auto& [what, point] : kNone) EXPECT_FALSE(dkPageFindTypingBox(edited.page(), point, 14)) << what;
  EXPECT_EQ(edited.page()->changeCount, 0) << "looking changes nothing";
}
