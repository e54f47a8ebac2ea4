/*
 * Checks when a coloured shape behind words is kept as the ground of their style. The pages differ
 * only in the shape or in the order of painting, and the words that got a ground are listed with
 * its colour. In a table the ground has to go to the cell instead.
 */
#include "corvan2/doc/items/lettergrounds.h"

#include "tests/corvan2/readcontents.h"

namespace {

// The words that have a ground of their own, with its colour.
std::string groundsIn(const std::string& page) {
  VNKReadOptions options;
  options.grounds = true;
  const VNKContent content = readPages({page}, options);
  std::string found;
  for (const DItem& item : content.items) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    for (std::size_t i = 0; para && i < para->runs.size(); ++i) {
      const std::optional<DKRGB>& ground = content.styles[static_cast<std::size_t>(para->runs[i].style)].ground;
      // Tells just two colours apart: 0 0.6 0.3 is green, while black has equal parts and counts
      // as dark.
      if (ground) found += istrtoUTF8(para->runs[i].text) + (ground->g > ground->r ? " green|" : " dark|");
    }
  }
  return found;
}

const std::string kBefore = "BT /F 10 Tf 20 150 Td (A tariff that many people choose today) Tj ET ";
// "Best price" is white and begins at 20 + 40 = 60, so the shape from 57 to 108 just encloses it.
const std::string kWords = "BT /F 10 Tf 20 100 Td (Direct) Tj 1 g 40 0 Td (Best price) Tj 0 g 55 0 Td (for you) Tj ET ";

}  // namespace

TEST(LetterGrounds, StayBehindTheirWords) {
  EXPECT_EQ(groundsIn(kBefore + "0 0.6 0.3 rg 57 97 51 12 re f 0 g " + kWords), "Best price green|");
  EXPECT_EQ(groundsIn(kBefore + "0 0.6 0.3 rg 57 97 200 12 re f 0 g " + kWords), "") << "a bar behind a row";
  EXPECT_EQ(groundsIn(kBefore + "0 0.6 0.3 rg 57 97 m 108 97 l 82 109 l f 0 g " + kWords), "") << "a triangle";
  // The black box is painted after the words and hides them, so it is no ground.
  EXPECT_EQ(groundsIn(kBefore + "BT /F 10 Tf 20 100 Td (The name is John Miller) Tj ET 75 97 52 12 re f"), "")
      << "blacked out";
}

TEST(LetterGrounds, AreThoseOfTheirCells) {
  const std::string cells =
      "0 0.6 0.3 rg 20 90 60 15 re f 0 G 20 90 60 15 re S 80 90 60 15 re S 20 75 60 15 re S "
      "80 75 60 15 re S BT 1 g /F 10 Tf 25 94 Td (A tariff) Tj 0 g 60 0 Td (Its price) Tj "
      "-60 -15 Td (Direct) Tj 60 0 Td (92.75) Tj ET";
  VNKReadOptions options;
  options.grounds = true;
  const VNKContent content = readPages({kBefore + cells}, options);
  ASSERT_EQ(content.items.size(), 2U);
  const VNKTableCell& cell = std::get<VNKTable>(content.items[1].what).rows[0][0];
  EXPECT_TRUE(cell.ground);
  EXPECT_FALSE(content.styles[static_cast<std::size_t>(std::get<ParaInfo>(cell.items[0].what).runs[0].style)].ground);
}
