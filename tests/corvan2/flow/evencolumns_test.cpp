// Columns of a browser end at one height.
#include "corvan2/flow/tree/evencolumns.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

namespace {

// Lines of paragraphs, with white above each but the first one of a column: "31 2" are three lines and one in the first
// column, and two in the second. A small letter instead of a figure goes on from the column before.
std::vector<VNKFlowMark> textOf(const std::string& columns) {
  std::vector<VNKFlowMark> lines;
  std::uint32_t galley = 0;
  double y = 690;  // below the white of the first paragraph
  for (const char each : columns) {
    if (each == ' ') {
      ++galley;
      y = 700;
      continue;
    }
    const bool goesOn = each >= 'a';
    for (int i = 0; i < (goesOn ? each - 'a' + 1 : each - '0'); ++i) {
      if (i == 0 && !goesOn && !lines.empty() && lines.back().galley == galley) y -= 10;
      lines.push_back({galley, static_cast<std::uint32_t>(lines.size()) + 1, y, 10, 100, nullptr, i == 0 && !goesOn});
      y -= 12;
    }
  }
  return lines;
}

std::string placesOf(const std::optional<VNKEvenColumns>& even) {
  if (!even) return "none";
  std::string told;
  for (const VNKEvenColumns::Line& line : even->lines)
    told += std::to_string(line.galley) + ":" + std::to_string(std::lround(line.y)) + " ";
  return told + std::to_string(std::lround(even->higher));
}

}  // namespace

TEST(EvenColumns, ALongerTextGoesOnThroughAllOfThem) {
  EXPECT_EQ(placesOf(vnkColumnsFill(textOf("22 b2"), textOf("22 b2"))),
            "0:690 0:678 0:656 0:644 1:700 1:688 1:666 1:654 0");
  EXPECT_EQ(placesOf(vnkColumnsFill(textOf("22 b2"), textOf("42 b2"))),
            "0:690 0:678 0:666 0:654 1:700 1:688 1:676 1:664 1:642 1:630 14");
}

// Names beside each other, each with what is said about them.
TEST(EvenColumns, TextsThatStandBesideEachOtherArentColumns) {
  std::vector<VNKFlowMark> texts = textOf("3 3 3");
  for (VNKFlowMark& line : texts)
    if (line.galley == 0) line.y += 10;
  EXPECT_FALSE(vnkColumnsFill(texts, texts));
  EXPECT_FALSE(vnkColumnsFill(textOf("6 2"), textOf("6 2"))) << "these don't end at one height";
}
