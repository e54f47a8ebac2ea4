// What is known of widely used fonts that files rely on without embedding them.
#pragma once

#include <cstdint>
#include <string_view>

#include "dkd/object/dkobj.h"

/// The dictionary of a font that readers know by its name alone, such as Helvetica. It lasts as long as the document.
DKDict* dkFontCreateStandard(DKDoc* doc, DKName name);

/// The character of a glyph's number in the order that most fonts made for Windows have; 0 where it is not known. Some
/// files name glyphs by these numbers and tell nothing else.
char32_t dkKnownFontGlyphToUnicode(std::string_view fontName, std::uint32_t glyph);
/// Whether it surely has that order, not only when nothing else is known.
bool dkKnownFontHasWindowsGlyphs(std::string_view fontName);

/// What a code shows in fonts of signs that files call by the codes of letters: Wingdings, and that in which
/// WordPerfect has its quotation marks and bullets. 0 for other fonts and where Unicode has no such sign.
char32_t dkKnownFontSymbol(std::string_view fontName, std::uint32_t code);

/// Whether a font has nothing but signs, though files may say that they mean letters.
bool dkKnownFontHasNoLetters(std::string_view fontName);

/// Whether the glyphs of a font are pieces of drawings: TeX makes slanted lines, arrows, circles and the waves under
/// words of them.
bool dkKnownFontDraws(std::string_view fontName);

/// The sign that a character of the private area shows in a font, by the codes of Symbol and the like or as Adobe named
/// those that Unicode had not yet; the character itself where nobody knows that.
char32_t dkKnownFontPublicSign(std::string_view fontName, char32_t character);

/// One of those that every program has, or a well-known copy.
bool dkFontIsStandard(std::string_view name);
