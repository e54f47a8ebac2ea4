// Cuts a quad out of paths, so that nothing of them is left in it. All in page space.
//
// What does not reach into the quad stays as it was, curves included; the rest gets straight edges so short that nobody
// sees them.
#pragma once

#include "dkd/visual/dkvisual.h"

/// Of an area that is filled. The path has no operators when nothing is left.
DKPath dkPathCutArea(VNKChain& pool, const DKPath& path, const Quad& quad);
/// Of lines that are drawn.
DKPath dkPathCutLines(VNKChain& pool, const DKPath& path, const Quad& quad);
