// Shadings as sources of colour.
#pragma once

#include <functional>
#include <memory>

#include "dkd/content/dkcolour.h"
#include "rip/ripsurface.h"

/// `matrix` leads from the shading's space to device space. With `background` the shading's own background fills what
/// it does not reach. `area` is what will be asked for. A long drawing asks `stop` whether to end. nullptr when the
/// shading cannot be read.
std::shared_ptr<RipSource> ripMakeShading(DKDoc* doc, const DKObj& shading, const DKDict* resources,
                                          const DKMatrix& matrix, bool background, const RipBox& area, RipPixel pixel,
                                          const std::function<bool()>& stop);

/// Whether a shading is worked out for its area alone.
bool ripShadingIsMesh(const DKObj& shading);
