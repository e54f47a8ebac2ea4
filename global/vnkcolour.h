// Colours between RGB, CMYK and Lab, and what can be told from them.
//
// RGB is sRGB, and CMYK the inks of the press profile that is installed; without one, fixed formulas serve. In bytes
// and in floats all channels run over their whole range: 0 to 1 is L from 0 to 100, and a and b from -128 to 127.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

using VNKThreeChannels = std::array<float, 3>;
using VNKFourChannels = std::array<float, 4>;

/// Rows of pixels. Input and output are different memory.
void convertCMYKtoRGB(const std::uint8_t* cmyk, std::size_t pixels, std::uint8_t* rgb);
void convertRGBtoCMYK(const std::uint8_t* rgb, std::size_t pixels, std::uint8_t* cmyk);
void convertLabtoRGB(const std::uint8_t* lab, std::size_t pixels, std::uint8_t* rgb);
void convertRGBtoLab(const std::uint8_t* rgb, std::size_t pixels, std::uint8_t* lab);

/// The profile that says what the inks look like, for pictures that hold inks; empty when none is installed.
const std::string& vnkPressProfile();

/// Single colours. Full black is black whatever the press makes of it, and the other way round.
VNKThreeChannels vnkCMYKToRGBf(const VNKFourChannels& cmyk);
VNKFourChannels vnkRGBToCMYKf(const VNKThreeChannels& rgb);
VNKThreeChannels vnkLabToRGBf(const VNKThreeChannels& lab);
VNKThreeChannels vnkRGBToLabf(const VNKThreeChannels& rgb);

/// The colour that a style text names: "#ff8000", "FF8000;" or "black", as 0xRRGGBB. Reads up to six digits.
std::uint32_t vnkParseHexColour(std::string_view text);

/// Turns grey rows into bits, black and white in the right proportion: what a pixel is too dark or too bright goes on
/// to its neighbours, those of the next row included.
class VNKDither {
 public:
  explicit VNKDither(std::size_t width) : width_(width), errors_(width + 2), next_(width + 2) {}
  /// Writes whole bytes, the first pixel in the highest bit; a set bit is white.
  void vnkDitherRow(const std::uint8_t* grey, std::uint8_t* bits);

 private:
  std::size_t width_;
  std::vector<int> errors_, next_;  ///< sixteenths; a pixel's own stands one place to the right
};
