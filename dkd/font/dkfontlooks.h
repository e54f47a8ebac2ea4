// What the letters of a font look like, measured on their outlines. Few files flag serifs, and names tell of the best
// known fonts only, while every shop and school has one of its own from the web.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

class DKFont;
struct DKGlyphOutline;
struct DKInstalledFont;

/// Lengths are in units of the font's size.
struct DKFontLooks {
  bool serif = false;             ///< its stems have feet
  double stem = 0;                ///< how thick these are; 0 where no letter tells
  bool leans = false;             ///< they do, as those of italics
  std::map<char, double> widths;  ///< of its letters and digits, as far as it has them

  bool known() const { return stem > 0; }
  /// How much wider these letters are than the same ones of another font: 1 for as wide, and where none are the same.
  double WidthBeside(const DKFontLooks& other) const;
};

/// Of letters that a file brings itself, measured once: a font that isn't embedded has no looks.
const DKFontLooks& dkFontGetLooks(const DKFont* font);
/// Of an installed font, likewise.
const DKFontLooks& dkInstalledFontGetLooks(const DKInstalledFont& font);

/// Many names don't tell: "F3", "LinLibertineTB".
bool dkFontLooksBold(const DKFont* font);
bool dkFontLooksItalic(const DKFont* font);
/// Whether letters stand upright, whatever their file says.
bool dkFontLooksUpright(const DKFont* font);

/// As the letters show it, else as the file or the font's name says.
bool dkFontHasSerifs(const DKFont* font);

/// Of a letter that the file draws as a little page, as Type 3 fonts have them, in sizes, if that is one path. `dots`:
/// or a picture of dots.
std::optional<DKGlyphOutline> dkFontReadDrawnLetter(const DKFont& font, std::uint32_t code, bool dots);
