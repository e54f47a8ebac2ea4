// All pictures of pages, each in a file of its own: images, also those under recognised text, and drawings.
#pragma once

#include "talvek3/writers/export.h"

/// Those of the pages that a content was read from, page by page.
std::vector<DItem> exportFindImages(DKDoc* doc, const VNKContent& content);

/// They stand beside `path`, and their names begin as it does. Pages without any are an error, and nothing is written.
int exportWriteImages(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                      VNKProgress& progress);
