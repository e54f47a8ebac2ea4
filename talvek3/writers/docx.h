// Microsoft Word files.
#pragma once

#include "talvek3/writers/export.h"

/// Flowing text: headings and lists are Word's own, styles carry the looks, and paragraphs say what differs from them.
int exportWriteDocx(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                    VNKProgress& progress);
