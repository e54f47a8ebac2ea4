// Installed fonts as new fonts of a document.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkinstalledfonts.h"

/// A glyph of the font's program, as the shaping of a text names it, and the characters that it stands for. Of several
/// glyphs for one character all but the first have an empty text.
struct DKShapedGlyph {
  unsigned glyph;
  istr text;
  std::optional<double> width = {};  ///< that its code is to have, in parts of the size; else that of the glyph
};

/// What the name of a font begins with that has some glyphs only: "ABCDEF+", with letters by chance.
std::string dkFontNewSubsetTag();

/// The document's font for an installed one, made when the document has none yet. It is embedded with no glyphs at
/// first: dkFontAddCharacters gives it those of a text. `vertical` makes one whose lines go down. nullptr, with an
/// error, when the file cannot be used.
DKFont* dkLoadFontFileFont(DKDoc* doc, const DKInstalledFont& font, bool vertical = false);

/// Writes the programs of fonts that have got more glyphs: their objects have the old ones until then. Returns 0 or an
/// error code.
int dkDocWriteGrownFonts(DKDoc* doc);

/// Was the font made from an installed one, now or in an earlier session, so that it can get any of its glyphs?
bool dkFontIsFromFile(const DKFont* font);

/// Those that this session has used.
std::vector<DKFont*> dkDocGetFileFonts(DKDoc* doc);
/// The codes that such a font has glyphs for.
std::set<std::uint32_t> dkFontGetEmbeddedCodes(const DKFont* font);

/// The code of a character that such a font was given. Characters that share a glyph share its code.
std::optional<std::uint32_t> dkFontGetEmbeddedCode(const DKFont* font, char32_t character);

/// Adds glyphs to such a font. Returns the characters that its file does not have, each once.
istr dkFontEmbedCharacters(DKFont* font, istrview text);
/// Adds glyphs by their numbers. Returns their codes, each of two bytes.
std::vector<std::uint32_t> dkFontEmbedGlyphs(DKFont* font, const std::vector<DKShapedGlyph>& glyphs);
