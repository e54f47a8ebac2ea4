// Letters that were redacted, or typed and deleted, and that nothing shows any more leave the fonts: a glyph that
// stands in a subset for one word only would tell a letter of it.
#pragma once

#include "dkd/object/dkobj.h"

class DKKeptObjects;
class VNKProgress;

/// What a font is known by while the document is open: its number, or that of a part of it when it stands within
/// resources. 0 when it has none.
DKRef dkFontGetPartRef(const DKDict* font);

/// For one save: the document keeps its fonts, to be typed in. Returns 0, or an error code when `progress` stopped it.
int dkDocCleanFonts(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress);
