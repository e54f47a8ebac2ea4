#include "global/vnkcolour.h"

#include <lcms2.h>

#include <algorithm>

#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

constexpr char kPressProfile[] = "/usr/share/color/icc/ghostscript/default_cmyk.icc";
constexpr int kPressGrid = 11;  // points in the table of a transform from four inks; presses are smooth enough

std::uint8_t byteOf(float value) {
  return static_cast<std::uint8_t>(std::clamp(value, 0.0F, 1.0F) * 255 + 0.5F);
}

// The profiles are only needed until the transforms are made.
class Transform {
 public:
  Transform(cmsHPROFILE from, cmsUInt32Number fromFormat, cmsHPROFILE to, cmsUInt32Number toFormat,
            cmsUInt32Number flags = 0) {
    if (from && to)
      transform_ = cmsCreateTransform(from, fromFormat, to, toFormat, INTENT_RELATIVE_COLORIMETRIC,
                                      cmsFLAGS_BLACKPOINTCOMPENSATION | cmsFLAGS_NOCACHE | flags);
    if (from) cmsCloseProfile(from);
    if (to) cmsCloseProfile(to);
  }
  ~Transform() {
    if (transform_) cmsDeleteTransform(transform_);
  }
  Transform(const Transform&) = delete;
  Transform& operator=(const Transform&) = delete;

  explicit operator bool() const { return transform_ != nullptr; }
  void Do(const std::uint8_t* from, std::size_t pixels, std::uint8_t* to) const {
    cmsDoTransform(transform_, from, to, static_cast<cmsUInt32Number>(pixels));
  }

 private:
  cmsHTRANSFORM transform_ = nullptr;
};

cmsHPROFILE openPress() {
  const std::string& profile = vnkPressProfile();
  return profile.empty() ? nullptr
                         : cmsOpenProfileFromMem(profile.data(), static_cast<cmsUInt32Number>(profile.size()));
}

// Converts single colours by way of a row of one pixel.
template <std::size_t To, std::size_t From, class Convert>
std::array<float, To> single(const std::array<float, From>& colour, const Convert& convert) {
  std::uint8_t in[From], out[To];
  std::transform(colour.begin(), colour.end(), in, byteOf);
  convert(in, 1, out);
  std::array<float, To> result;
  std::transform(out, out + To, result.begin(), [](std::uint8_t byte) { return static_cast<float>(byte) / 255; });
  return result;
}

}  // namespace

const std::string& vnkPressProfile() {
  static const std::string profile = [] {
    std::string bytes;
    if (vnkReadFile(kPressProfile, bytes) != 0)
      vnkLog("No CMYK profile is installed: CMYK colours are converted by formula");
    return bytes;
  }();
  return profile;
}

void convertCMYKtoRGB(const std::uint8_t* cmyk, std::size_t pixels, std::uint8_t* rgb) {
  static const Transform press(openPress(), TYPE_CMYK_8, cmsCreate_sRGBProfile(), TYPE_RGB_8,
                               cmsFLAGS_GRIDPOINTS(kPressGrid));
  if (press) return press.Do(cmyk, pixels, rgb);
  for (; pixels > 0; --pixels, cmyk += 4) {
    for (int i = 0; i < 3; ++i) *rgb++ = static_cast<std::uint8_t>(255 - std::min(255, cmyk[i] + cmyk[3]));
  }
}

// Without a press profile black takes over what the three inks share.
void convertRGBtoCMYK(const std::uint8_t* rgb, std::size_t pixels, std::uint8_t* cmyk) {
  static const Transform press(cmsCreate_sRGBProfile(), TYPE_RGB_8, openPress(), TYPE_CMYK_8);
  if (press) return press.Do(rgb, pixels, cmyk);
  for (; pixels > 0; --pixels, rgb += 3) {
    const std::uint8_t high = std::max({rgb[0], rgb[1], rgb[2]});
    for (int i = 0; i < 3; ++i) *cmyk++ = static_cast<std::uint8_t>(high - rgb[i]);
    *cmyk++ = static_cast<std::uint8_t>(255 - high);
  }
}

void convertLabtoRGB(const std::uint8_t* lab, std::size_t pixels, std::uint8_t* rgb) {
  static const Transform transform(cmsCreateLab4Profile(nullptr), TYPE_Lab_8, cmsCreate_sRGBProfile(), TYPE_RGB_8);
  transform.Do(lab, pixels, rgb);
}

void convertRGBtoLab(const std::uint8_t* rgb, std::size_t pixels, std::uint8_t* lab) {
  static const Transform transform(cmsCreate_sRGBProfile(), TYPE_RGB_8, cmsCreateLab4Profile(nullptr), TYPE_Lab_8);
  transform.Do(rgb, pixels, lab);
}

VNKThreeChannels vnkCMYKToRGBf(const VNKFourChannels& cmyk) {
  return cmyk[3] >= 1 ? VNKThreeChannels{} : single<3>(cmyk, convertCMYKtoRGB);
}

VNKFourChannels vnkRGBToCMYKf(const VNKThreeChannels& rgb) {
  return rgb == VNKThreeChannels{} ? VNKFourChannels{0, 0, 0, 1} : single<4>(rgb, convertRGBtoCMYK);
}

VNKThreeChannels vnkLabToRGBf(const VNKThreeChannels& lab) {
  return single<3>(lab, convertLabtoRGB);
}

VNKThreeChannels vnkRGBToLabf(const VNKThreeChannels& rgb) {
  return single<3>(rgb, convertRGBtoLab);
}

std::uint32_t vnkParseHexColour(std::string_view text) {
  const auto wanted = [](char c) { return (c >= '0' && c <= '9') || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z'); };
  while (!text.empty() && !wanted(text.front())) text.remove_prefix(1);
  if (text.starts_with("black")) return 0;
  std::uint32_t colour = 0;
  for (const char c : text.substr(0, 6)) {
    const int digit = hexDigitValue(static_cast<unsigned char>(c));
    if (digit < 0) break;
    colour = colour << 4 | static_cast<std::uint32_t>(digit);
  }
  return colour;
}

// Floyd and Steinberg: 7 sixteenths go to the right, 3, 5 and 1 to the three pixels below.
void VNKDither::vnkDitherRow(const std::uint8_t* grey, std::uint8_t* bits) {
  std::fill(bits, bits + (width_ + 7) / 8, std::uint8_t{0});
  for (std::size_t x = 0; x < width_; ++x) {
    const int value = grey[x] + errors_[x + 1] / 16;
    const bool white = value > 128;
    if (white) bits[x / 8] = static_cast<std::uint8_t>(bits[x / 8] | 0x80 >> x % 8);
    const int error = white ? value - 255 : value;
    errors_[x + 2] += 7 * error;
    next_[x] += 3 * error;
    next_[x + 1] += 5 * error;
    next_[x + 2] += error;
  }
  errors_.swap(next_);
  std::fill(next_.begin(), next_.end(), 0);
}
