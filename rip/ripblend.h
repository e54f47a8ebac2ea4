// Blend modes of PDF for one pixel.
#pragma once

#include <cstdint>

#include "dkd/visual/dkgstate.h"

/// Paints `source` over `target`, both multiplied by their alpha; `kSize` is the size of a RipPixel.
template <int kSize>
void ripBlendPixel(std::uint8_t* target, const std::uint8_t* source, DKBlend blend);

constexpr unsigned ripMul(unsigned a, unsigned b) {
  const unsigned t = a * b + 128;
  return (t + (t >> 8)) >> 8;
}
