// What stands out from its ground on a part of a picture, and which of it hangs together: all that is known of letters
// which nobody has written as text.
#pragma once

#include <vector>

#include "rip/ripsurface.h"

constexpr double kRipLargestSign = 36;  ///< points: of a sign that is not known to be one

/// A part of a picture. Its pixels are numbered row by row, and boxes are counted from its corner.
class RipInk {
 public:
  using Greys = std::vector<int>;
  using Mask = std::vector<bool>;

  /// `scale` tells the pixels a point. With `turned` rows and columns change places, for lines that run up or down.
  RipInk(const RipBox& area, double scale, bool turned = false)
      : area_(area),
        turned_(turned),
        width_(turned ? area.height() : area.width()),
        height_(turned ? area.width() : area.height()),
        scale_(scale) {}

 protected:
  static std::size_t at(int i) { return static_cast<std::size_t>(i); }

  RipBox within(const RipBox& box) const;
  RipBox onPicture(const RipBox& box) const;
  RipBox all() const { return {0, 0, width_, height_}; }

  /// Calls back for each pixel of a box that lies within.
  template <class Each>
  void forEach(const RipBox& box, const Each& each) const {
    for (int y = box.top; y < box.bottom; ++y)
      for (int x = box.left; x < box.right; ++x) each(y * width_ + x);
  }

  Greys greysOf(RipSurface& picture) const;
  /// The tone that lies in the middle of all.
  int groundOf(const Greys& greys, const RipBox& box) const;
  /// What differs by more than `contrast`, of 255, from the ground around it.
  Mask inkOf(const Greys& greys, int contrast) const;
  /// Takes ink away that runs on further than in any letter.
  void dropLines(Mask& ink) const;
  /// Takes away all ink that hangs together with that of a pixel.
  std::vector<int> takeInk(Mask& ink, int start) const;
  RipBox boundsOf(const std::vector<int>& pixels) const;

  const RipBox area_;
  const bool turned_;
  const int width_, height_;
  const double scale_;
};
