// Changes what page objects are painted with.
//
// Each function edits an object, or everything in a group, but for what the change has no meaning for: images have no
// colours, only paths and texts have lines. What a form draws that could only be read in part stays as it is. The
// states that objects share are copied first.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// A colour of a device space, in the page's memory; `values` are 0 to 1.
DKColour dkPageMakeColour(DKPage* page, DKColourSpace::Family family, const double* values);
/// The same colour with its values in the page's memory.
DKColour dkPageCopyColour(DKPage* page, const DKColour& colour);

/// Puts shapes that can take a colour in the place of gradients. Gives the object, or what came in its place.
DKVisual* dkVisReplaceGradients(DKPage* page, DKVisual* visual);
/// The colour is copied, or converted to the space of the one that it replaces. What was not filled becomes so.
void dkVisSetFillColour(DKPage* page, DKVisual* visual, const DKColour& colour, bool convert = false);
/// What had no lines gets them.
void dkVisSetStrokeColour(DKPage* page, DKVisual* visual, const DKColour& colour, bool convert = false);

/// What is then neither filled nor stroked stays in the tree until the page is closed, and is not written.
void dkVisRemoveFill(DKPage* page, DKVisual* visual);
void dkVisRemoveStroke(DKPage* page, DKVisual* visual);

/// In points of the page; 0 is the thinnest line there is.
void dkVisSetLineWidth(DKPage* page, DKVisual* visual, double width);
/// Dashes and gaps in turn, in points of the page; without any the line is solid. A single length counts for both.
void dkVisSetLineDash(DKPage* page, DKVisual* visual, const std::vector<double>& lengths);
std::vector<double> dkVisGetLineDash(const DKVisual* visual);  ///< of the first lines in a group

/// From 0 to 1. Forms are painted with it as a whole.
void dkVisSetOpacity(DKPage* page, DKVisual* visual, double opacity);
double dkVisGetOpacity(const DKVisual* visual);  ///< 1 for groups of objects that differ

/// Makes siblings a form that is composed by itself and then painted as a whole.
int dkVisMakeTransparencyGroup(DKPage* page, DKVisual* first, DKVisual* last, double opacity, DKBlend blend,
                               DKGroup*& group);
/// Lets what lies below them shine through all images in a group, those in forms too. Returns 0 or an error code.
int dkPageMultiplyImages(DKPage* page, DKGroup* group);

// ---- New objects

struct DKDrawStyle {
  const DKColour* fill = nullptr;
  const DKColour* stroke = nullptr;
  double lineWidth = 1;
};

/// Adds a path of page space on top of the page. Without any colour it is filled black. nullptr for an empty one.
DKPathObject* dkPageDrawPath(DKPage* page, const DKPath& path, const DKDrawStyle& style);
/// Adds a rectangle on top of the page. Without any colour it is filled black. nullptr for an empty one.
DKPathObject* dkPageDrawRect(DKPage* page, const Rect& rect, const DKDrawStyle& style);
