// Moves, turns and scales page objects.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// Transforms objects with all that is in them, in page space, their patterns and masks included. What could be seen of
/// them is seen afterwards: see dkVisListLeaveClips. Lines keep their width but for the factor `lineScale`; those in
/// forms become wider with their form. Returns 0 or an error code.
int dkVisListTransform(DKPage* page, std::vector<DKVisual*> objects, const DKMatrix& matrix, double lineScale = 1);
int dkVisualTransform(DKPage* page, DKVisual* visual, const DKMatrix& matrix, double lineScale = 1);

/// The forms that show all of an object, from the inside to the outside.
std::vector<DKGroup*> dkVisGetFormsAround(const DKVisual* visual);
/// They go on doing so once it has changed: their boxes get larger. Where others would be seen then that these hide, it
/// is drawn behind the form.
int dkVisKeepInForms(DKPage* page, DKVisual* visual, const std::vector<DKGroup*>& forms);

/// A movement on the page as it is shown, in page space.
DKMatrix dkPageFromShown(const DKPage* page, const DKMatrix& shown);

/// How a group of the user was turned and scaled since this was last asked, so that another one can be placed alike.
/// Where it was moved to does not count.
DKMatrix dkGroupTakeTransform(DKGroup* group);

/// Moves the ends of a single straight line; its heads, dashes and width stay. False when the path is none.
bool dkPathSetLineEnds(DKPage* page, DKPathObject* path, Point from, Point to);

/// Gives a path other points, as many as before. A clip that is there for this path only, such as one that bevels the
/// ends of a border, gets longer with it.
void dkPathSetPoints(DKPage* page, DKPathObject* path, const Point* points);
/// The same for the shape of a clip alone: what is in it stays.
void dkClipSetPoints(DKPage* page, DKGroup* clip, const Point* points);
