// How wide letters are that a subset lacks: other subsets and weights of its family tell.
#pragma once

#include "global/ichar.h"

class DKFont;

/// How much wider a text would be in a font than it is in another one, by its letters and digits.
double dkFontGetWidthBeside(const DKFont* font, const DKFont* other, istrview text);
