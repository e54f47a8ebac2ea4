// Ligatures that a file's map of characters calls by one of their letters, or by a sign that is none.
#pragma once

class DKCMap;
class DKFont;

/// Some programs keep only the last letter of "fi" in the map, and readers get "identiied". Of two glyphs for an "i"
/// the one that is as wide as "fi", and begins like an "f", is a ligature. `map` is the font's own.
void dkFontMendLigatures(DKFont& font, DKCMap& map);
