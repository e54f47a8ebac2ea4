// JBIG2 data: both coders, letters put onto a page, and data that ask for too much.
#include <gtest/gtest.h>

#include "dkd/file/dkfilters.h"
#include "dkd/file/dkjbig2coders.h"

namespace {

std::string fromHex(std::string_view hex) {
  std::string bytes;
  for (std::size_t i = 0; i + 1 < hex.size(); i += 2)
    bytes.push_back(static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16)));
  return bytes;
}

std::string packed(std::string_view bits) {
  std::string bytes((bits.size() + 7) / 8, '\0');
  for (std::size_t i = 0; i < bits.size(); ++i) {
    if (bits[i] == '1') bytes[i / 8] = static_cast<char>(bytes[i / 8] | 0x80 >> i % 8);
  }
  return bytes;
}

std::string number(std::uint32_t value, int size = 4) {
  std::string bytes;
  while (size-- > 0) bytes.push_back(static_cast<char>(value >> 8 * size));
  return bytes;
}

std::string segment(int at, int type, const std::string& data, const std::string& references = {}) {
  return number(static_cast<std::uint32_t>(at)) + static_cast<char>(type) + static_cast<char>(references.size() << 5) +
         references + '\1' + number(static_cast<std::uint32_t>(data.size())) + data;
}

std::string page(std::uint32_t width, std::uint32_t height) {
  return segment(0, 48, number(width) + number(height) + std::string(11, '\0'));
}

std::string regionInfo(std::uint32_t width, std::uint32_t height, std::uint32_t x = 0, std::uint32_t y = 0) {
  return number(width) + number(height) + number(x) + number(y) + '\0';
}

// "#" for black.
std::string draw(const std::string& data, bool* whole = nullptr) {
  std::string rows;
  int width = 0, height = 0;
  if (dkJBIG2Decode(data, {}, rows, width, height, whole) != 0) return "error";
  std::string text;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x)
      text += rows[static_cast<std::size_t>(y * ((width + 7) / 8) + x / 8)] & 0x80 >> x % 8 ? '.' : '#';
    text += '\n';
  }
  return text;
}

}  // namespace

// The same picture twice, once with neighbours taken from other places than usual. Equal rows are a bit each.
TEST(JBIG2, PixelsAreReadFromTheirNeighbours) {
  const char* picture =
      "....................\n"
      "..####......####....\n"
      "..#...#....#....#...\n"
      "..#...#....#....#...\n"
      "..#...#....#....#...\n"
      "..####......####....\n"
      "....................\n"
      "....................\n"
      ".#.#.#.#.#.#.#.#.#..\n"
      "#.#.#.#.#.#.#.#.#.#.\n";
  const std::string usual = fromHex("03FFFDFF02FEFEFE"), moved = fromHex("FA00FDFF09FDFEFE");
  const std::string data[] = {usual + fromHex("DC2D0ED184DDAEFA8C25BC2031DB7FFFAC"),
                              moved + fromHex("DC2C3C5264F4B645D3CF8737D532FFAC")};
  for (const std::string& each : data)
    EXPECT_EQ(draw(page(20, 10) + segment(1, 38, regionInfo(20, 10) + '\x08' + each)), picture);
}

TEST(JBIG2, EachStandardTableHasACodeForEveryBeginning) {
  for (int table = 1; table <= 15; ++table) {
    int outOfBand = 0;
    for (int prefix = 0; prefix < 512; ++prefix) {
      std::string bits;
      for (int bit = 8; bit >= 0; --bit) bits += prefix >> bit & 1 ? '1' : '0';
      const std::string data = packed(bits) + std::string(8, '\0');
      JBBits reader(data);
      if (!JBTable::Standard(table).Read(reader)) ++outOfBand;
    }
    const bool ends = table == 2 || table == 3 || (table >= 8 && table <= 10);
    EXPECT_EQ(outOfBand > 0, ends) << table;
    EXPECT_LE(outOfBand, 128) << table;
  }
}

// A dictionary with one letter, 3 by 5, and a line of text that has it twice.
TEST(JBIG2, LettersOfADictionaryStandOnThePage) {
  const std::string height5 = "1110001", width3 = "1110000", end = "111111", unpacked = "00000";
  const std::string letter = fromHex("80808080E0"), runs = packed("0000000001");
  const std::string dictionary =
      number(1, 2) + number(1) + number(1) + packed(height5 + width3 + end + unpacked) + letter + runs;
  std::string codes(35 * 4, '0');
  codes[4 + 3] = '1';  // the only symbol has a code of one bit
  const std::string strip = "0", second = "001", symbol = "0", last = "01", from2 = "000000010";
  const std::string text = regionInfo(12, 5, 1, 1) + number(1 | 1 << 4, 2) + number(0, 2) + number(2) +
                           packed(codes + symbol) + packed(strip + strip + from2 + symbol + second + symbol + last);
  bool whole = false;
  EXPECT_EQ(draw(page(12, 7) + segment(1, 0, dictionary) + segment(2, 6, text, "\1"), &whole),
            "............\n"
            "...#..#.....\n"
            "...#..#.....\n"
            "...#..#.....\n"
            "...#..#.....\n"
            "...######...\n"
            "............\n");
  EXPECT_TRUE(whole);
}

TEST(JBIG2, FaxDataAreAKindOfRegion) {
  const std::string rows = fromHex("FF81BDBD81FF");  // 1 for white
  const std::string region = regionInfo(8, 6) + '\1' + dkFaxEncode(rows, 8, -1);
  EXPECT_EQ(draw(page(8, 6) + segment(1, 38, region)), "........\n.######.\n.#....#.\n.#....#.\n.######.\n........\n");
}

// Programs make different things of a second page, of regions that begin beside it or are put onto it in unknown ways,
// and of kinds that they have to know.
TEST(JBIG2, WhatProgramsReadOtherwiseIsNotSound) {
  const std::string row = '\1' + dkFaxEncode("\x0F", 8, -1), region = segment(1, 38, regionInfo(8, 1) + row);
  std::string combined = regionInfo(8, 1);
  combined.back() = 5;
  for (const auto& [data, sound] : {std::pair(page(8, 1) + region, true),
                                    {page(8, 1) + region + page(8, 1), false},
                                    {page(8, 1) + segment(1, 38, regionInfo(8, 1, 0xFFFFFFFC) + row), false},
                                    {page(8, 1) + segment(1, 38, combined + row), false},
                                    {page(8, 1) + region + segment(2, 36, regionInfo(8, 1) + row), false},
                                    {page(8, 1) + region + segment(2, 62, fromHex("20000000")), true},
                                    {page(8, 1) + region + segment(2, 62, fromHex("80000001")), false}}) {
    bool whole = !sound;
    draw(data, &whole);
    EXPECT_EQ(whole, sound) << data.size();
  }
}

TEST(JBIG2, DataThatAskForTooMuchOrEndEarlyAreNoDanger) {
  EXPECT_EQ(draw(page(90000, 90000)), "error");
  EXPECT_EQ(draw(page(0, 5)), "error");
  EXPECT_EQ(draw({}), "error");
  // Thousands of regions, each as large as a page may be: work ends somewhere.
  std::string many = page(4, 1);
  for (int i = 1; i < 3000; ++i) many += segment(i, 38, regionInfo(16000, 16000) + '\1');
  bool whole = true;
  EXPECT_EQ(draw(many, &whole), "....\n");
  EXPECT_FALSE(whole);
  // Sound ones that are far larger than the page cost more than anybody sees of them.
  const std::string large = regionInfo(8, 6) + '\1' + dkFaxEncode(fromHex("FF81BDBD81FF"), 8, -1);
  for (const auto& [height, sound] : {std::pair(3, true), {2, false}}) {
    draw(page(8, height) + segment(1, 38, large), &whole);
    EXPECT_EQ(whole, sound) << height;
  }
  // A few bytes are enough for as many white patterns as one likes.
  for (const std::string& patterns : {fromHex("282F37") + number(54538), fromHex("000101") + number(10658304)}) {
    EXPECT_EQ(draw(page(4, 1) + segment(1, 16, patterns + fromHex("282F0000")), &whole), "....\n");
    EXPECT_FALSE(whole);
  }
  // A text whose signs are refined by a table that there is none of.
  EXPECT_EQ(draw(page(4, 1) + segment(1, 6, regionInfo(4, 1) + fromHex("0003") + fromHex("0800") + number(1)), &whole),
            "....\n");
  EXPECT_FALSE(whole);
  const std::string cut = page(4, 2) + segment(1, 38, regionInfo(4, 2) + '\0').substr(0, 20);
  EXPECT_EQ(draw(cut, &whole), "....\n....\n");
  EXPECT_FALSE(whole);
}
