// Where the patterns lie that objects are painted with, and how they stay there.
//
// A pattern lies in the space of the content that chose it: that of the page or of a form. A form may also paint with
// a colour that it got from the content around it; then the pattern lies out there. So whatever moves an object, or
// takes it into a form or out of one, has to give it another pattern.
#pragma once

#include <functional>
#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKDoc;
struct DKPage;

/// From the space in which patterns of this object are placed to page space.
DKMatrix dkVisGetPatternSpace(const DKVisual* visual);
/// The same for what comes into a group.
DKMatrix dkGroupGetPatternSpace(const DKGroup* group);

/// The pattern colour that an object is painted with, and from the pattern's space to page space.
const DKColour& dkVisFindPattern(const DKVisual* visual, bool stroke, DKMatrix& space);

/// The picture that a shape or text is filled with, as some programs do; nullptr when it is filled with something else.
DKStream* dkPathGetPatternImage(DKDoc* doc, const DKVisual* visual);

/// Gives siblings, and what the same content draws in them, other patterns. `choose` gets a pattern and the space that
/// it lies in, and gives the one to take its place; null when it stays.
void dkVisListChangePatterns(DKPage* page, const std::vector<DKVisual*>& objects,
                             const std::function<DKObj(const DKObj& pattern, const DKMatrix& space)>& choose);

/// Moves the patterns of siblings by a matrix of page space, into the pattern space that holds where the objects will
/// be. The objects are still in their old group, or at least know it as their parent.
void dkVisListMovePatterns(DKPage* page, const std::vector<DKVisual*>& objects, const DKMatrix& matrix,
                           const DKMatrix& space);
