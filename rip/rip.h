// Pages to pixels.
#pragma once

#include <functional>
#include <memory>

#include "dkd/document/dkpage.h"
#include "rip/ripsurface.h"

class VNKProgress;
struct DKPageContent;

struct RipParams {
  DKPage* page = nullptr;
  double scaleX = 1, scaleY = 1;  ///< pixels a point
  RipBox area;                    ///< of the shown page in pixels, from its upper left corner; empty: all of it
  bool annotations = true;
  bool outlines = false;                   ///< paths and images as thin lines, for finding what lies under others
  const DKPageContent* content = nullptr;  ///< drawn in the place of the page's own, without annotations
  VNKProgress* progress = nullptr;
};

/// The size of the whole page in pixels.
RipBox ripPageBox(const DKPage* page, double scaleX, double scaleY);

/// The part of it that the parameters ask for.
RipBox ripBoxToDraw(const RipParams& params);

/// Renders a page on white. Returns 0, `VNK_CANCEL` when the progress object stopped it (the surface then holds what
/// was done so far), or another error code.
/// What would need more than 400 MB is refused: draw it in bands.
int ripRender(const RipParams& params, std::unique_ptr<RipSurface>& surface);

/// Renders a page from the top down in bands of a few million pixels, so that the largest sheet needs little memory.
/// Ends with the first error, be it of the drawing or of `use`.
int ripRenderBands(const RipParams& params, const std::function<int(RipSurface&)>& use);
