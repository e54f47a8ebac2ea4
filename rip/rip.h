// Pages to pixels.
#pragma once

#include <functional>
#include <memory>

#include "dkd/document/dkpage.h"
#include "rip/ripsurface.h"

class VNKProgress;

struct RipParams {
  DKPage* page = nullptr;
  double scaleX = 1, scaleY = 1;  ///< pixels a point
  RipBox area;                    ///< of the shown page in pixels, from its upper left corner; empty: all of it
  bool annotations = true;
  VNKProgress* progress = nullptr;
};

/// The size of the whole page in pixels.
RipBox ripPageBox(const DKPage* page, double scaleX, double scaleY);

/// Renders a page on white. Returns 0, `VNK_CANCEL` when the progress object stopped it (the surface then holds what
/// was done so far), or another error code.
int ripRender(const RipParams& params, std::unique_ptr<RipSurface>& surface);
