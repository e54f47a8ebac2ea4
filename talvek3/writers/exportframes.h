// Frames of text, for files in which they keep their places. The content was read with VNKReadOptions::layout.
#pragma once

#include <span>
#include <vector>

#include "corvan2/doc/ditem.h"

struct ExportFrame {
  std::span<const DItem> items;  ///< paragraphs
  /// On the shown page, a little wider than the text, so that lines hold in fonts that are a little wider too. Turned
  /// text has the box that it would have upright, about the same middle.
  Rect box;
  double base = 0;        ///< of its first line
  double turn = 0;        ///< against the clock, in degrees
  double start = 0;       ///< the least indent: the others count from there
  std::size_t lines = 0;  ///< on the page
};

/// Those of a page, in the order of its items.
std::vector<ExportFrame> exportFindFrames(std::span<const DItem> page);

/// From one baseline to the next, also where a paragraph has a single line.
double exportGetLeading(const VNKContent& content, const ParaInfo& para);
/// The size of its largest letters.
double exportGetSize(const VNKContent& content, const ParaInfo& para);

/// Calls `use` with each page and its items; ends with the first error.
template <class Use>
int exportForEachPage(const VNKContent& content, const Use& use) {
  std::span<const DItem> rest(content.items);
  for (const VNKPageLook& page : content.pages) {
    std::size_t end = 0;
    while (end < rest.size() && rest[end].page == page.page) ++end;
    if (const int error = use(page, rest.first(end))) return error;
    rest = rest.subspan(end);
  }
  return 0;
}
