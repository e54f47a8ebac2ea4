// Texts with a box around them that somebody has drawn: cards, a receipt, the sum to pay.
#pragma once

#include <vector>

#include "global/quad.h"

struct VNKPage;

enum class VNKFrames {
  All,    ///< also grounds, and areas that are as white as the paper
  Lines,  ///< that people see around texts
};

/// The outermost boxes, each with all of the lines that begin in it, in the upright space of the page's text. `widest`:
/// of the page; those around them are passed over.
std::vector<Rect> vnkPageFindFramedTexts(const VNKPage& page, VNKFrames wanted, double widest = 1);
