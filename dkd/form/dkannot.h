// The appearances of annotations and form fields.
#pragma once

#include <memory>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagecontent.h"

/// Bits of an annotation's F entry.
enum DKAnnotFlag {
  DK_ANNOT_HIDDEN = 2,
  DK_ANNOT_PRINT = 4,
  DK_ANNOT_NO_ZOOM = 8,
  DK_ANNOT_NO_ROTATE = 16,
  DK_ANNOT_NO_VIEW = 32
};

/// The stream that shows an annotation in its present state; nullptr when it has none.
DKStream* dkAnnotGetAppearance(const DKDict* annot);

/// From the space of an appearance (behind its own Matrix) to the page, so that it fills `place`, as a rule the
/// annotation's rectangle.
DKMatrix dkAnnotGetMatrix(const DKPage* page, const DKDict* annot, const Rect& place, const DKStream* appearance);

/// The appearances of a page's visible annotations, in drawing order, each as a form. Those that the file leaves out
/// are made, see dkannotlook.h.
std::vector<std::unique_ptr<DKPageContent>> dkPageGetAppearances(DKPage* page);
