// What the dictionaries of fonts say in forms of their own: lists of widths, names and glyphs, and their programs.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

/// What the file calls a font; empty when it has no name.
std::string dkFontGetNameInFile(const DKDict* font);

/// Whether it draws the letters of another font, whose descriptor it has, in the units of that: so browsers show
/// variable fonts, each in several parts.
bool dkFontIsTraced(const DKDict* font);

/// The programs that a descriptor names, the likeliest first; mostly one.
std::vector<DKStream*> dkFontGetPrograms(const DKDict* descriptor);

/// The names of glyphs by code, as an encoding's Differences give them, and such a list.
std::map<std::uint32_t, DKName> dkFontReadDifferences(const DKDict* encoding);
DKArray* dkFontMakeDifferences(DKDoc* doc, const std::map<std::uint32_t, DKName>& names);

/// Goes through the entries of W, or with `size` 3 of W2: the first and the last CID, and where the numbers for each of
/// them begin. Of two that name a CID the first one holds.
using DKCidWidthVisit =
    std::function<void(std::uint32_t first, std::uint32_t last, const DKArray* from, std::size_t at)>;
void dkFontForEachCidWidth(const DKArray* list, std::size_t size, const DKCidWidthVisit& visit);

/// The glyph of each CID, in two bytes; empty where they have the same numbers.
std::string dkFontReadCidToGlyph(const DKDict* descendant);
