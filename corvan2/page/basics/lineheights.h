// How high browsers make the lines of their text.
//
// The font tells how far letters reach up and down, each in whole pixels. A line is as high as its style sheet wants,
// or as the font does; what is more or less than its letters goes above and below them, and an odd pixel below.
#pragma once

#include <map>
#include <optional>
#include <vector>

struct DKFont;
struct DKVisual;

class VNKLineHeights {
 public:
  struct Style {
    const DKFont* font;
    long size;  ///< in hundredths of pixels
    auto operator<=>(const Style&) const = default;
  };
  struct Reach {
    double up, down;  ///< from the baseline
  };
  /// Sizes are in pixels, and one matrix brings all to the paper. Edited texts have another one.
  explicit VNKLineHeights(const std::vector<const DKVisual*>& texts);
  /// In points; 0 without texts.
  double pixel() const { return pixel_; }
  /// None for fonts that tell nothing.
  std::optional<Style> FindStyle(const DKVisual* visual) const;

  // All here are in pixels.

  /// Two lines of a paragraph stand so far apart.
  void Add(const Style& style, double pitch);
  bool Knows(const Style& style) const { return pitches_.contains(style); }
  /// Other styles are as high then, by the size of their letters.
  void Settle();
  /// `pitch`: that of its own paragraph.
  double Find(const Style& style, std::optional<double> pitch = {}) const;
  static double GetUsual(const Style& style);
  static Reach GetReach(const Style& style, double height);

 private:
  struct Letters {
    double up, down, white;  ///< in whole pixels
  };
  static Letters lettersOf(const Style& style);

  double pixel_ = 0;
  std::map<Style, std::vector<double>> pitches_;  ///< sorted; whole ones, though lines needn't be so high
  std::optional<double> part_;                    ///< of the letters' size, unless most text has what its font wants
};
