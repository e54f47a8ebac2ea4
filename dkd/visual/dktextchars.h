// Where the characters of a text stand.
#pragma once

#include <string_view>

#include "dkd/font/dkfont.h"
#include "dkd/visual/dkvisual.h"

struct DKPlacedChar {
  std::uint32_t code;
  int length;            ///< bytes of the code
  Point pen, next;       ///< where the pen stands before it and behind it, in the glyph's space
  DKMatrix matrix;       ///< from the glyph's space, in which the font's size is 1, to page space
  std::uint16_t change;  ///< see DKTextPiece
};

/// The cell of a character, as high as its font reaches. In lines that go down the pen stands above the middle of a
/// character, and its cell ends where the next one begins.
inline Quad dkTextCell(const DKText* text, const DKPlacedChar& c) {
  const bool vertical = text->font->vertical();
  const double down = vertical ? c.next.y : text->font->descent(), up = vertical ? c.pen.y : text->font->ascent(),
               right = vertical ? 2 * c.pen.x : c.next.x;
  return dkQuadTransform({{{0, down}, {0, up}, {right, up}, {right, down}}}, c.matrix);
}

/// What people would type for a code, in the order in which the line shows it: from left to right.
istr dkTextOfCode(DKFont* font, std::uint32_t code, int length);

/// Around the outlines of its letters, which can reach far beyond their cells; false when it has none.
bool dkTextGetInk(const DKText* text, Rect& ink);

/// What an adjustment between characters adds to their distance along the line, in the same unit; and the other way
/// round.
inline double dkTextAdjustToGap(const DKFont* font, double adjust) {
  return font->vertical() ? adjust : -adjust;
}

/// What somebody wanted between the letters of a text, in its space. Some programs tell the mean of what stands between
/// them, kerning included, and take it back behind each one: then nobody wanted any.
double dkTextGetLetterSpace(const DKText* text);

/// White space between letters reads as a blank from so many ems on.
constexpr double kDKLeastBlank = 0.14;
/// Whether so many ems of white are a blank between letters of these fonts. Listings set those of typewriters into a
/// grid, but for recognised words, which nobody sees: `mode` is that of the text.
bool dkTextIsBlank(const DKFont* before, const DKFont* behind, int mode, double white);
/// The adjustment that is a blank where neither a code nor other text tells how wide one is.
inline double dkFontGetUsualBlank(const DKFont* font) {
  return dkTextAdjustToGap(font, 278 * font->em());
}

/// Calls `each(const DKPlacedChar&)` for every character. Returns how far the text moves the pen, in text space.
template <class Each>
Point dkTextForEachChar(const DKText* text, const Each& each) {
  const bool vertical = text->font->vertical();
  Point pen;
  for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
    const DKTextPiece& piece = text->pieces[i];
    const std::string_view bytes(piece.bytes, piece.length);
    for (std::size_t at = 0; at < bytes.size();) {
      const DKFontChar c = text->font->Next(bytes, at);
      const DKMatrix place{text->size * text->scale,
                           0,
                           0,
                           text->size,
                           pen.x + c.origin.x * text->size * text->scale,
                           pen.y + c.origin.y * text->size + text->rise};
      const Point before{-c.origin.x, -c.origin.y};
      const Point behind{before.x + (vertical ? 0 : c.width), before.y + (vertical ? c.width : 0)};
      each(DKPlacedChar{c.code, c.length, before, behind, dkMatrixConcat(place, text->matrix), piece.change});
      const double space = text->charSpace + (c.length == 1 && c.code == 32 ? text->wordSpace : 0);
      if (vertical)
        pen.y += c.width * text->size + space;
      else
        pen.x += (c.width * text->size + space) * text->scale;
    }
    const double adjust = -piece.adjust / 1000 * text->size;
    if (vertical)
      pen.y += adjust;
    else
      pen.x += adjust * text->scale;
  }
  return pen;
}
