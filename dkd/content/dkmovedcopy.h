// Copies of patterns and forms that lie elsewhere.
#pragma once

#include "dkd/object/dkobj.h"
#include "global/quad.h"

/// An object of the document that differs from this pattern or form by its Matrix only. Whoever asks for the same again
/// gets the same, so that a thousand shapes that were moved with their pattern still share one.
DKObj dkDocGetMovedCopy(DKDoc* doc, const DKObj& object, const DKMatrix& matrix);
