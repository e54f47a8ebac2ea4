// New sizes for pages, alone or with all that lies on them; and angles for turned ones.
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
  Contents      ///< as FromCorner; objects, annotations, guides and the places that links lead to grow with the page
};

/// Changes the size of a page by factors. Returns 0 or an error code; then the page is as it was.
int dkPageResize(DKPage* page, double x, double y, DKResize kind);

/// Gives pages this size, as they are shown. Returns 0 or an error code; what was done until then stays.
int dkDocResizePages(DKDoc* doc, const std::vector<int>& pages, double width, double height, DKResize kind,
                     VNKProgress* progress = nullptr);

/// The angle in degrees that each of these pages would have after a turn by quadrants, clockwise; empty when one of
/// them is missing.
std::vector<int> dkPageRangeGetRotationAngles(DKDoc* doc, const std::vector<int>& pages, int quadrants);
