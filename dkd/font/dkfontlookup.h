// Finds a font to set text in: by name, by family and style, or by what it has to show. Installed fonts are embedded
// when they are found.
#pragma once

#include <string_view>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "global/ichar.h"

/// A font of the document, else an installed one (or the other way round): first by the exact name, then in any
/// spelling. An installed font of the same widths serves for a well-known one. nullptr when there is none.
DKFont* dkDocGetFontByName(DKDoc* doc, std::string_view name, bool documentFirst = true);

/// An installed font of a family, else one of the document; nullptr when no font has this family and style.
DKFont* dkDocFindFontByFamilyStyle(DKDoc* doc, std::string_view family, DKFontStyle style);

/// The font's family in another style: the font itself, another one of the document or an installed one.
DKFont* dkDocFindFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style);
/// Whether there is one; loads and changes nothing.
bool dkDocHasFamilyStyle(DKDoc* doc, DKFont* font, DKFontStyle style);

/// A font that shows every character of a text and looks as much like `font` as the installed ones allow. It has the
/// codes for the text. nullptr when no font has them all: then try character by character.
DKFont* dkFontFindSubstituteForText(DKDoc* doc, DKFont* font, istrview text);

/// For texts that name no font; nullptr only where no font is installed.
DKFont* dkDocGetDefaultFont(DKDoc* doc);
