// Tables of which somebody tells the cells.
#include "corvan2/page/tables/knowncells.h"

#include <gtest/gtest.h>

#include "corvan2/page/basics/walls.h"

namespace {

// Three columns and rows below each other, 10 points apart: texts are 8 points high and 20 wide.
std::vector<VNKKnownCell> cells() {
  // Cells are made row by row, so the one at row r and column c has the index 3 * r + c. Index 4
  // has its top at 90, its left at 30, its bottom at 82 and its right at 50.
  std::vector<VNKKnownCell> made;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      made.push_back(
          {{row, column, 1, 1, {}}, {100.0 - 10 * row, 30.0 * column, 92.0 - 10 * row, 30.0 * column + 20}, true});
  return made;
}

VNKGrid gridOf(const std::vector<VNKKnownCell>& cells) {
  VNKGrid grid;
  EXPECT_TRUE(vnkGridFromCells(cells, 3, 3, VNKWalls(), grid));
  return grid;
}

}  // namespace

TEST(KnownCells, EdgesStandHalfwayBetweenTexts) {
  // The first column ends at 20 and the second begins at 30, which gives 25. The first row ends at
  // 92 and the second begins at 90, which gives 91.
  EXPECT_DOUBLE_EQ(gridOf(cells()).columns[1], 25);
  EXPECT_DOUBLE_EQ(gridOf(cells()).rows[1], 91);
}

TEST(KnownCells, ANameOverTwoColumnsMovesNoFigures) {
  std::vector<VNKKnownCell> head = cells();
  // The head of the second column now begins at 5, within the first column. The rows below still
  // leave 20 to 30 free, so the edge stays at 25.
  head[1].text.left = 5;
  EXPECT_DOUBLE_EQ(gridOf(head).columns[1], 25);
}

TEST(KnownCells, TheFirstLineOfANameStandsInItsRowThoughLettersReachIntoTheNextLine) {
  std::vector<VNKKnownCell> named = cells();
  // The name in the second row begins at 93, above the 92 where the first row ends, and the other
  // cells of its row begin at 84. The edge has to lie between 92 and 93; from the other cells
  // alone it would come to 88. The third row moves down to 73 to stay clear of the taller second
  // one.
  named[3].text.top = 93;
  for (std::size_t i = 3; i < 6; ++i) named[i].text.bottom = 75;
  named[4].text.top = named[5].text.top = 84;
  for (std::size_t i = 6; i < 9; ++i) named[i].text.top = 73, named[i].text.bottom = 65;
  const VNKGrid grid = gridOf(named);
  EXPECT_NEAR(grid.rows[1], 92.5, 0.1);
}
