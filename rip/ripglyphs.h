// Coverage of glyphs, kept for the next time that the same glyph stands at the same part of a pixel.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>

#include "dkd/font/dkfontface.h"
#include "dkd/visual/dkvisual.h"
#include "rip/ripsurface.h"

DKPath ripGlyphPath(const DKGlyphOutline& outline);

class RipGlyphCache {
 public:
  /// The glyph's coverage, with its box relative to the pixel of its origin; nullptr for a glyph that is too large to
  /// keep and is filled as a path. `x` and `y` get the pixel.
  /// With `thirds` each pixel has three coverages from left to right, softened so that colours don't show; the columns
  /// of the box are thirds of pixels then.
  const RipMask* Get(DKFontFace* face, unsigned glyph, const DKMatrix& toDevice, int& x, int& y, bool thirds = false);

 private:
  struct Key {
    const DKFontFace* face;
    unsigned glyph;
    float a, b, c, d;
    std::uint8_t partX, partY;
    bool thirds;
    bool operator==(const Key&) const = default;
  };
  struct Hash {
    std::size_t operator()(const Key& key) const;
  };
  std::unordered_map<Key, RipMask, Hash> masks_;
  std::size_t total_ = 0;
};
