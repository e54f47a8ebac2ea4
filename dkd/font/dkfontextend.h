// Lets a font show characters whose glyphs its program has, but for which the file gave it no codes.
#pragma once

#include "dkd/font/dkfont.h"

/// Gives codes to the characters of a text that the font cannot show yet. Returns those for which it has no glyph, each
/// once. Changes the font's dictionaries, and only where that is needed.
istr dkFontAddCharacters(DKFont* font, istrview text);
