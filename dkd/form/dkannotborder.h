// The borders that readers draw around links, and the dashes that lines of comments share with them.
#pragma once

#include <vector>

#include "dkd/form/dkboxtext.h"

/// Lengths of the lines and of the gaps between them; none where the border is solid.
std::vector<double> dkAnnotGetDashes(const DKDict* annot);
void dkLookAddDashes(const std::vector<double>& dashes, DKLookContent& look);

struct DKAnnotBorder {
  double width = 0;
  std::vector<double> dashes = {};  ///< see dkAnnotGetDashes
  bool underline = false;           ///< nothing but its lower side
};
DKAnnotBorder dkAnnotGetBorder(const DKDict* annot);

/// Draws it on the edges of `place`, the rectangle of the annotation, which then grows by it. False when there is
/// nothing to be seen.
bool dkAnnotDrawBorder(const DKDict* annot, DKLookContent& drawing, Rect& place);
