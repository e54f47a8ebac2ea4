// Vertical Chinese and Japanese, whose letters stand upright below each other and were drawn one by one.
#pragma once

struct VNKPage;

/// Gives the letters of such a page a space in which they run along lines, from the right column to the left one.
void vnkPageTurnLetterColumns(VNKPage& page);
