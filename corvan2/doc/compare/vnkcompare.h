// What has changed between two versions of a document, told as people would: each change once, and nothing that only
// moved because a line was added pages before.
#pragma once

#include <span>

#include "corvan2/doc/compare/comparedwords.h"
#include "dkd/visual/dkpagetext.h"

struct VNKDifference {
  enum Kind : std::uint8_t {
    Changed,    ///< words put in, taken out or exchanged
    Moved,      ///< the same words, elsewhere
    Look,       ///< the same words in another font, size or colour
    Running,    ///< a page header or footer
    Contents,   ///< page numbers of a table of contents
    PagesOnly,  ///< pages that only one version has
    Appearance
  } kind = Changed;
  struct Side {
    int page = -1, pages = 1;  ///< where it begins; for words that are only on the other side, where they would stand
    std::vector<std::pair<int, Rect>> places;  ///< pages, and boxes in their page space; one without
                                               ///< width is where words of the other side would stand
    istr text;                                 ///< with some words around it
    DKTextRange changed = {0, 0};              ///< of `text`
  } sides[2];                                  ///< of the other document, of the open one
  double percent = 0;                          ///< of Appearance
  std::vector<VNKDifference> parts;            ///< of Contents: each number
};

/// The same line in both versions: tops of words in page space.
struct VNKAnchor {
  int page[2];
  Point top[2];
};

struct VNKComparison {
  std::vector<VNKDifference> differences;  ///< in the order of the open document
  std::vector<VNKAnchor> anchors;
};

VNKComparison vnkCompareText(std::span<const VNKComparedPage> other, std::span<const VNKComparedPage> open, bool looks);
