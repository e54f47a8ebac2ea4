// Letters that are little pages or pictures, as programs make them of fonts that they have as pixels only. Such fonts
// often say neither what their letters are nor how wide.
#pragma once

#include "global/ichar.h"
#include "global/quad.h"

struct DKPlacedChar;
struct DKText;

/// What such a letter covers, as it says itself; false when it doesn't, and for all others.
bool dkDrawnLetterGetBox(const DKText* text, const DKPlacedChar& c, Rect& box);
/// Around the cell of a character; around the letter itself when the font gives that no width.
Rect dkTextGetCellBox(const DKText* text, const DKPlacedChar& c);

/// The bullet that a text is when it shows one letter, which is a picture of a dot; empty for all others.
istrview dkDrawnLetterGetBullet(const DKText* text);
