// Lines that help to lay out a page and are never printed: its guides, its margins, and the grid of the document.
//
// Guides are kept in a category of the page's resources, margins in the page itself; all of them are in page space. A
// vertical guide of a page that lies on its side is shown as a horizontal one.
#pragma once

#include <vector>

#include "dkd/document/dkpage.h"

/// The category of the resources that holds the guides.
extern const DKName kGuideResources;

struct DKGuides {
  std::vector<double> x, y;  ///< where the vertical and the horizontal ones stand
};
/// Those that can be seen: a guide can lie on a layer.
DKGuides dkPageGetGuides(const DKPage* page);
/// Adds a guide through a point of the page as it is shown. It can lie on a layer.
void dkPageAddGuide(DKPage* page, Point shown, bool vertical, const DKObj& layer = {});
/// Removes the guides that stand at a place, given in page space. Returns the layer of the last one.
DKObj dkPageRemoveGuide(DKPage* page, double place, bool x);
/// Gives a new page the guides of another one, as far as they lie on it, and its margins.
void dkPageCopyGuides(DKPage* page, const DKPage* from);
/// Moves guides and margins with what lies on the page.
void dkPageMoveGuides(DKPage* page, const DKMatrix& matrix);

/// The crop box without the margins.
Rect dkPageGetMarginRect(const DKPage* page);
/// Gives the page margins that leave this part of its crop box.
void dkPageSetMarginRect(DKPage* page, const Rect& rect);

/// Moves a point of the page as it is shown to a guide, a margin or the grid, when the document wants that and one of
/// them is closer than `distance`; each direction finds its own line. False when the point stays.
bool dkPageSnapPoint(const DKPage* page, Point& shown, double distance);
/// How far a rectangle has to move so that its edges snap; each direction finds the nearest line of its own.
Point dkPageSnapRect(const DKPage* page, const Rect& shown, double distance);
