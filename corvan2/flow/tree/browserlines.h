// How high browsers make the lines of their text.
//
// The font tells how far letters reach up and down, each in whole pixels. A line is as high as its style sheet wants,
// or as the font does; what is more or less than its letters goes above and below them, and an odd pixel below.
#pragma once

#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/flow/tree/readstrip.h"

class VNKBrowserLines {
 public:
  /// Asked before the pages are joined, when the lines of each paragraph are known.
  explicit VNKBrowserLines(const VNKReadStrip& strip);
  struct Reach {
    double up, down;  ///< from the baseline, in points for others
  };
  /// None for a text whose fonts tell nothing.
  std::optional<Reach> Find(std::size_t line) const;

 private:
  struct Style {
    const DKFont* font;
    long size;  ///< in hundredths of pixels
    auto operator<=>(const Style&) const = default;
  };
  struct Letters {
    double up, down, white;  ///< in whole pixels
  };
  std::optional<Style> findStyle(const DKVisual* visual) const;
  static Letters lettersOf(const Style& style);
  static double usualHeightOf(const Style& style);
  double heightOf(const Style& style, std::optional<double> pitch) const;
  static Reach reachOf(const Style& style, double height);
  void findPitches();
  void findPart();

  const VNKReadStrip& strip_;
  double pixel_ = 0;  ///< in points
  struct Paragraph {
    Style style;                    ///< of most of its letters
    std::optional<double> pitch{};  ///< in pixels, as all here
    double height = 0;              ///< of its lines
  };
  std::map<int, Paragraph> paragraphs_;
  std::map<Style, std::vector<double>> pitches_;  ///< whole ones, though lines needn't be so high
  std::optional<double> part_;                    ///< of the letters' size, unless most text has what its font wants
};
