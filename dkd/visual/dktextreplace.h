// The characters of one text object as a text that can be changed. Nothing beside the object moves.
#pragma once

#include "dkd/visual/dkvisual.h"
#include "global/ichar.h"

struct DKPage;

/// Whether glyphs that are little pages count downward; then the text around them does too.
bool dkFontStandsOnHead(const DKFont* font);

/// The text with the blanks that gaps between its characters make.
istr dkTextGetString(const DKText* text);

/// Shows another text in the same place. The font gets what it lacks; where it cannot, the changed words become objects
/// of their own, behind this one, in a font that looks like it. Returns 0, or an error code when no font has a
/// character; then the object is as it was.
int dkTextSetString(DKPage* page, DKText* text, istrview string);
