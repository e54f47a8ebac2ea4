// Letters that were redacted and that nothing shows any more leave the fonts: a glyph that stands in a subset for one
// word only would tell a letter of it.
#pragma once

struct DKDoc;
class DKKeptObjects;
class VNKProgress;

/// For one save: the document keeps its fonts, to be typed in. Returns 0, or an error code when `progress` stopped it.
int dkDocCleanFonts(DKDoc* doc, DKKeptObjects& kept, VNKProgress* progress);
