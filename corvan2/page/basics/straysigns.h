// Signs in fonts of their own that don't say what they are: the "µ" that a printer driver put there, the triangles,
// bullets and ticks of forms. There is a handful of them in a document, so they are compared with all that installed
// fonts have.
#pragma once

#include <bitset>
#include <cstdint>
#include <map>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"

class DKFont;
struct DKGlyphOutline;

class VNKStraySigns {
 public:
  /// What a code shows; empty for blanks, where the font tells what it is, and where nothing looks like it. Whole texts
  /// in such fonts aren't read: there one wrong letter in twenty would be worse than none.
  const istr& Read(DKFont* font, std::uint32_t code, int length);

 private:
  // Whatever its size, a sign fills the grid. It leans in some fonts and is bolder in others.
  static constexpr int kCells = 24;
  using Cells = std::bitset<kCells * kCells>;
  struct Shape {
    Cells ink, near;
    Rect box;  ///< around the ink, in sizes
  };
  struct Sign {
    char16_t character;
    Shape shape;
  };

  static Cells grow(const Cells& cells);
  static Shape draw(const DKGlyphOutline& outline);
  static double compare(const Shape& one, const Shape& other);
  static std::vector<Sign> listSigns();
  static istr find(const Shape& shape);
  bool hasFew(const DKFont* font);

  std::map<std::pair<const DKFont*, std::uint32_t>, istr> read_;
  std::map<const DKFont*, bool> few_;
};
