/*
 * Compares widths alone: on paper 600 points wide, a picture counts from 570, whatever its height.
 */
#include "corvan2/page/basics/letterpaper.h"

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

bool vnkIsStripOfPaper(const DKPage* page, const DKVisual* visual, const Rect& seen) {
  constexpr double kWide = 0.95;  // of the page
  return visual->kind == DKVisualKind::Image && seen.width() >= kWide * page->cropBox.width();
}
