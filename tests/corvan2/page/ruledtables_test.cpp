// Tables are found by the lines between their cells, in whatever pieces these are drawn.
#include <gtest/gtest.h>

#include "corvan2/page/tree/ruledtables.h"

namespace {

// Two columns and three rows of 100 by 20 points, each side of a cell by itself. The first cells of the last two rows
// are one.
std::vector<Rect> drawPieces() {
  // No piece meets the next: a line ends at 199 and goes on at 200, an upright ends at 680 and
  // goes on at 679. The line left out is the one at 660 in the first column, which makes one cell
  // of two.
  std::vector<Rect> rules;
  for (int row = 0; row <= 3; ++row)
    for (int column = 0; column < 2; ++column)
      if (row != 2 || column != 0)
        rules.push_back({700.0 - 20 * row, 100.0 + 100 * column, 699.5 - 20 * row, 199.0 + 100 * column});
  for (int row = 0; row < 3; ++row)
    for (int side = 0; side <= 2; ++side)
      rules.push_back({699.0 - 20 * row, 100.0 + 100 * side, 680.0 - 20 * row, 100.5 + 100 * side});
  return rules;
}

// A Rect is given as top, left, bottom, right, with y growing upwards. The four strips are half a
// point thick and lie inside the box.
void drawFrame(std::vector<Rect>& rules, const Rect& box) {
  rules.push_back({box.top, box.left, box.top - 0.5, box.right});
  rules.push_back({box.bottom + 0.5, box.left, box.bottom, box.right});
  rules.push_back({box.top, box.left, box.bottom, box.left + 0.5});
  rules.push_back({box.top, box.right - 0.5, box.bottom, box.right});
}

}  // namespace

TEST(RuledTables, PiecesThatTouchAreOneNet) {
  std::vector<Rect> rules = drawPieces();
  rules.push_back({300, 100, 299, 400});  // a line elsewhere
  const std::vector<VNKRuledTable> tables = vnkRulesFindBoxes(std::move(rules)).tables;
  ASSERT_EQ(tables.size(), 1u);
  EXPECT_NEAR(tables[0].box.top, 700, 1);
  EXPECT_NEAR(tables[0].box.bottom, 640, 1);
  // Both probes have the same height, in the second row; the merged cell goes on down to 640, its
  // neighbour ends at 660.
  const Rect cell = tables[0].FindCell({675, 210, 665, 250}), merged = tables[0].FindCell({675, 110, 665, 150});
  EXPECT_NEAR(cell.bottom, 660, 1);
  EXPECT_NEAR(cell.left, 200, 1);
  EXPECT_NEAR(merged.bottom, 640, 1);
  EXPECT_NEAR(merged.right, 200, 1);
}

// The single inner line at 680 makes just two boxes, one above the other, which is no table.
TEST(RuledTables, AFrameWithOneLineIsNone) {
  EXPECT_TRUE(vnkRulesFindBoxes({{700, 100, 699, 300},
                                  {680, 100, 679, 300},
                                  {600, 100, 599, 300},
                                  {700, 100, 600, 101},
                                  {700, 299, 600, 300}})
                  .tables.empty());
}

// Neighbouring frames are 3 points apart, as 197 and 200 or 660 and 657, and must count as one
// net. The last frame begins 38 points below the outermost one and stays out, or the bottom would
// not be 640.
TEST(RuledTables, CellsWithFramesOfTheirOwnAreOneTable) {
  std::vector<Rect> rules;
  drawFrame(rules, {700, 100, 660, 197});  // beside two rows
  drawFrame(rules, {700, 200, 681, 297});
  drawFrame(rules, {678, 200, 660, 297});
  drawFrame(rules, {657, 100, 640, 197});
  drawFrame(rules, {657, 200, 640, 297});
  drawFrame(rules, {702, 98, 638, 299});  // around all
  drawFrame(rules, {600, 100, 580, 297});
  const std::vector<VNKRuledTable> tables = vnkRulesFindBoxes(std::move(rules)).tables;
  ASSERT_EQ(tables.size(), 1u);
  EXPECT_NEAR(tables[0].box.bottom, 640, 1);
  EXPECT_NEAR(tables[0].FindCell({695, 210, 685, 250}).bottom, 681, 1);
  EXPECT_NEAR(tables[0].FindCell({695, 110, 685, 150}).bottom, 660, 1);
}
