// Rows of dots that lead from a title to its page number. Recognisers take them for letters ("nnnennnen"), and lose the
// words beside them. Without the dots they take the numbers of a whole list for a word on its side. So the dots go, and
// each number comes to its title for as long as they read.
#pragma once

#include <vector>

#include "global/vnkimagein.h"
#include "global/vnkocr.h"

struct VNKMovedPrint {
  Rect box;  ///< where it stands now, as lines have their boxes
  Point by;  ///< pixels to the right and up, from there to where it was
};

/// Takes them out of a picture that is to be read, grey or RGB. False where it has none.
bool vnkImageEraseLeaders(VNKImage& picture, double dotsPerInch, std::vector<VNKMovedPrint>& moved);
/// Puts words that were read there where they are printed.
void vnkLinesMoveBack(std::vector<VNKOCRLine>& lines, const std::vector<VNKMovedPrint>& moved);
