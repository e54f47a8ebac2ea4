// Questions about single page objects: what they are, where they are, what clips them and what hits them.
//
// Points and rectangles are in page space. Hit tests take the zoom, because people aim with the mouse: up to 5 pixels
// beside an object still hit it.
#pragma once

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// Something to be selected by itself; clips and marks are not.
bool dkVisIsSelectable(const DKVisual* visual);
bool dkVisIsFilled(const DKVisual* visual);   ///< of groups: something in them
bool dkVisIsStroked(const DKVisual* visual);  ///< the same

/// The width of the lines in page space; 0 for what has none.
double dkVisGetLineWidth(const DKVisual* visual);

// ---- Where it is

/// The box of an object, turned like it. Groups are as large as what can be seen of their objects.
Quad dkVisGetQuad(const DKVisual* visual);
/// The frame to take hold of it, turned like it: the shape itself without the width of its lines, and of what was
/// cropped as much as can be seen.
Quad dkVisGetFrame(const DKVisual* visual);
/// The same with the width of its lines.
Quad dkVisGetSeenQuad(const DKVisual* visual);
/// Whether an object has to remember how it was turned and slanted, as DKVisual::axes. Texts, images and straight
/// lines tell it by themselves.
bool dkVisHasAxes(const DKVisual* visual);
/// Such a quad of an object as it is seen on a page, to which `shown` leads. What has to remember its turns is level on
/// a page that lies on its side, too.
Quad dkVisShowQuad(const DKVisual* visual, const Quad& quad, const DKMatrix& shown);
double dkVisGetAngle(const DKVisual* visual);  ///< degrees, counter-clockwise

/// The innermost clip around an object; nullptr when there is none.
const DKGroup* dkVisGetClipPath(const DKVisual* visual);
/// What the crop box and the boxes of all clips leave of the page for an object. False when that is nothing.
bool dkVisGetVisibleRect(const DKPage* page, const DKVisual* visual, Rect& rect);
/// Whether clips leave nothing of an object that stands on the sheet: pictures are often cut out of whole pages, which
/// stay there around them.
bool dkVisIsCutOff(const DKPage* page, const DKVisual* visual);

// ---- Hits

bool dkVisHitPoint(const DKVisual* visual, Point point, double zoom);
/// Whether a rectangle touches what can be seen of an object.
bool dkVisHitRect(const DKVisual* visual, const Rect& rect);
/// Whether all that can be seen of an object lies in a rectangle.
bool dkVisIsInRect(const DKVisual* visual, const Rect& rect);

/// The topmost object to select at a point; what is clipped away there, hidden or locked does not count.
DKVisual* dkPageFindObjectAt(DKPage* page, Point point, double zoom);
/// The next one below `current` there, and the topmost one again below the last; `current` when it is the only one.
DKVisual* dkPageNextObjectBeneath(DKPage* page, DKVisual* current, Point point, double zoom);
