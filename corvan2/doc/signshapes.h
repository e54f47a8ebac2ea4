// What a glyph is by its looks alone. Text recognition knows letters and common signs; the lines of drawn trees, dots
// and bullets it takes for letters.
#pragma once

#include <bitset>
#include <map>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "global/ichar.h"

class VNKSignShapes {
 public:
  /// Of all signs, or only of those that are surely no letter: no letter looks like them, or they look exactly like
  /// this. `wish` tells the glyph's font: installed fonts that are like it say how its signs look. Empty when it is
  /// none.
  istr Read(DKFontFace& face, unsigned glyph, const DKFontWish& wish, bool all);

 private:
  // Cells of a grid around a glyph: those that have ink, and those beside them.
  static constexpr int kColumns = 36, kRows = 42;
  using Cells = std::bitset<kColumns * kRows>;
  struct Shape {
    Cells ink, near;
  };
  struct Sign {
    char16_t sign;
    bool letterLike;
    Shape shape;
  };

  static Shape draw(const DKGlyphOutline& outline);
  const std::vector<Sign>& signsOf(const DKFontWish& wish);

  std::map<std::string, std::vector<Sign>> signs_;
};
