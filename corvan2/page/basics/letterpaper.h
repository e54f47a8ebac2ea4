// Letter paper that is a picture. Some programs cut it into strips.
#pragma once

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkvisual.h"

/// Whether something is a picture as wide as the paper, as such strips are. `seen`: its box on the page.
inline bool vnkIsStripOfPaper(const DKPage* page, const DKVisual* visual, const Rect& seen) {
  constexpr double kWide = 0.95;  // of the page
  return visual->kind == DKVisualKind::Image && seen.width() >= kWide * page->cropBox.width();
}
