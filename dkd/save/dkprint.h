// Pages for paper: a PDF of what is to be printed, in which text stays text.
#pragma once

#include <string>
#include <vector>

#include "dkd/document/dkpage.h"

class VNKProgress;

struct DKPrintOptions {
  bool comments = true;  ///< without them fields are still printed
  /// The size of the paper in points, onto which each page is scaled, turned where that fits better. Pages keep their
  /// size when it is 0.
  double paperWidth = 0, paperHeight = 0;
  int perSheet = 1;  ///< pages beside and below each other on one paper, which needs a size then
  istr title = {};
};

/// Writes pages of one document into a new file, as they are now and in this order. What paper shows of comments and
/// fields is a part of the page there; hidden objects, bookmarks, scripts, passwords and what only editors read are
/// gone. The document stays as it is. Returns 0 or an error code, and then there is no new file.
int dkPagesPrint(const std::vector<DKPage*>& pages, const std::string& path, const DKPrintOptions& options,
                 VNKProgress* progress = nullptr);
