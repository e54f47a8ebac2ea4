// Image files as objects of a document, and as its pages.
#pragma once

#include <string>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

struct DKImageXObject {
  DKStream* stream = nullptr;
  DKRef ref = 0;
  int width = 0, height = 0;  ///< pixels, as it is seen
  /// Photographs and scans can lie on their side in the file. This turns them upright within the unit square.
  DKMatrix upright;
  double dotsPerInchX = 0, dotsPerInchY = 0;  ///< as it is seen; 0 when the file tells none
};
/// Takes a JPEG, PNG, TIFF or BMP file into the document; of a TIFF file one of its pages. Returns 0 or an error code.
int dkImageBuildXObject(DKDoc* doc, const std::string& path, DKImageXObject& object, int page = 0);

/// Puts an image file on the first page, or on a new one behind the last; the further pages of a TIFF file follow on
/// pages of their own. Pages are as large as the paper was, where the file tells the resolution of a scan. Else a pixel
/// is a point; larger images are made smaller. Returns 0 or an error code.
int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage);
/// The same before the page that is `index` now. `count` tells how many pages came, also after an error.
int dkDocInsertFileAsPages(DKDoc* doc, const std::string& path, int index, int& count);
