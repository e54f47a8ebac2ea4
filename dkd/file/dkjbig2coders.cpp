/*
 * Turns JBIG2 data into bits and numbers in two ways. The arithmetic coder loads its code register
 * first; then each decoded bit narrows an interval, and bytes are pulled in as shifts use them up.
 * Numbers and identifiers are built from such bits, with contexts that the caller keeps. The
 * prefix side reads plain bits and matches them against codes worked out from the lengths in a
 * table. Both supply ones behind the end of the data instead of failing, so it is up to the caller
 * to ask whether they are exhausted.
 */
#include "dkd/file/dkjbig2coders.h"

#include <algorithm>
#include <climits>

namespace {

// How many bits follow the prefixes 0, 10, 110 … of a number, and what is added to them.
struct Magnitude {
  int bits, offset;
};
// The offsets join up: 2 bits give 0 to 3, the 4 bits behind 10 give 4 to 19, the next 6 bits 20
// to 83. The last entry needs no closing 0, since five ones already lead to it.
constexpr Magnitude kMagnitudes[] = {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}};

using Lines = std::vector<JBTable::Line>;
constexpr auto kDown = JBTable::Line::Down;
constexpr auto kOutOfBand = JBTable::Line::OutOfBand;

std::vector<JBTable> makeStandardTables() {
  // A line is prefix length, range length, lowest value: {4, 3, 3} holds 3 to 10 behind a code of
  // four bits. The order within a table matters, since codes of one length are given out in it. A
  // line with kDown counts downwards from its value.
  const Lines tables[] = {
      {{1, 4, 0}, {2, 8, 16}, {3, 16, 272}, {3, 32, 65808}},
      {{1, 0, 0}, {2, 0, 1}, {3, 0, 2}, {4, 3, 3}, {5, 6, 11}, {6, 32, 75}, {6, 0, 0, kOutOfBand}},
      {{8, 8, -256},
       {1, 0, 0},
       {2, 0, 1},
       {3, 0, 2},
       {4, 3, 3},
       {5, 6, 11},
       {8, 32, -257, kDown},
       {7, 32, 75},
       {6, 0, 0, kOutOfBand}},
      {{1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {5, 32, 76}},
      {{7, 8, -255}, {1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {7, 32, -256, kDown}, {6, 32, 76}},
      {{5, 10, -2048},
       {4, 9, -1024},
       {4, 8, -512},
       {4, 7, -256},
       {5, 6, -128},
       {5, 5, -64},
       {4, 5, -32},
       {2, 7, 0},
       {3, 7, 128},
       {3, 8, 256},
       {4, 9, 512},
       {4, 10, 1024},
       {6, 32, -2049, kDown},
       {6, 32, 2048}},
      {{4, 9, -1024},
       {3, 8, -512},
       {4, 7, -256},
       {5, 6, -128},
       {5, 5, -64},
       {4, 5, -32},
       {4, 5, 0},
       {5, 5, 32},
       {5, 6, 64},
       {4, 7, 128},
       {3, 8, 256},
       {3, 9, 512},
       {3, 10, 1024},
       {5, 32, -1025, kDown},
       {5, 32, 2048}},
      {{8, 3, -15}, {9, 1, -7},  {8, 1, -5},  {9, 0, -3},   {7, 0, -2},          {4, 0, -1},    {2, 1, 0},
       {5, 0, 2},   {6, 0, 3},   {3, 4, 4},   {6, 1, 20},   {4, 4, 22},          {4, 5, 38},    {5, 6, 70},
       {5, 7, 134}, {6, 7, 262}, {7, 8, 390}, {6, 10, 646}, {9, 32, -16, kDown}, {9, 32, 1670}, {2, 0, 0, kOutOfBand}},
      {{8, 4, -31},   {9, 2, -15},          {8, 2, -11}, {9, 1, -7},    {7, 1, -5},
       {4, 1, -3},    {3, 1, -1},           {3, 1, 1},   {5, 1, 3},     {6, 1, 5},
       {3, 5, 7},     {6, 2, 39},           {4, 5, 43},  {4, 6, 75},    {5, 7, 139},
       {5, 8, 267},   {6, 8, 523},          {7, 9, 779}, {6, 11, 1291}, {9, 32, -32, kDown},
       {9, 32, 3339}, {2, 0, 0, kOutOfBand}},
      {{7, 4, -21},         {8, 0, -5},    {7, 0, -4},
       {5, 0, -3},          {2, 2, -2},    {5, 0, 2},
       {6, 0, 3},           {7, 0, 4},     {8, 0, 5},
       {2, 6, 6},           {5, 5, 70},    {6, 5, 102},
       {6, 6, 134},         {6, 7, 198},   {6, 8, 326},
       {6, 9, 582},         {6, 10, 1094}, {7, 11, 2118},
       {8, 32, -22, kDown}, {8, 32, 4166}, {2, 0, 0, kOutOfBand}},
      {{1, 0, 1},
       {2, 1, 2},
       {4, 0, 4},
       {4, 1, 5},
       {5, 1, 7},
       {5, 2, 9},
       {6, 2, 13},
       {7, 2, 17},
       {7, 3, 21},
       {7, 4, 29},
       {7, 5, 45},
       {7, 6, 77},
       {7, 32, 141}},
      {{1, 0, 1},
       {2, 0, 2},
       {3, 1, 3},
       {5, 0, 5},
       {5, 1, 6},
       {6, 1, 8},
       {7, 0, 10},
       {7, 1, 11},
       {7, 2, 13},
       {7, 3, 17},
       {7, 4, 25},
       {8, 5, 41},
       {8, 32, 73}},
      {{1, 0, 1},
       {3, 0, 2},
       {4, 0, 3},
       {5, 0, 4},
       {4, 1, 5},
       {3, 3, 7},
       {6, 1, 15},
       {6, 2, 17},
       {6, 3, 21},
       {6, 4, 29},
       {6, 5, 45},
       {7, 6, 77},
       {7, 32, 141}},
      {{3, 0, -2}, {3, 0, -1}, {1, 0, 0}, {3, 0, 1}, {3, 0, 2}},
      {{7, 4, -24},
       {6, 2, -8},
       {5, 1, -4},
       {4, 0, -2},
       {3, 0, -1},
       {1, 0, 0},
       {3, 0, 1},
       {4, 0, 2},
       {5, 1, 3},
       {6, 2, 5},
       {7, 4, 9},
       {7, 32, -25, kDown},
       {7, 32, 25}},
  };
  std::vector<JBTable> made;
  for (const Lines& lines : tables) made.emplace_back(lines);
  return made;
}

}  // namespace

// ---- Arithmetic coding

JBArithmetic::JBArithmetic(std::string_view bytes) : bytes_(bytes) {
  // The first byte goes to bits 16 to 23 and readByte adds the second below it. The 7 shifts made
  // here are taken off those that readByte granted, which leaves 1 or 0 before Bit needs the next
  // byte.
  code_ = (bytes_.empty() ? 0xFFu : static_cast<std::uint8_t>(bytes_[0])) << 16;
  readByte();
  code_ <<= 7;
  shift_ -= 7;
}

// Behind a byte FF seven bits count, so that no mark can arise; a mark ends the data.
void JBArithmetic::readByte() {
  // Behind the end everything reads as FF, and two of these look like a mark, so the last branch
  // takes over there.
  const auto byte = [&](std::size_t at) -> std::uint32_t {
    return at < bytes_.size() ? static_cast<std::uint8_t>(bytes_[at]) : 0xFF;
  };
  if (byte(at_) != 0xFF) {
    code_ += byte(++at_) << 8;
    shift_ = 8;
  } else if (byte(at_ + 1) <= 0x8F) {
    code_ += byte(++at_) << 9;
    shift_ = 7;
  } else {
    // The place stays before the mark, so each later call ends up here again. The count is what
    // exhausted() judges by.
    code_ += 0xFF00;
    shift_ = 8;
    ++missing_;
  }
}

// The bits read so far choose the context of the next one.
std::optional<int> JBArithmetic::Number(JBContexts& contexts) {
  // What is learnt stays; only new contexts are filled, with 0.
  contexts.resize(512);
  std::uint32_t before = 1;
  const auto bit = [&] {
    const auto value = static_cast<std::uint32_t>(Bit(contexts[before]));
    // The leading 1 keeps histories of different length apart. From 256 on, only the last eight
    // bits count and bit 8 is set again, so the index stays below 512: 385 followed by a 1 gives
    // 771, then 259.
    before = before < 256 ? before << 1 | value : ((before << 1 | value) & 511) | 256;
    return value;
  };
  const bool negative = bit();
  const Magnitude* magnitude = kMagnitudes;
  while (magnitude != std::end(kMagnitudes) - 1 && bit()) ++magnitude;
  // Example: the bits 0, 10, 0101 are a positive number of the second magnitude, 5 + 4 = 9.
  std::uint32_t value = 0;
  for (int i = 0; i < magnitude->bits; ++i) value = value << 1 | bit();
  // Added in 64 bits, as 32 bits plus the offset can go beyond an int. The limit INT_MAX also fits
  // with a minus.
  const std::int64_t whole = std::min<std::int64_t>(std::int64_t{value} + magnitude->offset, INT_MAX);
  // No number needs a minus zero, so it stands for "out of band".
  if (negative && whole == 0) return std::nullopt;
  return static_cast<int>(negative ? -whole : whole);
}

// The leading 1 gives each beginning of a number its own context. With length 3, the bits 101 use
// the contexts 1, 3 and 6 and give 13 - 8 = 5. Length 0 reads nothing and gives 0; the length must
// be below 32.
std::uint32_t JBArithmetic::Identifier(JBContexts& contexts, int length) {
  contexts.resize(std::size_t{1} << length);
  std::uint32_t value = 1;
  for (int i = 0; i < length; ++i) value = value << 1 | static_cast<std::uint32_t>(Bit(contexts[value]));
  return value - (1u << length);
}

// ---- Prefix codes

std::uint32_t JBBits::Read(int count) {
  // The highest bit comes first. A count of 0 gives 0, which lines with a single value rely on.
  std::uint32_t value = 0;
  for (; count > 0; --count, ++at_) {
    const std::uint32_t byte = at_ / 8 < bytes_.size() ? static_cast<std::uint8_t>(bytes_[at_ / 8]) : 0xFF;
    value = value << 1 | (byte >> (7 - at_ % 8) & 1);
  }
  return value;
}

std::string_view JBBits::Rest() {
  Align();
  // The place can lie behind the end, where substr would throw.
  return bytes_.substr(std::min(at_ / 8, bytes_.size()));
}

// Shorter codes come first, and among those of one length the order of the lines holds.
JBTable::JBTable(std::vector<Line> lines) : lines_(std::move(lines)) {
  for (int length = 1; length <= kLongest; ++length) {
    const auto i = static_cast<std::size_t>(length);
    // The first code of a length is the one after the last shorter code, with a 0 behind it.
    // Lengths 1, 2, 3, 3 give 0, 10, 110 and 111.
    first_[i] = (first_[i - 1] + count_[i - 1]) << 1;
    for (std::uint32_t line = 0; line < lines_.size(); ++line) {
      if (lines_[line].prefix != length) continue;
      order_.push_back(line);
      ++count_[i];
    }
  }
}

// The number must be 1 to 15. The tables are made once and stay, so pointers to them may be kept.
const JBTable& JBTable::Standard(int number) {
  static const std::vector<JBTable> tables = makeStandardTables();
  return tables[static_cast<std::size_t>(number - 1)];
}

std::optional<int> JBTable::Read(JBBits& bits) const {
  // Example with standard table 1: the bits 10 match nothing at length 1, then the first code of
  // length 2. One shorter code was passed, so the line is {2, 8, 16}, and 00000011 behind it gives
  // 16 + 3 = 19.
  std::uint64_t code = 0;
  std::size_t before = 0;
  for (std::size_t length = 1; length <= kLongest; ++length) {
    code = code << 1 | bits.Read(1);
    // The first comparison keeps the unsigned difference from wrapping.
    if (code >= first_[length] && code - first_[length] < count_[length]) {
      const Line& line = lines_[order_[before + static_cast<std::size_t>(code - first_[length])]];
      if (line.kind == Line::OutOfBand) return std::nullopt;
      const std::int64_t offset = bits.Read(line.range);
      const std::int64_t value = line.kind == Line::Down ? line.low - offset : line.low + offset;
      return static_cast<int>(std::clamp<std::int64_t>(value, -INT_MAX, INT_MAX));
    }
    before += static_cast<std::size_t>(count_[length]);
  }
  // Bits that match no code look like "out of band" to the caller.
  return std::nullopt;
}
