// Pages that show an image file.
#pragma once

#include <string>

struct DKDoc;

/// Puts a JPEG, PNG, TIFF or BMP file on the first page, or on a new one behind the last. A pixel is a point as long as
/// the image fits; larger ones are made smaller. Returns 0 or an error code.
int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage);
