/*
 * Turns colours into the bytes of a surface, not yet multiplied by alpha. Inks are stored as the
 * light they leave, 255 for none, with black after the alpha, so that alpha is byte 3 in both
 * kinds of pixel.
 */
#include "rip/ripcolour.h"

#include <algorithm>

std::uint8_t ripByte(double share) {
  return static_cast<std::uint8_t>(std::clamp(share, 0.0, 1.0) * 255 + 0.5);
}

RipColour ripPrepareColour(RipPixel pixel, const DKColourSpace* space, const double* values, double alpha) {
  const std::uint8_t a = ripByte(alpha);
  if (pixel == RipPixel::CMYK) {
    const auto light = [inks = space->ToCMYK(values)](std::size_t i) {
      return static_cast<std::uint8_t>(255 - ripByte(static_cast<double>(inks[i])));
    };
    return {light(0), light(1), light(2), a, light(3)};
  }
  const DKRGB rgb = space->ToRGB(values);
  return {ripByte(static_cast<double>(rgb.r)), ripByte(static_cast<double>(rgb.g)), ripByte(static_cast<double>(rgb.b)),
          a};
}

RipColour ripPrepareColour(RipPixel pixel, const DKColour& colour, double alpha) {
  // Patterns and colours without a space have no values to convert.
  const DKColour& known = colour.space && !colour.isPattern() ? colour : dkInitialColour();
  return ripPrepareColour(pixel, known.space, known.values, alpha);
}
