// The places of flat forms in which people write.
#include "dkd/visual/dktypingbox.h"

#include "tests/visual/editedpage.h"

namespace {

// The places to find and the places to refuse share one page, so each shape also shows that its
// neighbours don't disturb it. Whoever moves a shape has to work out the points and boxes in
// kPlaces and kNone again. Courier letters are 0.6 of the font size wide, 4.8 at size 8: the
// underscores begin behind the six letters of "Name: " at 10 + 6 * 4.8 = 38.8, and ten of them end
// at 86.8.
constexpr char kForm[] =
    "185 90 7 7 re S 10 70 60 14 re S 30 70 m 30 84 l S 100 70 80 0.5 re f 100 40 9 9 re S 100 10 6 3 re S "
    "BT /F 8 Tf 10 40 Td (Name: __________) Tj 0 -30 Td (Words) Tj ET 8 8 40 12 re S "
    // Cells with a label above, and before the place to write; a box of two lines of text.
    "60 10 36 24 re S BT /F 5 Tf 61 28 Td (Town) Tj ET 110 26 80 12 re S BT /F 8 Tf 112 29 Td (Name:) Tj ET "
    "110 2 80 20 re S BT /F 8 Tf 9 TL 111 14 Td (Some words here) Tj T* (and there) Tj ET "
    // A cell that is drawn line by line, with its label at the top.
    "110 52 m 140 52 l 110 66 m 140 66 l 110 52 m 110 66 l 140 52 m 140 66 l S BT /F 4 Tf 111 62 Td (To) Tj ET "
    // For letters, one in each.
    "110 88 9 9 re 119 88 9 9 re 128 88 9 9 re S "
    "BT /F 10 Tf 148 60 Td (\\001 ......) Tj ET "
    "q 12 0 0 12 80 84 cm BI /W 1 /H 1 /BPC 8 /CS /G ID 0 EI Q";

}  // namespace

// Browsers fill thin shapes for the edges of each cell. The one below has the width of both.
TEST(TypingBox, MayHaveItsUpperEdgeInPieces) {
  const EditedPage edited(
      PdfBuilder::Page("10 70 40 0.7 re 50 70 140 0.7 re 10 50 0.7 20 re 189.3 50 0.7 20 re 10 50 90 0.7 re "
                       "100 50 90 0.7 re 49.3 70 0.7 20 re f"));
  const std::optional<DKTypingBox> found = dkPageFindTypingBox(edited.page(), {60, 60}, 14);
  ASSERT_TRUE(found);
  // The edges are 0.7 wide and the box stays 1 inside them: 10 + 0.7 + 1 = 11.7 on the left, 189.3
  // - 1 = 188.3 on the right. A search that took the joint of the upper edge at 50 for a corner
  // would miss one of the two.
  EXPECT_NEAR(found->box.left, 11.7, 0.1);
  EXPECT_NEAR(found->box.right, 188.3, 0.1);
}

TEST(TypingBox, IsSeen) {
  // Neither shape has a stroke, so the fill alone must set it off from the paper.
  const EditedPage edited(PdfBuilder::Page("1 g 10 5 80 45 re f .9 g 10 53 80 45 re f"));
  EXPECT_FALSE(dkPageFindTypingBox(edited.page(), {50, 25}, 14)) << "white on white";
  EXPECT_TRUE(dkPageFindTypingBox(edited.page(), {50, 75}, 14));
}

TEST(TypingBox, IsTheSmallestOneAtAPoint) {
  // Code 1 of the font is mapped to uni2610, the ballot box, so that a letter can be a square to
  // tick.
  const EditedPage edited(PdfBuilder::Page(
      kForm, "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Courier/Encoding<</Differences[1/uni2610]>>>>>>"));
  const struct {
    const char* what;
    Point point;
    // The order is top, left, bottom, right. Places for text lie 1 inside their lines: the first
    // cell is drawn from 30 to 70 and found from 31 to 69. Places for a cross keep the whole
    // outline, as 100 to 109 for the small square.
    Rect box;
    bool rule, cross;
  } kPlaces[] = {{"a cell", {40, 75}, {83, 31, 71, 69}, false, false},
                 {"the cell beside it", {20, 75}, {83, 11, 71, 29}, false, false},
                 {"a rule", {120, 74}, {83, 101, 71, 179}, true, false},
                 {"a small square", {104, 44}, {49, 100, 40, 109}, false, true},
                 {"a smaller one, as tax forms have them", {188, 93}, {97, 185, 90, 192}, false, true},
                 {"a picture of a small square", {86, 90}, {96, 80, 84, 92}, false, true},
                 {"underscores", {60, 42}, {0, 38.8, 0, 86.8}, true, false},
                 {"below a label", {80, 15}, {0, 61, 11, 95}, false, false},
                 {"behind a label", {160, 30}, {37, 137, 27, 189}, false, false},
                 {"a cell between lines", {125, 60}, {0, 111, 53, 139}, false, false},
                 {"a small label itself", {65, 30}, {0, 61, 11, 95}, false, false},
                 {"a box that is a letter", {150, 62}, {0, 148, 0, 154}, false, true},
                 {"squares that touch each other", {123, 92}, {96, 111, 89, 136}, false, false},
                 {"dots", {170, 62}, {0, 160, 0, 196}, true, false}};
  for (const auto& each : kPlaces) {
    const std::optional<DKTypingBox> found = dkPageFindTypingBox(edited.page(), each.point, 14);
    ASSERT_TRUE(found) << each.what;
    EXPECT_NEAR(found->box.left, each.box.left, 0.1) << each.what;
    EXPECT_NEAR(found->box.right, each.box.right, 0.1) << each.what;
    // A top of 0 in the table means that the height isn't compared.
    if (each.box.top > 0) {
      EXPECT_NEAR(found->box.top, each.box.top, 0.1) << each.what;
    }
    EXPECT_EQ(found->rule, each.rule) << each.what;
    EXPECT_EQ(found->cross, each.cross) << each.what;
  }
  // The box with two lines of text is refused even behind its shorter line, which ends near 111 +
  // 9 * 4.8 = 154, well before the point at 180.
  const std::pair<const char*, Point> kNone[] = {
      {"a box without room", {103, 11}},     {"a label", {15, 42}}, {"a box with words", {20, 12}},
      {"behind the last of them", {180, 8}}, {"paper", {150, 55}},  {"beside the page", {-5, 50}}};
  for (const auto& [what, point] : kNone) EXPECT_FALSE(dkPageFindTypingBox(edited.page(), point, 14)) << what;
  EXPECT_EQ(edited.page()->changeCount, 0) << "looking changes nothing";
}

// As on tax forms, where one box is for the first name and the last name.
TEST(TypingBox, EndsWhereTheNextLabelBegins) {
  // The words begin at 12, 12 + 18 = 30 and 30 + 70 = 100. The first two are near enough to be one
  // label, so the left place runs on past 30 and ends just before 100.
  const EditedPage edited(
      PdfBuilder::Page("10 10 180 28 re S BT /F 5 Tf 12 31 Td (First) Tj 18 0 Td (name) Tj 70 0 Td (Last name) Tj ET"));
  const std::pair<Point, Rect> kPlaces[] = {{{30, 16}, {0, 11, 0, 98}}, {{150, 16}, {0, 100, 0, 189}}};
  for (const auto& [point, box] : kPlaces) {
    const std::optional<DKTypingBox> found = dkPageFindTypingBox(edited.page(), point, 14);
    ASSERT_TRUE(found);
    EXPECT_NEAR(found->box.left, box.left, 0.1);
    EXPECT_NEAR(found->box.right, box.right, 0.1);
  }
  EXPECT_EQ(dkPageGetTypingBoxes(edited.page(), 14).size(), 2U);
}
