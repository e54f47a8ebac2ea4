// Which places of two documents belong side by side.
#pragma once

#include <span>
#include <vector>

#include "corvan2/doc/compare/vnkcompare.h"

class PageColumn;
struct DKDoc;

class PageAnchors {
 public:
  /// Page n belongs beside page n.
  void Set(const PageColumn& other, const PageColumn& open);
  /// So do the lines that both documents have. Where their order differs, most of them decide.
  void Set(std::span<const VNKAnchor> lines, DKDoc* other, DKDoc* open);

  /// The height in one document that belongs beside a height in the other one, both in pixels of their columns; `from`
  /// is 0 for the other document and 1 for the open one.
  double Find(int from, double height, const PageColumn& other, const PageColumn& open) const;

 private:
  struct Anchor {
    int page[2];
    double down[2];  ///< points below the upper edge of the page as it is shown
  };
  std::vector<Anchor> anchors_;  ///< ascending on both sides
};
