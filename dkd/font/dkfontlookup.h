// Finds a font to set text in: by name, by family and style, or by what it has to show. Installed fonts are embedded
// when they are found.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "global/ichar.h"

struct DKInstalledFont;

/// A font of the document, else an installed one (or the other way round): first by the exact name, then in any
/// spelling. An installed font of the same widths serves for a well-known one. nullptr when there is none.
DKFont* dkDocGetFontByName(DKDoc* doc, std::string_view name, bool documentFirst = true);

/// The face of an installed font file; nullptr when the file is no installed font.
DKFont* dkFontListLoadByPath(DKDoc* doc, std::string_view path, int index = 0);

/// An installed font of a family, else one of the document; nullptr when no font has this family and style.
DKFont* dkDocFindFontByFamilyStyle(DKDoc* doc, std::string_view family, DKFontStyle style);

/// The font's family in a style, with every character of a text: the font itself, another one of the document or an
/// installed one. nullptr when there is none.
DKFont* dkDocFindFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style, istrview text = {});

/// All fonts of the document with this name in any spelling, such as several subsets of one font; and all installed
/// ones.
std::vector<DKFont*> dkDocGetMatchingFontsArray(DKDoc* doc, std::string_view name,
                                                std::optional<DKFontStyle> style = {});
std::vector<DKFont*> dkSystemFontGetMatchingFontsArray(DKDoc* doc, std::string_view name,
                                                       std::optional<DKFontStyle> style = {});

/// A font that shows every character of a text and looks as much like `font` as the installed ones allow. It has the
/// codes for the text. Else any font of the document that has them. nullptr when none has them all: then try character
/// by character.
DKFont* dkFontFindSubstituteForText(DKDoc* doc, DKFont* font, istrview text);

/// The installed font among these, for people to choose it; nullptr when none has them all. Changes nothing.
const DKInstalledFont* dkFontFindInstalledAlike(const DKFont* font, istrview text);

/// The same for one character; answered at once the next time.
DKFont* dkFontFindSubstitute(DKDoc* doc, DKFont* font, char32_t character);

/// For texts that name no font; nullptr only where no font is installed.
DKFont* dkDocGetDefaultFont(DKDoc* doc);

/// Are all characters of a simple font equally wide?
bool dkFontIsFixedPitch(const DKFont* font);
