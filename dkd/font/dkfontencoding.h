// Writes what the codes of a font mean: ToUnicode maps, Differences and widths.
#pragma once

#include <map>
#include <string>

#include "dkd/font/dkfont.h"

/// Texts by code.
using DKCodeTexts = std::map<std::uint32_t, istr>;

/// The program of a ToUnicode map for codes of one or two bytes; larger codes take four.
std::string dkToUnicodeProgram(std::string_view fontName, const DKCodeTexts& texts, int codeLength);

/// Says what codes of a font stand for. Other codes keep their texts; an empty text takes a code out of the map.
void dkFontWriteToUnicode(DKFont* font, const DKCodeTexts& changes);

/// Names the glyphs of codes of a simple font. Other codes keep theirs.
void dkFontRewriteDifferences(DKFont* font, const std::map<std::uint32_t, std::string>& names);

/// Sets the widths of codes of a simple font, or of CIDs of a composite one, in units of the font's size.
void dkFontWriteWidths(DKFont* font, const std::map<std::uint32_t, double>& widths);
