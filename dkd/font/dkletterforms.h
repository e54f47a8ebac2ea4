// Whether letters are what their font calls them. One that draws a 9 for each 2 shows people another sum than the file
// says, and than programs read that draw the text in a font of their own.
#pragma once

#include <cstdint>

class DKFont;

/// False for a Latin letter or digit that clearly looks like another one, and for any other sign that looks like a
/// digit. `surely`: also for digits that look like none, as some fancy fonts have them. Fonts whose letters are
/// pictures or little pages tell nothing.
bool dkFontDrawsWhatItSays(DKFont& font, std::uint32_t code, int length, bool surely = false);
