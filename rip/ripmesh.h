// Shadings made of triangles and patches.
#pragma once

#include <array>
#include <functional>

#include "dkd/object/dkobj.h"
#include "rip/ripsurface.h"

/// Paints a mesh of the types 4 to 7. `colour` turns a vertex's values into a pixel.
bool ripDrawMesh(const DKStream* stream, int type, std::size_t components, const DKMatrix& matrix,
                 const std::function<std::array<std::uint8_t, 4>(const double*)>& colour, RipSurface& surface);
