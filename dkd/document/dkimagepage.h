// Image files as objects of a document, and as its pages.
#pragma once

#include <string>

#include "dkd/object/dkobj.h"

struct DKImageXObject {
  DKStream* stream = nullptr;
  DKRef ref = 0;
  int width = 0, height = 0;  ///< pixels
};
/// Takes a JPEG, PNG, TIFF or BMP file into the document. Returns 0 or an error code.
int dkImageBuildXObject(DKDoc* doc, const std::string& path, DKImageXObject& object);

/// Puts an image file on the first page, or on a new one behind the last. A pixel is a point as long as
/// the image fits; larger ones are made smaller. Returns 0 or an error code.
int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage);
