// What lies where on a page, and which objects it has. Points and rectangles are in page space.
#pragma once

#include <string>
#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

// ---- What the page's objects cover

/// Around all that can be seen within the crop box; white shapes are not. False for an empty page.
bool dkPageContentBounds(DKPage* page, Rect& bounds);

// ---- Objects at a point

/// The smallest text there that can be selected; small ones often lie on large ones.
DKText* dkPageTextAt(DKPage* page, Point point, double zoom);

/// White on white paper: nobody knows that it is there.
bool dkPageHidesInWhite(DKPage* page, const DKVisual* visual);

// ---- All objects

/// Writes a page with only these objects into a file of its own. The page stays as it is. Returns 0 or an error code.
int dkPageExportObjects(DKPage* page, const std::vector<DKVisual*>& objects, const std::string& path);
