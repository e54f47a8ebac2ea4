// How letters change each other: in scripts of India and its neighbours they join, stack and change places.
#pragma once

#include <vector>

#include "dkd/font/dkfontembed.h"

/// Whether a character of this kind looks different among others, and has to be set together with them.
bool dkCharIsShaped(char32_t character);
/// Arabic ones join, but keep their order: letters of a file can stand in for a font that isn't there.
bool dkCharIsJoined(char32_t character);
/// Whether a code without a text only lengthens the joint between two of them: a bar on the baseline, over its whole
/// width. Word processors fill justified lines with such ones.
bool dkFontShowsStretch(DKFont* font, std::uint32_t code, int length);

/// A glyph of a shaped word. Measures are parts of the size.
struct DKSetGlyph {
  DKShapedGlyph glyph;
  double width = 0;     ///< of its code
  double x = 0, y = 0;  ///< its place, from the word's beginning, which may be at the right, and the baseline
};
/// Sets a word as the font's program wants it, its glyphs in the order in which they are read; `length` is the word's.
/// Empty when the program lacks a letter.
std::vector<DKSetGlyph> dkFontShape(const DKFont* font, istrview word, double& length);
