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

/// The smallest image or text there that can be selected; small ones often lie on large ones.
DKImage* dkPageImageAt(DKPage* page, Point point, double zoom);
DKText* dkPageTextAt(DKPage* page, Point point, double zoom);
/// The topmost object there, when it is locked; nullptr otherwise.
DKVisual* dkPageLockedObjectAt(DKPage* page, Point point, double zoom);

// ---- All objects

/// The colour space that most of the page's texts and shapes use, texts counting twice; Pattern when there are none.
DKColourSpace::Family dkPageGetMainColourSpace(DKPage* page);

/// Writes a page with only these objects into a file of its own. The page stays as it is. Returns 0 or an error code.
int dkPageExportObjects(DKPage* page, const std::vector<DKVisual*>& objects, const std::string& path);
