// Pages of exports as office programs count them: parts of a document with one size and one set of margins.
#pragma once

#include <vector>

#include "corvan2/doc/ditem.h"

/// Pages that follow each other and are as large as each other. Lengths are in points.
struct ExportSection {
  double width = 612, height = 792, left = 72, right = 72, top = 72, bottom = 72;
  std::vector<int> pages = {};
};

/// At least one, in the order of the pages. Margins are those that most of its pages keep free.
std::vector<ExportSection> exportFindSections(const VNKContent& content);
