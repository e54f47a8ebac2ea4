/*
 * Composes one pixel over another in place, both already multiplied by their alpha, which is byte
 * 3. Simple cases stay in integers; for the other modes ripBlendPixel divides the alpha out, lets
 * `blended` mix the plain colours, either channel by channel or as a whole, and weighs the result
 * by both alphas. A fifth byte, where there is one, is mixed by blendedBlack.
 */
#include "rip/ripblend.h"

#include <algorithm>
#include <cmath>

namespace {

struct Colour {
  float r, g, b;
};

float luminosity(const Colour& c) {
  return 0.3f * c.r + 0.59f * c.g + 0.11f * c.b;
}
float saturation(const Colour& c) {
  return std::max({c.r, c.g, c.b}) - std::min({c.r, c.g, c.b});
}

// The weights of luminosity add up to 1, so adding d to each channel raises it by just d. Channels
// that then leave 0 to 1 are pulled towards the grey of the same luminosity, which keeps it: red
// {1, 0, 0} at 0.6 becomes {1.3, 0.3, 0.3} and then about {1, 0.43, 0.43}.
Colour withLuminosity(Colour c, float wanted) {
  const float d = wanted - luminosity(c);
  c = {c.r + d, c.g + d, c.b + d};
  const float l = luminosity(c), low = std::min({c.r, c.g, c.b}), high = std::max({c.r, c.g, c.b});
  const auto pull = [&](float scale) { c = {l + (c.r - l) * scale, l + (c.g - l) * scale, l + (c.b - l) * scale}; };
  if (low < 0) pull(l / (l - low));
  if (high > 1) pull((1 - l) / (high - l));
  return c;
}

// The lowest channel becomes 0 and the highest `wanted`: {0.2, 0.4, 0.6} with 0.8 gives {0, 0.4,
// 0.8}. A grey has no range to divide by and becomes black.
Colour withSaturation(const Colour& c, float wanted) {
  const float low = std::min({c.r, c.g, c.b}), range = saturation(c);
  if (range <= 0) return {0, 0, 0};
  const float scale = wanted / range;
  return {(c.r - low) * scale, (c.g - low) * scale, (c.b - low) * scale};
}

float separable(DKBlend blend, float b, float s) {
  switch (blend) {
    case DKBlend::Multiply:
      return b * s;
    case DKBlend::Screen:
      return b + s - b * s;
    case DKBlend::Overlay:
      return separable(DKBlend::HardLight, s, b);
    case DKBlend::Darken:
      return std::min(b, s);
    case DKBlend::Lighten:
      return std::max(b, s);
    case DKBlend::ColorDodge:
      // The tests come before the division: black stays black even for s = 1, and 1 - s is not 0
      // when it divides.
      return b <= 0 ? 0 : b >= 1 - s ? 1 : b / (1 - s);
    case DKBlend::ColorBurn:
      // The second test also catches s = 0, by which the last part could not divide.
      return b >= 1 ? 1 : 1 - b >= s ? 0 : 1 - (1 - b) / s;
    case DKBlend::HardLight:
      return s <= 0.5f ? b * 2 * s : separable(DKBlend::Screen, b, 2 * s - 1);
    case DKBlend::SoftLight: {
      if (s <= 0.5f) return b - (1 - 2 * s) * b * (1 - b);
      // Both curves give 0.5 at b = 0.25, so there is no jump between them.
      const float d = b <= 0.25f ? ((16 * b - 12) * b + 4) * b : std::sqrt(b);
      return b + (2 * s - 1) * (d - b);
    }
    case DKBlend::Difference:
      return std::fabs(b - s);
    case DKBlend::Exclusion:
      return b + s - 2 * b * s;
    default:
      return s;
  }
}

Colour blended(DKBlend blend, const Colour& b, const Colour& s) {
  switch (blend) {
    case DKBlend::Hue:
      // Saturation goes first, because setting it shifts the luminosity.
      return withLuminosity(withSaturation(s, saturation(b)), luminosity(b));
    case DKBlend::Saturation:
      return withLuminosity(withSaturation(b, saturation(s)), luminosity(b));
    case DKBlend::Color:
      return withLuminosity(s, luminosity(b));
    case DKBlend::Luminosity:
      return withLuminosity(b, luminosity(s));
    default:
      return {separable(blend, b.r, s.r), separable(blend, b.g, s.g), separable(blend, b.b, s.b)};
  }
}

// Modes that look at the whole colour leave the black ink of the one whose brightness stays.
float blendedBlack(DKBlend blend, float b, float s) {
  switch (blend) {
    case DKBlend::Hue:
    case DKBlend::Saturation:
    case DKBlend::Color:
      return b;
    default:
      return separable(blend, b, s);
  }
}

}  // namespace

template <int kSize>
void ripBlendPixel(std::uint8_t* target, const std::uint8_t* source, DKBlend blend) {
  const unsigned sa = source[3], ba = target[3];
  if (sa == 0) return;
  // Over an empty pixel there is nothing to blend with, and its alpha of 0 could not be divided
  // out below.
  if (blend == DKBlend::Normal || ba == 0) {
    const unsigned rest = 255 - sa;
    for (int i = 0; i < kSize; ++i) target[i] = static_cast<std::uint8_t>(source[i] + ripMul(target[i], rest));
    return;
  }
  if (blend == DKBlend::Multiply || blend == DKBlend::Screen) {  // alpha cancels out
    for (int i = 0; i < kSize; ++i) {
      if (i == 3) continue;
      const unsigned s = source[i], b = target[i], product = ripMul(s, b);
      // The parts are rounded one by one, so their sum can pass 255 and is cut.
      const unsigned sum =
          blend == DKBlend::Screen ? s + b - product : ripMul(b, 255 - sa) + ripMul(s, 255 - ba) + product;
      target[i] = static_cast<std::uint8_t>(std::min(255u, sum));
    }
    target[3] = static_cast<std::uint8_t>(sa + ba - ripMul(sa, ba));
    return;
  }
  const auto plain = [](const std::uint8_t* p, int i) {
    // Rounding can leave a channel a little above its alpha.
    return std::min(1.f, static_cast<float>(p[i]) / static_cast<float>(p[3]));
  };
  const auto colour = [&](const std::uint8_t* p) { return Colour{plain(p, 0), plain(p, 1), plain(p, 2)}; };
  const float both = static_cast<float>(sa * ba) / 255;
  const auto mix = [&](int i, float part) {
    // Three shares: the target where the source is not, the source where the target is not, and
    // the blended colour where both are.
    const float value = static_cast<float>(ripMul(target[i], 255 - sa) + ripMul(source[i], 255 - ba)) + both * part;
    target[i] = static_cast<std::uint8_t>(std::clamp(value + 0.5f, 0.f, 255.f));
  };
  // Taken from the target before `mix` overwrites its channels; its alpha, which `plain` divides
  // by, is written last.
  const Colour mixed = blended(blend, colour(target), colour(source));
  if constexpr (kSize == 5) mix(4, blendedBlack(blend, plain(target, 4), plain(source, 4)));
  mix(0, mixed.r);
  mix(1, mixed.g);
  mix(2, mixed.b);
  target[3] = static_cast<std::uint8_t>(sa + ba - ripMul(sa, ba));
}

// The body is only in this file, so a size that is not named here would not link.
template void ripBlendPixel<4>(std::uint8_t*, const std::uint8_t*, DKBlend);
template void ripBlendPixel<5>(std::uint8_t*, const std::uint8_t*, DKBlend);
