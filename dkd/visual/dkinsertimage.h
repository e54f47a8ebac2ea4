// Puts image files on pages.
#pragma once

#include <string>

#include "dkd/visual/dkvisual.h"

struct DKPage;

struct DKInsertImage {
  std::string path;
  /// Of the page as it is shown, where the image is put in the middle. One pixel is one point; larger images are made
  /// smaller.
  Rect area;
  /// The image takes the place of this object, before and behind the same others, as large as its proportions allow.
  DKVisual* target = nullptr;
};

/// Returns 0 or an error code; then the page is as it was.
int dkInsertImageApply(DKPage* page, const DKInsertImage& request, DKImage*& image);
