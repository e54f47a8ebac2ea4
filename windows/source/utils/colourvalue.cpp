/*
 * Converts colours between five models and carries them between ColourValue and the engine. Each
 * conversion goes over RGB: convertColour picks one function to reach it and one to leave it from
 * two tables that are indexed by the model. ColourValue keeps its channels in its own model and
 * converts in Set and Get. The functions at the end scale between these ranges and the engine's
 * fractions from 0 to 1.
 */
#include "utils/colourvalue.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkgstate.h"
#include "global/vnkcolour.h"

namespace {

// Cuts off the fraction instead of rounding: 127.5 becomes 127.
std::uint8_t byteOf(double value) {
  return static_cast<std::uint8_t>(std::clamp(value, 0.0, 255.0));
}

// ---- Grey and HSL

ColourChannels greyToRGB(const ColourChannels& c) {
  const float level = (100 - c[0]) * 255 / 100;
  return {level, level, level, 0};
}

// A plain mean without weights: pure red (255, 0, 0) has the mean 85, a third of 255, and gives
// 66.7 percent black.
ColourChannels rgbToGrey(const ColourChannels& c) {
  return {100 - (c[0] + c[1] + c[2]) / 3 * 100 / 255, 0, 0, 0};
}

// Takes a hue up to one turn outside the circle, which suffices for the shifts by 120 degrees in
// hslToRGB. With hue 0 red asks for 120 and gets `high`, green asks for 0 and blue for 240, and
// both get `low`.
float hueToLevel(float low, float high, float hue) {
  if (hue > 360)
    hue -= 360;
  else if (hue < 0)
    hue += 360;
  const float level = hue < 60    ? low + (high - low) * hue / 60
                      : hue < 180 ? high
                      : hue < 240 ? low + (high - low) * (240 - hue) / 60
                                  : low;
  return byteOf(level * 255);
}

ColourChannels hslToRGB(const ColourChannels& c) {
  const float saturation = c[1] / 100, lightness = c[2] / 100;
  if (saturation == 0) {
    const float level = byteOf(lightness * 255.0);
    return {level, level, level, 0};
  }
  // `high` and `low` lie equally far from the lightness. Saturation 0.5 and lightness 0.25 give
  // 0.375 and 0.125.
  const float high =
      lightness <= 0.5F ? saturation * lightness + lightness : saturation + lightness - saturation * lightness;
  const float low = 2 * lightness - high;
  return {hueToLevel(low, high, c[0] + 120), hueToLevel(low, high, c[0]), hueToLevel(low, high, c[0] - 120), 0};
}

// Pure red has the hue 360, not 0: the sliders rely on it.
ColourChannels rgbToHSL(const ColourChannels& c) {
  const auto [low, high] = std::minmax({c[0], c[1], c[2]});
  const float lightness = (high + low) / 510;
  // Greys end here, as the divisions below would be by zero.
  if (high == low) return {0, 0, lightness * 100, 0};
  const float range = high - low;
  const float saturation = lightness <= 0.5F ? range / (high + low) : range / (510 - (high + low));
  const float red = (high - c[0]) / range, green = (high - c[1]) / range, blue = (high - c[2]) / range;
  float hue = 0;
  // When two channels share the maximum the later line wins, with the same angle: yellow gets 420
  // here, then 60 from the green line.
  if (c[0] == high) hue = (blue + 6 - green) * 60;
  if (c[1] == high) hue = (red + 2 - blue) * 60;
  if (c[2] == high) hue = (green + 4 - red) * 60;
  return {hue > 360 ? hue - 360 : hue, saturation * 100, lightness * 100, 0};
}

// ---- CMYK and Lab, by colour management

template <std::size_t Count>
ColourChannels channelsOf(const std::array<float, Count>& colour, float largest) {
  // RGB and Lab fill three channels; the fourth stays 0.
  ColourChannels channels{};
  std::transform(colour.begin(), colour.end(), channels.begin(), [&](float each) { return each * largest; });
  return channels;
}

ColourChannels rgbToCMYK(const ColourChannels& c) {
  return channelsOf(vnkRGBToCMYKf({c[0] / 255, c[1] / 255, c[2] / 255}), 100);
}

ColourChannels cmykToRGB(const ColourChannels& c) {
  return channelsOf(vnkCMYKToRGBf({c[0] / 100, c[1] / 100, c[2] / 100, c[3] / 100}), 255);
}

ColourChannels rgbToLab(const ColourChannels& c) {
  return channelsOf(vnkRGBToLabf({c[0] / 255, c[1] / 255, c[2] / 255}), 255);
}

ColourChannels labToRGB(const ColourChannels& c) {
  return channelsOf(vnkLabToRGBf({c[0] / 255, c[1] / 255, c[2] / 255}), 255);
}

using Conversion = ColourChannels (*)(const ColourChannels&);
// Both tables follow the order of ColourModel, and a null entry stands for RGB itself. A new model
// needs an entry at the same place in each.
constexpr Conversion kToRGB[] = {greyToRGB, hslToRGB, nullptr, cmykToRGB, labToRGB};
constexpr Conversion kFromRGB[] = {rgbToGrey, rgbToHSL, nullptr, rgbToCMYK, rgbToLab};

}  // namespace

// All ways lead over RGB.
ColourChannels convertColour(ColourModel from, const ColourChannels& channels, ColourModel to) {
  // Spares the way over RGB, which would lose something: HSL levels are cut to whole numbers, and
  // a grey forgets its hue.
  if (from == to) return channels;
  const Conversion toRGB = kToRGB[static_cast<int>(from)], fromRGB = kFromRGB[static_cast<int>(to)];
  const ColourChannels rgb = toRGB ? toRGB(channels) : channels;
  return fromRGB ? fromRGB(rgb) : rgb;
}

// Only grey and RGB give way to each other: a grey value that is given CMYK becomes RGB, while
// HSL, CMYK and Lab values keep their model. The state must be set first, since HasColour() reads
// it below.
void ColourValue::Set(ColourModel model, State state, const ColourChannels& channels) {
  state_ = state;
  if (model_ == ColourModel::Grey && model != ColourModel::Grey)
    model_ = ColourModel::RGB;
  else if (model_ == ColourModel::RGB && model == ColourModel::Grey)
    model_ = ColourModel::Grey;
  channels_ = HasColour() ? convertColour(model, channels, model_) : ColourChannels();
}

ColourChannels ColourValue::Get(ColourModel model) const {
  return HasColour() ? convertColour(model_, channels_, model) : ColourChannels();
}

DKColour toDKColour(DKPage* page, const ColourValue& value) {
  DKColour colour;
  if (!value.HasColour()) return colour;
  using Family = DKColourSpace::Family;
  const bool grey = value.model() == ColourModel::Grey, cmyk = value.model() == ColourModel::CMYK;
  // HSL and Lab have no device space here and go out as RGB.
  colour.space = dkColourDevice(grey ? Family::Gray : cmyk ? Family::CMYK : Family::RGB);
  const ColourChannels channels = value.Get(grey || cmyk ? value.model() : ColourModel::RGB);
  auto* values = page->doc->pool.NewArray<double>(colour.space->components);
  // The engine's grey counts light, not black: 25 percent black becomes 0.75.
  for (std::size_t i = 0; i < colour.space->components; ++i)
    values[i] = grey ? 1 - channels[i] / 100 : channels[i] / (cmyk ? 100 : 255);
  colour.values = values;
  return colour;
}

ColourValue makeColourValue(const DKColour& colour) {
  using Family = DKColourSpace::Family;
  if (!colour.space || colour.isPattern()) return ColourValue(ColourValue::State::NoValue);
  // Values outside 0 to 1 are clamped before they are rounded to whole steps.
  const auto scaled = [&](std::size_t i, double factor) {
    return static_cast<float>(std::round(std::clamp(colour.values[i], 0.0, 1.0) * factor));
  };
  if (colour.space->family == Family::Gray) return {ColourModel::Grey, {100 - scaled(0, 100), 0, 0, 0}};
  if (colour.space->family == Family::CMYK)
    return {ColourModel::CMYK, {scaled(0, 100), scaled(1, 100), scaled(2, 100), scaled(3, 100)}};
  const DKRGB rgb = colour.rgb();
  return {ColourModel::RGB, {std::round(rgb.r * 255), std::round(rgb.g * 255), std::round(rgb.b * 255), 0}};
}

// Without a colour this is black, because Get returns zeros; callers that must tell them apart ask
// HasColour() first.
DKRGB toDKRGB(const ColourValue& value) {
  const ColourChannels rgb = value.Get(ColourModel::RGB);
  return {rgb[0] / 255, rgb[1] / 255, rgb[2] / 255};
}

ColourValue makeColourValue(const DKRGB& colour) {
  return {ColourModel::RGB, {colour.r * 255, colour.g * 255, colour.b * 255, 0}};
}
