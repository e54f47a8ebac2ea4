// Letters of fonts without a name, such as the bitmaps of old typesetting programs, are as wide as those of the font
// that they were made from.
#pragma once

struct DKInstalledFont;
class DKFont;

/// The installed font whose letters and digits are as wide, in whatever unit; nullptr when none of the usual ones is.
const DKInstalledFont* dkFontFindByWidths(const DKFont* font);
