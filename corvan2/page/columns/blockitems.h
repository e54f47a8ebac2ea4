// What stands on a page while its columns are looked for.
#pragma once

#include <cstdint>
#include <span>

#include "global/quad.h"

struct DKVisual;

/// A line of text, or something that isn't read.
struct VNKBlockItem {
  Rect box;
  double size = 0;
  std::int64_t line = -1;  ///< -2 when something else has taken it
  DKVisual* visual = nullptr;
};

/// Programs that draw charts lay a white sheet under them, often much larger than these. Nobody sees it: it reaches as
/// far as what is drawn on it.
void vnkFitWhiteGrounds(std::span<VNKBlockItem> items);
