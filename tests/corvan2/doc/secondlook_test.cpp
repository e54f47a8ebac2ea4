// What becomes of words of which the recogniser isn't sure.
#include <gtest/gtest.h>

#include <string>

#include "corvan2/doc/recognise/secondlook.h"

namespace {

constexpr int kHeight = 40, kBase = 10;  // pixels, from the lower edge

// White, with bars as high as letters in these columns.
VNKImage pictureOf(const std::vector<std::pair<int, int>>& bars) {
  VNKImage picture;
  picture.width = 200;
  picture.height = kHeight;
  picture.channels = 1;
  picture.rows.assign(std::size_t{200} * kHeight, static_cast<char>(255));
  // Rows count from the top here, so the bars fill rows 16 to 29 and end 10 pixels above the lower
  // edge.
  for (int row = kHeight - kBase - 14; row < kHeight - kBase; ++row)
    for (const auto& [from, to] : bars)
      for (int x = from; x < to; ++x) picture.rows[static_cast<std::size_t>(200 * row + x)] = 0;
  return picture;
}

// The box is top, left, bottom, right and counts upwards: 24 down to 10, just the height of the
// bars.
VNKOCRWord wordOf(const istr& text, double confidence, double left, double right) {
  return {text, {kBase + 14, left, kBase, right}, confidence};
}

// What a line says when one word was read once more, with "?" behind those that stay in the picture.
std::string readTwice(const VNKImage& picture, VNKOCRWord word, const istr& again, double confidence) {
  // Mend shows its verdict by the confidence that it leaves: a word below 60 gets the "?".
  constexpr double kPoor = 60;
  std::vector<VNKOCRLine> lines(1);
  lines[0].words = {wordOf(u"Milk", 96, 10, 50), std::move(word)};
  lines[0].base = {10, kBase};
  lines[0].size = 20;
  VNKSecondLook second;
  second.Find(picture, lines);
  if (!second.empty()) {
    // The recogniser is played here. Find has chosen the doubtful words, Draw makes the picture of
    // them, and one word over the whole of that picture is the answer that Mend weighs.
    const VNKImage drawing = second.Draw(picture);
    std::vector<VNKOCRLine> read(1);
    read[0].words = {
        {again, {static_cast<double>(drawing.height), 0, 0, static_cast<double>(drawing.width)}, confidence}};
    second.Mend(read, lines);
  }
  std::string all;
  for (const VNKOCRWord& each : lines[0].words)
    all += (all.empty() ? "" : " ") + istrtoUTF8(each.text) + (each.confidence < kPoor ? "?" : "");
  return all;
}

}  // namespace

TEST(SecondLook, FiguresInDoubtAreReadAgainOrStayInThePicture) {
  // One bar lies under "Milk", and four of 10 pixels with 4 between them stand for the figures of
  // "9000".
  const VNKImage picture = pictureOf({{10, 50}, {80, 90}, {94, 104}, {108, 118}, {122, 132}});
  const auto read = [&picture](const istr& text, double sure, const istr& again, double surer) {
    return readTwice(picture, wordOf(text, sure, 80, 132), again, surer);
  };
  EXPECT_EQ(read(u"9000", 78, u"0000", 95), "Milk 0000") << "the surer one is right";
  // Neither 78 nor 70 is enough by itself, as the next case shows with the same numbers, but two
  // equal readings confirm each other.
  EXPECT_EQ(read(u"9000", 78, u"9000", 70), "Milk 9000") << "both say so";
  EXPECT_EQ(read(u"9000", 78, u"0000", 70), "Milk 9000?") << "nobody knows";
  EXPECT_EQ(read(u"9000", 92, u"??", 20), "Milk 9000") << "the second look saw nothing";
  EXPECT_EQ(read(u"9000", 97, u"0000", 99), "Milk 9000") << "there was no doubt";
  // The word is poor from the start at 30, and even an answer of 95 doesn't replace it.
  EXPECT_EQ(read(u"ul", 30, u"1", 95), "Milk ul?") << "dust has no letters to count";
}

TEST(SecondLook, WhiteAsWideAsABlankPartsFigures) {
  // The white between the two figures is 14 pixels wide in the first picture and 4 in the second.
  const VNKImage apart = pictureOf({{10, 50}, {80, 90}, {104, 108}}), near = pictureOf({{10, 50}, {80, 90}, {94, 98}});
  EXPECT_EQ(readTwice(near, wordOf(u"21", 96, 80, 98), u"", 0), "Milk 21");
  // Although the word was sure at 96, the wide gap splits it and leaves the "2" in doubt. Only the
  // first seven letters are compared, so what becomes of the second figure is left open.
  EXPECT_EQ(readTwice(apart, wordOf(u"21", 96, 80, 108), u"l", 60).substr(0, 7), "Milk 2?");
}
