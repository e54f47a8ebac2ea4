// Moves, turns and scales page objects.
#pragma once

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// Transforms an object with all that is in it, in page space, its patterns and masks included; a clip that holds
/// nothing else goes along. Lines keep their width but for the factor `lineScale`; those in forms become wider with
/// their form. Returns 0 or an error code.
int dkVisualTransform(DKPage* page, DKVisual* visual, const DKMatrix& matrix, double lineScale = 1);

/// A movement on the page as it is shown, in page space.
DKMatrix dkPageFromShown(const DKPage* page, const DKMatrix& shown);

/// How a group of the user was turned and scaled since this was last asked, so that another one can be placed alike.
/// Where it was moved to does not count.
DKMatrix dkGroupTakeTransform(DKGroup* group);

/// Moves the ends of a single straight line; its heads, dashes and width stay. False when the path is none.
bool dkPathSetLineEnds(DKPage* page, DKPathObject* path, Point from, Point to);
