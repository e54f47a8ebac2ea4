// What the instructions of a TrueType font make of its letters.
#include <gtest/gtest.h>

#include "dkd/font/dkfontface.h"

namespace {

// Gives the lowest bytes of the value, highest first, as font files store numbers: 500 becomes 01
// F4 and -500 becomes FE 0C.
std::string number(std::int64_t value, int size = 2) {
  std::string bytes;
  while (size-- > 0) bytes.push_back(static_cast<char>(value >> 8 * size));
  return bytes;
}

// A font with one glyph, a square of half an em, behind the empty one.
std::string fontWith(const std::string& instructions) {
  // Added up, the steps give the corners (0,0), (0,500), (500,500) and (500,0).
  const std::string corners = number(0) + number(0) + number(500) + number(0) +  // steps along x, then along y
                              number(0) + number(500) + number(0) + number(-500);
  std::string glyph = number(1) + number(0) + number(0) + number(500) + number(500) + number(3) +
                      number(static_cast<std::int64_t>(instructions.size())) + instructions + "\1\1\1\1" + corners;
  // The short form of loca stores half of each offset, so the length has to be even.
  glyph.resize((glyph.size() + 1) / 2 * 2);
  const std::pair<std::string, std::string> tables[] = {
      {"glyf", glyph},
      {"head", number(0x10000, 4) + number(0, 8) + number(0x5F0F3CF5, 4) + number(0) + number(1000) + number(0, 16) +
                   number(0) + number(0) + number(500) + number(500) + number(0, 10)},
      {"hhea", number(0x10000, 4) + number(800) + number(-200) + number(0, 26) + number(1)},
      {"hmtx", number(600) + number(0) + number(0)},
      {"loca", number(0) + number(0) + number(static_cast<std::int64_t>(glyph.size() / 2))},
      {"maxp", number(0x10000, 4) + number(2) + number(4) + number(1) + number(0, 4) + number(2) + number(0, 8) +
                   number(64) + number(64) + number(0, 4)},
  };
  // The tables stand in the order of their names, as the directory demands.
  std::string directory = number(0x10000, 4) + number(std::size(tables)) + number(0, 6), data;
  for (const auto& [name, table] : tables) {
    // The offset must be taken before the data grows: the first table starts at 12 + 16 * 6 = 108.
    // The length is given without the padding.
    directory += name + number(0, 4) + number(static_cast<std::int64_t>(12 + 16 * std::size(tables) + data.size()), 4) +
                 number(static_cast<std::int64_t>(table.size()), 4);
    data += table;
    data.resize((data.size() + 3) / 4 * 4);
  }
  return directory + data;
}

}  // namespace

TEST(Instructions, RoundALetterAndMakeNoOtherOne) {
  // The string with a zero byte needs its length, or it would end after two bytes. Its two numbers
  // make the last instruction put point 2, at x = 500, on x = 0, where point 1 already lies, so
  // the square loses its form. Rounding point 2 moves it by less than a pixel.
  const std::string alongX = "\x01", push2 = "\xB0\x02", round = "\x2F", push2And0 = std::string("\xB1\x02\x00", 3),
                    place = "\x48";
  for (const auto& [name, instructions, keeps] : {std::tuple("none", std::string(), true),
                                                  {"a corner on whole pixels", alongX + push2 + round, true},
                                                  {"a corner on another one", alongX + push2And0 + place, false}}) {
    const std::shared_ptr<DKFontFace> face = DKFontFace::FromMemory(fontWith(instructions));
    ASSERT_TRUE(face) << name;
    EXPECT_FALSE(face->Outline(1).points.empty()) << name;
    EXPECT_EQ(face->KeepsItsForm(1), keeps) << name;
    // The empty glyph has no form to lose.
    EXPECT_TRUE(face->KeepsItsForm(0)) << name;
  }
}
