// Where text goes on when a frame is full: from column to column and from page to page.
#pragma once

#include "corvan2/page/vnkpage.h"

struct VNKFlow {
  bool linked = false;  ///< the second frame takes what has no room in the first one
  bool para = false;    ///< a paragraph runs from one into the other
};

/// Both frames belong to the same page, or the second one to the page behind.
VNKFlow vnkGalleyFlow(const VNKPage& page, const VNKGalley& from, const VNKPage& next, const VNKGalley& to);

/// The first or last frame of a page's main text, -1 for a page without: no headers, footnotes or notes at the side.
int vnkPageMainGalley(const VNKPage& page, bool last);
