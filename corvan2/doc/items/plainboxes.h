// Coloured boxes, as they lie behind texts: they can be drawn anew, where other drawings are copied as pictures.
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"
#include "global/quad.h"

struct DKVisual;

struct VNKPlainBox {
  Rect box;  ///< of the shown page
  DKRGB colour = {};
  double corner = 0;  ///< the radius of its round corners, in points
};

/// None where an object is anything else, or is seen only in part. `seen`: its place on the shown page.
std::optional<VNKPlainBox> vnkGetPlainBox(const DKVisual* visual, const Rect& seen);
