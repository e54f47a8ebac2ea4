// Rows of dots in pictures that are to be read.
#include "corvan2/doc/recognise/leaders.h"

#include <gtest/gtest.h>

namespace {

struct Paper {
  Paper() {
    image.width = 300;
    image.height = 40;
    image.channels = 1;
    image.rows.assign(300 * 40, '\xFF');
  }
  void Ink(int x, int y, int width, int height) {
    for (int j = y; j < y + height; ++j) std::fill_n(image.rows.begin() + j * 300 + x, width, '\0');
  }
  auto CountInk() const { return std::ranges::count(image.rows, '\0'); }

  VNKImage image;
};

}  // namespace

TEST(Leaders, GoAndLettersStay) {
  Paper paper;
  paper.Ink(10, 5, 4, 25);                                                // a letter
  for (int i = 0; i < 20; ++i) paper.Ink(20 + i * 8, 27 + i / 10, 3, 3);  // slanting, as scans do
  paper.Ink(190, 5, 12, 25);                                              // a page number
  for (int i = 0; i < 3; ++i) paper.Ink(220 + i * 8, 27, 3, 3);           // a sentence that breaks off
  std::vector<VNKMovedPrint> moved;
  EXPECT_TRUE(vnkImageEraseLeaders(paper.image, 200, moved));
  EXPECT_EQ(paper.CountInk(), 4 * 25 + 12 * 25 + 3 * 9);
  EXPECT_FALSE(vnkImageEraseLeaders(paper.image, 200, moved));
  // The number stands beside the first letter, and what is read there belongs where it was.
  ASSERT_EQ(moved.size(), 1U);
  std::vector<VNKOCRLine> lines(1);
  lines[0].words.resize(2);
  lines[0].words[0].box = {35, 10, 10, 14};
  lines[0].words[1].box = moved[0].box;
  vnkLinesMoveBack(lines, moved);
  EXPECT_EQ(lines[0].words[0].box.left, 10);
  EXPECT_EQ(lines[0].words[1].box.left, 190);
}
