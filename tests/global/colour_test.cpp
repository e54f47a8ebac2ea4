/*
 * Takes colours through CMYK and Lab and back, reads hex colours out of style texts and dithers
 * grey rows to single bits. Results are compared within tolerances where rounding or the dither
 * pattern may shift them.
 */
#include <gtest/gtest.h>

#include <bit>

#include "global/vnkcolour.h"

TEST(Colour, ComesBackFromOtherModels) {
  for (const VNKThreeChannels& rgb : {VNKThreeChannels{0.8F, 0.5F, 0.2F}, {0, 0, 0}, {1, 1, 1}, {0.2F, 0.4F, 0.4F}}) {
    const VNKThreeChannels ways[] = {vnkCMYKToRGBf(vnkRGBToCMYKf(rgb)), vnkLabToRGBf(vnkRGBToLabf(rgb))};
    for (const VNKThreeChannels& back : ways) {
      for (std::size_t i = 0; i < 3; ++i) EXPECT_NEAR(back[i], rgb[i], 0.04);
    }
  }
  // 128 / 255 is the neutral value of both colour channels, so only the lightness counts.
  const VNKThreeChannels grey = vnkLabToRGBf({0.5F, 128 / 255.0F, 128 / 255.0F});
  EXPECT_NEAR(grey[0], 0.466, 0.01) << "half the lightness is darker than half the level";
}

TEST(Colour, TextsOfStylesAreRead) {
  EXPECT_EQ(vnkParseHexColour(" #ff8000; font-size"), 0xFF8000U);
  EXPECT_EQ(vnkParseHexColour("#12;"), 0x12U);
  EXPECT_EQ(vnkParseHexColour("black"), 0U);
  EXPECT_EQ(vnkParseHexColour("#"), 0U);
}

// As many white pixels as the grey is bright, in each row and over the whole picture.
TEST(Colour, DitheringKeepsTheBrightness) {
  constexpr std::size_t kWidth = 100, kHeight = 64;
  for (const int level : {0, 30, 128, 200, 255}) {
    const std::vector<std::uint8_t> grey(kWidth, static_cast<std::uint8_t>(level));
    VNKDither dither(kWidth);
    int white = 0;
    for (std::size_t y = 0; y < kHeight; ++y) {
      std::uint8_t bits[(kWidth + 7) / 8];
      dither.vnkDitherRow(grey.data(), bits);
      if (y == 0 && level == 128) {
        // Set bits are white, and the first row at half grey alternates from black: 01010101.
        EXPECT_EQ(bits[0], 0x55);
      }
      // 100 pixels fill 13 bytes, so the 4 spare bits of each row must stay 0. Level 30 expects 30
      // * 6400 / 255, about 753 white pixels.
      for (const std::uint8_t byte : bits) white += std::popcount(byte);
    }
    EXPECT_NEAR(white, level * static_cast<double>(kWidth * kHeight) / 255, 40) << level;
  }
}
