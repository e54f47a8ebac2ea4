// Names of glyphs and the characters they stand for, and the encodings that PDF knows by name.
#pragma once

#include <string_view>

#include "dkd/object/dkobj.h"
#include "global/ichar.h"

/// The characters of a glyph name: by the list of names, or by its form (uni20AC, u1F600, f_i, a.alt). Empty when the
/// name says nothing. Names such as a12 mean something only in a font of `dingbats`.
istr dkGlyphNameToUnicode(std::string_view name, bool dingbats = false);

/// A name of a character's glyph; empty when the list has none.
std::string_view dkGlyphNameFromUnicode(char32_t character);

/// The 256 names of an encoding (an empty text where it has no glyph); nullptr for a name that is no standard encoding.
/// "Symbol" is that of the font.
const char* const* dkEncodingGlyphNames(DKName encoding);
