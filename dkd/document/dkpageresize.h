// New sizes for pages, alone or with all that lies on them.
//
// Content is scaled by one operator in front of it, so it stays as exact as it was and nothing is interpreted.
#pragma once

#include <vector>

#include "dkd/document/dkpage.h"

class VNKProgress;

enum class DKResize {
  FromCorner,   ///< the lower left corner stays
  Centred,      ///< the centre stays
  ShownHeight,  ///< the upper edge, as the page is shown, stays, and so does the width
  Contents      ///< as FromCorner; objects, annotations, guides and the places that links lead to grow with the page,
                ///< as far as both its sides let them, and stand in its middle
};

/// What width and height mean, for each page as it is shown.
enum class DKNewSize {
  Points,
  Paper,   ///< the same, but pages that are wider than high get it lying
  Factors  ///< of the page's own size
};

/// Returns 0 or an error code; what was done until then stays.
int dkDocResizePages(DKDoc* doc, const std::vector<int>& pages, double width, double height, DKResize kind,
                     VNKProgress* progress = nullptr, DKNewSize size = DKNewSize::Points);
