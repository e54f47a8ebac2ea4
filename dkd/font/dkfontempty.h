// Takes glyphs out of embedded font programs: their outlines and widths, their names, and the characters that lead to
// them. All other glyphs keep their numbers and look as before.
#pragma once

#include <set>
#include <string>

class DKFontFace;

/// `face` is the program as it was read. False, with the program as it was, for a kind that cannot be changed. Glyphs
/// that others are composed of stay.
bool dkFontProgramEmpty(DKFontFace& face, std::string& program, std::set<unsigned> glyphs);
