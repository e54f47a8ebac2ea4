// Shadings made of triangles and patches.
#pragma once

#include <functional>

#include "dkd/object/dkobj.h"
#include "rip/ripsurface.h"

struct RipMeshColours {
  bool function;  ///< a function makes colours of a vertex's one value
  std::function<RipColour(const double*)> colour;
};

/// Paints a mesh of the types 4 to 7, until `stop` says so.
bool ripDrawMesh(const DKStream* stream, int type, std::size_t components, const DKMatrix& matrix,
                 const RipMeshColours& colours, const std::function<bool()>& stop, RipSurface& surface);
