// How wide letters have to be in files that keep the layout.
//
// Office programs set text in the fonts that they have, and these are wider or narrower than those of the document:
// lines would break elsewhere, and grow into the next text. So letters are stretched until words are as wide as before.
#pragma once

#include <vector>

#include "corvan2/doc/ditem.h"

struct ExportLetters {
  double stretch = 1;    ///< sideways
  double advance = 0.5;  ///< of a usual letter before that, in sizes
  double blank = 0.25;   ///< likewise
};

/// By the numbers of VNKContent::styles. The content was read with VNKReadOptions::layout. Fonts that no installed one
/// is as wide as stay as they are. `step`: between the sizes that the file can name, in points.
std::vector<ExportLetters> exportMeasureLetters(const VNKContent& content, double step);
