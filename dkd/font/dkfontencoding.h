// Writes what the codes of a font mean: ToUnicode maps, Differences and widths.
#pragma once

#include <map>
#include <string>

#include "dkd/font/dkfont.h"

/// Texts by code.
using DKCodeTexts = std::map<std::uint32_t, istr>;

/// The program of a ToUnicode map for codes of one or two bytes; larger codes take four.
std::string dkToUnicodeProgram(std::string_view fontName, const DKCodeTexts& texts, int codeLength);

/// What codes of a font get. All others keep what they have.
struct DKFontChanges {
  DKCodeTexts texts;                           ///< what they stand for; an empty text takes a code out of the map
  std::map<std::uint32_t, std::string> names;  ///< of the glyphs of a simple font
  std::map<std::uint32_t, double> widths;      ///< by CID in a composite font; in units of the font's size
  std::string cidToGlyph;                      ///< of a composite font, all of it; empty: the old one stays
};

/// Writes the changes into the font's dictionaries and reads these again, once.
void dkFontWriteChanges(DKFont* font, const DKFontChanges& changes);

inline void dkFontWriteToUnicode(DKFont* font, const DKCodeTexts& texts) {
  dkFontWriteChanges(font, {.texts = texts, .names = {}, .widths = {}, .cidToGlyph = {}});
}

/// Writes all that the font's codes stand for now, whoever tells it, into its ToUnicode map.
void dkFontRefreshToUnicode(DKFont* font);
