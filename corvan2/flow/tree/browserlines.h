// How far the lines of a strip reach up and down that a browser has set.
#pragma once

#include <map>
#include <optional>

#include "corvan2/flow/tree/readstrip.h"
#include "corvan2/page/basics/lineheights.h"

class VNKBrowserLines {
 public:
  /// Asked before the pages are joined, when the lines of each paragraph are known.
  explicit VNKBrowserLines(const VNKReadStrip& strip);
  /// In points. None for a text whose fonts tell nothing.
  std::optional<VNKLineHeights::Reach> Find(std::size_t line) const;

 private:
  using Style = VNKLineHeights::Style;
  void findPitches();
  void compareItems();

  const VNKReadStrip& strip_;
  struct Paragraph {
    Style style;                    ///< of most of its letters
    std::optional<double> pitch{};  ///< in pixels, as the next
    double height = 0;              ///< of its lines
  };
  std::map<int, Paragraph> paragraphs_;
  VNKLineHeights heights_;
};
