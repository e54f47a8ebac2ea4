// Lets a font show characters whose glyphs its program has, but for which the file gave it no codes.
#pragma once

#include <optional>
#include <vector>

#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"

/// Gives codes to the characters of a text that the font cannot show yet. Returns those for which it has no glyph, each
/// once. Changes the font's dictionaries, and only where that is needed.
istr dkFontAddCharacters(DKFont* font, istrview text);

/// Would dkFontAddCharacters find a glyph for a character that the font cannot show yet?
bool dkFontCanAddCharacter(DKFont* font, char32_t character);

/// Those characters of a text for which dkFontAddCharacters would find no glyph; changes nothing.
istr dkFontFindMissing(DKFont* font, istrview text);

/// The codes that show these glyphs, given where they are needed. Only composite fonts have codes for any glyph; where
/// there is none, the answer is empty.
std::vector<std::optional<DKFontCode>> dkFontAddGlyphs(DKFont* font, const std::vector<DKShapedGlyph>& glyphs);
