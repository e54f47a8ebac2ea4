// Texts with a box around them that somebody has drawn: cards, a receipt, the sum to pay.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

/// The outermost boxes whose lines people see, each with all of the lines of text that begin in it, in the upright space
/// of the page's text.
std::vector<Rect> vnkPageFindFramedTexts(const VNKPage& page);
