// The borders that readers draw around links.
#pragma once

#include <vector>

#include "dkd/form/dkboxtext.h"

struct DKAnnotBorder {
  double width = 0;
  std::vector<double> dashes = {};  ///< lengths of the lines and of the gaps between them
  bool underline = false;           ///< nothing but its lower side
};
DKAnnotBorder dkAnnotGetBorder(const DKDict* annot);

/// Draws it on the edges of `place`, the rectangle of the annotation, which then grows by it. False when there is
/// nothing to be seen.
bool dkAnnotDrawBorder(const DKDict* annot, DKLookContent& drawing, Rect& place);
