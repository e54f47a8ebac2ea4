// Image files as objects of a document, and as its pages.
#pragma once

#include <string>

#include "dkd/object/dkobj.h"

struct DKImageXObject {
  DKStream* stream = nullptr;
  DKRef ref = 0;
  int width = 0, height = 0;  ///< pixels
};
/// Takes a JPEG, PNG, TIFF or BMP file into the document; of a TIFF file one of its pages. Returns 0 or an error code.
int dkImageBuildXObject(DKDoc* doc, const std::string& path, DKImageXObject& object, int page = 0);

/// Puts an image file on the first page, or on a new one behind the last; the further pages of a TIFF file follow on
/// pages of their own. A pixel is a point as long as the image fits; larger ones are made smaller. Returns 0 or an
/// error code.
int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage);
