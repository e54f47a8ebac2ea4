// Whether all programs show the same letters in a font.
#pragma once

#include <cstdint>

class DKFont;

/// An embedded program can lead to a glyph by several tables and by names, and each reader tries these in an order of
/// his own. True when all of them agree for each code, or the font has no program.
bool dkFontIsAlike(const DKFont& font);

/// The same for a code that a text has: whether all programs find its letter, also in a font that the file lacks.
bool dkFontShowsAlike(DKFont& font, std::uint32_t code, int length);

/// Whether a code is a letter that many fonts lack; no figure and no sign.
bool dkFontIsForeignLetter(const DKFont& font, std::uint32_t code, int length);

/// Whether the file has it, or all programs have one with the same widths. Of others nobody knows how far a text
/// reaches.
bool dkFontIsEverywhere(const DKFont& font);
