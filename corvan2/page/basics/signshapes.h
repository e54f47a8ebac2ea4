// What a glyph is by its looks alone. Text recognition knows letters and common signs; the lines of drawn trees, dots
// and bullets it takes for letters.
#pragma once

#include <bitset>
#include <map>
#include <unordered_map>
#include <vector>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "global/ichar.h"

/// A piece of an outline, whose curves are many short ones.
struct VNKEdge {
  Point from, to;
};
std::vector<VNKEdge> vnkOutlineGetEdges(const DKGlyphOutline& outline);
/// Where a level line meets them, from left to right, and how many more ways around the outline go up there than down.
std::vector<std::pair<double, int>> vnkEdgesCross(const std::vector<VNKEdge>& edges, double y);

class VNKSignShapes {
 public:
  /// Of all signs, or only of those that are surely no letter: no letter looks like them, or they look exactly like
  /// this. `wish` tells the glyph's font: installed fonts that are like it say how its signs look. Empty when it is
  /// none.
  istr Read(DKFontFace& face, unsigned glyph, const DKFontWish& wish, bool all);

  /// The characters that have exactly this outline in the installed font of that name: mostly one, or several that look
  /// alike in all fonts, such as a Latin and a Cyrillic "o". Where subsets keep the numbers of glyphs, that tells which
  /// it is; then `certain` is set. Empty when the font isn't installed.
  struct Same {
    istr characters;
    bool certain = false;
  };
  Same ReadSame(DKFontFace& face, unsigned glyph, const DKFontWish& wish);

  /// Whether most of these glyphs look like those with the same numbers in the installed font of that name: so it is
  /// another version of it.
  bool IsVersion(DKFontFace& face, const std::vector<unsigned>& glyphs, const DKFontWish& wish);
  /// What a glyph stands for in such a version, whose outlines may differ a little, and whose newer letters may have
  /// other numbers: the characters that look most like it.
  istr ReadVersion(DKFontFace& face, unsigned glyph, const DKFontWish& wish);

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

  static bool isLike(const Shape& one, const Shape& other);
  static Shape draw(const DKGlyphOutline& outline);
  const std::vector<Sign>& signsOf(const DKFontWish& wish);

  std::map<std::string, std::vector<Sign>> signs_;
  struct Letter {
    char16_t character;
    unsigned glyph;
  };
  std::map<std::string, std::vector<std::pair<Letter, Shape>>> letters_;  ///< of installed fonts
  /// Of installed fonts, by a number made of the outline.
  std::map<std::string, std::unordered_map<std::size_t, std::vector<Letter>>> same_;
};
